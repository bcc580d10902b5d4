import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { makeSampleShop } from "./sampleShop.ts";

test("the sample's figures agree with one another, and its last sales are recent", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const path = join(folder, "shop.db");
    const now = Date.parse("2027-02-28T12:00:00Z");
    await makeSampleShop(path, now);
    await makeSampleShop(path, now);
    const database = new DatabaseSync(path);
    const count = (what: string): unknown => Object.values(database.prepare(`SELECT count(*) FROM ${what}`).get() as object)[0];
    expect(["customer", "product", "sale"].map(count)).toEqual([1200, 312, 4100]);
    expect(database.prepare("PRAGMA foreign_key_check").all()).toEqual([]);
    expect(
        count(
            "invoice i WHERE total <> (SELECT sum(quantity * price - coalesce(discount, 0)) FROM invoice_line l WHERE l.invoice_id = i.invoice_id)",
        ),
    ).toBe(0);
    expect(
        count("invoice i WHERE paid <> coalesce((SELECT sum(amount) FROM payment p WHERE p.invoice_id = i.invoice_id), 0) OR paid > total"),
    ).toBe(0);
    expect(count("sale WHERE sold_at BETWEEN '2027-02-21' AND '2027-02-28 12:00:00'")).toBeGreaterThan(10);
    expect(count("sale WHERE sold_at > '2027-02-28 12:00:00'")).toBe(0);
    database.close();
    rmSync(folder, { recursive: true });
});
