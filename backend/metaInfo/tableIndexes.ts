/*
 * Asks the server for the current state of a table's indexes, such as their size or whether they
 * are disabled. Each supported engine pairs a statement with a function that converts one row of
 * its result. The rows are first turned into records of strings with lower-case names, so these
 * functions needn't care how a driver writes names or values.
 */
import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";
import { perTableQuery } from "../mssqlQueries.ts";
import { mysqlTableIndexesSql } from "../mysqlQueries.ts";
import { oracleTableIndexesSql } from "../oracleQueries.ts";
import { pgsqlTableIndexesSql } from "../pgsqlQueries.ts";
import type { QueryResult, Statement } from "../sessions/engineSession.ts";
import type { ObjectName } from "./schemaModel.ts";

/** The server's information about an index, besides its definition. */
export interface IndexState {
    name: string;
    /**
     * Only filled for PostgreSQL.
     */
    bytes?: number;
    /** The server's estimate of the number of different values. */
    values?: number;
    /** Why no query uses the index: "disabled", "unusable". */
    whyUnused?: string;
}

interface IndexQuestion {
    ask: (table: ObjectName) => Statement;
    /** Converts a row, whose column names are in lower case. */
    read: (row: Record<string, string>) => IndexState;
}

const questions = {
    mssql: {
        // The query takes schema and name as a single parameter, so both are quoted before they
        // are joined.
        ask: ({ schema, name }) => ({
            text: perTableQuery.indexes.text,
            parameters: [`${quotedName("mssql", schema)}.${quotedName("mssql", name)}`],
        }),
        // The flag may arrive as a number or as a boolean, which reads `1` or `true` as text.
        read: ({ name = "", is_disabled: isDisabled }) => ({ name, ...(/^(?:1|true)$/.test(isDisabled!) && { whyUnused: "disabled" }) }),
    },
    mysql: {
        ask: ({ name }) => ({ text: mysqlTableIndexesSql, parameters: [name] }),
        // A null has become an empty string and leaves the estimate out, while `0` is kept.
        read: ({ index_name: name = "", cardinality }) => ({ name, ...(cardinality && { values: Number(cardinality) }) }),
    },
    oracle: {
        ask: ({ name }) => ({ text: oracleTableIndexesSql, parameters: [name] }),
        read: ({ index_name: name = "", status = "" }) => ({ name, ...(status === "UNUSABLE" && { whyUnused: "unusable" }) }),
    },
    pgsql: {
        ask: ({ schema, name }) => ({ text: pgsqlTableIndexesSql, parameters: [schema, name] }),
        read: ({ name = "", size }) => ({ name, bytes: Number(size) }),
    },
} as const satisfies Partial<Record<EngineId, IndexQuestion>>;

/** Reads a table's current indexes. SQLite only has their definitions. */
export async function readTableIndexes(
    engine: EngineId,
    ask: (statement: Statement) => Promise<QueryResult>,
    table: ObjectName,
): Promise<IndexState[]> {
    const question: IndexQuestion | undefined = engine === "sqlite" ? undefined : questions[engine];
    // Nothing is sent to the session in this case.
    if (!question) {
        return [];
    }
    const { columns, rows } = await ask(question.ask(table));
    // A column `INDEX_NAME` is found as `index_name`, and null becomes an empty string.
    return rows.map((row) => question.read(Object.fromEntries(columns.map(({ name }, at) => [name.toLowerCase(), String(row[at] ?? "")]))));
}
