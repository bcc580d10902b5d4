import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";
import type { AskRows, CatalogQuery } from "../catalogQuery.ts";
import { mssqlBulkTableQueries, mssqlQueries, perTableWithTargets } from "../mssqlQueries.ts";
import { mysqlPerTableQuery, mysqlQueries } from "../mysqlQueries.ts";
import { oraclePerTableQuery, oracleQueries } from "../oracleQueries.ts";
import { pgsqlPerTableQuery, pgsqlQueries } from "../pgsqlQueries.ts";
import { sqlitePerTableQuery, sqliteQueries } from "../sqliteQueries.ts";
import type { Cell, Statement } from "../sessions/engineSession.ts";
import type { ObjectName, SchemaObject, Table } from "./schemaModel.ts";
import { schemaReaders } from "./schemaReaders.ts";

type Named = Pick<ObjectName, "schema" | "name">;
type Queries = Record<string, CatalogQuery>;

interface TableQueries {
    /** All queries of the engine's reader. */
    all: Queries;
    /** The queries that read a single table, by the same names. */
    own: Queries;
    /** Queries that are used unchanged. All others are left out. */
    whole: readonly string[];
    parameters: (table: Named) => string[];
}

const tableQueries = {
    mssql: {
        all: { ...mssqlQueries, ...mssqlBulkTableQueries },
        own: perTableWithTargets,
        whole: ["database", "names", "comments"],
        parameters: ({ schema, name }) => [`${quotedName("mssql", schema)}.${quotedName("mssql", name)}`],
    },
    mysql: { all: mysqlQueries, own: mysqlPerTableQuery, whole: ["database"], parameters: ({ name }) => [name] },
    oracle: { all: oracleQueries, own: oraclePerTableQuery, whole: ["database"], parameters: ({ name }) => [name] },
    pgsql: {
        all: pgsqlQueries,
        own: pgsqlPerTableQuery,
        whole: ["database", "collations", "operatorClasses"],
        parameters: ({ schema, name }) => [schema, name],
    },
    sqlite: { all: sqliteQueries, own: sqlitePerTableQuery, whole: ["database"], parameters: ({ name }) => [name] },
} as const satisfies Record<EngineId, TableQueries>;

/**
 * Answers the reader's queries for one table, or for all tables if none is given. Everything else is left out. If the session can do that,
 * everything about a table is asked at once.
 */
function askLess(engine: EngineId, ask: AskRows, table?: Named): AskRows {
    const { all, own, whole, parameters }: TableQueries = tableQueries[engine];
    /** What is asked in place of each of the reader's queries. */
    const asked = new Map<string, Statement>();
    for (const [name, { text }] of Object.entries(all)) {
        const ownText = own[name]?.text;
        if (whole.includes(name) || (ownText !== undefined && !table)) {
            asked.set(text, { text });
        } else if (ownText !== undefined) {
            asked.set(text, { text: ownText, parameters: parameters(table!) });
        }
    }
    const queries = new Set(Object.values(all).map(({ text }) => text));
    const texts = [...asked.keys()];
    let answers: Promise<Cell[][][]> | undefined;
    return async (statement) => {
        const instead = asked.get(statement.text);
        if (!instead) {
            return queries.has(statement.text) ? [] : ask(statement);
        }
        if (!table || !ask.together) {
            return ask({ ...statement, ...instead });
        }
        const [first, ...others] = asked.values();
        answers ??= ask.together([{ ...statement, ...first }, ...others]);
        return (await answers)[texts.indexOf(statement.text)]!;
    };
}

function tableIn(engine: EngineId, objects: readonly SchemaObject[], table: Named): Table | undefined {
    // The first table of an Oracle schema is designed before the schema's name is known.
    const isIn = ({ schema }: SchemaObject): boolean => schema === table.schema || (engine === "oracle" && table.schema === "");
    const tables = objects.filter((object): object is Table => object.kind === "table" && isIn(object));
    // A server may store names in lower case only.
    const isSame = ({ name }: Table): boolean => engine === "mysql" && name.toLowerCase() === table.name.toLowerCase();
    return tables.find(({ name }) => name === table.name) ?? tables.find(isSame);
}

/** Reads the current definition of one table, without its needs. A large database takes seconds, and a table takes milliseconds. */
export async function readTable(engine: EngineId, ask: AskRows, table: Named): Promise<Table | undefined> {
    const { objects } = await schemaReaders[engine](askLess(engine, ask, table));
    return tableIn(engine, objects, table);
}

/** For more tables than this, reading all tables of the database needs fewer round trips. */
const fewTables = 4;

/** Reads several tables in the same way. The definition of a table that doesn't exist is undefined. */
export async function readTables(engine: EngineId, ask: AskRows, tables: readonly Named[]): Promise<(Table | undefined)[]> {
    if (tables.length > fewTables) {
        const { objects } = await schemaReaders[engine](askLess(engine, ask));
        return tables.map((table) => tableIn(engine, objects, table));
    }
    const found: (Table | undefined)[] = [];
    for (const table of tables) {
        found.push(await readTable(engine, ask, table));
    }
    return found;
}
