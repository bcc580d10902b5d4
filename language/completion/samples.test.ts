/*
 * Runs the SQLite scripts in a fixed order in one in-memory database, so later statements see what
 * earlier ones have made.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { piecesOf } from "../reader/index.ts";

test("SQLite accepts the scripts that completion learns from", () => {
    const database = new DatabaseSync(":memory:");
    const folder = join(import.meta.dirname, "sqliteScripts");
    // A script that is added to the folder but not to the list below would go unchecked, so the
    // count must match.
    expect(readdirSync(folder)).toHaveLength(3);
    for (const file of ["schema.sql", "queries.sql", "maintenance.sql"]) {
        const script = readFileSync(join(folder, file), "utf8");
        for (const { start, end } of piecesOf(script, "sqlite")) {
            const statement = script.slice(start, end);
            expect(() => database.prepare(statement).all(), statement).not.toThrow();
        }
    }
    database.close();
});
