/*
 * Checks how `splitDottedObjectName` takes apart names as users type them, including incomplete
 * ones. Each row lists only the properties that matter for it.
 */
import { expect, test } from "vitest";
import { splitDottedObjectName } from "./dottedObjectName.ts";

// Parts count from the right, so `a.b.c.d` gives the name `d`, the schema `c` and the database
// `b`, and drops `a`.
test.for([
    ["users", { name: "users", schema: undefined, database: undefined, quoted: false }],
    ["Public . Users", { name: "Users", schema: "Public", foldedName: "users", foldedSchema: "public" }],
    ['MyDb.Sales."Order Items"', { database: "MyDb", schema: "Sales", name: "Order Items", foldedDatabase: "mydb", quoted: true }],
    ["a.b.c.d", { database: "b", schema: "c", name: "d" }],
    ["s..t", { database: undefined, schema: "s", name: "t" }],
    // dots and quotes inside quotes are part of the name, spaces at its ends aren't
    ['"a.b"."c""d"', { schema: "a.b", name: 'c""d' }],
    ['" a "', { name: "a" }],
    // incomplete names
    ['s."t', { schema: "s", name: '"t', quoted: true }],
    ['""', { name: "", quoted: true }],
    ["", { name: "", schema: undefined, raw: "", quoted: false }],
] as const)("%s", ([text, parts]) => {
    // `toMatchObject` ignores properties that a row leaves out, but a listed `undefined` is
    // checked.
    expect(splitDottedObjectName(text)).toMatchObject(parts);
});
