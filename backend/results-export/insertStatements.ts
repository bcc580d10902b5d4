import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { inUtf8 } from "../ddl/scriptText.ts";
import { bytesInSql } from "../binary-value/binaryValueSql.ts";
import { lettersGuard, oracleScriptStatement, stillExits } from "../binary-value/oracleScript.ts";
import { valueSql } from "../sqlValues.ts";
import type { TextResult, TextWriter } from "./textWriter.ts";

/** The most rows in one statement. SQL Server accepts 1000, and Oracle before version 23 only one. */
const mostRows: Record<EngineId, number> = { mssql: 500, mysql: 500, oracle: 1, pgsql: 500, sqlite: 500 };
/** In UTF-16 units. A new statement begins after this much text, which is well below the servers' limits. */
const enoughText = 500_000;

/** The table may be another one than that of the rows, and the server refuses the setting for a table without numbers of its own. */
const acceptNumbers = (table: string, setting: "ON" | "OFF"): string =>
    `IF OBJECTPROPERTY(OBJECT_ID(${textInSql("mssql", table)}), 'TableHasIdentity') = 1 SET IDENTITY_INSERT ${table} ${setting};\n`;

/**
 * Writes the rows as INSERT statements for `table`, whose name is used exactly as given. With `givesNumbers`, they have values for a column
 * that the server otherwise numbers itself. With `isFile`, the engine's own console reads them as UTF-8 or refuses them.
 */
export function insertStatements({ columns, engine }: TextResult, table: string, givesNumbers = false, isFile = false): TextWriter {
    // SQL Server accepts no values for a rowversion.
    const given = columns.flatMap((column, at) => (column.type === "rowversion" ? [] : { column, at }));
    const names = given.map(({ column }) => quotedName(engine, column.name)).join(", ");
    // SQL Server compiles everything up to a GO at once, and runs out of memory for very long scripts.
    const next = engine === "mssql" ? ";\nGO\n" : ";\n";
    const isSet = givesNumbers && engine === "mssql";
    const into = `INSERT INTO ${table} (${names})${givesNumbers && engine === "pgsql" ? " OVERRIDING SYSTEM VALUE" : ""} VALUES\n`;
    const guard = isFile ? lettersGuard() : () => "";
    let isGuarded = false;
    let rows = 0;
    let length = 0;
    return {
        // Otherwise Oracle's console would ask for a value at each "&".
        begin: engine === "oracle" ? "SET DEFINE OFF\n" : isSet ? acceptNumbers(table, "ON") : (isFile && inUtf8[engine]) || "",
        row(cells, before) {
            const written = given.map(({ column, at }) => {
                const value = cells[at]!;
                return engine === "oracle" && value instanceof Uint8Array ? bytesInSql(engine, value) : valueSql(engine, column, value);
            });
            const values = `(${written.join(", ")})`;
            if (engine === "oracle") {
                const check = guard(into + values);
                // This stays, because CONTINUE would also hide the failures of a script that runs this one.
                const ending = check && "WHENEVER SQLERROR EXIT FAILURE ROLLBACK\n";
                isGuarded ||= check !== "";
                return ending + check + oracleScriptStatement(into + values);
            }
            const isFirst = before === 0 || rows === mostRows[engine] || length > enoughText;
            rows = isFirst ? 1 : rows + 1;
            length = isFirst ? values.length : length + values.length;
            return isFirst ? `${before > 0 ? next : ""}${into}${values}` : `,\n${values}`;
        },
        end: (rows) =>
            (rows > 0 && engine !== "oracle" ? ";\n" : "") + (isSet ? acceptNumbers(table, "OFF") : "") + (isGuarded ? stillExits : ""),
    };
}
