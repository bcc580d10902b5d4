import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";
import { perTableQuery } from "../mssqlQueries.ts";
import { mysqlTableIndexesSql } from "../mysqlQueries.ts";
import { oracleTableIndexesSql } from "../oracleQueries.ts";
import { pgsqlTableIndexesSql } from "../pgsqlQueries.ts";
import type { QueryResult, Statement } from "../sessions/engineSession.ts";
import type { ObjectName } from "./schemaModel.ts";

/** What a server tells of an index beside its definition. */
export interface IndexState {
    name: string;
    bytes?: number;
    /** How many different values it has, as the server estimates. */
    values?: number;
    /** Why no query uses it: "disabled", "unusable". */
    whyUnused?: string;
}

interface IndexQuestion {
    ask: (table: ObjectName) => Statement;
    /** Takes a row by the names of its columns, which are in small letters. */
    read: (row: Record<string, string>) => IndexState;
}

const questions = {
    mssql: {
        ask: ({ schema, name }) => ({
            text: perTableQuery.indexes.text,
            parameters: [`${quotedName("mssql", schema)}.${quotedName("mssql", name)}`],
        }),
        read: ({ name = "", is_disabled: isDisabled }) => ({ name, ...(/^(?:1|true)$/.test(isDisabled!) && { whyUnused: "disabled" }) }),
    },
    mysql: {
        ask: ({ name }) => ({ text: mysqlTableIndexesSql, parameters: [name] }),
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

/** Reads a table's indexes as they are just now. SQLite knows nothing of them but their definitions. */
export async function readTableIndexes(
    engine: EngineId,
    ask: (statement: Statement) => Promise<QueryResult>,
    table: ObjectName,
): Promise<IndexState[]> {
    const question: IndexQuestion | undefined = engine === "sqlite" ? undefined : questions[engine];
    if (!question) {
        return [];
    }
    const { columns, rows } = await ask(question.ask(table));
    return rows.map((row) => question.read(Object.fromEntries(columns.map(({ name }, at) => [name.toLowerCase(), String(row[at] ?? "")]))));
}
