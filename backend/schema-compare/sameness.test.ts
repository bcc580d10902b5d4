/*
 * Pins down, engine by engine, which differences between two versions of an object count as a
 * change. Small builders fill in everything that a case doesn't mention, so the stated difference
 * decides the result. The first group of cases passes such pairs to isSame. The last test also
 * compares the keys from keyOf, because MySQL servers differ in whether the case of a table's name
 * matters.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { describe as described, noOptions, type Column, type Index, type SchemaObject, type Table } from "../metaInfo/schemaModel.ts";
import { createSameness } from "./sameness.ts";
import { foldedTables } from "./schemaReading.ts";

const column = (name: string, type: string, more: Partial<Column> = {}): Column => ({
    name,
    type,
    nullable: true,
    value: { from: "nothing" },
    comment: "",
    options: noOptions,
    ...more,
});
/**
 * The flag named tells whether a user chose the name. Equal keys with different names are paired
 * only if at least one name isn't the user's: UQ__1 (false) matches UQ_A (true), but UQ_B and UQ_A
 * (both true) don't match.
 */
const key = (name: string, named: boolean, ...columns: string[]): Index => ({
    name,
    named,
    role: "unique key",
    options: noOptions,
    parts: columns.map((part) => ({ column: part, isExpression: false, descending: false, options: noOptions })),
});
/**
 * All tables are called t, which has no effect on the results, since isSame doesn't look at an
 * object's own name.
 */
const table = (columns: Column[], more: Partial<Table> = {}): Table => ({
    ...described("table", "", "t"),
    columns,
    indexes: [],
    foreignKeys: [],
    checks: [],
    ...more,
});
/**
 * Without further arguments, a check is unnamed and can pair with any check that has the same
 * expression and options.
 */
const check = (expression: string, name = "", named = false) => ({ name, named, expression, options: noOptions });
const view = (definition: string): SchemaObject => ({ ...described("view", "", "v"), columns: [], indexes: [], definition });
/**
 * Only the definition matters in these cases, because isSame doesn't compare the parameters and
 * the result type separately. The language must therefore be part of the text, where it decides
 * whether blanks in the body count.
 */
const routine = (definition: string): SchemaObject => ({
    ...described("function", "", "f"),
    parameters: [],
    returns: "integer",
    definition,
});
/**
 * The cases can share these columns, because the comparison sorts copies of the lists and leaves
 * the originals alone.
 */
const [a, b] = [column("a", "integer"), column("b", "text")];

// Many results depend on the engine. Swapped columns are equal in PostgreSQL, because both lists
// are sorted by name first, but MySQL keeps the order, so a is compared with b. In MySQL, int(11)
// is reduced to int, while int(5) unsigned zerofill keeps its width. A check in a column's options
// is skipped there as an option and compared as an unnamed check of the table, which lets it pair
// with CONSTRAINT_1.
test.each<[isSame: boolean, engine: EngineId, what: string, own: SchemaObject, other: SchemaObject]>([
    [true, "pgsql", "the order of columns that can't be moved", table([a, b]), table([b, a])],
    [false, "mysql", "the order of columns that can", table([a, b]), table([b, a])],
    [
        true,
        "pgsql",
        "the order of options",
        table([a], { options: { fillfactor: "70", unlogged: "" } }),
        table([a], { options: { unlogged: "", fillfactor: "70" } }),
    ],
    [
        true,
        "pgsql",
        "the parent's identity, which only new servers show in a partition",
        table([column("a", "integer", { options: { inherited: "" }, value: { from: "identity", always: true, options: noOptions } })], {
            options: { "partition of": "p" },
        }),
        table([column("a", "integer", { options: { inherited: "" } })], { options: { "partition of": "p" } }),
    ],
    [
        true,
        "mssql",
        "names that the server made up",
        table([a], { indexes: [key("UQ__1", false, "a")] }),
        table([a], { indexes: [key("UQ_A", true, "a")] }),
    ],
    [
        true,
        "mssql",
        "whether old rows have been checked",
        table([a], { checks: [{ ...check("a > 0"), options: { "not trusted": "" } }] }),
        table([a], { checks: [check("a > 0")] }),
    ],
    [
        false,
        "mssql",
        "the user's own names",
        table([a], { indexes: [key("UQ_B", true, "a")] }),
        table([a], { indexes: [key("UQ_A", true, "a")] }),
    ],
    [
        false,
        "mssql",
        "the order of a key's columns",
        table([a, b], { indexes: [key("", false, "a", "b")] }),
        table([a, b], { indexes: [key("", false, "b", "a")] }),
    ],
    [
        true,
        "sqlite",
        "blanks, remarks and letter case in a check",
        table([column("A", "INTEGER")], { checks: [check("a  > 0 /* more */")] }),
        table([column("a", "integer")], { checks: [check("A>0")] }),
    ],
    [false, "sqlite", "letter case in a text", table([a], { checks: [check("b <> 'X'")] }), table([a], { checks: [check("b <> 'x'")] })],
    [
        true,
        "mysql",
        "a check beside its column or behind them all",
        table([column("a", "int(11)", { options: { check: "`a` > 0" } })]),
        table([column("a", "int")], { checks: [check("`a` > 0", "CONSTRAINT_1")] }),
    ],
    [
        true,
        "mysql",
        "the old name of a character set",
        table([column("a", "text", { options: { collate: "utf8_general_ci" } })]),
        table([column("a", "text", { options: { collate: "utf8mb3_general_ci" } })]),
    ],
    [
        false,
        "mysql",
        "a width that zeros fill",
        table([column("a", "int(5) unsigned zerofill")]),
        table([column("a", "int(6) unsigned zerofill")]),
    ],
    [
        true,
        "mssql",
        "blanks and letter case in a view",
        view("CREATE VIEW v AS\r\n  SELECT A FROM [t]"),
        view("create or alter view v as select a from [t]"),
    ],
    [
        false,
        "mssql",
        "a remark in a view",
        view("CREATE VIEW v AS SELECT a -- all\nFROM t"),
        view("CREATE VIEW v AS SELECT a -- some\nFROM t"),
    ],
    [
        false,
        "mssql",
        "how far a remark goes",
        view("create view v as select a from t -- all\nwhere a is null"),
        view("create view v as select a from t -- all where a is null"),
    ],
    [
        false,
        "mysql",
        "the letter case of a name that may count",
        view("create view v as select a from T"),
        view("create view v as select a from t"),
    ],
    [true, "mysql", "that of a word", view("create view v as SELECT a FROM t"), view("create view v as select a from t")],
    [
        true,
        "pgsql",
        "blanks in a body of SQL",
        routine("CREATE FUNCTION f() RETURNS integer LANGUAGE sql AS $function$\n select 1 $function$"),
        routine("CREATE FUNCTION f() RETURNS integer LANGUAGE sql AS $function$select  1$function$"),
    ],
    [
        false,
        "pgsql",
        "those of another language",
        routine("CREATE FUNCTION f() RETURNS integer LANGUAGE plpython3u AS $function$if a:\n  b\n  c$function$"),
        routine("CREATE FUNCTION f() RETURNS integer LANGUAGE plpython3u AS $function$if a:\n  b\nc$function$"),
    ],
    [
        true,
        "oracle",
        "blanks, but not in a text",
        view("create view v as select q'[ a 'b ]' x from dual"),
        view("create view v as  select q'[ a 'b ]' x from dual"),
    ],
    [
        true,
        "oracle",
        "names in quotes that mean the same",
        view('create view v as select "X" from "T"'),
        view("create view v as select x from t"),
    ],
    [
        false,
        "oracle",
        "names in quotes that mean others",
        view('create view v as select "x" from t'),
        view("create view v as select x from t"),
    ],
    [
        true,
        "oracle",
        "a program that will be compiled when it is used",
        view("create view v as select 1 x from dual"),
        { ...view("create view v as select 1 x from dual"), options: { invalid: "" } },
    ],
    [
        false,
        "oracle",
        "blanks in a text",
        view("create view v as select q'[a 'b  c]' x from dual"),
        view("create view v as select q'[a 'b c]' x from dual"),
    ],
])("%s: %s, %s", (isSame, engine, _, own, other) => {
    // For SQL Server, names ignore case only if the collation of every schema contains _CI, so
    // both sides get one. MySQL looks for a different option, which is absent here, so T and t
    // remain different tables.
    const options = { collate: "Latin1_General_CI_AS" };
    expect(createSameness(engine, [{ options }, { options }]).isSame(own, other)).toBe(isSame);
});

test.each([true, false])("tables of MySQL have one name in any case if one server ignores it: %s", (isFolding) => {
    // For MySQL, one schema with the flag is enough, so only the first side ever gets it.
    const { keyOf, isSame } = createSameness("mysql", [{ options: isFolding ? { [foldedTables]: "" } : {} }, { options: {} }]);
    // The case differs both in the name and in the query. This covers two paths: keyOf folds the
    // name, while isSame has to fold the table's name inside the text.
    const [own, other] = ["Orders", "orders"].map((name) => ({ ...view(`select * from \`${name}\``), name }));
    expect([keyOf(own!) === keyOf(other!), isSame(own!, other!)]).toEqual([isFolding, isFolding]);
});
