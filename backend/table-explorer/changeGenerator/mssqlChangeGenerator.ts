/*
 * Builds SQL Server's insert as a batch that also returns the key columns without a given value,
 * by way of a table variable.
 */
import { nameInSql } from "../../../language/sqlNames.ts";
import { inMemoryHint } from "../../mssqlQueries.ts";
import { givenValues, missingKey, type ChangeGenerator } from "./changeUtils.ts";

/** Otherwise the existing row would be taken for the new one. */
const refusesDuplicates =
    "; IF @@ROWCOUNT = 0 RAISERROR(N'A row with this key already exists, and the table ignores others (IGNORE_DUP_KEY).', 16, 1)";

export const mssqlChangeGenerator: ChangeGenerator = {
    insert(table, edit, write) {
        const { columns, names, values } = givenValues(table, edit, write);
        // In key order, as is the filtered key below, so `missing[at]` and the type at the same
        // index belong to one column.
        const missing = missingKey(table, edit);
        const given = names.length > 0 ? ` VALUES (${values.join(", ")})` : " DEFAULT VALUES";
        const list = names.length > 0 ? ` (${names.join(", ")})` : "";
        // If a table has triggers, SQL Server's OUTPUT clause requires INTO.
        const types = table.key
            .filter(({ name }) => missing.includes(nameInSql("mssql", name)))
            .map(({ type }, at) => `${missing[at]} ${type}`);
        const output = missing.length > 0 ? ` OUTPUT ${missing.map((name) => `inserted.${name}`).join(", ")} INTO @new` : "";
        const insert = `INSERT INTO ${table.path}${list}${output}${given}${table.ignoresDuplicates ? refusesDuplicates : ""}`;
        const told = output ? `DECLARE @new TABLE (${types.join(", ")}); ${insert}; SELECT * FROM @new` : insert;
        // `givenValues` has already refused computed columns, so a fixed column that is left
        // counts as an identity. A session can have IDENTITY_INSERT on for only one table, so the
        // batch ends by turning it off.
        const givesIdentity = columns.some(({ fixed }) => fixed);
        const identities = `SET IDENTITY_INSERT ${table.path.replace(inMemoryHint, "")}`;
        return givesIdentity ? `${identities} ON; ${told}; ${identities} OFF` : told;
    },
};
