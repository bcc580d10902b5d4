import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { counted } from "../counted.ts";
import type { Column, ForeignKey, Index, Table, View } from "../metaInfo/schemaModel.ts";

/** An object with rows, which can be shown to the assistant. */
export type RowsObject = Table | View;

/** Longer comments are cut. In characters. */
const longestComment = 500;

/** The comments of tables on other servers may contain the credentials for these servers. */
const password = /(passw(?:or)?d|pwd)(?: ?= ?| )(?:"[^"]*"|'[^']*')|(:\/\/[^ /:@]*:)[^ /@]+(?=@)/gi;

/** Returns a comment on one line and without passwords. */
export function commentText(comment: string): string {
    const line = comment
        .replaceAll(/\s+/g, " ")
        .trim()
        .replaceAll(password, (_, word?: string, address = "") => (word === undefined ? `${address}…` : `${word} …`));
    return line.length > longestComment ? `${line.slice(0, longestComment)}…` : line;
}

export const pathOf = (engine: EngineId, { schema, name }: Pick<RowsObject, "schema" | "name">): string => pathInSql(engine, schema, name);

export const keyColumnsOf = ({ indexes }: RowsObject): string[] =>
    indexes.find(({ role }) => role === "primary key")?.parts.map(({ column }) => column) ?? [];

export const rowsText = (rows: number | undefined): string | undefined => (rows === undefined ? undefined : `about ${counted(rows)}`);

function valueText({ value }: Column): string | undefined {
    switch (value.from) {
        case "nothing":
            return undefined;
        case "default":
            return `default ${commentText(value.expression)}`;
        case "identity":
            return "numbered by the database";
        case "expression":
            return `always ${commentText(value.expression)}`;
    }
}

/** Returns the table that a foreign key refers to, with its schema if that is a different one. */
const targetText = (engine: EngineId, own: string, { targetSchema, targetTable, targetColumns }: ForeignKey): string =>
    `${pathInSql(engine, targetSchema === own ? "" : targetSchema, targetTable)}${targetColumns.length > 0 ? ` (${targetColumns.map((name) => nameInSql(engine, name)).join(", ")})` : ""}`;

const partsText = (engine: EngineId, { parts }: Index): string =>
    parts.map(({ column, isExpression }) => (isExpression ? column : nameInSql(engine, column))).join(", ");

const roles: Partial<Record<Index["role"], string>> = { "unique key": "Unique", "unique index": "Unique", index: "Index" };

/** Describes a table or view in a form that models read well: one line per column, with names as SQL requires them. */
export function objectText(engine: EngineId, object: RowsObject, rows?: number): string {
    const { kind, schema, comment, columns, indexes } = object;
    const keys = keyColumnsOf(object);
    const foreignKeys = object.kind === "table" ? object.foreignKeys : [];
    const single = new Map(foreignKeys.filter((key) => key.columns.length === 1).map((key) => [key.columns[0], key]));
    const about = [kind === "table" ? "Table" : kind === "view" ? "View" : "Materialized view", rowsText(rows)].filter(Boolean).join(", ");
    const columnLines = columns.map((column) => {
        const { name, type, nullable, comment: own } = column;
        const target = single.get(name);
        const facts = [
            type || "any type",
            keys.length === 1 && keys[0] === name ? "primary key" : nullable ? undefined : "not null",
            target && `refers to ${targetText(engine, schema, target)}`,
            valueText(column),
        ];
        return `- ${nameInSql(engine, name)}: ${facts.filter(Boolean).join(", ")}${own ? `. ${commentText(own)}` : ""}`;
    });
    const names = (some: readonly string[]): string => some.map((name) => nameInSql(engine, name)).join(", ");
    const more = [
        ...(keys.length > 1 ? [`Primary key: ${names(keys)}`] : []),
        ...foreignKeys
            .filter((key) => key.columns.length > 1)
            .map((key) => `Refers: ${names(key.columns)} to ${targetText(engine, schema, key)}`),
        ...indexes.flatMap((index) => (roles[index.role] ? [`${roles[index.role]}: ${partsText(engine, index)}`] : [])),
        ...(object.kind === "table" ? object.checks.map(({ expression }) => `Check: ${commentText(expression)}`) : []),
    ];
    return [
        `# ${pathOf(engine, object)}`,
        "",
        `${about}.${comment ? ` ${commentText(comment)}` : ""}`,
        "",
        ...columnLines,
        ...(more.length > 0 ? ["", ...more] : []),
        "",
    ].join("\n");
}
