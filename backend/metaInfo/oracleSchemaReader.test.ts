import { expect, test } from "vitest";
import { answerCatalog } from "../../tools/catalogAnswers.ts";
import { oracleQueries } from "../oracleQueries.ts";
import { readOracleSchema } from "./oracleSchemaReader.ts";

// The rows follow the server's documentation: they test how we read it, not the server.
const ask = answerCatalog(oracleQueries, {
    database: "HR | shop | 19.21.0.0.0",
    names: `TABLE | HR | EMPLOYEES | VALID
        VIEW | HR | PEOPLE | VALID
        FUNCTION | HR | TAX | VALID
        PACKAGE | HR | EMP_PKG | INVALID
        TRIGGER | HR | EMP_BI | VALID
        SYNONYM | HR | STAFF | VALID`,
    tables: "EMPLOYEES | NO | N | | | NO | USERS\nSUMS | NO | N | | | NO | USERS",
    columns: `EMPLOYEES | ID | NUMBER | | 22 | 0 | | 10 | 0 | N | NO | NO | YES
        EMPLOYEES | NAME | VARCHAR2 | | 400 | 100 | C | | | N | NO | NO | NO
        EMPLOYEES | YEARLY | NUMBER | | 22 | 0 | | | | Y | YES | NO | NO
        EMPLOYEES | PLACE | SDO_GEOMETRY | MDSYS | 1 | 0 | | | | Y | NO | YES | NO
        EMPLOYEES | BOSS | NUMBER | | 22 | 0 | | 10 | 0 | Y | NO | NO | NO
        PEOPLE | NAME | VARCHAR2 | | 400 | 100 | C | | | N | NO | NO | NO`,
    defaults: "EMPLOYEES | ID | HR.ISEQ$$_73401.nextval\nEMPLOYEES | YEARLY | ID*12",
    identities: "EMPLOYEES | ID | BY DEFAULT | ISEQ$$_73401",
    constraints: `EMPLOYEES | EMP_PK | P | | | | ENABLED | NOT DEFERRABLE | IMMEDIATE | USER NAME | EMP_PK
        EMPLOYEES | EMP_BOSS | R | HR | EMP_PK | SET NULL | ENABLED | DEFERRABLE | DEFERRED | USER NAME |
        EMPLOYEES | SYS_C007412 | C | | | | ENABLED | NOT DEFERRABLE | IMMEDIATE | GENERATED NAME |
        EMPLOYEES | LONG_NAME | C | | | | DISABLED | NOT DEFERRABLE | IMMEDIATE | USER NAME |`,
    checks: 'SYS_C007412 | "NAME" IS NOT NULL\nLONG_NAME | length(name) > 1',
    constraintColumns: "EMP_BOSS | BOSS\nEMP_PK | ID",
    foreignTargets: "HR | EMP_PK | EMPLOYEES | ID",
    indexes:
        "EMP_NAME_IX | EMPLOYEES | FUNCTION-BASED NORMAL | NONUNIQUE | VISIBLE | NO\nEMP_PK | EMPLOYEES | NORMAL | UNIQUE | VISIBLE | NO",
    indexColumns: "EMP_NAME_IX | 1 | SYS_NC00006$ | ASC\nEMP_NAME_IX | 2 | SYS_NC00007$ | DESC\nEMP_PK | 1 | ID | ASC",
    indexExpressions: 'EMP_NAME_IX | 1 | UPPER("NAME")\nEMP_NAME_IX | 2 | "BOSS"',
    views: "PEOPLE | select name from employees",
    materializedViews: "SUMS | SUMS | select 1 from dual",
    source: "TAX | FUNCTION | function tax(a number) return number is begin return a; end;\nEMP_PKG | PACKAGE | package emp_pkg is end;\nEMP_PKG | PACKAGE BODY | package body emp_pkg is end;",
    parameters: "TAX | 0 | | OUT | NUMBER | N\nTAX | 1 | A | IN | NUMBER | Y",
    triggers: "EMP_BI | EMPLOYEES | DISABLED",
    sequences: "FREE | 1 | 999 | -5 | Y | N | 20\nISEQ$$_73401 | 1 | 999 | 1 | N | N | 20",
    synonyms: "STAFF | HR | EMPLOYEES | FAR",
    comments: "EMPLOYEES | | who works here\nEMPLOYEES | NAME | in full",
    needs: "VIEW | PEOPLE | TABLE | EMPLOYEES",
});

test("the structure of an Oracle schema", async () => {
    const { objects } = await readOracleSchema(ask);
    const find = (name: string) => objects.find((object) => object.name === name);
    expect(find("EMPLOYEES")).toMatchObject({
        comment: "who works here",
        columns: [
            { type: "NUMBER(10)", nullable: false, value: { from: "identity", always: false } },
            { type: "VARCHAR2(100 CHAR)", comment: "in full", value: { from: "nothing" } },
            { type: "NUMBER", value: { from: "expression", expression: "ID*12", stored: false } },
            { type: "MDSYS.SDO_GEOMETRY", options: { invisible: "" } },
            { name: "BOSS" },
        ],
        indexes: [
            {
                role: "index",
                parts: [
                    { column: 'UPPER("NAME")', isExpression: true },
                    { column: "BOSS", isExpression: false, descending: true },
                ],
            },
            { name: "EMP_PK", role: "primary key", parts: [{ column: "ID" }] },
        ],
        foreignKeys: [
            {
                columns: ["BOSS"],
                targetTable: "EMPLOYEES",
                targetColumns: ["ID"],
                onDelete: "set null",
                options: { deferrable: "initially deferred" },
            },
        ],
        checks: [{ name: "LONG_NAME", expression: "length(name) > 1", options: { disable: "" } }],
    });
    expect(find("PEOPLE")).toMatchObject({ kind: "view", columns: [{ name: "NAME" }], needs: ['["table","HR","EMPLOYEES",""]'] });
    expect(objects.filter(({ name }) => name === "SUMS").map(({ kind }) => kind)).toEqual(["materialized view"]);
    expect(find("TAX")).toMatchObject({
        returns: "NUMBER",
        parameters: [{ name: "A", optional: true }],
        definition: expect.stringContaining("CREATE OR REPLACE function tax"),
    });
    expect(find("EMP_PKG")).toMatchObject({
        options: { invalid: "" },
        definition: expect.stringContaining("\n/\nCREATE OR REPLACE package body"),
    });
    expect(find("EMP_BI")).toMatchObject({ table: "EMPLOYEES", options: { enabled: "disable" } });
    expect(find("STAFF")).toMatchObject({ definition: 'CREATE SYNONYM "HR"."STAFF" FOR "HR"."EMPLOYEES"@FAR' });
    expect(objects.filter(({ kind }) => kind === "sequence").map(({ name }) => name)).toEqual(["FREE"]);
});
