import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import type { Column, Options, SchemaObject, Table } from "../metaInfo/schemaModel.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { Statement } from "../sessions/engineSession.ts";
import type { ScriptKind, TablePlace, TableShape } from "./requests.ts";
import { deleteScriptTemplate, updateScriptTemplate } from "./scriptTemplates.ts";

const list = (lines: readonly string[]): string => lines.map((line) => `    ${line}`).join(",\n");

/** Servers that write their tables' statements themselves. The text is the last value of each row. */
const askedStatements: Partial<Record<EngineId, (place: TablePlace) => Statement>> = {
    mysql: ({ schema, name }) => ({ text: `SHOW CREATE TABLE ${pathInSql("mysql", schema, name)}` }),
    sqlite: ({ name }) => ({
        text: "SELECT sql FROM sqlite_schema WHERE tbl_name = ? AND sql IS NOT NULL ORDER BY type = 'table' DESC, name",
        parameters: [name],
    }),
    oracle: ({ schema, name }) => ({ text: "SELECT DBMS_METADATA.GET_DDL('TABLE', :1, :2) FROM DUAL", parameters: [name, schema] }),
};

function columnText(engine: EngineId, { name, type, nullable, value, options }: Column): string {
    const given = {
        nothing: () => "",
        default: ({ expression }: { expression: string }) => ` DEFAULT ${expression}`,
        identity: ({ always, options }: { always: boolean; options: Options }) => {
            if (engine === "mssql") {
                return ` IDENTITY(${options.seed ?? 1}, ${options.increment ?? 1})`;
            }
            const more = Object.entries(options).map(([word, value]) => `${word.toUpperCase()} ${value}`.trim());
            return ` GENERATED ${always ? "ALWAYS" : "BY DEFAULT"} AS IDENTITY${more.length > 0 ? ` (${more.join(" ")})` : ""}`;
        },
        expression: ({ expression, stored }: { expression: string; stored: boolean }) =>
            engine === "mssql"
                ? ` AS ${expression}${stored ? " PERSISTED" : ""}`
                : ` GENERATED ALWAYS AS (${expression})${stored ? " STORED" : ""}`,
    }[value.from](value as never);
    const isComputed = engine === "mssql" && value.from === "expression";
    const collation = options.collate ?? options.collation;
    return [
        nameInSql(engine, name),
        isComputed ? "" : ` ${type}`,
        collation && !isComputed ? ` COLLATE ${collation}` : "",
        given,
        nullable || isComputed ? "" : " NOT NULL",
    ].join("");
}

/** A table as the model knows it: its columns, keys, checks and indexes. */
function createText(engine: EngineId, { schema, name, columns, indexes, foreignKeys, checks }: Table): string {
    const path = pathInSql(engine, schema, name);
    const names = (columns: readonly string[]): string => columns.map((column) => nameInSql(engine, column)).join(", ");
    const parts = (index: Table["indexes"][number]): string =>
        index.parts
            .filter(({ options }) => options.include === undefined)
            .map(
                ({ column, isExpression, descending }) =>
                    `${isExpression ? `(${column})` : nameInSql(engine, column)}${descending ? " DESC" : ""}`,
            )
            .join(", ");
    const named = ({ name, named }: { name: string; named: boolean }): string => (named ? `CONSTRAINT ${nameInSql(engine, name)} ` : "");
    const lines = [
        ...columns.map((column) => columnText(engine, column)),
        ...indexes
            .filter(({ role }) => role === "primary key" || role === "unique key")
            .map((index) => `${named(index)}${index.role === "primary key" ? "PRIMARY KEY" : "UNIQUE"} (${parts(index)})`),
        ...checks.map((check) => `${named(check)}CHECK (${check.expression})`),
        ...foreignKeys.map((key) => {
            const target = pathInSql(engine, key.targetSchema, key.targetTable);
            const actions = `${key.onDelete && ` ON DELETE ${key.onDelete.toUpperCase()}`}${key.onUpdate && ` ON UPDATE ${key.onUpdate.toUpperCase()}`}`;
            return `${named(key)}FOREIGN KEY (${names(key.columns)}) REFERENCES ${target} (${names(key.targetColumns)})${actions}`;
        }),
    ];
    const others = indexes
        .filter(({ role }) => role === "index" || role === "unique index")
        .map((index) => {
            const included = index.parts.filter(({ options }) => options.include !== undefined).map(({ column }) => column);
            const include = included.length > 0 ? ` INCLUDE (${names(included)})` : "";
            const using = index.options.using ? ` USING ${index.options.using}` : "";
            const where = index.options.where ? ` WHERE ${index.options.where}` : "";
            return `CREATE ${index.role === "index" ? "" : "UNIQUE "}INDEX ${nameInSql(engine, index.name)} ON ${path}${using} (${parts(index)})${include}${where};`;
        });
    return [`CREATE TABLE ${path} (\n${list(lines)}\n);`, ...others].join("\n\n");
}

async function createScript(
    engine: EngineId,
    place: TablePlace,
    object: SchemaObject | undefined,
    session: BackendSession,
): Promise<string> {
    if (object && "definition" in object) {
        if (object.definition === "") {
            throw new Error(`Your login may not read the text of ${place.name}.`);
        }
        return object.definition;
    }
    const statement = askedStatements[engine]?.(place);
    if (statement) {
        const rows = await session.rows(statement);
        return rows.map((row) => `${String(row.at(-1)).trim().replace(/;$/, "")};`).join("\n\n");
    }
    if (object?.kind !== "table") {
        throw new Error(`The structure of ${place.name} isn't known. Read the database anew.`);
    }
    return createText(engine, object);
}

/** Text for a script on the table, to be completed and run by the user. */
export async function tableScript(
    kind: ScriptKind,
    engine: EngineId,
    place: TablePlace,
    { columns, key }: TableShape,
    objects: readonly SchemaObject[],
    session: BackendSession,
): Promise<string> {
    const { schema, name } = place;
    const object = objects.find((other) => other.schema === schema && other.name === name && "columns" in other);
    const known = new Map((object && "columns" in object ? object.columns : []).map((column) => [column.name, column]));
    const path = pathInSql(engine, schema, name);
    const metadata = {
        columns: columns.map((column, at) => ({
            name: column.name,
            isPrimaryKey: key.includes(at),
            isIdentity: known.get(column.name)?.value.from === "identity",
        })),
    };
    switch (kind) {
        case "select":
            return `SELECT\n${list(columns.map((column) => nameInSql(engine, column.name)))}\nFROM ${path};`;
        case "insert": {
            const given = columns.filter(({ fixed, hasDefault }) => !fixed && !hasDefault);
            const wanted = given.length > 0 ? given : columns.filter(({ fixed }) => !fixed);
            return `INSERT INTO ${path} (\n${list(wanted.map((column) => nameInSql(engine, column.name)))}\n) VALUES (\n${list(wanted.map(({ type }) => `<${type}>`))}\n);`;
        }
        case "update":
            return updateScriptTemplate({ engine, schema, tableName: name, metadata });
        case "delete":
            return deleteScriptTemplate({ engine, schema, tableName: name, metadata });
        case "create":
            return createScript(engine, place, object, session);
    }
}
