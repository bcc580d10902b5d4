/*
 * Checks which schemas, tables and columns completion offers at a cursor in PostgreSQL, Oracle and
 * MySQL scripts. The setup opens a back end that answers from `databases` and fills the stores
 * with one connected tab per engine. The engine's name is also the id of its connection, tab and
 * session, so a case needs nothing else to find its place. Each case then asks `withDatabaseNames`
 * repeatedly until the offers are the expected ones.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { META_INFO_CHANNELS, type MetaInfoRequests } from "../../backend/metaInfo/requests.ts";
import type { SchemaObject, Table } from "../../backend/metaInfo/schemaModel.ts";
import { withOwners } from "../../language/completion/owners.ts";
import { makeCompleter } from "../../language/completion/index.ts";
import type { EngineId } from "../../language/engines.ts";
import { ScriptReader } from "../../language/reader/index.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { backend } from "../backend/index.ts";
import { useConnectionStore } from "../connections/connectionStore.ts";
import { useSessionStore } from "../sessions/sessionStore.ts";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import { withDatabaseNames } from "./databaseNames.ts";

/** `schema.table: column column > target` */
function table(line: string): Table {
    // "sales.items: item price > products" gives the schema "sales", the name "items", the columns
    // "item price" and the target "products". The target is looked for in the same schema. Without
    // a schema, as for MySQL, it is empty, and a line in another form throws.
    const [, schema = "", name, columns, target] = /^(?:(\w+)\.)?(\w+): ([\w ]+?)(?: > (\w+))?$/.exec(line)!;
    return {
        kind: "table",
        schema,
        name,
        signature: "",
        columns: columns!.split(" ").map((column) => ({ name: column, type: "int", nullable: true, comment: "" })),
        foreignKeys: target ? [{ targetSchema: schema, targetTable: target }] : [],
    } as unknown as Table;
}

/**
 * Some names occur twice on purpose of the cases: `settings` in two schemas, and MySQL's `orders`
 * in two databases with different columns, which shows whose columns were read.
 */
const databases: Partial<Record<EngineId, Record<string, SchemaObject[]>>> = {
    pgsql: {
        shop: [
            "app.settings: app_key",
            "public.settings: name",
            "sales.items: item price > products",
            "sales.pages: page",
            "sales.products: product",
        ].map(table),
    },
    oracle: { shop: ["shop.ORDERS: ORDER_ID", "shop.ITEMS: ITEM"].map(table), hr: ["hr.STAFF: SALARY"].map(table) },
    mysql: { shop: ["orders: order_id"].map(table), hr: ["staff: salary", "orders: hr_order"].map(table) },
};

let end: () => Promise<void>;
beforeAll(async () => {
    // A request without a database gets `shop`, the one that all connections start in.
    const contentOf = (engine: string, database = "shop"): SchemaObject[] => databases[engine as EngineId]![database]!;
    end = await openBackend(backend, (ipc) =>
        ipc.handle<Pick<MetaInfoRequests, "databases" | "objects" | "watch" | "columnValues">>(META_INFO_CHANNELS, {
            databases: { lasting: async (_, engine) => Object.keys(databases[engine as EngineId]!) },
            watch: {
                lasting: async ({ signal, send }, engine, database) => {
                    await send({
                        provenance: { stamp: 1, source: "catalog", at: 0 },
                        isReading: false,
                        names: contentOf(engine, database),
                    });
                    // Keeps the watch open until it is aborted, as nothing else resolves this
                    // promise.
                    await new Promise((resolve) => {
                        signal.addEventListener("abort", resolve);
                    });
                },
            },
            // Names must match exactly here. `hr.staff` still finds `STAFF`, because `tableNamed`
            // ignores case and requests the object that it found.
            objects: async (engine, database, names) =>
                contentOf(engine, database).filter((one) => names.some(({ schema, name }) => one.schema === schema && one.name === name)),
            columnValues: async () => undefined,
        }),
    );
    const engines = Object.keys(databases) as EngineId[];
    useConnectionStore.setState({
        connections: engines.map((engine) => ({ id: engine, name: engine, engine, database: "shop" }) as never),
    });
    useWorkspaceStore.setState({ tabs: engines.map((engine) => ({ id: engine, state: { connection: engine } }) as never) });
    // An idle session of the same connection makes `placeOf` treat the tab as connected, without
    // which the database isn't read.
    const state = { phase: "idle", transaction: "none", database: "shop" } as const;
    useSessionStore.setState({ sessions: new Map(engines.map((id) => [id, { state: { ...state, connection: id }, entries: [] }])) });
});
afterAll(() => end());

// The expected names are in order of rank, so `settings`, which needs no schema, must come before
// `app.settings`.
test.each<[EngineId, string, string[]]>([
    ["pgsql", "select * from sa‸", ["sales"]],
    ["pgsql", "select * from sett‸", ["settings", "app.settings"]],
    ["pgsql", "create table settings (a int); select * from sett‸", ["settings", "app.settings"]],
    ["pgsql", "comment on column app.settings.‸", ["app_key"]],
    ["pgsql", "select * from sales.items i where i.‸", ["item", "price"]],
    // The foreign key of a table in use leads to it.
    ["pgsql", "select * from sales.items i join sales.p‸", ["products", "pages"]],
    // The query doesn't name its table yet.
    ["pgsql", "select pric‸", ["price"]],
    ["pgsql", "select a.* from app.settings a join public.settings p on p.‸", ["name"]],
    ["oracle", "select * from O‸", ["ORDERS"]],
    ["oracle", "select * from hr.‸", ["STAFF"]],
    ["oracle", "select * from hr.staff s join orders o on s.‸", ["SALARY"]],
    ["mysql", "select * from h‸", ["hr"]],
    ["mysql", "select * from hr.‸", ["staff", "orders"]],
    ["mysql", "select * from hr.orders o join shop.orders s on o.‸", ["hr_order"]],
    ["mysql", "select * from hr.orders o join shop.orders s on s.‸", ["order_id"]],
])("in %s %j offers %j", async (engine, marked, expected) => {
    const { completer } = await makeCompleter(engine);
    const offset = marked.indexOf("‸");
    const text = marked.replace("‸", "");
    // Finds the typed word at the end of the text, so the cursor has to stand there. For
    // `sales.p‸` it is "p", and the text passed as `before` ends with "sales.".
    const [typed] = /\w*$/.exec(text)!;
    const completion = completer.at(new ScriptReader(text, engine), offset);
    // This query gets the columns of `items` loaded, which `select pric‸` depends on. It also
    // brings `products` near through the foreign key: its distance from "p" stays 0.008, while
    // `pages` rises from 0.005 to 0.305.
    const inUse = "select * from items i where i.";
    const earlier = completer.at(new ScriptReader(inUse, engine), inUse.length);
    // The first answers may come before the structure has been read.
    await expect
        .poll(async () => {
            // Awaited first, so that the columns of `items` are requested before the offers under
            // test are made.
            await withDatabaseNames(engine, earlier, inUse, "");
            const { offers } = await withDatabaseNames(engine, completion, text.slice(0, offset - typed.length), typed);
            // Matches inside a name are offered too, such as `shop` for "h", and are left out
            // here. The filter tests `text` but the result is `written`, since `app.settings`
            // doesn't start with "sett".
            return withOwners(offers)
                .filter((offer) => /^(?:column|schema|table)$/.test(offer.kind) && offer.text.startsWith(typed))
                .map(({ text: name, written = name }) => written);
        })
        .toEqual(expected);
});
