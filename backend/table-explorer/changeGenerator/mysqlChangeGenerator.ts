/*
 * Builds MySQL's insert, which returns no key itself, so `lastKey` asks the same session for the
 * generated number.
 */
import { givenValues, type ChangeGenerator } from "./changeUtils.ts";

export const mysqlChangeGenerator: ChangeGenerator = {
    insert(table, edit, write) {
        const { names, values } = givenValues(table, edit, write);
        return `INSERT INTO ${table.path} (${names.join(", ")}) VALUES (${values.join(", ")})`;
    },
    lastKey: "SELECT LAST_INSERT_ID()",
};
