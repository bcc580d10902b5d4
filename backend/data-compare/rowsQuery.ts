import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { wordsIn } from "../../language/reader/index.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import type { Statement } from "../sessions/engineSession.ts";
import type { RowSet } from "./compareTypes.ts";
import type { ExactColumn } from "./exactColumn.ts";
import { ownForm, type ValueForm } from "./valueForm.ts";

/** A key column of one side. */
export interface KeyColumn {
    name: string;
    type: CanonicalType;
    form: ValueForm;
    mayBeNull: boolean;
}

/** Sorts texts by their UTF-8 bytes, whatever the column's own collation. */
export const bytesOf: Record<EngineId, (name: string) => string> = {
    pgsql: (name) => `${name}::text COLLATE "C"`,
    mysql: (name) => `CAST(CONVERT(${name} USING utf8mb4) AS BINARY)`,
    sqlite: (name) => `${name} COLLATE BINARY`,
    mssql: (name) => `CAST(${name} AS nvarchar(4000)) COLLATE Latin1_General_100_BIN2`,
    oracle: (name) => `NLSSORT(${name}, 'NLS_SORT=BINARY')`,
};

/** MariaDB and SQL Server compare the last parts of a UUID first. */
const uuidOrder: Partial<Record<EngineId, (name: string) => string>> = {
    mysql: (name) => `CAST(${name} AS CHAR)`,
    mssql: (name) => `CAST(${name} AS char(36))`,
};

/** Engines that sort NULLs last by default. */
const nullsLast: ReadonlySet<EngineId> = new Set(["pgsql", "oracle"]);

/** Queries for columns that can't be NULL. Their order needn't say where NULLs come, so the server can use an index. */
export const neverNull: Partial<Record<EngineId, (table: { schema: string; name: string }) => Statement>> = {
    pgsql: ({ schema, name }) => ({
        text: "select attname from pg_attribute where attrelid = $1::regclass and attnotnull",
        parameters: [pathInSql("pgsql", schema, name)],
    }),
    oracle: ({ schema, name }) => ({
        text: "select column_name from all_tab_columns where owner = :1 and table_name = :2 and nullable = 'N'",
        parameters: [schema, name],
    }),
};

/** Returns undefined if the server can't sort by value. */
function orderOf(engine: EngineId, { name, type, form, mayBeNull }: KeyColumn): string | undefined {
    const written = nameInSql(engine, name);
    const own = ownForm(type);
    const ending = mayBeNull && nullsLast.has(engine) ? " NULLS FIRST" : "";
    if (own === "uuid" || form === "uuid") {
        return own === "uuid" ? (uuidOrder[engine]?.(written) ?? written) + ending : undefined;
    }
    if (form === "text" || form === "json") {
        return bytesOf[engine](written) + ending;
    }
    return own === form ? written + ending : undefined;
}

/** SQL Server only accepts ORDER BY in a subquery if the number of rows is limited. */
function limitOf(engine: EngineId, query: string): string {
    const words = engine === "mssql" ? wordsIn(query, engine).flatMap(({ key, depth }) => (depth === 0 ? key : [])) : [];
    return words.includes("ORDER") && !words.some((word) => /^(?:TOP|OFFSET|FOR)$/.test(word)) ? "OFFSET 0 ROWS" : "";
}

/**
 * Selects from a user's query, without semicolons at its end. The line break keeps a comment there from hiding the bracket. SQL Server refuses
 * WITH inside the brackets, so it comes first.
 */
function selectFrom(engine: EngineId, query: string, what: string): string {
    const words = wordsIn(query, engine);
    const last = words.findLastIndex(({ key }) => key !== ";");
    const hasWith = engine === "mssql" && words.find(({ key }) => key !== ";")?.key === "WITH";
    const start = (hasWith && words.find(({ key, depth }) => key === "SELECT" && depth === 0)?.start) || 0;
    const own = query.slice(start, words[last + 1]?.start).trimEnd();
    const source = `(${own}\n${limitOf(engine, own)}) ${engine === "oracle" ? "" : "AS "}compared`;
    return `${query.slice(0, start)}SELECT ${what} FROM ${source}`;
}

export const wholeQuery = (engine: EngineId, rows: RowSet): string =>
    "query" in rows ? rows.query : `SELECT * FROM ${pathInSql(engine, rows.schema, rows.name)}`;

/** Returns no rows, only the columns. */
export const describingQuery = (engine: EngineId, query: string): string => `${selectFrom(engine, query, "*")} WHERE 1 = 0`;

interface RowsQuery {
    text: string;
    isSorted: boolean;
}

/** The end of a query that sorts rows by their key. Undefined if the server can't sort that way. */
export function orderingBy(engine: EngineId, key: readonly KeyColumn[]): string | undefined {
    const order = key.map((column) => orderOf(engine, column));
    return order.includes(undefined) ? undefined : order.length > 0 ? ` ORDER BY ${order.join(", ")}` : "";
}

/** Selects all rows, in the order of their key if the server can sort that way. */
export function rowsQuery(
    engine: EngineId,
    rows: RowSet,
    columns: readonly string[],
    key: readonly KeyColumn[],
    /** See `onlyOwnRows`. */
    only = "",
    exact: readonly (ExactColumn | undefined)[] = [],
): RowsQuery {
    const names = columns
        .map((column, at) => {
            const name = nameInSql(engine, column);
            return exact[at] ? `${exact[at].asked(name)} AS ${name}` : name;
        })
        .join(", ");
    const selected =
        "query" in rows
            ? selectFrom(engine, rows.query, names)
            : `SELECT ${names} FROM ${only}${pathInSql(engine, rows.schema, rows.name)}`;
    const ordering = orderingBy(engine, key);
    return { text: `${selected}${ordering ?? ""}`, isSorted: ordering !== undefined };
}
