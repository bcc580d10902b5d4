/*
 * Checks which columns `tableShape` chooses to identify a row. Each case lists a table's indexes
 * and the expected key as positions in `columns`, so [2, 3] means `c` and `d`. The helpers fill in
 * whatever a case doesn't mention.
 */
import { expect, test } from "vitest";
import { noOptions, type Column, type Index, type Table } from "../metaInfo/schemaModel.ts";
import { tableShape } from "./tableShape.ts";

const column = (name: string, nullable = false): Column => ({
    name,
    type: "text",
    nullable,
    value: { from: "nothing" },
    comment: "",
    options: noOptions,
});
/**
 * `more` is spread last, so a case can replace the parts that were made from `columns`, for
 * example with a prefix or an expression.
 */
const index = (role: Index["role"], columns: string[], more: Partial<Index> = {}): Index => ({
    name: "i",
    named: true,
    role,
    options: noOptions,
    parts: columns.map((name) => ({ column: name, isExpression: false, descending: false, options: noOptions })),
    ...more,
});
const described = { schema: "", name: "t", signature: "", comment: "", options: noOptions, needs: [] };
/**
 * Only `a` may be NULL, so a unique index that contains it can't be a key.
 */
const columns = [column("a", true), column("b"), column("c"), column("d")];

test.each<[string, Index[], number[]]>([
    ["the primary key", [index("unique key", ["b"]), index("primary key", ["c", "d"])], [2, 3]],
    ["a unique key without NULLs, the shortest", [index("unique index", ["b", "c"]), index("unique key", ["d"])], [3]],
    // SQLite allows any number of rows with NULL here.
    ["no key that may contain NULL", [index("unique index", ["b", "a"])], []],
    ["no index on some of the rows", [index("unique index", ["b"], { options: { where: "c > 1" } })], []],
    [
        "no index on the beginning of a text",
        [index("unique key", ["b"], { parts: [{ ...index("index", ["b"]).parts[0]!, options: { length: "3" } }] })],
        [],
    ],
    [
        "no index on an expression",
        [index("unique index", ["b"], { parts: [{ ...index("index", ["b"]).parts[0]!, isExpression: true }] })],
        [],
    ],
    [
        "the key of an index without its included columns",
        [
            index("unique index", ["b"], {
                parts: [index("index", ["b"]).parts[0]!, { ...index("index", ["a"]).parts[0]!, options: { include: "" } }],
            }),
        ],
        [1],
    ],
    ["no ordinary index", [index("index", ["b"])], []],
    ["no disabled key", [index("primary key", ["b"], { options: { disable: "" } })], []],
])("a row is identified by %s", (_what, indexes, key) => {
    const table: Table = { ...described, kind: "table", columns, indexes, foreignKeys: [], checks: [] };
    // The rows have the same columns in the same order as the table, so no key column is missing
    // from them.
    const shown = columns.map(({ name }) => ({ name, type: "text", kind: "text" as const }));
    const shape = tableShape("pgsql", { schema: "", name: "t" }, shown, [table], []);
    expect(shape.key).toEqual(key);
    // There must be a reason exactly when there is no key. For [3] both sides are true, and for []
    // both are false.
    expect(shape.whyNoKey === undefined).toBe(key.length > 0);
});
