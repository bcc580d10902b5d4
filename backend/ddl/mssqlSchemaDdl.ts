/*
 * Turns a schema model into the T-SQL statements that build it in an empty SQL Server database.
 * `mssqlSchemaDdl` decides the order, `created` writes one object, and `mssqlTableDdl` supplies
 * what belongs to tables. A table is spread over several passes: its CREATE comes first, and its
 * indexes, constraints and settings follow once all tables exist. The statements depend on this
 * order, and some change session settings for the next one, so they have to run one by one in a
 * single session.
 */
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { objectKey, type SchemaObject, type Table, type UserType } from "../metaInfo/schemaModel.ts";
import { keyParts, mssqlTableDdl } from "./mssqlTableDdl.ts";
import { orderByNeeds } from "./orderByNeeds.ts";
import { indented, isKey, optionText } from "./tableDdl.ts";

const text = (value: string): string => textInSql("mssql", value);
const path = ({ schema, name }: { schema: string; name: string }): string => pathInSql("mssql", schema, name);

function typeText(type: UserType): string {
    const { body } = type;
    switch (body.form) {
        case "composite": {
            const { columns, indexes = [], checks = [] } = body;
            // Here, keys and checks can't have names.
            const inside = [
                ...columns.map(mssqlTableDdl.column),
                ...indexes.map((index) =>
                    isKey(index)
                        ? mssqlTableDdl.key({ ...index, named: false })
                        : `INDEX ${nameInSql("mssql", index.name)}${index.role === "unique index" ? " UNIQUE" : ""} (${keyParts(index)})`,
                ),
                ...checks.map((check) => mssqlTableDdl.check({ ...check, named: false })),
            ];
            return `CREATE TYPE ${path(type)} AS TABLE (\n${indented(inside)}\n)`;
        }
        case "domain":
            // A domain becomes an alias type, such as `CREATE TYPE [dbo].[Phone] FROM varchar(20)
            // NOT NULL`.
            return `CREATE TYPE ${path(type)} FROM ${body.base} ${body.nullable ? "NULL" : "NOT NULL"}`;
        default:
            throw new Error(`SQL Server has no ${body.form} types.`);
    }
}

/** The text of a module depends on the settings under which it was created. */
function moduleText({ options, definition }: SchemaObject & { definition: string }): string[] {
    // Only the presence of the option counts, not its value. A view with `quoted_identifier off`
    // gives three statements: SET OFF, its definition, SET ON. They stay separate because CREATE
    // VIEW and its like must be the first statement of a batch. The last one keeps the setting
    // from leaking into later modules, and assumes that both settings are normally ON.
    const off = (["ansi_nulls", "quoted_identifier"] as const).filter((setting) => `${setting} off` in options);
    return [
        ...off.map((setting) => `SET ${setting.toUpperCase()} OFF`),
        definition,
        ...off.map((setting) => `SET ${setting.toUpperCase()} ON`),
    ];
}

function created(object: SchemaObject): string[] {
    switch (object.kind) {
        case "table":
            return [mssqlTableDdl.createTable(object)];
        case "type":
            return [typeText(object)];
        case "sequence": {
            // The order in which the clauses are written.
            const words = ["start with", "increment by", "minvalue", "maxvalue", "cycle", "no cache", "cache"];
            return [`CREATE SEQUENCE ${path(object)} AS ${object.type}${words.map((word) => optionText(object.options, word)).join("")}`];
        }
        case "trigger": {
            const table = pathInSql("mssql", object.schema, object.table);
            // An `enabled` entry of whatever value marks a trigger that is switched off. It has to
            // be created before it can be disabled.
            const isOff = "enabled" in object.options;
            return [...moduleText(object), ...(isOff ? [`DISABLE TRIGGER ${path(object)} ON ${table}`] : [])];
        }
        default:
            // Everything else, including schemas and synonyms, is created from its stored
            // definition.
            return moduleText(object);
    }
}

const kindWords: Partial<Record<SchemaObject["kind"], string>> = { aggregate: "AGGREGATE", synonym: "SYNONYM" };

/** Sets the description of an object other than a table; an empty one removes it. */
export function commentText(object: SchemaObject, before: string, after: string): string {
    // A trigger is addressed as a child of its table, so the table takes level 1 and the trigger
    // moves to level 2.
    const isOfTable = object.kind === "trigger";
    const kind = isOfTable ? "TABLE" : (kindWords[object.kind] ?? object.kind.toUpperCase());
    const place = `@level0type = N'SCHEMA', @level0name = ${text(object.schema)}, @level1type = N'${kind}', @level1name = ${text(isOfTable ? object.signature : object.name)}`;
    const inner = isOfTable ? `, @level2type = N'TRIGGER', @level2name = ${text(object.name)}` : "";
    const does = before === "" ? "sp_addextendedproperty" : after === "" ? "sp_dropextendedproperty" : "sp_updateextendedproperty";
    return `EXEC ${does} @name = N'MS_Description'${after === "" ? "" : `, @value = ${text(after)}`}, ${place}${inner}`;
}

/** Functions that a table's own expressions call. The server only reports dependencies between complete objects. */
export function calledFunctions(table: Table, functions: readonly SchemaObject[]): string[] {
    // A search in the text, which relies on names being bracketed and qualified:
    // `([dbo].[Vat]([price])>(0))` finds the function Vat in dbo. Columns without an expression
    // add an empty line.
    const expressions = [
        ...table.checks.map(({ expression }) => expression),
        ...table.columns.map(({ value }) => ("expression" in value ? value.expression : "")),
    ].join("\n");
    return functions.filter(({ schema, name }) => expressions.includes(`[${schema}].[${name}](`)).map(objectKey);
}

const isOfColumns = (type: SchemaObject): boolean => type.kind === "type" && type.body.form === "composite";

/** Returns the statements that create the objects in an empty database. */
export function mssqlSchemaDdl(objects: readonly SchemaObject[]): string[] {
    const of = (...kinds: SchemaObject["kind"][]): SchemaObject[] => objects.filter(({ kind }) => kinds.includes(kind));
    const tables = objects.filter((object): object is Table => object.kind === "table");
    const functions = of("function", "aggregate");
    // A table whose check or computed column calls a function can't be created before that
    // function, so these calls count as needs, too.
    const body = orderByNeeds([...tables, ...functions, ...of("view", "procedure")], (object) =>
        object.kind === "table" ? [...object.needs, ...calledFunctions(object, functions)] : object.needs,
    );
    // Table indexes wait until all functions, views and procedures exist. Triggers follow the
    // constraints. Descriptions come last, because their objects must exist, and pass an empty
    // `before`, so each of them is added rather than updated. Those of tables are left out of that
    // step.
    return [
        // The columns of table types may have other types.
        ...[
            ...of("schema"),
            ...of("type").toSorted((one, other) => Number(isOfColumns(one)) - Number(isOfColumns(other))),
            ...of("sequence", "synonym"),
        ].flatMap(created),
        ...body.flatMap(created),
        ...tables.flatMap(mssqlTableDdl.indexes),
        ...of("view").flatMap((view) =>
            "indexes" in view
                ? // The first index turns it into an indexed view.
                  view.indexes.filter((index) => !isKey(index)).map((index) => mssqlTableDdl.createIndex(view, index))
                : [],
        ),
        ...tables.flatMap(mssqlTableDdl.constraints),
        ...of("trigger", "other").flatMap(created),
        ...tables.flatMap(mssqlTableDdl.settings),
        ...objects
            .filter(({ kind, comment }) => kind !== "table" && comment !== "")
            .map((object) => commentText(object, "", object.comment)),
    ];
}
