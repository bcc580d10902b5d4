import { nameInSql } from "../../language/sqlNames.ts";
import { noOptions, type Column, type Index, type Table } from "../metaInfo/schemaModel.ts";
import { constraintName, enclosed, foreignKeyText, indented, isKey, optionText, wordsText, type TableDdl } from "./tableDdl.ts";

const name = (text: string): string => nameInSql("sqlite", text);

/** Defaults that need no parentheses: texts, numbers and words. */
const plainDefault = /^(?:x?'(?:[^']|'')*'|"(?:[^"]|"")*"|[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?|\w+)$/i;

/** `key` is the primary key if it is part of the column's own definition. */
function columnText({ name: called, type, nullable, value, options }: Column, key?: Index): string {
    const isRowNumber = value.from === "identity";
    let own = "";
    if (isRowNumber || key) {
        const order = key?.parts[0]!.descending ? " DESC" : "";
        const conflict = wordsText(key?.options ?? noOptions, "on conflict");
        own = ` ${constraintName("sqlite", key?.name ?? "")}PRIMARY KEY${order}${conflict}${isRowNumber ? optionText(value.options, "autoincrement") : ""}`;
    }
    let given = "";
    if (value.from === "default") {
        given = ` DEFAULT ${plainDefault.test(value.expression) ? value.expression : enclosed("sqlite", value.expression)}`;
    } else if (value.from === "expression") {
        given = ` GENERATED ALWAYS AS ${enclosed("sqlite", value.expression)} ${value.stored ? "STORED" : "VIRTUAL"}`;
    }
    return `${name(called)}${type && ` ${type}`}${own}${nullable ? "" : ` NOT NULL${wordsText(options, "on conflict")}`}${given}${optionText(options, "collate")}`;
}

const partsText = ({ parts }: Index): string =>
    parts
        .map(({ column, isExpression, descending, options }) => {
            const part = isExpression ? column : name(column);
            return `${part}${optionText(options, "collate")}${descending ? " DESC" : ""}`;
        })
        .join(", ");

/**
 * Returns a primary key that must be part of its column's definition: a descending one would make the column the row id if it was a constraint
 * of the table, and a column that counts up has no other place for AUTOINCREMENT.
 */
function ownKey({ columns, indexes }: Table): Index | undefined {
    const key = indexes.find(({ role }) => role === "primary key");
    const column = key?.parts.length === 1 ? columns.find(({ name }) => name === key.parts[0]!.column) : undefined;
    return column && (key!.parts[0]!.descending || column.value.from === "identity") ? key : undefined;
}

/** Returns the text of a table. `noteOf` returns the comments on a column, and `behind` contains all other comments. */
export function sqliteTableText(table: Table, noteOf: (column: string) => string = () => "", behind = ""): string {
    const { options, columns, indexes, foreignKeys, checks } = table;
    const own = ownKey(table);
    const inside = [
        ...columns.map((column) => columnText(column, own?.parts[0]!.column === column.name ? own : undefined) + noteOf(column.name)),
        ...indexes.filter((index) => isKey(index) && index !== own).map(sqliteTableDdl.key),
        ...checks.map(sqliteTableDdl.check),
        ...foreignKeys.map(sqliteTableDdl.foreignKey),
    ];
    const kinds = ["without rowid", "strict"].filter((word) => word in options).map((word) => word.toUpperCase());
    return `CREATE TABLE ${name(table.name)} (\n${indented(inside)}${behind}\n)${kinds.length > 0 ? ` ${kinds.join(", ")}` : ""}`;
}

export const sqliteTableDdl: TableDdl = {
    column: (column) => columnText(column),
    key: (index) =>
        `${constraintName("sqlite", index.name)}${index.role === "primary key" ? "PRIMARY KEY" : "UNIQUE"} (${partsText(index)})${wordsText(index.options, "on conflict")}`,
    foreignKey: (key) => `${constraintName("sqlite", key.name)}${foreignKeyText("sqlite", key)}${wordsText(key.options, "deferrable")}`,
    check: ({ name: called, expression }) => `${constraintName("sqlite", called)}CHECK ${enclosed("sqlite", expression)}`,
    createIndex: (table, index) =>
        `CREATE ${index.role === "unique index" ? "UNIQUE " : ""}INDEX ${name(index.name)} ON ${name(table.name)} (${partsText(index)})${optionText(index.options, "where")}`,
    createTable: (table) => table.options.definition || sqliteTableText(table),
    indexes: (table) => table.indexes.filter((index) => !isKey(index)).map((index) => sqliteTableDdl.createIndex(table, index)),
    constraints: () => [],
    settings: () => [],
};
