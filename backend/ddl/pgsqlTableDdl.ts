/*
 * Writes the PostgreSQL text of tables and of their columns, keys, indexes and checks, as well as
 * the options of sequences. `createTableText` puts into CREATE TABLE what can be stated there; the
 * rest comes from `indexes`, `constraints` and `settings` of `pgsqlTableDdl`, which have to run
 * after it in this order. Details that few objects have are in `options`, a record of texts, where
 * the mere presence of a word such as "unlogged" can be what counts. Most helpers return an empty
 * string or a text with a leading space, so that callers can join them without conditions.
 */
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import type { Check, Column, ForeignKey, Index, Options, Table } from "../metaInfo/schemaModel.ts";
import { beforeMore } from "./scriptText.ts";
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

const name = (text: string): string => nameInSql("pgsql", text);
const path = (table: TableName): string => pathInSql("pgsql", table.schema, table.name);

/** The options of an object that have their own keywords in the DDL. All others are storage settings. */
const ownWords = new Set([
    "unlogged",
    "foreign",
    "partition by",
    "partition of",
    "for values",
    "inherits",
    "row level security",
    "force row level security",
    "using",
    "where",
    "nulls not distinct",
    "definition",
    "deferrable",
    "cluster",
    "replica identity",
    "of",
    "without overlaps",
    "comment",
]);

/**
 * A word that isn't in `ownWords` ends up in a WITH clause. A new option with its own syntax must
 * therefore be added to that set, or PostgreSQL would get it as an unknown storage parameter.
 */
export const storageSettings = (options: Options): [name: string, value: string][] =>
    Object.entries(options).filter(([word]) => !ownWords.has(word));

/**
 * Writes numbers as texts, too, which PostgreSQL accepts for storage parameters. Without settings
 * the result is empty, because "WITH ()" isn't valid.
 */
function settingsText(options: Options): string {
    const settings = storageSettings(options);
    return settings.length > 0 ? ` WITH (${settings.map(([word, value]) => `${word} = ${textInSql("pgsql", value)}`).join(", ")})` : "";
}

/** Returns the options of a sequence, for the sequence itself or for an identity column. */
export const sequenceText = (options: Options): string =>
    ["increment by", "minvalue", "maxvalue", "start with", "cache", "cycle"]
        .map((word) => optionText(options, word))
        .join("")
        .trim();

/** Whether the sequence counts down. */
export const countsDown = (sequence: Options): boolean => sequence["increment by"]?.startsWith("-") ?? false;

/**
 * Follows PostgreSQL's own rule for a sequence without an explicit start: it begins at its lower
 * end, or at its upper end if it counts down. An increment of "-1" with the maxvalue "100" gives
 * "100", and without the maxvalue "-1". Empty options give "1".
 */
export const firstNumber = (sequence: Options): string =>
    sequence["start with"] ?? (countsDown(sequence) ? (sequence.maxvalue ?? "-1") : (sequence.minvalue ?? "1"));

/**
 * The parentheses appear only around existing options, since empty ones would be a syntax error.
 */
export function identityText({ always, options }: { always: boolean; options: Options }): string {
    const words = sequenceText(options);
    return `GENERATED ${always ? "ALWAYS" : "BY DEFAULT"} AS IDENTITY${words && ` (${words})`}`;
}

/** `isBare` omits the default, which may call something that doesn't exist yet. */
export function columnText({ name: column, type, nullable, value, options }: Column, isBare = false): string {
    let given = "";
    if (value.from === "identity") {
        given = ` ${identityText(value)}`;
    } else if (value.from === "expression") {
        // A generated expression is written even if `isBare` is set, as only the default can be
        // added afterwards by `pgsqlSchemaDdl`.
        given = ` GENERATED ALWAYS AS ${enclosed("pgsql", value.expression)} ${value.stored ? "STORED" : "VIRTUAL"}`;
    } else if (value.from === "default" && !isBare) {
        // NOT NULL or a comma may follow on the same line, and a comment at the end of the
        // expression would hide it.
        given = ` DEFAULT ${beforeMore(value.expression)}`;
    }
    // An identity column is NOT NULL by itself, so the words would add nothing.
    const isRequired = !nullable && value.from !== "identity";
    // The order is that of PostgreSQL's grammar. An empty type is left out with its space, which
    // `createTableText` uses for the columns of a partition.
    return `${name(column)}${type && ` ${type}`}${optionText(options, "compression")}${optionText(options, "collate")}${given}${isRequired ? " NOT NULL" : ""}`;
}

/** Returns the settings of a column that only ALTER TABLE supports: its storage and its statistics. */
export function columnSettings({ options: { storage, statistics, settings } }: Column): string[] {
    // These are only the parts after the column's name; `alterColumns` puts ALTER COLUMN and the
    // name before them.
    return [
        ...(storage === undefined ? [] : [`SET STORAGE ${storage.toUpperCase()}`]),
        ...(statistics === undefined ? [] : [`SET STATISTICS ${statistics}`]),
        ...(settings === undefined ? [] : [`SET (${settings})`]),
    ];
}

/** Returns what a table defines itself for a column that it inherits. */
function ownClauses(column: Column): string[] {
    const { options, nullable } = column;
    // The text names what the table overrides and can contain both words. A column that isn't
    // inherited gives an empty string and thus no clauses, because `createTableText` has written
    // it completely.
    const own = options.inherited ?? "";
    return [
        ...(own.includes("default") ? [defaultClause(column)] : []),
        ...(own.includes("not null") && !nullable ? ["SET NOT NULL"] : []),
    ];
}

/**
 * An inherited default that the table has removed has to be dropped explicitly, so a column
 * without a default gives DROP DEFAULT rather than nothing.
 */
const defaultClause = ({ value }: Column): string => (value.from === "default" ? `SET DEFAULT ${value.expression}` : "DROP DEFAULT");

/**
 * Joins the clauses of the columns into one statement, or returns none if there are no clauses.
 * ONLY keeps partitions and inheriting tables as they are. Two columns may give "ALTER TABLE ONLY
 * app.orders ALTER COLUMN a SET NOT NULL, ALTER COLUMN b DROP DEFAULT".
 */
const alterColumns = (table: Table, clausesOf: (column: Column) => string[]): string[] => {
    const clauses = table.columns.flatMap((column) => clausesOf(column).map((clause) => `ALTER COLUMN ${name(column.name)} ${clause}`));
    return clauses.length > 0 ? [`ALTER TABLE ONLY ${path(table)} ${clauses.join(", ")}`] : [];
};

/** Sets the defaults of these columns without changing the tables that inherit them. */
export const setOwnDefaults = (table: Table, columns: readonly Column[]): string[] =>
    alterColumns({ ...table, columns: [...columns] }, (column) => [defaultClause(column)]);

/** Comments on a key, an index or a rule. Returns nothing if the server generates its name. */
export function partComment(table: TableName, part: Index | ForeignKey | Check, comment = part.options.comment): string[] {
    // Undefined means that there is nothing to say, whereas an empty comment goes on and becomes
    // NULL, which removes the old one.
    if (comment === undefined || part.name === "") {
        return [];
    }
    // Only an index has a role. A key is an index in the model as well, but its comment belongs to
    // the constraint. The name of an index is unique in its schema and needs that prefix, while a
    // constraint is found by its table.
    const isIndex = "role" in part && !isKey(part);
    const called = isIndex ? `INDEX ${pathInSql("pgsql", table.schema, part.name)}` : `CONSTRAINT ${name(part.name)} ON ${path(table)}`;
    return [`COMMENT ON ${called} IS ${comment === "" ? "NULL" : textInSql("pgsql", comment)}`];
}

function partsOf({ parts, options: own }: Index): { keys: string; included: string } {
    // Included columns are stored in the index but aren't part of its key, so they are taken out
    // of the list and get a clause of their own.
    const included = parts.filter(({ options }) => "include" in options).map(({ column }) => column);
    const keys = parts
        .filter(({ options }) => !("include" in options))
        .map(({ column, isExpression, descending, options }) => {
            const { opclass = "" } = options;
            const order = `${descending ? " DESC" : ""}${wordsText(options, "nulls")}`;
            // PostgreSQL expects the collation, the operator class, the direction and the place of
            // nulls in this order. A descending column "total" with the class "int4_ops" becomes
            // "total int4_ops DESC".
            return `${isExpression ? enclosed("pgsql", column) : name(column)}${optionText(options, "collate")}${opclass && ` ${opclass}`}${order}`;
        });
    // WITHOUT OVERLAPS applies to the last column of the key and stands inside the parentheses, as
    // in "(room, during WITHOUT OVERLAPS)".
    return {
        keys: `${keys.join(", ")}${optionText(own, "without overlaps")}`,
        included: included.length > 0 ? ` INCLUDE (${namesInSql("pgsql", included)})` : "",
    };
}

/**
 * The position differs: a key has these words before its columns, an index after them and after
 * INCLUDE.
 */
const notDistinct = (options: Options): string => ("nulls not distinct" in options ? " NULLS NOT DISTINCT" : "");

/** `isBare` omits defaults and checks. */
export function createTableText(table: Table, isBare = false): string {
    const { options } = table;
    // PostgreSQL marks checks in CREATE TABLE as validated. Those that aren't valid yet are left
    // to `constraints`, where ALTER TABLE keeps that state.
    const checks = isBare ? [] : table.checks.filter((check) => !("not valid" in check.options)).map(pgsqlTableDdl.check);
    const create = `CREATE ${"unlogged" in options ? "UNLOGGED " : ""}TABLE ${path(table)}`;
    const tail = `${optionText(options, "partition by")}${settingsText(options)}`;
    // The columns of a typed table come from its type, so only keys and checks are listed. Without
    // them the parentheses have to go, too.
    if (options.of) {
        const inside = [...table.indexes.filter(isKey).map(pgsqlTableDdl.key), ...checks];
        return `${create} OF ${options.of}${inside.length > 0 ? ` (\n${indented(inside)}\n)` : ""}${tail}`;
    }
    if (options["partition of"]) {
        // A partition takes its columns from its parent, but its own formula for a generated
        // column must be given at creation. Type, nullability and options are emptied, so that
        // only "total GENERATED ALWAYS AS (a + b) STORED" remains. Its own defaults follow in
        // `constraints`.
        const computed = table.columns
            .filter(({ options: given, value }) => given.inherited === "expression" && value.from === "expression")
            .map((column) => columnText({ ...column, type: "", nullable: true, options: {} }));
        const own = [...computed, ...table.indexes.filter(isKey).map(pgsqlTableDdl.key), ...checks];
        const inside = own.length > 0 ? ` (\n${indented(own)}\n)` : "";
        return `${create} PARTITION OF ${options["partition of"]}${inside} ${options["for values"]}${tail}`;
    }
    const keys = table.indexes.filter(isKey).map(pgsqlTableDdl.key);
    // Inherited columns come through INHERITS. What the table changes in them is set later by
    // `ownClauses`.
    const columns = table.columns.filter((column) => !("inherited" in column.options)).map((column) => columnText(column, isBare));
    const own = [...columns, ...keys, ...checks];
    // Unlike the two forms above, this one needs parentheses even if they are empty, as in a table
    // that only inherits.
    const inside = own.length > 0 ? `(\n${indented(own)}\n)` : "()";
    return `${create} ${inside}${options.inherits ? ` INHERITS (${options.inherits})` : ""}${tail}`;
}

/** Returns the settings of an index that only ALTER TABLE supports. */
export const indexRoles = (table: TableName, { name: index, options }: Index): string[] => [
    ...("cluster" in options ? [`ALTER TABLE ${path(table)} CLUSTER ON ${name(index)}`] : []),
    ...("replica identity" in options ? [`ALTER TABLE ${path(table)} REPLICA IDENTITY USING INDEX ${name(index)}`] : []),
];

/**
 * The functions are also passed on by themselves, for example to `map`, so they must not use
 * `this`. `createTableText` can refer to this object although it stands above it, because it reads
 * it only when it is called.
 */
export const pgsqlTableDdl: TableDdl = {
    column: (column) => columnText(column),
    key(index) {
        const { role, options } = index;
        const { keys, included } = partsOf(index);
        // An exclusion constraint is written as its definition says, without the parts and
        // settings of the index. The other keys are composed, as in "PRIMARY KEY (id)".
        const written =
            role === "exclusion"
                ? options.definition
                : `${role === "primary key" ? "PRIMARY KEY" : "UNIQUE"}${notDistinct(options)} (${keys})${included}${settingsText(options)}${wordsText(options, "deferrable")}`;
        return `${constraintName("pgsql", index.name)}${written}`;
    },
    foreignKey: (key) =>
        `${constraintName("pgsql", key.name)}${foreignKeyText("pgsql", key)}${wordsText(key.options, "deferrable")}${optionText(key.options, "not valid")}${optionText(key.options, "not enforced")}`,
    check: ({ name: check, expression, options }) =>
        `${constraintName("pgsql", check)}CHECK ${enclosed("pgsql", expression)}${optionText(options, "no inherit")}${optionText(options, "not valid")}${optionText(options, "not enforced")}`,
    createIndex(table, index) {
        const { role, options } = index;
        const { keys, included } = partsOf(index);
        const unique = role === "unique index" ? "UNIQUE " : "";
        // Without a name, the server chooses one. `partComment` returns nothing in that case.
        const own = index.name && ` ${name(index.name)}`;
        // WHERE has to be the last clause, after the storage settings.
        return `CREATE ${unique}INDEX${own} ON ${path(table)}${optionText(options, "using")} (${keys})${included}${notDistinct(options)}${settingsText(options)}${optionText(options, "where")}`;
    },
    createTable: (table) => createTableText(table),
    // CREATE TABLE already contains the keys, so only other indexes are created. The roles are
    // written for keys as well, right after the index they name.
    indexes: (table) =>
        table.indexes.flatMap((index) => [
            ...(isKey(index) ? [] : [pgsqlTableDdl.createIndex(table, index), ...partComment(table, index)]),
            ...indexRoles(table, index),
        ]),
    // Changes to inherited columns come first, then what is added to the table. The comments on
    // foreign keys stay at the end because they need the constraints; those on keys and checks are
    // left to `settings`.
    constraints: (table) => [
        ...alterColumns(table, ownClauses),
        ...[
            ...table.checks.filter(({ options }) => "not valid" in options).map(pgsqlTableDdl.check),
            ...table.foreignKeys.map(pgsqlTableDdl.foreignKey),
            ...table.columns.flatMap(({ name: column, options }) => {
                // The option's value is the name of the constraint, not a flag.
                const rule = options["not null not valid"];
                return rule === undefined ? [] : `CONSTRAINT ${name(rule)} NOT NULL ${name(column)} NOT VALID`;
            }),
        ].map((text) => `ALTER TABLE ${path(table)} ADD ${text}`),
        ...table.foreignKeys.flatMap((key) => partComment(table, key)),
    ],
    // Must follow `constraints`, because the comments here include those on checks that are only
    // added there. The replica identity is one that needs no index; `indexRoles` handles the other
    // case. Row level security can be forced without being enabled, so each has its own statement.
    settings: (table) => [
        ...("replica identity" in table.options
            ? [`ALTER TABLE ${path(table)} REPLICA IDENTITY ${table.options["replica identity"]!.toUpperCase()}`]
            : []),
        ...alterColumns(table, columnSettings),
        ...[...table.indexes.filter(isKey), ...table.checks].flatMap((part) => partComment(table, part)),
        ...("row level security" in table.options ? [`ALTER TABLE ${path(table)} ENABLE ROW LEVEL SECURITY`] : []),
        ...("force row level security" in table.options ? [`ALTER TABLE ${path(table)} FORCE ROW LEVEL SECURITY`] : []),
        ...(table.comment ? [tableComment(table, table.comment)] : []),
        ...table.columns.filter(({ comment }) => comment !== "").map((column) => columnComment(table, column.name, column.comment)),
    ],
};

export const tableComment = (table: TableName, comment: string): string =>
    `COMMENT ON TABLE ${path(table)} IS ${comment === "" ? "NULL" : textInSql("pgsql", comment)}`;

/**
 * The path may also be that of a view or materialized view, for which PostgreSQL accepts the same
 * statement.
 */
export const columnComment = (table: TableName, column: string, comment: string): string =>
    `COMMENT ON COLUMN ${path(table)}.${name(column)} IS ${comment === "" ? "NULL" : textInSql("pgsql", comment)}`;
