import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { databaseServer } from "../../tools/databaseServers.ts";
import type { Target } from "../connections/savedConnection.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { runImport } from "./importRunner.ts";
import type { ImportColumn, ImportOptions, ImportOutcome, LeftOutRow, RowSource } from "./importTypes.ts";

const [postgresql, mariadb] = await Promise.all([databaseServer("postgresql"), databaseServer("mariadb")]);
const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const file = join(folder, "import.db");
new DatabaseSync(file).close();
afterAll(() => rmSync(folder, { recursive: true }));

const connections: Partial<Record<EngineId, Partial<Target["connection"]>>> = {
    ...(postgresql && { pgsql: { host: "127.0.0.1", port: postgresql.port, user: "postgres", database: "postgres" } }),
    ...(mariadb && { mysql: { host: "127.0.0.1", port: mariadb.port, user: "root", database: "importing" } }),
    sqlite: { file },
};
const schemas: Partial<Record<EngineId, string>> = { pgsql: "importing" };

type Values = (string | null)[][];

/** Blocks as a file gives them. */
async function* sourceOf(rows: Values, inBlock = 7, leftOut: LeftOutRow[] = []): RowSource {
    for (let at = 0; at < rows.length; at += inBlock) {
        const block = rows.slice(at, at + inBlock);
        yield { lines: block.map((_, row) => at + row + 2), rows: block, leftOut: at === 0 ? leftOut : [] };
        await new Promise(setImmediate);
    }
}

describe.each(Object.keys(connections) as EngineId[])("imports into %s", (engine) => {
    const target: Target = { connection: { id: engine, name: engine, engine, tls: "off", ...connections[engine] }, secrets: {} };
    const schema = schemas[engine] ?? "";

    async function run(...statements: string[]): Promise<Values> {
        const session = await openEngineSession(target, () => {});
        let rows: unknown[][] = [];
        for (const text of statements) {
            rows = await askSession(session)({ text });
        }
        await session.close();
        return rows.map((row) =>
            row.map((cell) => (cell instanceof Uint8Array ? Buffer.from(cell).toString("hex") : (cell as string | null))),
        );
    }

    const path = (table: string): string => (schema ? `${schema}.${table}` : table);

    async function load(
        table: string,
        columns: ImportColumn[],
        source: RowSource,
        {
            isNew = false,
            signal = new AbortController().signal,
            ...options
        }: Partial<ImportOptions> & { isNew?: boolean; signal?: AbortSignal } = {},
    ): Promise<ImportOutcome & { rows: LeftOutRow[] }> {
        const rows: LeftOutRow[] = [];
        const outcome = await runImport(
            { target, schema, table, isNew },
            columns,
            source,
            { stopsAtBadRow: false, keepsPart: false, ...options },
            async ({ leftOut }) => void rows.push(...leftOut),
            signal,
        );
        return { ...outcome, rows };
    }

    beforeAll(async () => {
        if (engine === "pgsql") {
            await run("create schema importing");
        } else if (engine === "mysql") {
            const session = await openEngineSession({ ...target, connection: { ...target.connection, database: "test" } }, () => {});
            await askSession(session)({ text: "create or replace database importing character set latin1" });
            await session.close();
        }
    });

    test("what the server refuses is left out with its line, column, value and reason, and all else is in", async () => {
        await run(
            `create table ${path("products")} (id int primary key)`,
            `insert into ${path("products")} values (1), (2)`,
            `create table ${path("stock")} (id int primary key, product_id int references ${path("products")} (id), quantity int not null, code varchar(3) unique, constraint quantity_positive check (quantity > 0))`,
        );
        const columns: ImportColumn[] = [
            { name: "id", type: { kind: "integer", bits: 32 } },
            { name: "product_id", type: { kind: "integer", bits: 32 } },
            { name: "quantity", type: { kind: "integer", bits: 32 } },
            { name: "code", type: { kind: "text", length: 3 } },
        ];
        const rows: Values = Array.from({ length: 100 }, (_, at) => [String(at), "1", "5", null]);
        rows[10] = ["10", "9417", "5", null];
        rows[11] = ["11", "9417", "5", null];
        rows[40] = ["3", "2", "5", null];
        rows[60] = ["60", "2", "-3", null];
        rows[61] = ["61", "2", null, null];
        rows[70] = ["70", "2", "1", "abc"];
        rows[99] = ["99", "2", "1", "abc"];
        const misfit = { line: 500, column: "quantity", value: "12 pcs", why: "Not a whole number" };
        const outcome = await load("stock", columns, sourceOf(rows, 30, [misfit]));
        expect(outcome.rows).toEqual([
            misfit,
            { line: 12, column: "product_id", value: "9417", why: "products has no such product_id" },
            { line: 13, column: "product_id", value: "9417", why: "products has no such product_id" },
            { line: 42, column: "id", value: "3", why: "There is a row with this id already" },
            // Only PostgreSQL tells what a check is about.
            { line: 62, ...(engine === "pgsql" && { column: "quantity", value: "-3" }), why: "Breaks the check quantity_positive" },
            { line: 63, column: "quantity", why: "Must not be NULL" },
            { line: 101, column: "code", value: "abc", why: "There is a row with this code already" },
        ]);
        expect(outcome).toMatchObject({ written: 94, leftOut: 7 });
        expect(await run(`select count(*), max(id) from ${path("stock")}`)).toEqual([["94", "98"]]);
    });

    const all: ImportColumn[] = [
        { name: "id", type: { kind: "integer", bits: 32 } },
        { name: 'odd "name', type: { kind: "text", length: 2 } },
    ];
    const many: Values = Array.from({ length: 5000 }, (_, at) => [String(at), at === 4000 ? "too long" : "数"]);
    const isThere = (table: string): Promise<boolean> =>
        run(`select 1 from ${path(table)}`).then(
            () => true,
            () => false,
        );

    test("a new table holds every character, and goes again when the first bad row or the user ends the import", async () => {
        const rows = many.with(4000, ["4000", "é"]);
        expect(await load("fresh", all, sourceOf(rows, 700), { isNew: true })).toMatchObject({ written: 5000, leftOut: 0 });
        expect(await run(`select * from ${path("fresh")} where id >= 3999 and id < 4001 order by id`)).toEqual([rows[3999], rows[4000]]);

        if (engine !== "sqlite") {
            await expect(load("gone", all, sourceOf(many, 700), { isNew: true, stopsAtBadRow: true })).rejects.toThrow(/^Line 4,002/);
            expect(await isThere("gone")).toBe(false);
        }
        const cancelled = new AbortController();
        async function* cancelling(): RowSource {
            for await (const block of sourceOf(rows, 700)) {
                yield block;
                if (block.lines[0]! > 3000) {
                    cancelled.abort();
                }
            }
        }
        await expect(load("gone", all, cancelling(), { isNew: true, signal: cancelled.signal })).rejects.toThrow("aborted");
        expect(await isThere("gone")).toBe(false);
    });
});
