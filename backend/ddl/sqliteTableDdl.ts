import { nameInSql } from "../../language/sqlNames.ts";
import type { Column, Index, Table } from "../metaInfo/schemaModel.ts";
import { constraintName, enclosed, foreignKeyText, indented, isKey, optionText, wordsText, type TableDdl } from "./tableDdl.ts";

const name = (text: string): string => nameInSql("sqlite", text);

/** Defaults that need no parentheses: texts, numbers and words. */
const plainDefault = /^(?:x?'(?:[^']|'')*'|"(?:[^"]|"")*"|[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?|\w+)$/i;

/** `key` is the key that is part of the column's own definition. */
function columnText({ name: called, type, nullable, value, options }: Column, key?: Index): string {
    const conflict = wordsText(options, "on conflict");
    const isRowNumber = value.from === "identity";
    const constraint = ` ${constraintName("sqlite", key?.name ?? "")}`;
    let own = "";
    if (isRowNumber || key?.role === "primary key") {
        const order = key?.parts[0]!.descending ? " DESC" : "";
        own = `${constraint}PRIMARY KEY${order}${nullable ? conflict : ""}${isRowNumber ? optionText(value.options, "autoincrement") : ""}`;
    } else if (key) {
        own = `${constraint}UNIQUE${conflict}`;
    }
    let given = "";
    if (value.from === "default") {
        given = ` DEFAULT ${plainDefault.test(value.expression) ? value.expression : enclosed(value.expression)}`;
    } else if (value.from === "expression") {
        given = ` GENERATED ALWAYS AS ${enclosed(value.expression)} ${value.stored ? "STORED" : "VIRTUAL"}`;
    }
    return `${name(called)}${type && ` ${type}`}${own}${nullable ? "" : ` NOT NULL${conflict}`}${given}${optionText(options, "collate")}`;
}

const partsText = ({ parts }: Index): string =>
    parts
        .map(({ column, isExpression, descending, options }) => {
            const part = isExpression ? column : name(column);
            return `${part}${optionText(options, "collate")}${descending ? " DESC" : ""}`;
        })
        .join(", ");

/** Returns keys that would have another meaning as a table constraint, by their column. */
function ownKeys({ columns, indexes }: Table): Map<string, Index> {
    const byName = new Map(columns.map((column) => [column.name, column]));
    return new Map(
        indexes.flatMap((index) => {
            const [part, ...more] = index.parts;
            const column = part && more.length === 0 ? byName.get(part.column) : undefined;
            if (!isKey(index) || !column) {
                return [];
            }
            const isPrimary = index.role === "primary key";
            // As a table constraint, a descending key would get a separate index. In the column's definition, the column is the row id.
            const isOther = isPrimary && (part!.descending || column.value.from === "identity");
            const hasConflict = column.nullable && "on conflict" in column.options;
            return isOther || hasConflict ? [[column.name, index] as const] : [];
        }),
    );
}

/** Returns the text of a table. `noteOf` returns the comments on a column, and `behind` contains all other comments. */
export function sqliteTableText(table: Table, noteOf: (column: string) => string = () => "", behind = ""): string {
    const { options, columns, indexes, foreignKeys, checks } = table;
    const own = ownKeys(table);
    const inColumns = new Set(own.values());
    const inside = [
        ...columns.map((column) => columnText(column, own.get(column.name)) + noteOf(column.name)),
        ...indexes.filter((index) => isKey(index) && !inColumns.has(index)).map(sqliteTableDdl.key),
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
    check: ({ name: called, expression }) => `${constraintName("sqlite", called)}CHECK ${enclosed(expression)}`,
    createIndex: (table, index) =>
        `CREATE ${index.role === "unique index" ? "UNIQUE " : ""}INDEX ${name(index.name)} ON ${name(table.name)} (${partsText(index)})${optionText(index.options, "where")}`,
    createTable: (table) => table.options.definition || sqliteTableText(table),
    indexes: (table) => table.indexes.filter((index) => !isKey(index)).map((index) => sqliteTableDdl.createIndex(table, index)),
    constraints: () => [],
    settings: () => [],
};
