import { expect, test } from "vitest";
import type { EngineId } from "./engines.ts";
import { pathInSql } from "./sqlNames.ts";

test.each<[EngineId, string[], string]>([
    ["mssql", ["dbo", "Order Line]"], "dbo.[Order Line]]]"],
    ["mssql", ["dbo", "Order"], "dbo.[Order]"],
    ["pgsql", ["public", "Customer"], 'public."Customer"'],
    ["pgsql", ["public", "customer_id"], "public.customer_id"],
    ["oracle", ["HR", "Employees"], 'HR."Employees"'],
    ["oracle", ["HR", "EMPLOYEES"], "HR.EMPLOYEES"],
    ["mysql", ["", "2024"], "`2024`"],
    ["mysql", ["", "position"], "`position`"],
    ["sqlite", ["", 'a"b'], '"a""b"'],
])("%s writes %j as %s", (engine, names, expected) => {
    expect(pathInSql(engine, ...names)).toBe(expected);
});
