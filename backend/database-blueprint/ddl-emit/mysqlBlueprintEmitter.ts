/*
 * Produces the MySQL text of a blueprint: statements of objects, the frame around inserted rows,
 * and the statements before and after them. Each object goes through schemaDdl alone, which gives
 * one list per object in the given order.
 */
import { quoteBacktickIdentifier } from "../../data-compare/scriptGenerator.ts";
import { continueNumbers, sequenceOf } from "../../ddl/continueNumbers.ts";
import { schemaDdl } from "../../ddl/schemaDdl.ts";
import type { BlueprintEmitter } from "./blueprintEmitter.ts";

const name = quoteBacktickIdentifier;

/** Tables and views mean the same in every SQL mode that accepts them, and databases are built in the most permissive one. */
const plainMode = /^set sql_mode = (?:''|default)$/i;

export const mysqlBlueprintEmitter: BlueprintEmitter = {
    statements: (objects) =>
        objects.map((object) => {
            // An object with its own "sql mode" option keeps the statements that set the mode,
            // since its meaning can depend on it.
            const { statements } = schemaDdl("mysql", [object]);
            return "sql mode" in object.options ? statements : statements.filter((text) => !plainMode.test(text));
        }),
    upsert(table, columns, key) {
        const changed = columns.filter((column) => !key.includes(column));
        // ON DUPLICATE KEY UPDATE needs at least one assignment, so a table with only key columns
        // sets its first key column to the value it already has.
        const changes = (changed.length > 0 ? changed : key.slice(0, 1)).map((column) => `${name(column)} = VALUES(${name(column)})`);
        return {
            before: `INSERT INTO ${name(table.name)} (${columns.map(name).join(", ")}) VALUES`,
            after: key.length > 0 ? `ON DUPLICATE KEY UPDATE ${changes.join(", ")}` : "",
        };
    },
    // 0 is inserted as it is, and timestamps are in UTC.
    settings: ["SET time_zone = '+00:00', sql_mode = 'STRICT_ALL_TABLES,NO_AUTO_VALUE_ON_ZERO,ALLOW_INVALID_DATES'"],
    // Adding 0e0 makes the server calculate in double precision, because a FLOAT that is selected
    // directly is rounded to about six digits. The alias keeps the column's name.
    exactColumn: (column, type) => (/^float/i.test(type) ? `${name(column)} + 0e0 AS ${name(column)}` : name(column)),
    countOn: (table) =>
        table.columns.flatMap((column) => {
            const sequence = sequenceOf("mysql", name(table.name), column);
            return sequence === undefined ? [] : continueNumbers("mysql", sequence, name(table.name), name(column.name));
        }),
    empty: (table) => `DELETE FROM ${name(table.name)}`,
};
