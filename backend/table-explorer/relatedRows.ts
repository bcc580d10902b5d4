import { withTimeLimit } from "../../desktop/timeLimit.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import type { Statement } from "../sessions/engineSession.ts";
import { shownText } from "../result-cache/sqliteTypeEncoding.ts";
import { columnValue } from "./columnValue.ts";
import { explorerProviders } from "./explorerProviders.ts";
import { filterSql } from "./filterSql.ts";
import type { KnownTable, OpenedTable } from "./openedTable.ts";
import { MOST_COUNTED, type ExplorerColumn, type ExplorerRelation, type RelatedCount, type TableShape } from "./requests.ts";

/** How long one table may be searched for related rows (ms). */
const searchTime = 2000;
/** The maximum length of a row's label, in characters. */
const longestLabel = 60;

/** SQLite's foreign keys may write column names in a different case. In other engines, a different case means a different column. */
const columnsNamed = ({ columns }: TableShape, names: readonly string[]): ExplorerColumn[] =>
    names.flatMap(
        (name) =>
            columns.find((column) => column.name === name)
            ?? columns.find((column) => column.name.toLowerCase() === name.toLowerCase())
            ?? [],
    );

/** Returns the labels of the rows that these values refer to. */
export async function labelsOf(
    { session, engine, shape, signal }: OpenedTable,
    { columns, targetSchema, targetTable, targetColumns, telling }: ExplorerRelation,
    given: readonly string[],
): Promise<[string, string][]> {
    const [column] = columnsNamed(shape, columns);
    if (!column || !telling || targetColumns.length !== 1 || given.length === 0) {
        return [];
    }
    const values = { parameters: [] };
    const [key, label] = [targetColumns[0]!, telling].map((name) => nameInSql(engine, name));
    const wanted = given.map((value) => explorerProviders[engine].value(column, columnValue(column, value), values));
    const text = `SELECT ${key}, ${label} FROM ${pathInSql(engine, targetSchema, targetTable)} WHERE ${key} IN (${wanted.join(", ")})`;
    // Labels are optional, so they must not block the tab's other queries for long.
    const rows = await session.rows({ text, ...values }, { signal: withTimeLimit(signal, searchTime) });
    return rows.flatMap(([value, label]) =>
        typeof label === "string" && label !== "" ? [[shownText(value!)!, label.slice(0, longestLabel)]] : [],
    );
}

/** The user can type more to find others. */
const mostChoices = 50;

/** Returns rows that a value of this column could refer to, sorted by label. */
export async function choicesOf(
    { session, engine, shape, signal }: OpenedTable,
    { columns, targetSchema, targetTable, targetColumns, telling }: ExplorerRelation,
    typed: string,
): Promise<[string, string][]> {
    const [column] = columnsNamed(shape, columns);
    if (!column || targetColumns.length !== 1) {
        return [];
    }
    const provider = explorerProviders[engine];
    const values = { parameters: [] };
    const key = nameInSql(engine, targetColumns[0]!);
    const label = nameInSql(engine, telling ?? targetColumns[0]!);
    const labelColumn: ExplorerColumn = telling === undefined ? column : { ...column, type: "text", kind: "text" };
    const contains = (name: string, of: ExplorerColumn): string =>
        filterSql(provider, name, of, { column: "", is: "contained", value: typed.trim() }, values);
    const where = typed.trim() === "" ? undefined : `${contains(label, labelColumn)} OR ${contains(key, column)}`;
    const select = label === key ? key : `${key}, ${label}`;
    const query = { select, from: pathInSql(engine, targetSchema, targetTable), where, order: label };
    const rows = await session.rows({ text: provider.first(query, mostChoices), ...values }, { signal });
    return rows.flatMap(([value, name]) => {
        const shown = shownText(value ?? null);
        return shown === null ? [] : [[shown, telling === undefined ? "" : (shownText(name ?? null) ?? "").slice(0, longestLabel)]];
    });
}

function countOf({ engine, shape }: KnownTable, row: readonly (string | null)[], relation: ExplorerRelation): Statement | undefined {
    const provider = explorerProviders[engine];
    const targets = columnsNamed(shape, relation.targetColumns);
    const values = { parameters: [] };
    const conditions = targets.map((column, at) => {
        const value = row[shape.columns.indexOf(column)];
        return typeof value === "string"
            ? `${nameInSql(engine, relation.columns[at]!)} = ${provider.value(column, columnValue(column, value), values)}`
            : undefined;
    });
    if (conditions.length === 0 || conditions.includes(undefined) || targets.length !== relation.columns.length) {
        return undefined;
    }
    const from = pathInSql(engine, relation.schema, relation.table);
    const found = provider.first({ select: "1 AS found", from, where: conditions.join(" AND ") }, MOST_COUNTED + 1);
    return { text: `SELECT COUNT(*) FROM (${found}) rows_found`, ...values };
}

/** Counts the rows that refer to this one, table by table. If a table takes too long, it is reported without a count. */
export async function countRelated(
    table: OpenedTable,
    row: readonly (string | null)[],
    told: (count: RelatedCount) => void,
): Promise<void> {
    const { session, shape, signal } = table;
    for (const [relation, by] of shape.referencedBy.entries()) {
        const statement = countOf(table, row, by);
        if (!statement) {
            told({ relation, rows: 0 });
            continue;
        }
        try {
            const [[rows] = []] = await session.rows(statement, { signal: withTimeLimit(signal, searchTime) });
            told({ relation, rows: Number(rows) });
        } catch {
            // A missing count is harmless. The login may have no right to read the table, for example.
            signal.throwIfAborted();
            told({ relation });
        }
    }
}
