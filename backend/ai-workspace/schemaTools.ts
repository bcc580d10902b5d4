/*
 * Adds three reading tools to the assistant's tool table: one lists tables and views, one
 * describes a single table or view, and one fetches some of its rows. All of them look up the
 * saved connection and run their work through the gate, with the list of objects coming from the
 * workspace. The listing and the description are built entirely from that list. Reading rows uses
 * it only to find the table, then builds a page query and runs it through `queries`.
 */
import { z } from "zod";
import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import type { AssistantGate } from "../mcp-server/assistantGate.ts";
import { placeOf, type AssistantQueries } from "../mcp-server/assistantQueries.ts";
import { connectionBy } from "../mcp-server/connectionTools.ts";
import { rowsAnswer } from "../mcp-server/queryTools.ts";
import { dataNotice, type ToolCall, type ToolTable } from "../mcp-server/toolTable.ts";
import type { DescribedTable, ListedTable } from "../mcp-schema-introspection/schemaToolTypes.ts";
import type { AiWorkspace } from "./aiWorkspace.ts";
import { commentText, keyColumnsOf, objectText, pathOf, type RowsObject } from "./objectText.ts";

/**
 * Each service is narrowed to the members used below, so a caller can pass a smaller object in its
 * place.
 */
interface Surroundings {
    connections: Pick<ConnectionStore, "state">;
    gate: AssistantGate;
    workspace: Pick<AiWorkspace, "objects" | "folderOf">;
    queries: Pick<AssistantQueries, "run">;
}

/**
 * This is both the page size and the number in the description that the assistant reads, so the
 * two can't drift apart.
 */
const tablesAtOnce = 100;

export const placeInput = {
    connection: z.string().describe("The connection's id, from list_connections"),
    database: z
        .string()
        .optional()
        .describe("Another database on the same server, or another schema in Oracle, if not the connection's own"),
};
const tableInput = {
    ...placeInput,
    schema: z.string().optional().describe("Needed where several schemas have a table of this name"),
    table: z.string().min(1).describe("The plain name of the table or view, without quotes"),
};

/**
 * Returns the one object that fits, or throws a text that tells the assistant what to do next. An
 * exact spelling wins: with "Orders" and "orders" in one schema, "orders" finds just the second.
 */
function find(objects: readonly RowsObject[], schema: string | undefined, table: string): RowsObject {
    // Without a schema, a table of this name in any schema fits, which is how several can be
    // found.
    const isWanted = (one: RowsObject, fold: (name: string) => string): boolean =>
        fold(one.name) === fold(table) && (schema === undefined || fold(one.schema) === fold(schema));
    const exact = objects.filter((one) => isWanted(one, (name) => name));
    // Letter case is ignored only if nothing fits exactly. Otherwise a name that was given
    // correctly could become ambiguous.
    const found = exact.length > 0 ? exact : objects.filter((one) => isWanted(one, (name) => name.toLowerCase()));
    if (found.length === 0) {
        throw new Error(`There is no table or view "${table}" that you are allowed to see. list_tables returns their names.`);
    }
    if (found.length > 1) {
        throw new Error(`"${table}" is in ${found.map((one) => one.schema).join(", ")}. Say which schema you mean.`);
    }
    // Both other counts have thrown by now, so exactly one object is left.
    return found[0]!;
}

/** Selects some rows of a table, ordered by its key if it has one. */
function pageQuery(engine: EngineId, table: RowsObject, skip: number, count: number): string {
    const keys = keyColumnsOf(table).map((name) => nameInSql(engine, name));
    // SQL Server accepts `offset … fetch` only after an `order by`, so a table without a key gets
    // one that sorts by nothing. Without a key the order of rows isn't fixed, and pages may
    // overlap or miss rows.
    const order = keys.length > 0 ? ` order by ${keys.join(", ")}` : engine === "mssql" ? " order by (select null)" : "";
    // Skipping 100 and taking 51 gives "offset 100 rows fetch next 51 rows only" or "limit 51
    // offset 100". Both numbers go into the text as they are; the tool's input has limited them to
    // whole numbers.
    const part =
        engine === "mssql" || engine === "oracle" ? `offset ${skip} rows fetch next ${count} rows only` : `limit ${count} offset ${skip}`;
    return `select * from ${pathOf(engine, table)}${order} ${part}`;
}

export function registerSchemaTools(tools: ToolTable, { connections, gate, workspace, queries }: Surroundings): void {
    // The connection has to be found before the gate is asked, because the gate's place is made
    // from it. `work` wraps its result in `answer`, and the caller receives just what is inside.
    const read = async <Answer>(
        id: string,
        call: ToolCall,
        work: (connection: SavedConnection) => Promise<{ answer: Answer }>,
    ): Promise<Answer> => {
        const connection = await connectionBy(connections, id);
        return gate.read(placeOf({ connection }), call, {}, () => work(connection));
    };

    tools.add({
        name: "list_tables",
        title: "List tables",
        description: `Lists a database's tables and views, as far as the user allows you to see them, ${tablesAtOnce} at a time.
Returns the name of each one as SQL requires it, and its comment. ${dataNotice}`,
        input: {
            ...placeInput,
            search: z.string().optional().describe("Only those with this text in their name or comment"),
            skip: z.number().int().min(0).default(0).describe("The number that you already have"),
        },
        reads: true,
        run: ({ connection: id, database, search = "", skip }, call) =>
            read(id, call, async (connection) => {
                // Both sides are in lower case, and the name is searched together with its schema,
                // so "sales.ord" finds sales.Orders.
                const wanted = search.toLowerCase();
                // `skip` counts positions in this list, so it must have the same order in every
                // call, or pages would repeat or lose tables.
                const all = (await workspace.objects(connection, database, call.signal))
                    .filter(({ schema, name, comment }) => `${schema}.${name} ${comment}`.toLowerCase().includes(wanted))
                    .toSorted((one, other) => one.schema.localeCompare(other.schema) || one.name.localeCompare(other.name));
                const shown = all.slice(skip, skip + tablesAtOnce);
                // With 230 tables and skip 100, 100 are shown, 30 are left, and the text asks for
                // skip 200. With skip 300 this is -70, so the text says "None." and the data gives
                // 0.
                const left = all.length - skip - shown.length;
                const folder = await workspace.folderOf(connection, database);
                const lines = shown.map(({ kind, comment, ...object }) => {
                    // Being a table is the usual case and isn't mentioned. Dropping empty parts
                    // avoids a stray comma if there is only a kind or only a comment.
                    const about = [kind === "table" ? "" : kind, commentText(comment)].filter(Boolean).join(", ");
                    return `${pathOf(connection.engine, object)}${about && `: ${about}`}`;
                });
                const tables = shown.map(({ schema, name, kind, comment, columns }): ListedTable => ({
                    schema,
                    name,
                    kind,
                    comment: commentText(comment),
                    columns: columns.length,
                }));
                const text = [
                    ...lines,
                    left > 0 ? `${left} more: ask again with skip ${skip + shown.length}.` : lines.length === 0 ? "None." : undefined,
                    folder && `The same as files, for agents that can read them: ${folder}`,
                ];
                return { answer: { text: text.filter(Boolean).join("\n"), data: { tables, more: Math.max(0, left) } } };
            }),
    });

    tools.add({
        name: "describe_table",
        title: "Describe a table",
        description: `Describes a table or view.
Returns its columns with their types, keys, references and comments, its indexes and checks. ${dataNotice}`,
        input: tableInput,
        reads: true,
        page: "table-schema",
        run: ({ connection: id, database, schema, table }, call) =>
            read(id, call, async (connection) => {
                // This searches the same objects that list_tables shows, so a table missing there
                // can't be described either.
                const object = find(await workspace.objects(connection, database, call.signal), schema, table);
                // A key can have several columns, and each of them is marked below.
                const keys = new Set(keyColumnsOf(object));
                const data: DescribedTable = {
                    schema: object.schema,
                    name: object.name,
                    kind: object.kind,
                    comment: commentText(object.comment),
                    path: pathOf(connection.engine, object),
                    columns: object.columns.map(({ name, type, nullable, comment }) => ({
                        name,
                        type,
                        nullable,
                        isPrimaryKey: keys.has(name),
                        comment: commentText(comment),
                    })),
                };
                return { answer: { text: objectText(connection.engine, object), data: { ...data } } };
            }),
    });

    tools.add({
        name: "read_table",
        title: "Read a table's rows",
        description: `Reads some rows of a table or view, in the order of its primary key. For anything else, use run_query.
Returns the rows with their columns, and says whether there are more. ${dataNotice}`,
        input: {
            ...tableInput,
            rows: z.number().int().min(1).max(500).default(50).describe("How many rows at most"),
            skip: z.number().int().min(0).default(0).describe("How many rows to skip"),
        },
        reads: true,
        page: "table-data",
        // Only the search for the table runs inside `read`. The query is sent after that has
        // ended, with the connection's id and the same call.
        async run({ connection: id, database, schema, table, rows, skip }, call) {
            const { engine, object } = await read(id, call, async (connection) => ({
                answer: {
                    engine: connection.engine,
                    object: find(await workspace.objects(connection, database, call.signal), schema, table),
                },
            }));
            // One row more than is shown, to find out whether there are more.
            const text = pageQuery(engine, object, skip, rows + 1);
            return rowsAnswer(await queries.run({ connection: id, database }, text, { rows, seconds: 30 }, call));
        },
    });
}
