/*
 * Reads the example catalog into a schema, checks the objects found by name, then asks for the
 * current text of some of them through stubbed sessions. The second half ties both ways of reading
 * together: the text built from the whole catalog and the text read for one object have to agree.
 * The stubs choose their rows by fragments of the statement's text, so rewording a query can make
 * a stub give the wrong rows.
 */
import { expect, test } from "vitest";
import { exampleOracleCatalog } from "../../tools/exampleCatalogs.ts";
import { readCurrentText } from "./currentText.ts";
import { readOracleSchema } from "./oracleSchemaReader.ts";

/**
 * Plays a session with one disabled trigger. Statements that mention all_triggers get its status,
 * others get one source row with the type first and the text second, the order in which
 * readOracleText takes the cells.
 */
const disabledTrigger = async ({ text }: { text: string }) =>
    text.includes("all_triggers") ? [["DISABLED"]] : [["TRIGGER", "trigger emp_bi begin null; end;"]];

test("the structure of an Oracle schema", async () => {
    const { objects } = await readOracleSchema(exampleOracleCatalog);
    // Returns the first object with the name, whatever its kind, so it can't show that a name
    // occurs only once.
    const find = (name: string) => objects.find((object) => object.name === name);
    // Properties left out here aren't compared, but arrays must have the same length. An extra
    // column, index or check would therefore fail the test.
    expect(find("EMPLOYEES")).toMatchObject({
        comment: "who works here",
        columns: [
            { type: "NUMBER(10)", nullable: false, value: { from: "identity", always: false, options: { "on null": "" } } },
            { type: "VARCHAR2(100 CHAR)", comment: "in full", value: { from: "nothing" } },
            { type: "NUMBER", value: { from: "expression", expression: "ID*12", stored: false } },
            { type: "MDSYS.SDO_GEOMETRY", options: { invisible: "" } },
            // A default can't be removed, only set to NULL.
            { name: "BOSS", value: { from: "nothing" } },
        ],
        indexes: [
            {
                role: "index",
                parts: [
                    { column: 'UPPER("NAME")', isExpression: true },
                    { column: "BOSS", isExpression: false, descending: true },
                ],
            },
            { name: "EMP_PK", role: "primary key", parts: [{ column: "ID" }], options: { deferrable: "" } },
            // The server uses an index with more columns if there is one.
            { name: "EMP_NAME", role: "unique key", parts: [{ column: "NAME" }] },
            { name: "EMP_NAME_BOSS", role: "index", parts: [{ column: "NAME" }, { column: "BOSS" }] },
            { name: "EMP_OFF", role: "unique key", parts: [{ column: "BOSS" }], options: { disable: "", deferrable: "" } },
        ],
        foreignKeys: [
            {
                columns: ["BOSS"],
                targetTable: "EMPLOYEES",
                targetColumns: ["ID"],
                onDelete: "set null",
                options: { deferrable: "initially deferred", "enable novalidate": "" },
            },
        ],
        checks: [{ name: "LONG_NAME", expression: "length(name) > 1 -- as agreed\n", options: { disable: "" } }],
    });
    expect(find("PEOPLE")).toMatchObject({
        kind: "view",
        columns: [{ name: "NAME" }],
        needs: ['["table","HR","EMPLOYEES",""]'],
        definition: expect.stringContaining('"HR"."PEOPLE" ("NAME") BEQUEATH CURRENT_USER AS'),
    });
    // The table that holds the rows of a materialized view must not appear as a second object.
    expect(objects.filter(({ name }) => name === "SUMS").map(({ kind }) => kind)).toEqual(["materialized view"]);
    expect(find("SUMS")).toMatchObject({
        definition: expect.stringContaining('"SUMS" REFRESH COMPLETE NEXT sysdate + 1/24 ENABLE QUERY REWRITE AS'),
    });
    // The result type is read from the same rows as the parameters, and must not be listed as one
    // of them.
    expect(find("TAX")).toMatchObject({
        returns: "NUMBER",
        parameters: [{ name: "A", optional: true }],
        definition: expect.stringContaining("CREATE OR REPLACE function tax"),
    });
    expect(find("EMP_PKG")).toMatchObject({
        options: { invalid: "" },
        definition: expect.stringContaining("\n/\nCREATE OR REPLACE package body"),
    });
    // The server's current texts can also replace the existing objects.
    const current = {
        PEOPLE: [["select name from employees -- all", "N", "CURRENT_USER"]],
        EMP_PKG: [
            ["PACKAGE", "package emp_pkg is "],
            ["PACKAGE", "end;"],
            ["PACKAGE BODY", "package body emp_pkg is end;"],
        ],
    };
    // Each entry's rows answer whatever is not about columns, comments or triggers, so one stub
    // serves both the view and the package.
    for (const [name, rows] of Object.entries(current)) {
        const ask = async ({ text }: { text: string }) =>
            text.includes("all_tab_cols") ? [["NAME"]] : /all_triggers|comments/.test(text) ? [] : rows;
        const object = find(name)!;
        const created = "definition" in object ? object.definition : "";
        // Only the view's text differs between the two ways of reading. The package's text already
        // begins with CREATE OR REPLACE, so this replacement leaves it alone.
        expect(await readCurrentText("oracle", ask, object)).toBe(created.replace("CREATE VIEW", "CREATE OR REPLACE VIEW"));
    }
    expect(await readCurrentText("oracle", disabledTrigger, find("EMP_BI")!)).toBe(
        'CREATE OR REPLACE trigger emp_bi begin null; end;\n/\nALTER TRIGGER "HR"."EMP_BI" DISABLE',
    );
    // Replacing a view drops its comments and triggers.
    const answers = {
        all_tab_cols: [["A"]],
        all_col_comments: [[null, "all"]],
        "g.owner, g.trigger_name": [["HR", "EMP_BI"]],
        all_views: [["select 1 a from dual"]],
    };
    // The first fragment contained in the statement decides. Anything else goes to
    // disabledTrigger, which supplies the trigger's source and status when the view's text
    // includes it.
    const ask = async (statement: { text: string }) =>
        Object.entries(answers).find(([part]) => statement.text.includes(part))?.[1] ?? disabledTrigger(statement);
    expect(await readCurrentText("oracle", ask, find("PEOPLE")!)).toBe(
        `CREATE OR REPLACE VIEW "HR"."PEOPLE" ("A") AS\nselect 1 a from dual\n/\nCOMMENT ON TABLE HR.PEOPLE IS 'all'\n/\n${await readCurrentText("oracle", disabledTrigger, find("EMP_BI")!)}`,
    );
    expect(find("EMP_BI")).toMatchObject({ table: "EMPLOYEES", options: { enabled: "disable" } });
    // The name of the database link follows the quoted path without quotes.
    expect(find("STAFF")).toMatchObject({ definition: 'CREATE OR REPLACE SYNONYM "HR"."STAFF" FOR "HR"."EMPLOYEES"@FAR' });
    expect(objects.filter(({ kind }) => kind === "sequence").map(({ name }) => name)).toEqual(["FREE"]);
});
