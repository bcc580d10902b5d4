import type { EngineId } from "../../language/engines.ts";
import { isEnclosed } from "../../language/expressions.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import type { Check, Column, ForeignKey, Index, ObjectName, Options, Table } from "../metaInfo/schemaModel.ts";
import { beforeMore } from "./scriptText.ts";

export type TableName = Pick<ObjectName, "schema" | "name">;

/** How an engine writes a table and each of its parts. */
export interface TableDdl {
    /** As written in CREATE TABLE and after ADD. */
    column(column: Column): string;
    /** A key or an exclusion constraint, as written in CREATE TABLE and after ADD. */
    key(index: Index): string;
    foreignKey(key: ForeignKey): string;
    check(check: Check): string;
    /** Returns the complete statement. */
    createIndex(table: TableName, index: Index): string;
    /** Returns only the CREATE TABLE, with everything that it can contain. */
    createTable(table: Table): string;
    /**
     * Returns the statements for everything that CREATE TABLE can't contain, or that must wait for other tables: indexes, constraints that
     * refer to others, comments and disabled parts.
     */
    indexes(table: Table): string[];
    constraints(table: Table): string[];
    settings(table: Table): string[];
}

/** Returns the statements for a single table with everything that belongs to it. */
export const wholeTable = (ddl: TableDdl, table: Table): string[] => [
    ddl.createTable(table),
    ...ddl.indexes(table),
    ...ddl.constraints(table),
    ...ddl.settings(table),
];

/** Whether an index is part of the table's own definition. */
export const isKey = ({ role }: Index): boolean => role === "primary key" || role === "unique key" || role === "exclusion";

/** Returns an option as the DDL writes it, such as " FILLFACTOR 70", or an empty text if the object doesn't have it. */
export const optionText = (options: Options, name: string, written = name.toUpperCase()): string =>
    name in options ? ` ${written}${options[name] && ` ${options[name]}`}` : "";

/** Returns an option whose value also consists of keywords, such as " DEFERRABLE INITIALLY DEFERRED". */
export const wordsText = (options: Options, name: string): string => optionText(options, name).toUpperCase();

export const namesInSql = (engine: EngineId, names: readonly string[]): string => names.map((name) => nameInSql(engine, name)).join(", ");

export const indented = (lines: readonly string[]): string => lines.map((line) => `    ${line}`).join(",\n");

/** Returns "CONSTRAINT x " for the beginning of a constraint. */
export const constraintName = (engine: EngineId, name: string): string => (name === "" ? "" : `CONSTRAINT ${nameInSql(engine, name)} `);

/** Puts an expression in parentheses, unless the server already wrote it that way. */
export const enclosed = (engine: EngineId, expression: string): string =>
    isEnclosed(engine, expression) ? expression : `(${beforeMore(expression)})`;

/** Returns the part of a foreign key that all engines write the same way. Their own keywords follow. */
export function foreignKeyText(engine: EngineId, key: ForeignKey): string {
    const { columns, targetSchema, targetTable, targetColumns, onDelete, onUpdate, options } = key;
    // The last column may be a period that the other table must cover.
    const namesOf = (names: readonly string[]): string =>
        "period" in options
            ? `${namesInSql(engine, names.slice(0, -1))}, PERIOD ${namesInSql(engine, names.slice(-1))}`
            : namesInSql(engine, names);
    const target = `${pathInSql(engine, targetSchema, targetTable)}${targetColumns.length > 0 ? ` (${namesOf(targetColumns)})` : ""}`;
    const emptied = options["set columns"] && onDelete.startsWith("set") ? ` (${options["set columns"]})` : "";
    const actions = `${onDelete && ` ON DELETE ${onDelete.toUpperCase()}${emptied}`}${onUpdate && ` ON UPDATE ${onUpdate.toUpperCase()}`}`;
    return `FOREIGN KEY (${namesOf(columns)}) REFERENCES ${target}${wordsText(options, "match")}${actions}`;
}
