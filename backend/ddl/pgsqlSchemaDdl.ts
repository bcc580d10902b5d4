/*
 * Turns a list of schema objects into PostgreSQL statements in an order that runs in an empty
 * database. `pgsqlSchemaDdl` groups the objects by kind, lets `orderByNeeds` sort types, routines,
 * tables and views, and asks `created` for the statements of each object. Indexes, constraints,
 * triggers, the ownership of sequences and comments follow once the things they refer to exist.
 * The text of tables comes from `pgsqlTableDdl`, while `commentText` relies on `calledInDdl` to
 * name its object.
 */
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { objectKey, type Column, type SchemaObject, type Table, type UserType, type View } from "../metaInfo/schemaModel.ts";
import { isInCircle, orderByNeeds } from "./orderByNeeds.ts";
import { columnComment, createTableText, partComment, pgsqlTableDdl, sequenceText } from "./pgsqlTableDdl.ts";
import { enclosed, optionText } from "./tableDdl.ts";

const name = (text: string): string => nameInSql("pgsql", text);
const path = ({ schema, name: called }: { schema: string; name: string }): string => pathInSql("pgsql", schema, called);
const text = (value: string): string => textInSql("pgsql", value);

function typeText(type: UserType): string {
    const { body, options } = type;
    switch (body.form) {
        case "enum":
            return `CREATE TYPE ${path(type)} AS ENUM (${body.values.map(text).join(", ")})`;
        case "composite": {
            const columns = body.columns.map((column) => `${name(column.name)} ${column.type}${optionText(column.options, "collate")}`);
            return `CREATE TYPE ${path(type)} AS (${columns.join(", ")})`;
        }
        case "domain": {
            // Without a default, the expression is an empty string, which `&&` passes on
            // unchanged. A domain with the expression 0 that isn't nullable gets " DEFAULT 0 NOT
            // NULL".
            const rule = `${body.expression && ` DEFAULT ${body.expression}`}${body.nullable ? "" : " NOT NULL"}`;
            const checks = body.checks.map((check) => ` CONSTRAINT ${name(check.name)} CHECK ${enclosed("pgsql", check.expression)}`);
            return `CREATE DOMAIN ${path(type)} AS ${body.base}${optionText(options, "collate")}${rule}${checks.join("")}`;
        }
        case "other":
            return body.definition;
    }
}

/**
 * Returns a list because a trigger or a text search configuration may need more than one
 * statement. `isBare` has an effect on tables alone.
 */
function created(object: SchemaObject, isBare = false): string[] {
    switch (object.kind) {
        case "table":
            return [createTableText(object, isBare)];
        case "type":
            return [typeText(object)];
        case "sequence":
            // Without options, `sequenceText` returns an empty string, and `trimEnd` removes the
            // space that was meant to precede it.
            return [`CREATE SEQUENCE ${path(object)} AS ${object.type} ${sequenceText(object.options)}`.trimEnd()];
        case "trigger": {
            const { enabled } = object.options;
            const table = pathInSql("pgsql", object.schema, object.table);
            // CREATE TRIGGER leaves a trigger enabled, so another state needs a second statement.
            // If `enabled` is "disable", that is "ALTER TABLE app.orders DISABLE TRIGGER touch".
            return [object.definition, ...(enabled ? [`ALTER TABLE ${table} ${enabled.toUpperCase()} TRIGGER ${name(object.name)}`] : [])];
        }
        case "text search configuration":
            // The definition may hold several statements, which have to be separate entries of the
            // result: "A;\nB" becomes "A" and "B".
            return object.definition.split(";\n");
        default:
            return [object.definition];
    }
}

/** Returns the object as COMMENT ON and DROP refer to it, such as "VIEW app.totals" or "TRIGGER touch ON app.orders". */
export function calledInDdl(object: SchemaObject): string {
    const { kind, schema, signature } = object;
    // For these three kinds, `signature` holds the name of the table. For objects with parameters
    // it is what stands between the parentheses, which tells overloads with the same name apart.
    const isOfTable = kind === "trigger" || kind === "rule" || kind === "policy";
    const target =
        kind === "schema" || kind === "extension"
            ? name(object.name)
            : isOfTable
              ? `${name(object.name)} ON ${pathInSql("pgsql", schema, signature)}`
              : `${path(object)}${"parameters" in object ? `(${signature})` : ""}`;
    // The model keeps domains under the kind "type", but they have a keyword of their own, as in
    // "DOMAIN app.email".
    const word = kind === "type" && object.body.form === "domain" ? "domain" : kind;
    return `${word.toUpperCase()} ${target}`;
}

/**
 * An empty comment becomes NULL, which removes an existing comment.
 */
export const commentText = (object: SchemaObject, comment: string): string =>
    `COMMENT ON ${calledInDdl(object)} IS ${comment === "" ? "NULL" : text(comment)}`;

/** Sets the value that an INSERT into a view uses for a missing column. */
export const viewDefault = (view: View, { name: column, value }: Column, before: Column | undefined): string[] => {
    // A value that isn't a default counts as an empty string, and so does a missing earlier
    // column. From "1" to "2" the result is SET DEFAULT 2, from "1" to nothing it is DROP DEFAULT,
    // and a new column without a default needs no statement.
    const [was, wanted] = [before?.value, value].map((given) => (given?.from === "default" ? given.expression : ""));
    return was === wanted
        ? []
        : [`ALTER VIEW ${path(view)} ALTER COLUMN ${name(column)} ${wanted ? `SET DEFAULT ${wanted}` : "DROP DEFAULT"}`];
};

function commentTexts(object: SchemaObject): string[] {
    const { kind, comment } = object;
    // Tables don't come here, because `pgsqlTableDdl.settings` writes their comments.
    const columns = kind === "view" || kind === "materialized view" ? object.columns : [];
    return [
        ...(kind === "view" ? object.columns.flatMap((column) => viewDefault(object, column, undefined)) : []),
        ...(comment ? [commentText(object, comment)] : []),
        ...columns.filter((column) => column.comment !== "").map((column) => columnComment(object, column.name, column.comment)),
    ];
}

/**
 * Tests the start of a key from `objectKey`. Tables in a circle ignore such needs while they are
 * sorted, since the defaults and checks that call the routines are added later.
 */
const isRoutine = (key: string): boolean => /^\["(?:function|aggregate)"/.test(key);

/** Returns the statements that create the objects in an empty database. */
export function pgsqlSchemaDdl(objects: readonly SchemaObject[]): string[] {
    // The result keeps the order of `objects`, not that of `kinds`. Kinds that must precede others
    // therefore need a call of their own, as schemas do before extensions.
    const of = (...kinds: SchemaObject["kind"][]): SchemaObject[] => objects.filter(({ kind }) => kinds.includes(kind));
    const tables = objects.filter((object): object is Table => object.kind === "table");
    const byKey = new Map(objects.map((object) => [objectKey(object), object]));
    // A default may call a function that reads the same table. In that case, defaults and checks are added afterwards.
    const bare = new Set<SchemaObject>(tables.filter((table) => isInCircle(table, byKey)));
    // Routines come first, because those that a table or view needs may call others. The catalog doesn't know that.
    const body = orderByNeeds(
        [...of("type"), ...of("function", "procedure", "aggregate"), ...of("table", "view", "materialized view")],
        (object) => (bare.has(object) ? object.needs.filter((need) => !isRoutine(need)) : object.needs),
    );
    // Adds what `createTableText` omits for a bare table. Checks with "not valid" are skipped
    // here, because `pgsqlTableDdl.constraints` adds them for bare and complete tables alike.
    const later = tables
        .filter((table) => bare.has(table))
        .flatMap((table) =>
            [
                ...table.columns.flatMap(({ name: column, value }) =>
                    value.from === "default" ? [`ALTER COLUMN ${name(column)} SET DEFAULT ${value.expression}`] : [],
                ),
                ...table.checks.filter(({ options }) => !("not valid" in options)).map((check) => `ADD ${pgsqlTableDdl.check(check)}`),
            ].map((clause) => `ALTER TABLE ${path(table)} ${clause}`),
        );
    // With the setting on, PostgreSQL would check the body of a SQL function at once and fail on
    // tables that are created later. Sequences precede tables, whose defaults may read them, but
    // can get their owner only when its column exists. Constraints wait for the tables and unique
    // indexes of the whole schema, so that two tables can refer to each other.
    return [
        ...(of("function", "procedure").length > 0 ? ["SET check_function_bodies = off"] : []),
        ...[
            ...of("schema"),
            ...of("extension", "collation"),
            ...of("text search dictionary"),
            ...of("text search configuration"),
            ...of("sequence"),
        ].flatMap((object) => created(object)),
        ...body.flatMap((object) => created(object, bare.has(object))),
        ...later,
        ...body.flatMap((object) => {
            // A table also has roles for its indexes, such as CLUSTER, which `indexes` adds. Other
            // objects with indexes need just the indexes and their comments.
            if (object.kind === "table") {
                return pgsqlTableDdl.indexes(object);
            }
            return "indexes" in object
                ? object.indexes.flatMap((index) => [pgsqlTableDdl.createIndex(object, index), ...partComment(object, index)])
                : [];
        }),
        ...tables.flatMap(pgsqlTableDdl.constraints),
        ...of("statistics", "rule", "trigger", "policy").flatMap((object) => created(object)),
        ...of("sequence").flatMap((sequence) =>
            sequence.options["owned by"] ? [`ALTER SEQUENCE ${path(sequence)} OWNED BY ${sequence.options["owned by"]}`] : [],
        ),
        ...tables.flatMap(pgsqlTableDdl.settings),
        ...objects.filter(({ kind }) => kind !== "table").flatMap(commentTexts),
    ];
}
