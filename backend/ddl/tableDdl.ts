import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import type { Check, Column, ForeignKey, Index, ObjectName, Options, Table } from "../metaInfo/schemaModel.ts";

export type TableName = Pick<ObjectName, "schema" | "name">;

/** How an engine writes a table and each of its parts. */
export interface TableDdl {
    /** As written in CREATE TABLE and after ADD. */
    column(column: Column): string;
    /** A key or an exclusion, as written in CREATE TABLE and after ADD. */
    key(index: Index): string;
    foreignKey(key: ForeignKey): string;
    check(check: Check): string;
    /** The whole statement. */
    createIndex(table: TableName, index: Index): string;
    /** The CREATE TABLE alone, with everything that it can contain. */
    createTable(table: Table): string;
    /** What CREATE TABLE can't contain, or what must wait for other tables: indexes, constraints that refer to others, comments and switches. */
    indexes(table: Table): string[];
    constraints(table: Table): string[];
    settings(table: Table): string[];
}

/** A table that is there for itself, with all that belongs to it. */
export const wholeTable = (ddl: TableDdl, table: Table): string[] => [
    ddl.createTable(table),
    ...ddl.indexes(table),
    ...ddl.constraints(table),
    ...ddl.settings(table),
];

/** Indexes that are part of a table's own text. */
export const isKey = ({ role }: Index): boolean => role === "primary key" || role === "unique key" || role === "exclusion";

/** An option as the DDL writes it: " FILLFACTOR 70"; nothing where the object hasn't got it. */
export const optionText = (options: Options, name: string, written = name.toUpperCase()): string =>
    name in options ? ` ${written}${options[name] && ` ${options[name]}`}` : "";

/** The same for options whose value are words of the DDL, too: " DEFERRABLE INITIALLY DEFERRED". */
export const wordsText = (options: Options, name: string): string => optionText(options, name).toUpperCase();

export const namesInSql = (engine: EngineId, names: readonly string[]): string => names.map((name) => nameInSql(engine, name)).join(", ");

export const indented = (lines: readonly string[]): string => lines.map((line) => `    ${line}`).join(",\n");

/** "CONSTRAINT x " before a constraint. */
export const constraintName = (engine: EngineId, name: string): string => (name === "" ? "" : `CONSTRAINT ${nameInSql(engine, name)} `);

/** An expression in parentheses, unless the server wrote it with its own. */
export function enclosed(expression: string): string {
    let depth = 0;
    const code = expression.replaceAll(/'(?:[^'\\]|\\.|'')*'|"[^"]*"|`[^`]*`|\[[^\]]*\]/gs, (text) => "x".repeat(text.length));
    const end = [...code].findIndex((sign) => {
        depth += Number(sign === "(") - Number(sign === ")");
        return depth === 0;
    });
    return expression.startsWith("(") && end === [...code].length - 1 ? expression : `(${expression})`;
}

/** What every engine writes alike; their own words follow. */
export function foreignKeyText(engine: EngineId, key: ForeignKey): string {
    const { columns, targetSchema, targetTable, targetColumns, onDelete, onUpdate, options } = key;
    // The last column may have a period, which others must cover.
    const namesOf = (names: readonly string[]): string =>
        "period" in options
            ? `${namesInSql(engine, names.slice(0, -1))}, PERIOD ${namesInSql(engine, names.slice(-1))}`
            : namesInSql(engine, names);
    const target = `${pathInSql(engine, targetSchema, targetTable)}${targetColumns.length > 0 ? ` (${namesOf(targetColumns)})` : ""}`;
    const emptied = options["set columns"] && onDelete.startsWith("set") ? ` (${options["set columns"]})` : "";
    const actions = `${onDelete && ` ON DELETE ${onDelete.toUpperCase()}${emptied}`}${onUpdate && ` ON UPDATE ${onUpdate.toUpperCase()}`}`;
    return `FOREIGN KEY (${namesOf(columns)}) REFERENCES ${target}${wordsText(options, "match")}${actions}`;
}
