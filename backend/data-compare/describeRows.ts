/*
 * Finds out which columns and which key a comparison can use for each set of rows. A table's
 * structure comes from the known tables or else from the catalog, while a query, or a name that
 * can't be read as a table, is described by the server. The sets are handled one after another in
 * a single session, and a failure takes the place of its own set's description. Tables that hold
 * the old rows of others are marked at the end, when all sets have been seen.
 */
import type { EngineId } from "../../language/engines.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import { historyColumns } from "../metaInfo/mysqlHistory.ts";
import { isComputed, objectKey, type Table } from "../metaInfo/schemaModel.ts";
import { readTable } from "../metaInfo/tableReader.ts";
import { hasDatabaseRight } from "../mssqlStateRights.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";
import { historyTable } from "../schema-compare/schemaReading.ts";
import { tableShape } from "../table-explorer/tableShape.ts";
import type { RowSet } from "./compareTypes.ts";
import type { DescribedRows } from "./requests.ts";
import { describingQuery, wholeQuery } from "./rowsQuery.ts";

/** Columns in which the database notes when a row has changed, or how often. They differ in every database. */
function changeMarks(engine: EngineId, table: Table): string[] {
    // Here, a mark is a column that counts as computed although it has no expression. Columns with
    // an expression stay in the comparison.
    if (engine === "mssql") {
        const marks = table.columns.filter((column) => column.value.from !== "expression" && isComputed(engine, column));
        return marks.map(({ name }) => name);
    }
    return engine === "mysql" ? (historyColumns(table) ?? []) : [];
}

/** The columns of which the login only sees masks. Before SQL Server 2022, this right can't be given for a single table or column. */
async function maskedColumns(ask: AskRows, { schema, name, columns }: Table): Promise<unknown[]> {
    // `HAS_PERMS_BY_NAME` returns NULL if the server doesn't know the right for columns.
    // `COALESCE` makes that 0, so that the right in the database decides alone.
    const text = `SELECT name FROM sys.masked_columns WHERE object_id = OBJECT_ID(@p1) AND is_masked = 1
        AND ${hasDatabaseRight("UNMASK")} = 0 AND COALESCE(HAS_PERMS_BY_NAME(@p1, 'OBJECT', 'UNMASK', name, 'COLUMN'), 0) = 0`;
    // The server is asked only if the structure shows a mask. Each row has one cell, so `flat`
    // turns the rows into a list of names.
    return columns.some(({ options }) => "masked with" in options)
        ? (await ask({ text, parameters: [pathInSql("mssql", schema, name)] })).flat()
        : [];
}

/**
 * Describes rows without a table structure by the columns of a query's result. That result names
 * no key, so the key stays empty.
 */
async function columnsOf(session: BackendSession, engine: EngineId, rows: RowSet, signal: AbortSignal): Promise<DescribedRows> {
    const { results } = await session.query(describingQuery(engine, wholeQuery(engine, rows)), { signal });
    const columns = results[0]?.columns ?? [];
    return { columns: columns.map(({ name, type }) => ({ name, type, isMasked: false })), key: [] };
}

/**
 * Returns the columns and the key of each set of rows. One that is missing doesn't stop the others. `known` tables aren't read from the
 * catalog.
 */
export async function describeRows(
    session: BackendSession,
    engine: EngineId,
    all: readonly RowSet[],
    known: readonly Table[],
    signal: AbortSignal,
): Promise<(DescribedRows | { failure: string })[]> {
    const ask: AskRows = (statement) => session.rows(statement, { signal });
    const described: (DescribedRows | { failure: string })[] = [];
    /** The tables in which SQL Server keeps the old rows of others. Nobody else can change them. */
    const histories = new Set<string>();
    // Collected before the loop, because a partition may come before the table that it belongs to.
    const asked = new Set(all.map((rows) => ("query" in rows ? "" : objectKey({ kind: "table", signature: "", ...rows }))));
    for (const rows of all) {
        const describe = async (): Promise<DescribedRows> => {
            const table =
                "query" in rows
                    ? undefined
                    : (known.find(({ schema, name }) => schema === rows.schema && name === rows.name)
                      ?? (await readTable(engine, ask, rows)));
            if (!table) {
                return columnsOf(session, engine, rows, signal);
            }
            // Noted as schema and name with a dot between them, the form in which the names are
            // compared at the end.
            histories.add(table.options[historyTable] ?? "");
            const columns = table.columns.map(({ name, type }): ResultColumn => ({ name, type, kind: "text" }));
            // The shape's key consists of positions in `columns`: 0 and 2 of id, name and region
            // stand for id and region. Change marks are then taken out of the key as well as out
            // of the columns.
            const shape = tableShape(engine, table, columns, [table], []);
            const marks = changeMarks(engine, table);
            const masked = await maskedColumns(ask, table);
            // A partition is marked only if the table above it was asked for, too, since that
            // table already contains its rows. Asked for alone, it counts as an ordinary table.
            return {
                columns: shape.columns
                    .filter(({ name }) => !marks.includes(name))
                    .map(({ name, type }) => ({ name, type, isMasked: masked.includes(name) })),
                key: shape.key.map((column) => columns[column]!.name).filter((name) => !marks.includes(name)),
                ...("partition of" in table.options && table.needs.some((key) => asked.has(key)) && { isPartition: true }),
            };
        };
        described.push(
            await describe().catch((error: Error) => {
                // Cancelling ends the whole request. Otherwise, each remaining set would be
                // reported as a failure of its own.
                signal.throwIfAborted();
                return { failure: error.message };
            }),
        );
    }
    // This has to wait for the end of the loop, since a history table may be listed before the
    // table whose old rows it keeps.
    return described.map((own, at) => {
        const rows = all[at]!;
        return "name" in rows && histories.has(`${rows.schema}.${rows.name}`) ? { ...own, isPartition: true } : own;
    });
}
