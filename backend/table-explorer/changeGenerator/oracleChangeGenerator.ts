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
            : `DECLARE place ROWID; added SYS_REFCURSOR; BEGIN ${insert} RETURNING ROWID INTO place; `
                  + `OPEN added FOR SELECT ${missing.join(", ")} FROM ${table.path} WHERE ROWID = place; DBMS_SQL.RETURN_RESULT(added); END;`;
    },
};
