/*
 * Checks the scripts that make a target schema like a source schema. Many tests build two schemas,
 * from the example catalogs or by hand, pass them through `compareSchemas` and `planChanges` with
 * a fake server, and look at the resulting statements. `planned` bundles these steps and demands
 * that nothing is left undone, so tests that expect leftovers or lacking objects call
 * `planChanges` themselves. The others stop earlier: they check how `inSchemaOf` fits a source to
 * its target, or which states the comparison gives.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { scriptMakers } from "../../language/scripts.ts";
import { exampleMssqlCatalog, exampleOracleCatalog } from "../../tools/exampleCatalogs.ts";
import { schemaDdl } from "../ddl/schemaDdl.ts";
import { hiddenCondition } from "../mssqlQueries.ts";
import { scriptText } from "../ddl/scriptText.ts";
import { describe, objectKey, type Column, type DatabaseSchema, type Routine, type SchemaObject } from "../metaInfo/schemaModel.ts";
import { schemaReaders } from "../metaInfo/schemaReaders.ts";
import type { Statement } from "../sessions/engineSession.ts";
import { planChanges } from "./changePlan.ts";
import { normalizeCompareOptions } from "./compareOptions.ts";
import { inSchemaOf } from "./inSchemaOf.ts";
import { compareSchemas } from "./schemaComparison.ts";
import { readSchema, unseenObjects } from "./schemaReading.ts";

const column = (name: string, type: string): Column => ({
    name,
    type,
    nullable: true,
    value: { from: "nothing" },
    comment: "",
    options: {},
});

/** One object of each kind, as a user might have changed it. */
function changed(object: SchemaObject, engine: EngineId): SchemaObject {
    // The comment changes for every kind, so that even objects without another change below are no
    // longer identical.
    const other = { ...object, comment: `${object.comment}, changed` };
    switch (other.kind) {
        // Covers several changes at once: a longer NAME column (a length of 50 becomes 60, and 100
        // becomes 200), a new column, another delete rule for the foreign keys and another
        // condition in the checks.
        case "table":
            return {
                ...other,
                columns: [
                    ...other.columns.map((own) =>
                        own.name.toUpperCase() === "NAME" ? { ...own, type: own.type.replace("100", "200").replace("50", "60") } : own,
                    ),
                    column("ADDED", engine === "mssql" ? "int" : "NUMBER(10)"),
                ],
                foreignKeys: other.foreignKeys.map((key) => ({ ...key, onDelete: "cascade" })),
                checks: other.checks.map((check) => ({ ...check, expression: `${check.expression} OR 1 = 1` })),
            };
        case "sequence":
            return { ...other, options: { ...other.options, "increment by": "7" } };
        case "type":
            return other;
        default:
            // Changes only the first match, which keeps the code valid: a 1 becomes 2, or `a;`
            // becomes `a + 1;`. An empty or absent definition stays as it is.
            return {
                ...other,
                definition: other.definition && other.definition.replace(/1|a;/, (found) => (found === "1" ? "2" : "a + 1;")),
            };
    }
}

/**
 * Returns the script that turns `target` into `source`, with every difference ticked. By default
 * the server answers each question with no rows; a test passes its own `ask` if the plan depends
 * on the answers.
 */
async function planned(
    engine: EngineId,
    target: DatabaseSchema,
    source: DatabaseSchema,
    ask: (statement: Statement) => Promise<string[][]> = async () => [],
): Promise<string> {
    const { objects, sameness } = await compareSchemas(engine, { schema: target }, { schema: source }, normalizeCompareOptions());
    // Unseen objects are left out like equal ones, because nothing is known about how they differ.
    const taken = new Set(objects.filter(({ state }) => state !== "equal" && state !== "unseen").map(({ key }) => key));
    // Without a difference the script would be empty, and a test that looks for errors would pass
    // without testing anything.
    expect(taken.size).toBeGreaterThan(0);
    const server = { ask, count: async () => 0 };
    const { steps, left } = await planChanges(engine, { target, source, sameness }, taken, server);
    // Whatever the plan can't do ends up in `left`, so a script only counts if this is empty.
    expect(left).toEqual([]);
    return scriptText(
        engine,
        steps.map(({ sql }) => sql),
    );
}

test.each([
    ["mssql", exampleMssqlCatalog],
    ["oracle", exampleOracleCatalog],
] as const)("scripts that make %s databases alike show no errors in our own editor", async (engine, catalog) => {
    const one = await schemaReaders[engine](catalog);
    const other = { ...one, objects: one.objects.map((object) => changed(object, engine)) };
    const none = { ...one, objects: [] };
    const makeScript = await scriptMakers[engine]();
    // The four pairs cover changing objects, changing them back, creating everything and dropping
    // everything.
    for (const [target, source] of [
        [one, other],
        [other, one],
        [none, one],
        [one, none],
    ] as const) {
        const script = await planned(engine, target, source);
        // `check` works in steps, and its result is the generator's return value, so it has to be
        // run until `done` before the errors can be read.
        const reading = makeScript(script).check();
        let found = reading.next();
        while (!found.done) {
            found = reading.next();
        }
        // Shows the 60 characters from each error's start, so that a failure tells which statement
        // is wrong.
        expect(found.value.errors.map(({ start, message }) => `${script.slice(start, start + 60)}: ${message}`)).toEqual([]);
    }
});

test("an object that isn't ticked stays out of the script, and missing objects are reported", async () => {
    const schema = await schemaReaders.mssql(exampleMssqlCatalog);
    const none = { ...schema, objects: [] };
    const { objects, sameness } = await compareSchemas("mssql", { schema: none }, { schema }, normalizeCompareOptions());
    const keyOf = (name: string): string => objects.find((object) => object.name === name)!.key;
    const server = { ask: async () => [], count: async () => 0 };
    // Only the view is ticked, although the target has neither its table nor its schema.
    const plan = await planChanges("mssql", { target: none, source: schema, sameness }, new Set([keyOf("Totals")]), server);
    expect(plan.steps.map(({ sql }) => sql)).toEqual(["CREATE VIEW sales.Totals AS SELECT 1 AS Total"]);
    // Both needs are reported by key, and neither is added to the steps.
    expect(plan.lacking).toEqual([
        { key: keyOf("Totals"), need: keyOf("Orders") },
        { key: keyOf("Totals"), need: keyOf("sales") },
    ]);
});

/**
 * Changes the type of one column that the view in the next test selects.
 */
const widened = (object: SchemaObject): SchemaObject =>
    object.kind === "table"
        ? { ...object, columns: object.columns.map((column) => (column.name === "Customer" ? { ...column, type: "bigint" } : column)) }
        : object;

test.each(["1", "0"])("a view of SQL Server that has to be recreated keeps the rights that the login can see: %s", async (seesAll) => {
    const schema = await schemaReaders.mssql(exampleMssqlCatalog);
    // SCHEMABINDING makes SQL Server refuse to change a column that the view uses. The view has to
    // be dropped first, and its rights are lost with it.
    const definition = "CREATE VIEW sales.Totals WITH SCHEMABINDING AS SELECT Customer FROM sales.Orders";
    const target = { ...schema, objects: schema.objects.map((object) => (object.name === "Totals" ? { ...object, definition } : object)) };
    const source = { ...target, objects: target.objects.map((object) => widened(object as SchemaObject)) };
    const right = "GRANT SELECT ON OBJECT::[sales].[Totals] TO [app]";
    const server = {
        // The fake server knows rights on two objects, and those on `dbo.Other` must not get into
        // the script. The answer to the query with `fn_my_permissions` is the parameter of the
        // test.
        ask: async ({ text }: Statement) =>
            text.includes("database_permissions")
                ? [
                      ["sales", "Totals", right],
                      ["dbo", "Other", "GRANT SELECT ON OBJECT::[dbo].[Other] TO [app]"],
                  ]
                : text.includes("fn_my_permissions")
                  ? [[seesAll]]
                  : [],
        count: async () => 0,
    };
    const { objects, sameness } = await compareSchemas(
        "mssql",
        { schema: target as DatabaseSchema },
        { schema: source },
        normalizeCompareOptions(),
    );
    const taken = new Set(objects.filter(({ state }) => state !== "equal").map(({ key }) => key));
    const { steps, left } = await planChanges("mssql", { target: target as DatabaseSchema, source, sameness }, taken, server);
    // Reversed, so that the last statement and the one before it are at hand, however many come
    // earlier.
    const [last, ...before] = steps.map(({ sql }) => sql).toReversed();
    // With the answer 1, the right is granted after the view is back. With 0, creating the view is
    // the last step, directly after the table's change, and no grant follows.
    expect([last, before[0]]).toEqual(seesAll === "1" ? [right, definition] : [definition, expect.stringContaining("ALTER TABLE")]);
    // With the answer 0, the plan has to report one thing that it couldn't do.
    expect(left.length).toBe(seesAll === "1" ? 0 : 1);
});

/**
 * `needs` holds the keys of the objects that the definition uses. It is empty by default, as if
 * the login couldn't see any dependencies.
 */
const procedure = (name: string, definition: string, needs: string[] = []): SchemaObject => ({
    ...describe("procedure", "dbo", name),
    parameters: [],
    returns: "",
    needs,
    definition,
});
/**
 * A table type, which SQL Server can't alter. Another column type means dropping and creating it.
 */
const idsType = (type: string): SchemaObject => ({
    ...describe("type", "dbo", "Ids"),
    body: { form: "composite", columns: [column("Id", type)] },
});
/**
 * A table with system versioning and its history table. Only the option of `Orders` connects the
 * two.
 */
const ordersAndHistory = (...columns: Column[]): SchemaObject[] =>
    ["Orders", "OrdersHistory"].map((name) => ({
        ...describe("table", "dbo", name, {
            options: name === "Orders" ? { "system_versioning history_table": "dbo.OrdersHistory" } : {},
        }),
        columns,
        indexes: [],
        foreignKeys: [],
        checks: [],
    }));
const salesOf = (...columns: Column[]): SchemaObject => ({
    ...describe("table", "dbo", "Sales"),
    columns,
    indexes: [],
    foreignKeys: [],
    checks: [],
});
const rate = (value: string): Routine => ({
    ...describe("function", "dbo", "Rate"),
    parameters: [],
    returns: "money",
    definition: `CREATE FUNCTION dbo.Rate() RETURNS money AS BEGIN RETURN ${value} END`,
});
/**
 * Bound to `Rate` by SCHEMABINDING, so `Rate` can't be altered while this function exists.
 */
const gross: Routine = {
    ...describe("function", "dbo", "Gross"),
    parameters: [],
    returns: "money",
    needs: [objectKey(rate(""))],
    definition: "CREATE FUNCTION dbo.Gross() RETURNS money WITH SCHEMABINDING AS BEGIN RETURN dbo.Rate() END",
};
/**
 * Bound to `Sales`, so the view has to go before its column can change.
 */
const ids: SchemaObject = {
    ...describe("view", "dbo", "Ids"),
    columns: [],
    indexes: [],
    needs: [objectKey(salesOf())],
    definition: "CREATE VIEW dbo.Ids WITH SCHEMABINDING AS SELECT Id FROM dbo.Sales",
};
/**
 * Has a parameter of the table type, which therefore can't be dropped while the procedure exists.
 */
const save = procedure("Store", "CREATE PROCEDURE dbo.Store @ids dbo.Ids READONLY AS RETURN", [objectKey(idsType("int"))]);

// Each case has a title, the objects of the target, those of the source, and the expected parts of
// the script in order. What blocks a change is dropped first and created again at the end with its
// old text. A function that fills a table is dropped because ALTER can't turn it into one that is
// a query. For the history table no statement is expected when a column is added, because SQL
// Server passes the column on.
test.each<[string, SchemaObject[], SchemaObject[], string[]]>([
    [
        "each changed procedure is a batch of its own",
        [procedure("A", "CREATE PROCEDURE dbo.A AS PRINT 1"), procedure("B", "CREATE PROCEDURE dbo.B AS PRINT 1")],
        [procedure("A", "CREATE PROCEDURE dbo.A AS RETURN"), procedure("B", "CREATE PROCEDURE dbo.B AS RETURN")],
        ["ALTER PROCEDURE dbo.A AS RETURN\nGO", "ALTER PROCEDURE dbo.B AS RETURN\nGO"],
    ],
    [
        "a table type is changed although a procedure uses it",
        [idsType("int"), save],
        [idsType("bigint"), save],
        [
            "DROP PROCEDURE dbo.Store\nGO",
            "DROP TYPE dbo.Ids\nGO",
            "CREATE TYPE dbo.Ids AS TABLE (\n    Id bigint NULL\n)\nGO",
            "CREATE PROCEDURE dbo.Store @ids dbo.Ids READONLY AS RETURN\nGO",
        ],
    ],
    [
        "a procedure may use a column that comes with it, even if the login can't see what it needs",
        [salesOf(column("Id", "int")), procedure("A", "CREATE PROCEDURE dbo.A AS PRINT 1")],
        [salesOf(column("Id", "int"), column("Total", "money")), procedure("A", "CREATE PROCEDURE dbo.A AS SELECT Total FROM dbo.Sales")],
        ["ALTER TABLE dbo.Sales ADD Total money NULL\nGO", "ALTER PROCEDURE dbo.A AS SELECT Total FROM dbo.Sales\nGO"],
    ],
    [
        "a function changes although another one is bound to it",
        [rate("0.19"), gross],
        [rate("0.2"), gross],
        ["DROP FUNCTION dbo.Gross\nGO", `${rate("0.2").definition.replace("CREATE", "ALTER")}\nGO`, `${gross.definition}\nGO`],
    ],
    [
        "a column begins to need a value although a view is bound to it",
        [salesOf(column("Id", "int")), ids],
        [salesOf({ ...column("Id", "int"), nullable: false }), ids],
        ["DROP VIEW dbo.Ids\nGO", "ALTER TABLE dbo.Sales ALTER COLUMN Id int NOT NULL\nGO", `${ids.definition}\nGO`],
    ],
    [
        "a function that fills a table becomes one that is a query",
        [{ ...gross, returns: "table", definition: "CREATE FUNCTION dbo.Gross() RETURNS @t TABLE (a int) AS BEGIN RETURN END" }],
        [{ ...gross, returns: "table", definition: "CREATE FUNCTION dbo.Gross() RETURNS TABLE AS RETURN SELECT 1 AS a" }],
        ["DROP FUNCTION dbo.Gross\nGO", "CREATE FUNCTION dbo.Gross() RETURNS TABLE AS RETURN SELECT 1 AS a\nGO"],
    ],
    [
        "a history table changes with its table",
        ordersAndHistory(column("Id", "int")),
        ordersAndHistory(column("Id", "int"), column("Total", "money")),
        ["ALTER TABLE dbo.Orders ADD Total money NULL;"],
    ],
    [
        "a history table can only be dropped when its table no longer uses it",
        ordersAndHistory(column("Id", "int")),
        [],
        ["ALTER TABLE dbo.Orders SET (SYSTEM_VERSIONING = OFF);", "DROP TABLE dbo.OrdersHistory;", "DROP TABLE dbo.Orders;"],
    ],
])("scripts for SQL Server: %s", async (_, target, source, script) => {
    // Only the properties around the objects come from the example; the objects are replaced by
    // those of the case.
    const schema = await schemaReaders.mssql(exampleMssqlCatalog);
    // Statements are separated by a blank line. A GO stays attached to its statement, so the
    // expected texts also fix where batches end.
    expect((await planned("mssql", { ...schema, objects: target }, { ...schema, objects: source })).split("\n\n")).toEqual(script);
});

// Only a `*` that stands for columns in the view's own list makes it outdated. The third query has
// a multiplication, a COUNT(*) and a `*` inside EXISTS, none of which changes the view's columns.
test.each([
    ["SELECT *, 2 AS Two FROM dbo.Sales", true],
    ["SELECT s.* FROM dbo.Sales AS s", true],
    ["SELECT Id, (Id + 1) * 2 AS More, COUNT(*) AS Number FROM dbo.Sales WHERE EXISTS (SELECT * FROM dbo.Sales) GROUP BY Id", false],
])("a view of SQL Server keeps the names of columns from when it was created: %s", async (query, isOutdated) => {
    const schema = await schemaReaders.mssql(exampleMssqlCatalog);
    const needs = [objectKey(salesOf())];
    const view = { ...describe("view", "dbo", "All"), columns: [], indexes: [], needs, definition: `CREATE VIEW dbo.All AS ${query}` };
    // The target's table has only `Id`, and the source puts `Total` before it. The view is the
    // same on both sides, so the comparison alone gives no reason to touch it.
    const [target, source] = [[column("Id", "int")], [column("Total", "money"), column("Id", "int")]].map((columns) => ({
        ...schema,
        objects: [salesOf(...columns), view],
    })) as [DatabaseSchema, DatabaseSchema];
    const { sameness } = await compareSchemas("mssql", { schema: target }, { schema: source }, normalizeCompareOptions());
    const server = { ask: async () => [], count: async () => 0 };
    // Only the table is ticked. The hint about the view has to come from the plan.
    const { left } = await planChanges("mssql", { target, source, sameness }, new Set([sameness.keyOf(salesOf())]), server);
    expect(left.map(({ why }) => why.includes("sp_refreshview"))).toEqual(isOutdated ? [true] : []);
});

test("tables of SQL Server stay as they are stored, and new ones only name file groups that exist", async () => {
    const schema = await schemaReaders.mssql(exampleMssqlCatalog);
    // Returns the example with the indexes of its tables stored in `place`, or without any place
    // if none is given. Partitioning is removed in both cases, and the other options stay.
    const storedIn = (place?: string): DatabaseSchema => ({
        ...schema,
        objects: schema.objects.map((object) =>
            object.kind === "table"
                ? {
                      ...object,
                      indexes: object.indexes.map((index) => {
                          const { on: _on, "partitioned by": _by, ...options } = index.options;
                          return { ...index, options: { ...options, ...(place !== undefined && { on: place }) } };
                      }),
                  }
                : object,
        ),
    });
    // The example with another fill factor and another compression, which are also matters of
    // storage.
    const emptier = JSON.parse(
        JSON.stringify(schema).replaceAll('"fillfactor":"80"', '"fillfactor":"50"').replaceAll('"PAGE"', '"ROW"'),
    ) as DatabaseSchema;
    // The tables exist in the target, so its file group, fill factor and compression replace those
    // of the source. No difference in storage remains to be scripted.
    expect(inSchemaOf(storedIn("FAST"), emptier)).toEqual(storedIn("FAST"));
    // The target has no tables to go by. File groups and partitioning are dropped, because they
    // might not exist there, but the fill factor and compression of the source are kept.
    expect(inSchemaOf({ ...schema, objects: [] }, schema)).toEqual(storedIn());
});

test("a SQL Server column with a collation of its own equals one whose database has this collation", async () => {
    const source = await schemaReaders.mssql(exampleMssqlCatalog);
    const collate = "Latin1_General_BIN2";
    // Removes the collation from the first column that names it. The database's own option then
    // says the same.
    const objects = JSON.parse(JSON.stringify(source.objects).replace(`"collate":"${collate}",`, "")) as SchemaObject[];
    const target = { ...source, options: { collate }, objects };
    // Makes sure that the text was found. If the example changed, the checks below would otherwise
    // compare identical objects.
    expect(objects).not.toEqual(source.objects);
    // Works in both directions: the result has the objects as the first schema writes them, with
    // the collation named or left out, and the options of the second.
    expect(inSchemaOf(target, source)).toEqual({ ...target, options: source.options });
    expect(inSchemaOf(source, target)).toEqual({ ...source, options: target.options });
});

/** The database with another type in the column that has the type nvarchar(50). */
const ofType = (type: string, { objects, ...database }: DatabaseSchema): DatabaseSchema => ({
    ...database,
    objects: JSON.parse(JSON.stringify(objects).replace('"type":"nvarchar(50)"', `"type":"${type}"`)) as SchemaObject[],
});

test("defaults, checks and formulas that a SQL Server login can't read count as equal, and are left out of scripts", async () => {
    const schema = await schemaReaders.mssql(exampleMssqlCatalog);
    // Imitates a login without the right to see definitions. SQL Server keeps these expressions in
    // parentheses, so each value that starts with one is replaced, by the marker if the query
    // itself contains it and by null otherwise.
    const hidden = await schemaReaders.mssql(async (statement) => {
        const shown = statement.text.includes(hiddenCondition) ? hiddenCondition : null;
        const rows = await exampleMssqlCatalog(statement);
        return rows.map((row) => row.map((value) => (String(value).startsWith("(") ? shown : value)));
    });
    // The same column with a type of the user's and with a built-in type. The side with the
    // built-in type is marked below as one where types can't be seen.
    const [typed, untyped] = [ofType("[dbo].[Email]", schema), ofType("nvarchar(200)", schema)];
    for (const [target, source] of [
        [schema, hidden],
        [hidden, schema],
        [typed, { ...untyped, options: { ...schema.options, [unseenObjects]: "type" } }],
        [{ ...untyped, options: { ...schema.options, [unseenObjects]: "type" } }, typed],
    ] as const) {
        // The source is first fitted to the target, and then both sides are compared.
        const sides = [{ schema: target }, { schema: inSchemaOf(target, source) }] as const;
        const { objects } = await compareSchemas("mssql", ...sides, normalizeCompareOptions());
        // Each pair is tested in both directions, so it doesn't matter which side can't see the
        // text. Only tables are checked.
        expect(objects.filter(({ kind, state }) => kind === "table" && state !== "equal")).toEqual([]);
    }
    expect(
        JSON.stringify(hidden.objects).match(/"from":"(?:default|expression)","expression":""/g),
        "still known to be there",
    ).toHaveLength(2);
    // A script made from the hidden objects must not contain a DEFAULT, a CHECK or a formula
    // without its text. `missing` has to say what was left out.
    const { statements, missing } = schemaDdl("mssql", hidden.objects);
    expect(statements.filter((text) => /DEFAULT|CHECK \(| AS \(/.test(text))).toEqual([]);
    expect(missing[0]).toContain("doesn't show them");
});

/**
 * An object type with its body in one definition, separated by a slash on its own line as in
 * Oracle's scripts. Either part can be varied alone.
 */
const rowType = (columns: string, body = ""): DatabaseSchema => {
    const definition = `CREATE OR REPLACE type "HR".t_row as object (${columns});\n/\nCREATE OR REPLACE type body t_row as ${body}end;`;
    const type = { ...describe("type", "HR", "T_ROW"), body: { form: "other", definition } } as const;
    return { engine: "oracle", version: "19", options: {}, objects: [type] };
};

test("Oracle changes a type although other types use it", async () => {
    // The attribute differs, so both parts are expected. Oracle refuses to replace a type that
    // other types or tables depend on unless FORCE is given, and FORCE has to come before `as
    // object`.
    const script = await planned("oracle", rowType("a number"), rowType("b number"));
    expect(script).toContain('type "HR".t_row FORCE as object (b number)');
    expect(script).toContain("type body t_row as end");
    // Otherwise, everything that uses the type would have to be compiled again.
    const other = await planned("oracle", rowType("a number"), rowType("a number", "member procedure p is begin null; end; "));
    // Only the body differs here, so the first part must not be in the script.
    expect(other).toContain("type body t_row as member procedure");
    expect(other).not.toContain("as object");
});

/**
 * A view with a comment and any number of INSTEAD OF triggers, which belong to the view through
 * `table` and `signature`.
 */
const viewWith = (query: string, ...triggers: string[]): DatabaseSchema => {
    const view = { ...describe("view", "HR", "V", { comment: "all" }), columns: [], indexes: [], definition: `CREATE VIEW V AS ${query}` };
    const own = triggers.map((name) => ({
        ...describe("trigger", "HR", name, { signature: "V" }),
        table: "V",
        definition: `CREATE OR REPLACE trigger ${name} instead of insert on v begin null; end;`,
    }));
    return { engine: "oracle", version: "19", options: {}, objects: [view, ...own] };
};

test("a view that Oracle replaces gets its comment and triggers back, except for those that are dropped", async () => {
    // Only the query differs and `OLD` is missing in the source. `KEPT` and the comment are the
    // same on both sides, but have to be in the script nevertheless.
    const script = await planned("oracle", viewWith("SELECT 1 A FROM DUAL", "KEPT", "OLD"), viewWith("SELECT 2 A FROM DUAL", "KEPT"));
    // Picks out the start of each statement, so the order is tested without the full texts. The
    // dropped trigger goes first, and `KEPT` can only be created once the new view is there.
    expect(script.match(/DROP TRIGGER [\w.]+|REPLACE \w+ \w+|COMMENT.*(?=;)/g)).toEqual([
        "DROP TRIGGER HR.OLD",
        "REPLACE VIEW V",
        "REPLACE trigger KEPT",
        "COMMENT ON TABLE HR.V IS 'all'",
    ]);
});

/**
 * Each text becomes one part of the package, so a single text gives a package without a body.
 */
const viewAndPackage = (comment: string, ...texts: string[]): DatabaseSchema => {
    const columns = [{ ...column("A", "NUMBER"), comment }];
    const view = { ...describe("view", "HR", "V"), columns, indexes: [], definition: "CREATE VIEW V AS SELECT 1 A FROM DUAL" };
    const parts = texts.map((text) => `CREATE OR REPLACE ${text} end;`).join("\n/\n");
    return { engine: "oracle", version: "19", options: {}, objects: [view, { ...describe("package", "HR", "P"), definition: parts }] };
};

test("Oracle changes the comments of a view's columns, and drops the body of a package", async () => {
    const target = viewAndPackage("old", "package p is", "package body p is");
    const script = await planned("oracle", target, viewAndPackage("new", "package p is"));
    // The view isn't replaced for the comment of a column, and the package's unchanged
    // specification isn't repeated.
    expect(script).toBe("DROP PACKAGE BODY HR.P;\n\nCOMMENT ON COLUMN HR.V.A IS 'new';");
});

test("a materialized view that Oracle must create again keeps the rights that others have on it", async () => {
    // Rows with the object, the right, who has it, and whether they may pass it on. The row of
    // `OTHER` must not lead to a GRANT.
    const rights = [
        ["OTHER", "SELECT", "APP", "NO"],
        ["SUMS", "SELECT", "APP", "YES"],
        ["SUMS", "SELECT", "PUBLIC", "NO"],
    ];
    // Two versions of the view that differ only in the selected value. The definition says `S`
    // while the object is called `SUMS`, which shows that DROP and GRANT use the object's name and
    // CREATE uses the text as it is.
    const [target, source] = ["1", "2"].map((value): DatabaseSchema => {
        const definition = `CREATE MATERIALIZED VIEW S AS SELECT ${value} A FROM DUAL`;
        const view = { ...describe("materialized view", "HR", "SUMS"), columns: [], indexes: [], definition };
        return { engine: "oracle", version: "19", options: {}, objects: [view] };
    });
    const script = await planned("oracle", target!, source!, async ({ text }) => (text.includes("all_tab_privs") ? rights : []));
    // The YES becomes WITH GRANT OPTION. The empty text at the end is what follows the last
    // semicolon.
    expect(script.split(/;\s*/)).toEqual([
        "DROP MATERIALIZED VIEW HR.SUMS",
        "CREATE MATERIALIZED VIEW S AS SELECT 2 A FROM DUAL",
        "GRANT SELECT ON HR.SUMS TO APP WITH GRANT OPTION",
        "GRANT SELECT ON HR.SUMS TO PUBLIC",
        "",
    ]);
});

/** The same objects in the schema of another login. */
const exampleOf = (owner: string): Promise<DatabaseSchema> =>
    schemaReaders.oracle(async (statement) => {
        const rows = await exampleOracleCatalog(statement);
        // A value that is exactly HR becomes the new owner. Inside longer texts, the table behind
        // `from employees` gets the owner in front and an alias, so that the code also names the
        // schema.
        return rows.map((row) =>
            row.map((value) => (value === "HR" ? owner : String(value ?? "").replace("from employees", `from ${owner}.employees hr`))),
        );
    });

test("the schemas of two Oracle logins can be equal, although their names differ", async () => {
    const [target, hr] = await Promise.all([exampleOf("HR_TEST"), exampleOf("HR")]);
    const statesWith = async (source: DatabaseSchema): Promise<string[]> => {
        const { objects } = await compareSchemas("oracle", { schema: target }, { schema: source }, normalizeCompareOptions());
        return [...new Set(objects.map(({ state }) => state))];
    };
    // The trigger has no text.
    expect(await statesWith(inSchemaOf(target, hr))).toEqual(["equal", "unseen"]);
    // Fitting doesn't need objects in the target. The properties that remain are enough to
    // translate the owner's name.
    expect(inSchemaOf({ ...target, objects: [] }, hr).objects).toEqual(target.objects);
});

// `rights` are the privileges that the fake server reports for the session. The rows for package
// bodies are always held back, and the tables are removed after reading, so only the privileges
// can tell whether something is missing or merely invisible.
test("what an Oracle login can't see in another schema isn't taken for missing, and a package isn't compared without its body", async () => {
    const target = await exampleOf("HR");
    const statesWith = async (...rights: string[]): Promise<string[]> => {
        const { schema } = await readSchema(
            "oracle",
            async (statement) =>
                statement.text.includes("session_privs")
                    ? ["other", ...rights].map((right) => [right])
                    : (await exampleOracleCatalog(statement)).filter((row) => !row.includes("PACKAGE BODY")),
            () => {},
        );
        const source = { ...schema, objects: schema.objects.filter(({ kind }) => kind !== "table") };
        const { objects } = await compareSchemas("oracle", { schema: target }, { schema: source }, normalizeCompareOptions());
        // Limited to one table and one package, so each expected list has two states in that
        // order.
        return objects.filter(({ name }) => name === "EMPLOYEES" || name === "EMP_PKG").map(({ state }) => state);
    };
    // Without the privileges, neither the missing table nor the missing body proves anything.
    expect(await statesWith()).toEqual(["unseen", "unseen"]);
    // With them, the login would have seen both. The table therefore exists only in the target,
    // and the package really lacks its body.
    expect(await statesWith("SELECT ANY TABLE", "DEBUG ANY PROCEDURE")).toEqual(["extra", "different"]);
});
