/*
 * Checks which tables of two databases are paired when names differ in case or schema.
 */
import { expect, test } from "vitest";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { commonTables } from "./wholeTables.ts";

const tables = (...names: string[]): ObjectName[] =>
    names.map((path) => {
        // Splits "sales.orders" into schema and name. A path without a dot would become a schema
        // with an empty name.
        const [schema = "", name = ""] = path.split(".");
        return { kind: "table", schema, name, signature: "" };
    });

// Both public tables find their exact twin although each also matches the other without case.
// "sales.orders" takes "dbo.Orders" as the only free namesake, and "c.item" serves both "a.item"
// and "b.item", since a source table isn't used up by a pair.
test("a table is paired with the one of exactly the same name, or else with the only possible one", () => {
    const target = tables("public.customer", "public.Customer", "sales.orders", "a.item", "b.item");
    const source = tables("public.Customer", "public.customer", "dbo.Orders", "c.item");
    const paths = commonTables(target, source).map((pair) =>
        [pair.target, pair.source].map((rows) => ("name" in rows ? `${rows.schema}.${rows.name}` : "")).join(" "),
    );
    expect(paths).toEqual([
        "public.customer public.customer",
        "public.Customer public.Customer",
        "sales.orders dbo.Orders",
        "a.item c.item",
        "b.item c.item",
    ]);
});
