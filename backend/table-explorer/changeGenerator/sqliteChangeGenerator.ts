/*
 * Builds SQLite's insert, which returns the whole key in the same statement.
 */
import { nameInSql } from "../../../language/sqlNames.ts";
import { givenValues, type ChangeGenerator } from "./changeUtils.ts";

export const sqliteChangeGenerator: ChangeGenerator = {
    insert(table, edit, write) {
        const { names, values } = givenValues(table, edit, write);
        // SQLite's grammar has no empty column list, so a row without given values needs DEFAULT
        // VALUES.
        const given = names.length > 0 ? `(${names.join(", ")}) VALUES (${values.join(", ")})` : "DEFAULT VALUES";
        return `INSERT INTO ${table.path} ${given} RETURNING ${table.key.map(({ name }) => nameInSql("sqlite", name)).join(", ")}`;
    },
};
