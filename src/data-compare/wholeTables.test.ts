import { expect, test } from "vitest";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { commonTables } from "./wholeTables.ts";

const tables = (...names: string[]): ObjectName[] =>
    names.map((path) => {
        const [schema = "", name = ""] = path.split(".");
        return { kind: "table", schema, name, signature: "" };
    });

test("a table has the partner of exactly its name, or else the only one that can be meant", () => {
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
