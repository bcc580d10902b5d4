import { nameInSql } from "../../../language/sqlNames.ts";
import { givenValues, missingKey, type ChangeGenerator } from "./changeUtils.ts";

export const oracleChangeGenerator: ChangeGenerator = {
    insert(table, edit, write) {
        const { names, values } = givenValues(table, edit, write);
        // At least one column is required.
        const [list, given] = names.length > 0 ? [names, values] : [[nameInSql("oracle", table.columns[0]!.name)], ["DEFAULT"]];
        const insert = `INSERT INTO ${table.path} (${list.join(", ")}) VALUES (${given.join(", ")})`;
        const missing = missingKey(table, edit);
        return missing.length === 0
            ? insert
            : // A column with the name of a variable would take its place. Rows of an index-organized table have no plain ROWID.
              `DECLARE pelquin_place UROWID; pelquin_added SYS_REFCURSOR; BEGIN ${insert} RETURNING ROWID INTO pelquin_place; `
                  + `OPEN pelquin_added FOR SELECT ${missing.join(", ")} FROM ${table.path} WHERE ROWID = pelquin_place; `
                  + "DBMS_SQL.RETURN_RESULT(pelquin_added); END;";
    },
};
