/*
 * Writes the Oracle text of tables and their parts. The text of a column, key or check goes inside
 * the parentheses of createTable, while indexes, foreign keys, comments and the read-only state
 * become statements of their own that need the finished table. All of them share the helpers that
 * quote names, list index parts and add the state of a constraint.
 */
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import type { Column, Index, Options } from "../metaInfo/schemaModel.ts";
import {
    constraintName,
    enclosed,
    foreignKeyText,
    indented,
    isKey,
    optionText,
    wordsText,
    type TableDdl,
    type TableName,
} from "./tableDdl.ts";

const name = (text: string): string => nameInSql("oracle", text);
const path = (table: TableName): string => pathInSql("oracle", table.schema, table.name);

/** The server makes up the others each time. */
const ownName = (part: { name: string; named: boolean }): string => (part.named ? constraintName("oracle", part.name) : "");

/**
 * Follows the body of keys, foreign keys and checks alike; Oracle expects the deferrable words
 * before DISABLE.
 */
const state = (options: Options): string => `${wordsText(options, "deferrable")}${optionText(options, "disable")}`;

export function identityText({ always, options }: { always: boolean; options: Options }): string {
    // Trimmed so that it is empty if neither option is set, which also drops the parentheses
    // below.
    const counting = `${optionText(options, "start with")}${optionText(options, "increment by")}`.trim();
    return `GENERATED ${always ? "ALWAYS" : "BY DEFAULT"}${optionText(options, "on null")} AS IDENTITY${counting && ` (${counting})`}`;
}

export function columnText({ name: called, type, nullable, value, options }: Column): string {
    let given = "";
    if (value.from === "identity") {
        // The options come from the value, not from the column.
        given = ` ${identityText(value)}`;
    } else if (value.from === "expression") {
        given = ` GENERATED ALWAYS AS ${enclosed(value.expression)} VIRTUAL`;
    } else if (value.from === "default") {
        given = ` DEFAULT ${value.expression}`;
    }
    // An identity column is NOT NULL in Oracle anyway, so the words are left out even if it isn't
    // nullable.
    const rule = nullable || value.from === "identity" ? "" : " NOT NULL";
    return `${name(called)} ${type}${optionText(options, "collate")}${optionText(options, "invisible")}${given}${rule}`;
}

/**
 * An expression is already SQL and stays as it is; quoting it would turn it into the name of a
 * column. A descending UPPER(CITY) becomes UPPER(CITY) DESC.
 */
const partsText = ({ parts }: Index): string =>
    parts.map(({ column, isExpression, descending }) => `${isExpression ? column : name(column)}${descending ? " DESC" : ""}`).join(", ");

/**
 * Views use the TABLE form too, as Oracle has no separate one for them.
 */
export const commentText = (table: TableName, column: string | undefined, comment: string): string =>
    column === undefined
        ? `COMMENT ON TABLE ${path(table)} IS ${textInSql("oracle", comment)}`
        : `COMMENT ON COLUMN ${path(table)}.${name(column)} IS ${textInSql("oracle", comment)}`;

export const oracleTableDdl: TableDdl = {
    column: columnText,
    // Any role but "primary key" becomes UNIQUE, so callers must first pick the keys with isKey,
    // as createTable does.
    key: (index) =>
        `${ownName(index)}${index.role === "primary key" ? "PRIMARY KEY" : "UNIQUE"} (${partsText(index)})${state(index.options)}`,
    // The server knows no ON UPDATE.
    foreignKey: (key) => `${ownName(key)}${foreignKeyText("oracle", { ...key, onUpdate: "" })}${state(key.options)}`,
    check: (check) => `${ownName(check)}CHECK ${enclosed(check.expression)}${state(check.options)}`,
    createIndex(table, index) {
        const kind = index.options.using?.includes("bitmap") ? "BITMAP " : "";
        const unique = index.role === "unique index" ? "UNIQUE " : "";
        // In Oracle, an index belongs to a schema itself. Without the table's schema, it would end
        // up in the current one.
        return `CREATE ${unique}${kind}INDEX ${pathInSql("oracle", table.schema, index.name)} ON ${path(table)} (${partsText(index)})${optionText(index.options, "invisible")}`;
    },
    createTable(table) {
        const { options } = table;
        const temporary = options["global temporary"];
        const inside = [
            ...table.columns.map(columnText),
            ...table.indexes.filter(isKey).map(oracleTableDdl.key),
            ...table.checks.map(oracleTableDdl.check),
        ];
        // The option's value says what happens to the rows at a commit: "delete rows" gives ON
        // COMMIT DELETE ROWS.
        const kept = temporary === undefined ? "" : ` ON COMMIT ${temporary.toUpperCase()}`;
        // An index-organized table must get its primary key in this same statement, so keys can't
        // be added later.
        return `CREATE ${temporary === undefined ? "" : "GLOBAL TEMPORARY "}TABLE ${path(table)} (\n${indented(inside)}\n)${kept}${optionText(options, "organization index")}`;
    },
    // Keys are skipped because createTable has already written them.
    indexes: (table) => table.indexes.filter((index) => !isKey(index)).map((index) => oracleTableDdl.createIndex(table, index)),
    constraints: (table) => table.foreignKeys.map((key) => `ALTER TABLE ${path(table)} ADD ${oracleTableDdl.foreignKey(key)}`),
    // READ ONLY comes after the comments, as the last change to the table.
    settings: (table) => [
        ...(table.comment ? [commentText(table, undefined, table.comment)] : []),
        ...table.columns.filter(({ comment }) => comment !== "").map((column) => commentText(table, column.name, column.comment)),
        ...("read only" in table.options ? [`ALTER TABLE ${path(table)} READ ONLY`] : []),
    ],
};
