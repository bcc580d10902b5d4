/*
 * Builds PostgreSQL's insert, which returns the whole key through RETURNING, including the values
 * that were given.
 */
import { nameInSql } from "../../../language/sqlNames.ts";
import { givenValues, type ChangeGenerator } from "./changeUtils.ts";

export const pgsqlChangeGenerator: ChangeGenerator = {
    insert(table, edit, write) {
        const { columns, names, values } = givenValues(table, edit, write);
        // Without this clause, PostgreSQL refuses a given value for an identity column that is
        // GENERATED ALWAYS.
        const overrides = columns.some(({ fixed }) => fixed) ? " OVERRIDING SYSTEM VALUE" : "";
        const given = names.length > 0 ? `(${names.join(", ")})${overrides} VALUES (${values.join(", ")})` : "DEFAULT VALUES";
        return `INSERT INTO ${table.path} ${given} RETURNING ${table.key.map(({ name }) => nameInSql("pgsql", name)).join(", ")}`;
    },
};
