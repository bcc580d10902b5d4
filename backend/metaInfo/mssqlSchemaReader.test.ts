import { expect, test } from "vitest";
import { answerCatalog } from "../../tools/catalogAnswers.ts";
import { mssqlBulkTableQueries, mssqlQueries } from "../mssqlQueries.ts";
import { readMssqlSchema } from "./mssqlSchemaReader.ts";

// The rows follow the server's documentation: they test how we read it, not the server.
const ask = answerCatalog(
    { ...mssqlQueries, ...mssqlBulkTableQueries },
    {
        database: "shop | 16.0.4105.2 | Latin1_General_CI_AS",
        schemas: "1 | dbo\n5 | sales",
        names: `1 | dbo | Customers | U | 0
            2 | sales | Orders | U | 0
            3 | sales | Totals | V | 0
            4 | dbo | Tax | FN | 0
            5 | sales | OnOrder | TR | 2
            6 | dbo | Numbers | SO | 0
            7 | dbo | Clients | SN | 0`,
        tables: "1 | 0 | SCHEMA_AND_DATA | 0 | | 0 | 0 | 12 | NONE\n2 | 0 | SCHEMA_AND_DATA | 2 | sales.OrdersHistory | 0 | 0 | 900 | PAGE",
        columns: `1 | 1 | Id | sys | int | 0 | 4 | 10 | 0 | | 0 | 0 | 0 | 0 | 0 | 0 | 10 | 1
            1 | 2 | Name | sys | nvarchar | 0 | 100 | 0 | 0 | Latin1_General_BIN2 | 1 | 0 | 0 | 0 | 0 | 0 | | | | | DF_Name | ('?') | 1
            2 | 1 | Id | sys | int | 0 | 4 | 10 | 0 | | 0 | 0 | 0 | 0 | 0 | 0
            2 | 2 | Customer | sys | int | 0 | 4 | 10 | 0 | | 1 | 0 | 0 | 0 | 0 | 0
            2 | 3 | Total | sys | decimal | 0 | 9 | 18 | 2 | | 0 | 0 | 0 | 0 | 0 | 0 | | | ([Net]*(1.2)) | 1
            3 | 1 | Total | sys | varchar | 0 | -1 | 0 | 0 | Latin1_General_CI_AS | 1 | 0 | 0 | 0 | 0 | 0`,
        indexes: `1 | 1 | PK__Customer__3214EC07 | CLUSTERED | 1 | 1 | 0 | 1 | 0 | 0 | 0 | 0
            2 | 2 | IX_Orders | NONCLUSTERED | 0 | 0 | 0 | | 0 | 80 | 0 | 0 | ([Total]>(0))`,
        indexColumns: "1 | 1 | 1 | 0 | 0\n2 | 2 | 2 | 1 | 0\n2 | 2 | 3 | 0 | 1",
        foreignKeys: "2 | FK_Orders | 1 | 2 | 1 | SET_NULL | NO_ACTION | 0 | 1 | 0",
        checks: "2 | CK_Total | ([Total]>=(0)) | 0 | 0 | 0",
        modules:
            "3 | CREATE VIEW sales.Totals AS SELECT 1 AS Total | 1 | 1\n4 | | 1 | 1\n5 | CREATE TRIGGER sales.OnOrder ON sales.Orders AFTER INSERT AS RETURN | 1 | 0",
        parameters: "4 | 0 | | decimal | 9 | 10 | 2 | 1\n4 | 1 | @amount | decimal | 9 | 10 | 2 | 0",
        triggers: "5 | 1",
        sequences: "6 | bigint | 1 | 1 | 1 | 9223372036854775807 | 0 | 1 | 50",
        userTypes: "dbo | Email | nvarchar | 400 | 0 | 0 | 0 |",
        synonyms: "7 | [dbo].[Customers]",
        comments: "1 | 0 | who buys\n1 | 2 | in full",
        needs: "3 | 2",
    },
);

test("the structure of a SQL Server database", async () => {
    const { objects, ...database } = await readMssqlSchema(ask);
    const find = (name: string) => objects.find((object) => object.name === name);
    expect(database).toEqual({ engine: "mssql", version: "16.0.4105.2", options: { collate: "Latin1_General_CI_AS" } });
    expect(find("Customers")).toMatchObject({
        comment: "who buys",
        columns: [
            { name: "Id", type: "int", nullable: false, value: { from: "identity", options: { seed: "10" } } },
            {
                type: "nvarchar(50)",
                comment: "in full",
                value: { from: "default", expression: "('?')" },
                options: { collate: "Latin1_General_BIN2", "default constraint": "DF_Name" },
            },
        ],
        indexes: [{ role: "primary key", named: false, parts: [{ column: "Id" }], options: {} }],
    });
    expect(find("Orders")).toMatchObject({
        schema: "sales",
        options: { "system_versioning history_table": "sales.OrdersHistory", data_compression: "PAGE" },
        columns: [{}, {}, { type: "decimal(18,2)", value: { from: "expression", stored: true } }],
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
    expect(find("Totals")).toMatchObject({ kind: "view", columns: [{ type: "varchar(max)" }], needs: ['["table","sales","Orders",""]'] });
    expect(find("Tax")).toMatchObject({ kind: "function", returns: "decimal(10,2)", parameters: [{ name: "@amount" }], definition: "" });
    expect(find("OnOrder")).toMatchObject({ table: "Orders", options: { enabled: "disable", "quoted_identifier off": "" } });
    expect(find("Numbers")).toMatchObject({ kind: "sequence", type: "bigint" });
    expect(find("Clients")).toMatchObject({ definition: "CREATE SYNONYM [dbo].[Clients] FOR [dbo].[Customers]" });
    expect(find("Email")).toMatchObject({ body: { form: "domain", base: "nvarchar(200)", nullable: false } });
});
