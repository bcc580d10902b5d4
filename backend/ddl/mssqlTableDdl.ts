import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import type { Check, Column, ForeignKey, Index, Options } from "../metaInfo/schemaModel.ts";
import {
    constraintName,
    enclosed,
    foreignKeyText,
    indented,
    isKey,
    namesInSql,
    optionText,
    wordsText,
    type TableDdl,
    type TableName,
} from "./tableDdl.ts";

const name = (text: string): string => nameInSql("mssql", text);
const path = (table: TableName): string => pathInSql("mssql", table.schema, table.name);
const text = (value: string): string => textInSql("mssql", value);

/** The server makes up the others each time. */
const ownName = (part: { name: string; named: boolean }): string => (part.named ? constraintName("mssql", part.name) : "");

export function columnText({ name: called, type, nullable, value, options }: Column): string {
    const rule = nullable ? " NULL" : " NOT NULL";
    if (value.from === "expression") {
        // Only a stored one can be told that it always has a value.
        return `${name(called)} AS ${enclosed(value.expression)}${value.stored ? ` PERSISTED${nullable ? "" : rule}` : ""}`;
    }
    let given = "";
    if (value.from === "identity") {
        given = ` IDENTITY(${value.options.seed ?? 1}, ${value.options.increment ?? 1})`;
    } else if (value.from === "default") {
        given = `${options["default constraint"] ? ` ${constraintName("mssql", options["default constraint"]).trim()}` : ""} DEFAULT ${value.expression}`;
    }
    const mask = options["masked with"] === undefined ? "" : ` MASKED WITH (FUNCTION = ${text(options["masked with"]).slice(1)})`;
    const period = wordsText(options, "generated always as row");
    return `${name(called)} ${type}${optionText(options, "filestream")}${optionText(options, "collate")}${optionText(options, "sparse")}${mask}${given}${period}${optionText(options, "hidden")}${rule}${optionText(options, "rowguidcol")}`;
}

function indexWords({ options }: Index): string {
    const settings = ["pad_index", "fillfactor", "ignore_dup_key"]
        .filter((word) => word in options)
        .map((word) => `${word.toUpperCase()} = ${options[word]!.toUpperCase()}`);
    return `${settings.length > 0 ? ` WITH (${settings.join(", ")})` : ""}${options.on ? ` ON ${name(options.on)}` : ""}`;
}

const keyParts = ({ parts }: Index): string =>
    parts
        .filter(({ options }) => !("include" in options))
        .map(({ column, descending }) => `${name(column)}${descending ? " DESC" : ""}`)
        .join(", ");

const included = ({ parts }: Index): string[] => parts.filter(({ options }) => "include" in options).map(({ column }) => column);

function createIndexText(table: TableName, index: Index): string {
    const { using = "" } = index.options;
    const kind = using.toUpperCase();
    const on = `INDEX ${name(index.name)} ON ${path(table)}`;
    if (using.endsWith("columnstore")) {
        const columns = using.startsWith("clustered") ? "" : ` (${namesInSql("mssql", included(index))})`;
        return `CREATE ${kind} ${on}${columns}${optionText(index.options, "where")}${indexWords(index)}`;
    }
    if (using === "xml" || using === "spatial") {
        return `CREATE ${using === "xml" ? "PRIMARY XML" : kind} ${on} (${keyParts(index)})`;
    }
    const include = included(index);
    const unique = index.role === "unique index" ? "UNIQUE " : "";
    return `CREATE ${unique}${using && `${kind} `}${on} (${keyParts(index)})${include.length > 0 ? ` INCLUDE (${namesInSql("mssql", include)})` : ""}${optionText(index.options, "where")}${indexWords(index)}`;
}

/** Constraints and indexes that are there, but switched off. */
export const switchedOff = (table: TableName, part: Index | ForeignKey | Check): string[] => {
    if ("role" in part) {
        return "disabled" in part.options ? [`ALTER INDEX ${name(part.name)} ON ${path(table)} DISABLE`] : [];
    }
    return "nocheck" in part.options && part.named ? [`ALTER TABLE ${path(table)} NOCHECK CONSTRAINT ${name(part.name)}`] : [];
};

/** What people wrote about a table or one of its columns; empty to take it away. */
export function descriptionText(table: TableName, column: string | undefined, before: string, after: string): string {
    const does = before === "" ? "sp_addextendedproperty" : after === "" ? "sp_dropextendedproperty" : "sp_updateextendedproperty";
    const value = after === "" ? "" : `, @value = ${text(after)}`;
    const place = `, @level0type = N'SCHEMA', @level0name = ${text(table.schema)}, @level1type = N'TABLE', @level1name = ${text(table.name)}`;
    const inner = column === undefined ? "" : `, @level2type = N'COLUMN', @level2name = ${text(column)}`;
    return `EXEC ${does} @name = N'MS_Description'${value}${place}${inner}`;
}

function tableWords(options: Options): string {
    const history = options["system_versioning history_table"];
    const durability = options["memory_optimized durability"];
    const settings = [
        ...(durability === undefined ? [] : ["MEMORY_OPTIMIZED = ON", `DURABILITY = ${durability}`]),
        ...(history === undefined ? [] : [`SYSTEM_VERSIONING = ON (HISTORY_TABLE = ${history.split(".").map(name).join(".")})`]),
        ...(options.data_compression === undefined ? [] : [`DATA_COMPRESSION = ${options.data_compression}`]),
    ];
    return settings.length > 0 ? ` WITH (${settings.join(", ")})` : "";
}

export const mssqlTableDdl: TableDdl = {
    column: columnText,
    key: (index) => {
        const using = index.options.using ? ` ${index.options.using.toUpperCase()}` : "";
        return `${ownName(index)}${index.role === "primary key" ? "PRIMARY KEY" : "UNIQUE"}${using} (${keyParts(index)})${indexWords(index)}`;
    },
    foreignKey: (key) => `${ownName(key)}${foreignKeyText("mssql", key)}`,
    check: (check) => `${ownName(check)}CHECK ${enclosed(check.expression)}`,
    createIndex: createIndexText,
    createTable(table) {
        const [start, end] = ["start", "end"].map((side) =>
            table.columns.find(({ options }) => options["generated always as row"] === side),
        );
        const inside = [
            ...table.columns.map(columnText),
            ...(start && end ? [`PERIOD FOR SYSTEM_TIME (${name(start.name)}, ${name(end.name)})`] : []),
            ...table.indexes.filter(isKey).map(mssqlTableDdl.key),
            ...table.checks.map(mssqlTableDdl.check),
        ];
        return `CREATE TABLE ${path(table)} (\n${indented(inside)}\n)${tableWords(table.options)}`;
    },
    indexes: (table) => table.indexes.filter((index) => !isKey(index)).map((index) => createIndexText(table, index)),
    constraints: (table) =>
        table.foreignKeys.map((key) => {
            const unchecked = "not trusted" in key.options ? "WITH NOCHECK " : "";
            return `ALTER TABLE ${path(table)} ${unchecked}ADD ${mssqlTableDdl.foreignKey(key)}`;
        }),
    settings: (table) => [
        ...[...table.indexes, ...table.checks, ...table.foreignKeys].flatMap((part) => switchedOff(table, part)),
        ...(table.comment ? [descriptionText(table, undefined, "", table.comment)] : []),
        ...table.columns.filter(({ comment }) => comment !== "").map((column) => descriptionText(table, column.name, "", column.comment)),
    ],
};
