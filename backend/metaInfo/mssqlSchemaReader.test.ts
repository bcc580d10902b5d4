/*
 * Checks the SQL Server reader without a server: functions that answer with fixed rows take the
 * place of a session. The first test builds the structure from an example catalog and compares a
 * selection of its objects. The next two pass a single row to `readCurrentText` and compare the
 * complete script, including its GO lines. The last one turns index options, in the form in which
 * the reader stores them, into CREATE INDEX statements.
 */
import { expect, test } from "vitest";
import { exampleMssqlCatalog } from "../../tools/exampleCatalogs.ts";
import { mssqlTableDdl } from "../ddl/mssqlTableDdl.ts";
import type { Statement } from "../sessions/engineSession.ts";
import { readCurrentText } from "./currentText.ts";
import { readMssqlSchema } from "./mssqlSchemaReader.ts";
import type { Index } from "./schemaModel.ts";

test("the structure of a SQL Server database", async () => {
    const { objects, ...database } = await readMssqlSchema(exampleMssqlCatalog);
    const find = (name: string) => objects.find((object) => object.name === name);
    // The rest of the result is compared exactly, whereas `toMatchObject` below ignores properties
    // that aren't listed.
    expect(database).toEqual({ engine: "mssql", version: "16.0.4105.2", options: { collate: "Latin1_General_CI_AS" } });
    // The catalog gives lengths in bytes, so the 100 of an nvarchar column becomes 50 characters.
    // The seed of the identity is kept because it differs from 1.
    expect(find("Customers")).toMatchObject({
        comment: "who buys",
        columns: [
            { name: "Id", type: "int", nullable: false, value: { from: "identity", options: { seed: "10" } } },
            {
                type: "nvarchar(50)",
                comment: "in full",
                value: { from: "default", expression: "('?')" },
                options: { collate: "Latin1_General_BIN2", "default constraint": "DF_Name", "masked with": 'partial(1,"x",0)' },
            },
        ],
        indexes: [{ role: "primary key", named: false, parts: [{ column: "Id" }], options: {} }],
    });
    // An empty object holds the place of a column that isn't checked further, since the arrays
    // must have the same length. The hidden column is listed because it is a generated one; other
    // hidden columns are left out.
    expect(find("Orders")).toMatchObject({
        schema: "sales",
        options: { "system_versioning history_table": "sales.OrdersHistory", data_compression: "PAGE" },
        columns: [{}, {}, { type: "decimal(18,2)", value: { from: "expression", stored: true } }, { options: { hidden: "" } }, {}],
        indexes: [
            {
                role: "index",
                parts: [
                    { column: "Customer", descending: true },
                    { column: "Total", options: { include: "" } },
                ],
                options: { where: "([Total]>(0))", fillfactor: "80" },
            },
        ],
        foreignKeys: [
            {
                columns: ["Customer"],
                targetSchema: "dbo",
                targetTable: "Customers",
                targetColumns: ["Id"],
                onDelete: "set null",
                onUpdate: "",
            },
        ],
        checks: [{ name: "CK_Total", expression: "([Total]>=(0))" }],
    });
    // A length of -1 becomes `max`. A need is the key of another object: its kind, schema, name
    // and signature as JSON.
    expect(find("Totals")).toMatchObject({ kind: "view", columns: [{ type: "varchar(max)" }], needs: ['["table","sales","Orders",""]'] });
    // The return value is the parameter with number 0, so it isn't listed among the parameters.
    expect(find("Tax")).toMatchObject({ kind: "function", returns: "decimal(10,2)", parameters: [{ name: "@amount" }], definition: "" });
    expect(find("OnOrder")).toMatchObject({ table: "Orders", options: { enabled: "disable", "quoted_identifier off": "" } });
    expect(find("Numbers")).toMatchObject({ kind: "sequence", type: "bigint" });
    expect(find("Clients")).toMatchObject({ definition: "CREATE SYNONYM [dbo].[Clients] FOR [dbo].[Customers]" });
    // The index of a table type ends up in its body, not beside it.
    expect(find("Ids")).toMatchObject({
        body: { columns: [{ name: "Id" }], indexes: [{ role: "primary key", parts: [{ column: "Id" }] }] },
    });
    expect(find("Email")).toMatchObject({ body: { form: "domain", base: "nvarchar(200)", nullable: false } });
});

/**
 * The parameters become part of the text, so the expected script also shows which name was asked
 * for. The 0 is the setting for ANSI_NULLS.
 */
const oldView = async ({ parameters }: Statement) => [[`CREATE VIEW Old AS SELECT 1 -- ${parameters!.join()}`, "0", "1"]];

test("the text of a renamed view is read again under its new name and with its settings", async () => {
    const object = { kind: "view", schema: "sales", name: "New]", signature: "" } as const;
    expect(await readCurrentText("mssql", oldView, object)).toBe(
        "SET ANSI_NULLS OFF\nGO\nALTER VIEW sales.[New]]] AS SELECT 1 -- [sales].[New]]]\nGO\nSET ANSI_NULLS ON\nGO\n",
    );
});

test("a disabled trigger stays disabled when its text runs again", async () => {
    const object = { kind: "trigger", schema: "sales", name: "OnOrder", signature: "Orders" } as const;
    const text = "TRIGGER sales.OnOrder ON sales.Orders AFTER INSERT AS PRINT 1";
    // Both settings are 1, so no SET lines surround the text.
    const disabledTrigger = async () => [[`CREATE ${text}`, "1", "1", null, "Orders"]];
    expect(await readCurrentText("mssql", disabledTrigger, object)).toBe(
        `ALTER ${text}\nGO\nDISABLE TRIGGER sales.OnOrder ON sales.Orders\nGO\n`,
    );
});

// An XML index is a primary one unless it names the index that it uses.
test.each([
    [{ using: "xml" }, "CREATE PRIMARY XML INDEX i ON dbo.t (a)"],
    [{ using: "xml", "using xml index": "[x] FOR PATH" }, "CREATE XML INDEX i ON dbo.t (a) USING XML INDEX [x] FOR PATH"],
    [{ using: "spatial", bounding_box: "0, 0, 9.5, 9" }, "CREATE SPATIAL INDEX i ON dbo.t (a) WITH (BOUNDING_BOX = (0, 0, 9.5, 9))"],
])("an index with the options %o", (options: Record<string, string>, ddl) => {
    const index: Index = {
        name: "i",
        named: true,
        role: "index",
        parts: [{ column: "a", isExpression: false, descending: false, options: {} }],
        options,
    };
    expect(mssqlTableDdl.createIndex({ schema: "dbo", name: "t" }, index)).toBe(ddl);
});
