import type { EngineId } from "../../../language/engines.ts";
import { nameInSql, pathInSql } from "../../../language/sqlNames.ts";
import { inMemoryHint } from "../../mssqlQueries.ts";
import { columnValue } from "../columnValue.ts";
import { refuseLoss } from "../refusedValues.ts";
import { explorerProviders } from "../explorerProviders.ts";
import type { KnownTable } from "../openedTable.ts";
import { FILE_VALUE, fixedColumns, type ExplorerColumn, type RowEdit } from "../requests.ts";
import type { ValueColumn } from "../tableExplorerProvider.ts";

/** Writes a value into a statement: as a parameter for the server, or as a literal for display. */
export type WriteValue = (column: ValueColumn, value: ReturnType<typeof columnValue>) => string;

/** A table with everything needed to write changes to it. */
export interface ChangedTable {
    engine: EngineId;
    name: string;
    /** May end with `inMemoryHint`. */
    path: string;
    columns: readonly ExplorerColumn[];
    key: readonly ExplorerColumn[];
    ignoresDuplicates?: boolean;
}

/** How an engine inserts a row and returns its key. */
export interface ChangeGenerator {
    insert(table: ChangedTable, edit: RowEdit, write: WriteValue): string;
    /** The query that returns the key after an insert, if the insert itself doesn't. */
    lastKey?: string;
}

export const changedTable = ({ engine, place, shape }: KnownTable): ChangedTable => ({
    engine,
    name: place.name,
    path: pathInSql(engine, place.schema, place.name) + (shape.isInMemory ? inMemoryHint : ""),
    columns: shape.columns,
    key: shape.key.map((column) => shape.columns[column]!),
    ignoresDuplicates: shape.ignoresDuplicates === true,
});

const columnOf = ({ columns }: ChangedTable, name: string): ExplorerColumn => {
    const column = columns.find((other) => other.name === name);
    if (!column) {
        throw new Error(`The column ${name} no longer exists. Refresh the table.`);
    }
    return column;
};

/** The path of the file whose bytes a column should get. */
export const fileOf = ({ kind }: ValueColumn, value: string | null): string | undefined =>
    kind === "binary" && value?.startsWith(FILE_VALUE) ? value.slice(FILE_VALUE.length) : undefined;

/** Text and binary columns can be empty. In all others, an empty text means NULL. */
function written(engine: EngineId, column: ExplorerColumn, value: string | null, write: WriteValue, storage?: string): string {
    const mayBeEmpty = ["text", "json", "xml", "binary"].includes(column.kind) || storage !== undefined;
    const typed: ValueColumn = { ...column, isAssigned: true, ...(storage !== undefined && { storage }) };
    const file = fileOf(column, value);
    if (file !== undefined) {
        // For display only. When the statement is executed, the bytes replace this text.
        return `/* all bytes of ${file.replaceAll("*/", "* /")} */`;
    }
    // SQL Server would read blanks as 0.
    if (value === null || (value.trim() === "" && !mayBeEmpty)) {
        return "NULL";
    }
    refuseLoss(engine, column, value);
    return write(typed, columnValue(typed, value));
}

/** The columns that get a value, and their values. */
export function givenValues(
    table: ChangedTable,
    { values }: RowEdit,
    write: WriteValue,
): { names: string[]; values: string[]; columns: ExplorerColumn[] } {
    const columns = Object.keys(values).map((name) => columnOf(table, name));
    const computed = columns.find(({ fixed }) => fixed === "computed");
    if (computed) {
        throw new Error(`${computed.name} can't be set: ${fixedColumns.computed}.`);
    }
    return {
        columns,
        names: columns.map(({ name }) => nameInSql(table.engine, name)),
        values: columns.map((column) => written(table.engine, column, values[column.name]!, write)),
    };
}

/** The key columns without a given value. */
export const missingKey = ({ engine, key }: ChangedTable, { values }: RowEdit): string[] =>
    key.filter(({ name }) => (values[name] ?? null) === null).map(({ name }) => nameInSql(engine, name));

/** The condition that identifies a row by its key. */
export function keyCondition({ engine, key }: ChangedTable, values: readonly (string | null)[], write: WriteValue): string {
    if (key.length === 0) {
        throw new Error("The table has no key, so rows can't be told apart.");
    }
    return key
        .map((column, at) => {
            const value = values[at] ?? null;
            if (value === null) {
                throw new Error(`${column.name} is NULL, so the row can't be told apart from others.`);
            }
            const name = nameInSql(engine, column.name);
            // Columns without a type store numbers and texts as they are, and a text never equals a number.
            if (engine === "sqlite" && column.type === "") {
                return `CAST(${name} AS TEXT) = ${write({ type: "TEXT", kind: "text" }, value)}`;
            }
            const shown = explorerProviders[engine].asShown?.(name, column) ?? { name, column };
            return `${shown.name} = ${write(shown.column, columnValue(shown.column, value))}`;
        })
        .join(" AND ");
}

export const deleteText = (table: ChangedTable, { key }: RowEdit, write: WriteValue): string =>
    `DELETE FROM ${table.path} WHERE ${keyCondition(table, key, write)}`;

/** `storage` is SQLite's storage class of the existing value. The new value should get the same one. */
export function updateText(
    table: ChangedTable,
    { key, values }: RowEdit,
    write: WriteValue,
    storage: ReadonlyMap<string, string> = new Map(),
): string {
    const changes = Object.entries(values).map(([name, value]) => {
        const column = columnOf(table, name);
        if (column.fixed) {
            throw new Error(`${name} can't be changed: ${fixedColumns[column.fixed]}.`);
        }
        return `${nameInSql(table.engine, name)} = ${written(table.engine, column, value, write, storage.get(name))}`;
    });
    return `UPDATE ${table.path} SET ${changes.join(", ")} WHERE ${keyCondition(table, key, write)}`;
}
