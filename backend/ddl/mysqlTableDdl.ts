import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import type { Column, Index, Table } from "../metaInfo/schemaModel.ts";
import { constraintName, enclosed, foreignKeyText, indented, optionText, type TableDdl, type TableName } from "./tableDdl.ts";

const name = (text: string): string => nameInSql("mysql", text);
const path = (table: TableName): string => pathInSql("mysql", table.schema, table.name);

/** Defaults that need no parentheses. All others are expressions. */
const plainDefault =
    /^(?:[bx]?'(?:[^'\\]|\\.|'')*'|0x[\da-f]+|[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?|null|true|false|(?:current_timestamp|now|localtime|localtimestamp)(?:\(\d?\))?)$/is;

const isSpatial = /point|line|polygon|geom/i;

/** In MySQL, these types only accept a default in parentheses. */
const isLong = /^(?:(?:tiny|medium|long)?(?:text|blob)|json|(?:multi)?(?:point|linestring|polygon)|geom)/i;

/** Only the types of times accept the current time without parentheses in MySQL. */
const isPlain = ({ type }: Column, expression: string): boolean =>
    plainDefault.test(expression)
    && (!isLong.test(type) || /^null$/i.test(expression))
    && (/^(?:datetime|timestamp)/i.test(type) || !/^(?:current_timestamp|now|local)/i.test(expression));

function valueText(column: Column): string {
    const { value, options } = column;
    switch (value.from) {
        case "default": {
            const { expression } = value;
            return ` DEFAULT ${isPlain(column, expression) ? expression : enclosed("mysql", expression)}${optionText(options, "on update")}`;
        }
        case "identity":
            return " AUTO_INCREMENT";
        default:
            return optionText(options, "on update");
    }
}

function columnText(column: Column): string {
    const { name: called, type, nullable, value, comment, options } = column;
    const words = `${optionText(options, "character set")}${optionText(options, "collate")}`;
    // NULL is written explicitly: on some servers, a timestamp without it is NOT NULL. Only MySQL accepts what is in the comments.
    const kind =
        value.from === "expression"
            ? ` GENERATED ALWAYS AS ${enclosed("mysql", value.expression)} ${value.stored ? "STORED" : "VIRTUAL"}${nullable ? "" : " /*!50706 NOT NULL */"}`
            : ` ${nullable ? "NULL" : "NOT NULL"}`;
    const srid = options.srid && isSpatial.test(type) ? ` /*!80003 SRID ${options.srid} */` : "";
    const check = options.check === undefined ? "" : ` CHECK ${enclosed("mysql", options.check)}`;
    return `${name(called)} ${type}${words}${kind}${srid}${optionText(options, "invisible")}${valueText(column)}${comment && ` COMMENT ${textInSql("mysql", comment)}`}${check}`;
}

function indexText({ name: called, role, parts, options }: Index): string {
    const keys = parts.map(({ column, isExpression, descending, options: { length } }) => {
        const part = isExpression ? enclosed("mysql", column) : name(column);
        return `${part}${length ? `(${length})` : ""}${descending ? " DESC" : ""}`;
    });
    const { using = "", comment } = options;
    const isSpecial = /^(?:FULLTEXT|SPATIAL|VECTOR)$/.test(using);
    const kind = { "primary key": "PRIMARY KEY", "unique key": "UNIQUE KEY", "unique index": "UNIQUE KEY", index: "KEY", exclusion: "KEY" }[
        role
    ];
    const own = role === "primary key" || called === "" ? "" : ` ${name(called)}`;
    const behind = `${using && !isSpecial ? ` USING ${using}` : ""}${optionText(options, "with parser")}${options.vector ? ` ${options.vector}` : ""}${comment ? ` COMMENT ${textInSql("mysql", comment)}` : ""}${optionText(options, "ignored")}${optionText(options, "invisible")}`;
    return `${isSpecial ? `${using} ` : ""}${kind}${own} (${keys.join(", ")})${behind}`;
}

/** Options of a table that aren't settings in its DDL. */
const ownWords = new Set(["definition", "engine", "collate"]);

export const tableSettings = ({ options, comment }: Pick<Table, "options" | "comment">): [word: string, value: string][] => [
    ["ENGINE", options.engine ?? "InnoDB"],
    ...(options.collate ? ([["COLLATE", options.collate]] as [string, string][]) : []),
    ...Object.entries(options)
        .filter(([word]) => !ownWords.has(word))
        .map(([word, value]): [string, string] => [word.toUpperCase(), value]),
    ["COMMENT", textInSql("mysql", comment)],
];

export const mysqlTableDdl: TableDdl = {
    column: columnText,
    key: indexText,
    foreignKey: (key) => `${constraintName("mysql", key.name)}${foreignKeyText("mysql", key)}`,
    check: ({ name: called, expression, options }) =>
        `${constraintName("mysql", called)}CHECK ${enclosed("mysql", expression)}${optionText(options, "not enforced")}`,
    createIndex: (table, index) => `ALTER TABLE ${path(table)} ADD ${indexText(index)}`,
    createTable(table) {
        const { options, columns, indexes, foreignKeys, checks } = table;
        if (options.definition) {
            return options.definition;
        }
        const inside = [
            ...columns.map(columnText),
            ...indexes.map(indexText),
            ...foreignKeys.map(mysqlTableDdl.foreignKey),
            ...checks.map(mysqlTableDdl.check),
        ];
        const settings = tableSettings(table).filter(([word]) => word !== "COMMENT" || table.comment !== "");
        return `CREATE TABLE ${path(table)} (\n${indented(inside)}\n) ${settings.map((setting) => setting.join(" = ")).join(" ")}`;
    },
    indexes: () => [],
    constraints: () => [],
    settings: () => [],
};
