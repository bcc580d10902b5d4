/*
 * Tests that a save which rebuilds an SQLite table keeps what another connection did to that table
 * after the plan was made. The helper reads and plans through the designer, then saves through a
 * session whose queries are intercepted. A second connection to the same file alters the table at
 * a chosen statement and later reads the outcome.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, expect, test } from "vitest";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import type { DesignSaved } from "./requests.ts";
import { createTableDesigner } from "./tableDesigner.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const file = join(folder, "shop.db");
const connection = { id: "shop", name: "shop", engine: "sqlite", file } as const;
const sessions = openWatchedSessions(folder, { shop: connection });
afterAll(async () => {
    await sessions.end();
    rmSync(folder, { recursive: true, force: true });
});

/** Rebuilds a table. `meanwhile` is called before each statement of the save. */
async function rebuild(table: string, meanwhile: (sql: string) => void): Promise<DesignSaved> {
    // Stays false while the design is read and planned, so the interruption can't change what the
    // plan is based on.
    let isSaving = false;
    const designer = createTableDesigner({
        async open(...place) {
            const session = await sessions.open(...place);
            const { query } = session;
            session.query = async (sql, ...more) => {
                if (isSaving) {
                    meanwhile(String(sql));
                }
                return query.call(session, sql, ...more);
            };
            return session;
        },
        targetOf: async () => ({ connection, secrets: {} }),
        metaInfo: { restructured() {} },
    });
    const place = { connection: "shop", schema: "", name: table };
    const call = { signal: new AbortController().signal, send: async () => {} };
    const { design } = await designer.read.lasting(call, place);
    // Turning nullable columns into NOT NULL ones forces the rebuild, since SQLite's ALTER TABLE
    // steps in the plan can't do that to a kept column.
    const after = { ...design!, columns: design!.columns.map((column) => ({ ...column, nullable: false })) };
    const steps = await designer.plan.lasting(call, place, design, after);
    isSaving = true;
    return designer.save.lasting(
        call,
        place,
        design,
        after,
        steps.map(({ sql }) => sql),
    );
}

function inDatabase(sql: string): unknown[] {
    const database = new DatabaseSync(file);
    const rows = database.prepare(sql).all();
    database.close();
    return rows.map((row) => ({ ...(row as object) }));
}

test("changes that others make just before a table is rebuilt are kept", async () => {
    inDatabase("create table joined(id integer, note text)");
    inDatabase("insert into joined values (1, 'a')");
    const saved = await rebuild("joined", (sql) => {
        // This runs before BEGIN is passed on, so the save's own transaction doesn't block the
        // other connection's write yet.
        if (sql.startsWith("BEGIN")) {
            inDatabase("alter table joined add column price integer default 7");
        }
    });
    expect(saved).toMatchObject({ is: "changed", read: { design: { columns: [{ name: "id" }, { name: "note" }, { name: "price" }] } } });
    // The default 7 gives the existing row a price, so the count is 1. A rebuild from the outdated
    // plan would have lost the column, and this query would fail.
    expect(inDatabase("select count(price) as priced from joined")).toEqual([{ priced: 1 }]);
});
