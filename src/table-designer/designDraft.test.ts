/*
 * Tests the editing of a table design without a database or a window. Most tests turn the shared
 * `design` into a draft, edit it with functions that return another draft, and compare what
 * `designOf` makes of it with the expected table. The rest check the texts of cells, which must
 * give the same text again after being read, and the names that engines store. The fixture's keys,
 * index and check refer to its columns, so an edit of one column shows whether its dependents
 * follow.
 */
import { expect, test } from "vitest";
import type { TableDesign } from "../../backend/table-designer/designTypes.ts";
import { describe as described, noOptions, type Column, type ForeignKey, type Index } from "../../backend/metaInfo/schemaModel.ts";
import { defaultText, withDefault } from "./columnDefault.ts";
import {
    addPart,
    asNew,
    changeCount,
    changeOf,
    designOf,
    draftOf,
    dropPart,
    movePart,
    nameTable,
    rebase,
    setPart,
    undoRow,
    type Draft,
} from "./designDraft.ts";
import { sections } from "./sections.ts";
import { partsText, readParts, readTarget, targetText } from "./keyText.ts";
import { readName, splitOutside, storedName, writtenName } from "./writtenNames.ts";

/**
 * `was` is the name the column had when the table was read. It equals `name` here and stays behind
 * when the column is renamed.
 */
const column = (name: string, more: Partial<Column> = {}): Column & { was: string } => ({
    name,
    type: "integer",
    nullable: true,
    value: { from: "nothing" },
    comment: "",
    options: noOptions,
    ...more,
    was: name,
});
/**
 * Each further argument becomes a plain ascending part, not an expression.
 */
const index = (name: string, role: Index["role"], ...columns: string[]): Index => ({
    name,
    named: true,
    role,
    options: noOptions,
    parts: columns.map((own) => ({ column: own, isExpression: false, descending: false, options: noOptions })),
});
/**
 * Points to its own table, so renaming a column can affect both of its lists, and renaming the
 * table affects its target.
 */
const ownKey: ForeignKey = {
    name: "to_parent",
    named: true,
    options: noOptions,
    columns: ["parent"],
    targetSchema: "public",
    targetTable: "part",
    targetColumns: ["id"],
    onDelete: "cascade",
    onUpdate: "",
};
/**
 * `fax` is used by `by_name` alone and `parent` by the foreign key alone, while `id` is in the
 * primary key, the foreign key's target and the check.
 */
const design: TableDesign = {
    ...described("table", "public", "part"),
    columns: [column("id"), column("parent"), column("name", { type: "text" }), column("fax")],
    indexes: [index("part_pkey", "primary key", "id"), index("by_name", "index", "name", "fax")],
    foreignKeys: [ownKey],
    checks: [{ name: "positive", named: true, expression: "id > 0", options: noOptions }],
};
/**
 * A row's id is the name it was read with and survives renaming, so a column is still found by its
 * first name.
 */
const rename = (draft: Draft, id: string, name: string): Draft =>
    setPart(draft, "columns", id, { ...draft.columns.find((row) => row.id === id)!.now, name });
/**
 * Includes the dropped columns, which stay in the draft as rows.
 */
const names = (draft: Draft): string[] => draft.columns.map(({ now }) => now.name);

test("an untouched design is the table as it was read", () => {
    const draft = draftOf(design);
    expect(designOf(draft, "pgsql")).toEqual(design);
    expect(changeCount(draft)).toBe(0);
    // The window finds the chosen row of a section by its id.
    const ids = sections.keys.entries(draft).map(({ row }) => row.id);
    expect([...new Set(ids)]).toEqual(ids);
});

test("keys and indexes follow their columns' names, even when two change places", () => {
    // After the first step two columns are called `parent`. The second still finds the right one,
    // because it looks for the id.
    const draft = rename(rename(draftOf(design), "id", "parent"), "parent", "id");
    const { columns, indexes, foreignKeys } = designOf(draft, "pgsql");
    expect(columns.slice(0, 2).map(({ name, was }) => [name, was])).toEqual([
        ["parent", "id"],
        ["id", "parent"],
    ]);
    expect(indexes[0]!.parts[0]!.column).toBe("parent");
    expect(foreignKeys[0]).toMatchObject({ columns: ["id"], targetColumns: ["parent"] });
    // The index and the foreign key now name other columns, but only the two renamed columns count
    // as changes.
    expect(changeCount(draft)).toBe(2);
});

test("dropping or restoring a column does the same to its indexes", () => {
    const dropped = dropPart(draftOf(design), "columns", "fax");
    // `by_name` also uses `name`, yet losing `fax` is enough to drop the whole index.
    expect(designOf(dropped, "pgsql").indexes.map(({ name }) => name)).toEqual(["part_pkey"]);
    expect(changeOf(dropped, "indexes", dropped.indexes[1]!)).toBe("deleted");
    // The row with the id 1 is `by_name`. Undoing its deletion brings back `fax` as well, since
    // the complete design is compared.
    expect(designOf(undoRow(dropped, "indexes", "1"), "pgsql")).toEqual(design);
});

/**
 * Reads the value from the finished design, where references to columns have been turned back into
 * names.
 */
const expression = (draft: Draft): unknown => designOf(draft, "pgsql").columns.find(({ name }) => name === "total")!.value;

test("expressions follow their columns, even when another column takes the name", () => {
    const total = column("total", { value: { from: "expression", expression: "(id + fax)", stored: true } });
    const start = draftOf({ ...design, columns: [...design.columns, total] });
    // Replacing one name after the other in the text would give `(id + id)`. Both references must
    // be resolved at once.
    const swapped = rename(rename(start, "id", "fax"), "fax", "id");
    expect(expression(swapped)).toMatchObject({ expression: "(fax + id)" });
    const replaced = addPart(dropPart(start, "columns", "fax"), "columns", column("fax")).draft;
    // The expression keeps meaning the dropped column, which gets a name of its own to tell it
    // from the new `fax`.
    expect(expression(replaced)).toMatchObject({ expression: '(id + "fax (dropped)")' });
    // The typed name means the new column. When that is dropped, everything that uses it goes too.
    const { cells, entries } = sections.columns;
    const cell = cells("pgsql", replaced).find(({ title }) => title === "Default")!;
    const around = { draft: replaced, engine: "pgsql", tables: [] } as const;
    const typed = cell.write!(
        around,
        entries(replaced).find(({ row }) => row.id === "total")!,
        "as (id + fax) stored",
    );
    expect(expression(typed)).toMatchObject({ expression: "id + fax" });
    // The brackets tell the two expressions apart: the typed one has none, the one read with the
    // table has them. Dropping the new column therefore puts the former expression back.
    expect(expression(dropPart(typed, "columns", typed.columns.at(-1)!.id))).toMatchObject({ expression: "(id + fax)" });
});

test("a new table's foreign key to itself follows the table's name", () => {
    // Only the target's schema and table may change. The columns and the action on delete stay as
    // they were.
    const { foreignKeys } = designOf(nameTable(asNew(draftOf(design)), "shop", "piece"), "pgsql");
    expect(foreignKeys).toEqual([{ ...ownKey, targetSchema: "shop", targetTable: "piece" }]);
});

test("a moved column goes back to its place", () => {
    // The first move gives fax, id, parent, name, and the second puts `name` behind `fax`.
    const moved = movePart(movePart(draftOf(design), "columns", "fax", 0), "columns", "name", 1);
    expect(names(moved)).toEqual(["fax", "name", "id", "parent"]);
    expect(names(undoRow(undoRow(moved, "columns", "fax"), "columns", "name"))).toEqual(["id", "parent", "name", "fax"]);
    // A column back in its place must not be left marked as moved.
    expect(changeCount(undoRow(undoRow(moved, "columns", "fax"), "columns", "name"))).toBe(0);
});

test("changes are kept when someone else has changed the table", () => {
    // Three changes are made here: `fax` is dropped, `name` becomes `title`, and `email` is added.
    const renamed = rename(dropPart(draftOf(design), "columns", "fax"), "name", "title");
    const { draft: mine } = addPart(renamed, "columns", column("email"));
    // The renaming has been saved. Another user has added a column, changed the type of `name` and dropped `parent`.
    const theirs: TableDesign = {
        ...design,
        columns: [column("id"), column("seen"), column("title", { type: "varchar(9)" }), column("fax")],
        indexes: [index("part_pkey", "primary key", "id"), index("by_name", "index", "title", "fax")],
        foreignKeys: [],
    };
    // `title` exists in the new reading, so the renaming is no longer a change. `seen` appears as
    // an ordinary column, and `email` stays last.
    const both = rebase(mine, theirs, "pgsql");
    expect(names(both)).toEqual(["id", "seen", "title", "fax", "email"]);
    expect(both.columns.map((row) => changeOf(both, "columns", row))).toEqual([undefined, undefined, undefined, "deleted", "new"]);
    // Only the name was changed here, so the other user's type wins.
    expect(both.columns[2]!.now.type).toBe("varchar(9)");
    // The index is in the new reading, but it uses `fax`, which is still dropped here.
    expect(both.indexes.map((row) => changeOf(both, "indexes", row))).toEqual([undefined, "deleted"]);
    // A column that was changed here but dropped by another user is created again.
    const changed = setPart(draftOf(design), "columns", "parent", column("parent", { type: "bigint" }));
    expect(rebase(changed, theirs, "pgsql").columns.find(({ now }) => now.name === "parent")).toMatchObject({ now: { type: "bigint" } });
});

test("if only the first statements of a new table have run, the rest becomes a change", () => {
    // The table and its primary key exist, while the index, the foreign key and the check are
    // still missing. These are the three changes counted below.
    const created = { ...design, indexes: design.indexes.slice(0, 1), foreignKeys: [], checks: [] };
    const draft = rebase(asNew(draftOf(design)), created, "oracle", [{ sql: "CREATE TABLE part (...)", does: "add", about: "part" }]);
    expect(designOf(draft, "oracle")).toEqual(design);
    expect(changeCount(draft)).toBe(3);
});

test("the text of a cell can be typed back in", () => {
    const draft = draftOf(design);
    for (const name of ["plain", "First, last", 'a "b"', "x.y", "Größe", "(odd"]) {
        // Each name is written twice, so `First, last` must come back as two names and not as four
        // pieces. The comma inside the quotes may not separate.
        expect(splitOutside([name, name].map(writtenName).join(", "), ",").map(readName)).toEqual([name, name]);
    }
    for (const [engine, typed] of [
        ["pgsql", `name collate "My app".nocase desc, lower(name || 'a,b') text_pattern_ops nulls first, fax`],
        ["mysql", "name(10) desc, (lower(name)), fax"],
    ] as const) {
        const parts = readParts(draft, engine, [], typed);
        // Words behind a column, such as a collation or a length in brackets, don't make the part
        // an expression; a function call does.
        expect(parts.map(({ isExpression }) => isExpression)).toEqual([false, true, false]);
        expect(partsText(draft, engine, parts)).toBe(typed);
    }
    // A mistyped column must be refused and not be taken for an expression.
    expect(() => readParts(draft, "pgsql", [], "nam")).toThrow("This table has no column nam.");
    // The brackets within quoted names must not be mistaken for the list of columns, which may
    // also be missing.
    for (const target of ["part (id)", 'sales."Big (one)" (a, "b (c)")', "other"]) {
        expect(targetText(draft, readTarget(draft, target))).toBe(target);
    }
});

test.each([
    [
        "pgsql",
        "counts up from 100 by 5 unless given",
        { from: "identity", always: false, options: { "start with": "100", "increment by": "5" } },
    ],
    ["mssql", "counts up from 7", { from: "identity", always: true, options: { seed: "7" } }],
    ["sqlite", "as (a || ')') stored", { from: "expression", expression: "a || ')'", stored: true }],
    ["mysql", "as (a_stored)", { from: "expression", expression: "a_stored", stored: false }],
    ["oracle", "as (a + 1)", { from: "expression", expression: "a + 1", stored: false }],
    ["mysql", "now() on update now()", { from: "default", expression: "now()" }],
    ["mysql", "'paid on update it'", { from: "default", expression: "'paid on update it'" }],
    ["mysql", "", { from: "nothing" }],
] as const)("%s: a default of %j", (engine, text, value) => {
    // Starts from another default, so the text always differs and is really parsed, not answered
    // with the column as it was.
    const changed = withDefault(engine, column("x", { value: { from: "default", expression: "1" } }), text);
    expect(changed.value).toEqual(value);
    // The way back must give the typed text exactly, including `unless given` and `stored`.
    expect(defaultText(engine, changed)).toBe(text);
});

test("a date without quotes isn't taken for a subtraction", () => {
    // `toThrow` looks for a part of the message. SQL Server's suggestion has no hyphens.
    expect(() => withDefault("mssql", column("x"), "2027-01-31")).toThrow("Write '20270131'");
});

test.each([
    ["oracle", "orders", "ORDERS"],
    ["oracle", '"Orders"', "Orders"],
    ["oracle", "Order items", "Order items"],
    ["pgsql", "orders", "orders"],
] as const)("%s: a column typed as %s is stored as %s", (engine, typed, name) => {
    // Oracle's plain names are stored in capitals. Quotes keep the case and are removed, and a
    // name with a space is kept as typed.
    expect(storedName(engine, typed)).toBe(name);
});
