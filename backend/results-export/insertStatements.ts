import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";
import { valueSql } from "../sqlValues.ts";
import type { TextResult, TextWriter } from "./textWriter.ts";

/** How many rows go into one statement at most. SQL Server takes 1000, Oracle before version 23 only one. */
const mostRows: Record<EngineId, number> = { mssql: 500, mysql: 500, oracle: 1, pgsql: 500, sqlite: 500 };
/** After so much text (in UTF-16 units) the next statement begins: servers have limits, which are larger. */
const enoughText = 500_000;

/** The rows as statements that insert them into `table`, whose name is written as it is given. */
export function insertStatements({ columns, engine }: TextResult, table: string): TextWriter {
    const names = columns.map(({ name }) => quotedName(engine, name)).join(", ");
    let rows = 0;
    let length = 0;
    return {
        // In its console an "&" would ask for a value.
        begin: engine === "oracle" ? "SET DEFINE OFF\n" : "",
        row(cells, before) {
            const values = `(${cells.map((value, at) => valueSql(engine, columns[at]!, value)).join(", ")})`;
            const isFirst = before === 0 || rows === mostRows[engine] || length > enoughText;
            rows = isFirst ? 1 : rows + 1;
            length = isFirst ? values.length : length + values.length;
            return isFirst ? `${before > 0 ? ";\n" : ""}INSERT INTO ${table} (${names}) VALUES\n${values}` : `,\n${values}`;
        },
        end: (rows) => (rows > 0 ? ";\n" : ""),
    };
}
