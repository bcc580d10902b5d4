/*
 * Makes the sample twice in a temporary file, first over text that is no database, then over a
 * sample that was tampered with while a connection stays open. The figures must then agree with
 * each other, and the program's example queries must find rows.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { remove } from "../../tools/systems.ts";
import { firstQuery, moreQueries } from "../../src/sample-shop/queries.ts";
import { makeSampleShop } from "./sampleShop.ts";

test("the sample's figures are consistent, and its last sales are recent", () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const path = join(folder, "shop.db");
    const now = Date.now();
    // SQLite rejects these 1100 bytes of text, so the first run has to delete the file and start
    // again.
    writeFileSync(path, "no database".repeat(100));
    makeSampleShop(path, now);
    const database = new DatabaseSync(path);
    const count = (what: string): unknown => Object.values(database.prepare(`SELECT count(*) FROM ${what}`).get() as object)[0];
    // Quotes in a name, a view of a missing table and a dropped table must not stop the next run.
    database.exec('CREATE TABLE "my ""own"" table" (a); CREATE VIEW v AS SELECT * FROM "no table"; DROP TABLE payment');
    makeSampleShop(path, now);
    expect(count("sqlite_schema WHERE name = 'v' OR name LIKE 'my%'")).toBe(0);
    expect(["customer", "product", "sale"].map(count)).toEqual([1200, 312, 4100]);
    // The sample is filled without enforcing foreign keys, so they are checked here.
    expect(database.prepare("PRAGMA foreign_key_check").all()).toEqual([]);
    expect(
        count(
            "invoice i WHERE total <> (SELECT sum(quantity * price - coalesce(discount, 0)) FROM invoice_line l WHERE l.invoice_id = i.invoice_id)",
        ),
    ).toBe(0);
    expect(
        count("invoice i WHERE paid <> coalesce((SELECT sum(amount) FROM payment p WHERE p.invoice_id = i.invoice_id), 0) OR paid > total"),
    ).toBe(0);
    expect(count("sale WHERE sold_at > datetime('now', '-7 days')")).toBeGreaterThan(10);
    expect(count("sale WHERE sold_at > datetime('now', '1 second')")).toBe(0);
    for (const query of [firstQuery, ...moreQueries.split(/(?<=;)\s+/)]) {
        expect(database.prepare(query).all().length, query).toBeGreaterThan(2);
    }
    database.close();
    remove(folder);
});
