import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";
import type { AskRows, CatalogQuery } from "../catalogQuery.ts";
import { mssqlBulkTableQueries, mssqlQueries, perTableWithTargets } from "../mssqlQueries.ts";
import { mysqlPerTableQuery, mysqlQueries } from "../mysqlQueries.ts";
import { oraclePerTableQuery, oracleQueries } from "../oracleQueries.ts";
import { pgsqlPerTableQuery, pgsqlQueries } from "../pgsqlQueries.ts";
import { sqlitePerTableQuery, sqliteQueries } from "../sqliteQueries.ts";
import type { ObjectName, Table } from "./schemaModel.ts";
import { schemaReaders } from "./schemaReaders.ts";

type Named = Pick<ObjectName, "schema" | "name">;
type Queries = Record<string, CatalogQuery>;

interface TableQueries {
    /** All that the engine's reader asks. */
    all: Queries;
    /** What it needs of them for one table, by the same names. */
    own: Queries;
    /** Those that stay as they are; the others are left out. */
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
    oracle: { all: oracleQueries, own: oraclePerTableQuery, whole: ["database", "comments"], parameters: ({ name }) => [name] },
    pgsql: {
        all: pgsqlQueries,
        own: pgsqlPerTableQuery,
        whole: ["session", "database", "collations", "operatorClasses"],
        parameters: ({ schema, name }) => [schema, name],
    },
    sqlite: { all: sqliteQueries, own: sqlitePerTableQuery, whole: ["database"], parameters: ({ name }) => [name] },
} as const satisfies Record<EngineId, TableQueries>;

/** One table as the catalog has it now, without what it needs: a large database is read in seconds, a table in milliseconds. */
export async function readTable(engine: EngineId, ask: AskRows, table: Named): Promise<Table | undefined> {
    const { all, own, whole, parameters }: TableQueries = tableQueries[engine];
    const left = new Map(
        Object.entries(all)
            .filter(([name]) => !whole.includes(name))
            .map(([name, { text }]) => [text, own[name]?.text]),
    );
    const askLess: AskRows = async (statement) => {
        if (!left.has(statement.text)) {
            return ask(statement);
        }
        const text = left.get(statement.text);
        return text === undefined ? [] : ask({ text, parameters: parameters(table) });
    };
    const { objects } = await schemaReaders[engine](askLess);
    const tables = objects.filter((object): object is Table => object.kind === "table" && object.schema === table.schema);
    // A server may keep names in small letters only.
    const isSame = ({ name }: Table): boolean => engine === "mysql" && name.toLowerCase() === table.name.toLowerCase();
    return tables.find(({ name }) => name === table.name) ?? tables.find(isSame);
}
