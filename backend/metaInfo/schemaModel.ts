import type { EngineId } from "../../language/engines.ts";

/**
 * Properties that only some engines have, under the keywords of their DDL: `{ fillfactor: "70" }`, `{ engine: "Aria" }`, `{ strict: "" }`.
 * Values that equal the server's default are left out. Code that writes an engine's DDL must know its keywords. The tree, the comparison
 * and the assistant show them without knowing any.
 */
export type Options = Readonly<Record<string, string>>;

/** Shared by most objects. */
export const noOptions: Options = Object.freeze({});

export type ObjectKind = SchemaObject["kind"];

/** `signature` distinguishes overloaded routines. For a trigger, a rule or a policy, it is the name of the table. */
export interface ObjectName {
    kind: ObjectKind;
    schema: string;
    name: string;
    signature: string;
}

/** The structure of a database. All texts are in the server's own spelling, so that equal definitions have equal texts. */
export interface DatabaseSchema {
    engine: EngineId;
    version: string;
    /** The options of the database itself, such as its collation. */
    options: Options;
    objects: SchemaObject[];
}

export type SchemaObject = Table | View | Routine | Trigger | Sequence | UserType | Scripted;

export interface Described extends ObjectName {
    comment: string;
    options: Options;
    /** The keys (`objectKey`) of objects that must exist first. Foreign keys don't count, because they are created last. */
    needs: string[];
}

export interface Table extends Described {
    kind: "table";
    columns: Column[];
    indexes: Index[];
    foreignKeys: ForeignKey[];
    checks: Check[];
}

export interface View extends Described {
    kind: "view" | "materialized view";
    columns: Column[];
    indexes: Index[];
    /**
     * The complete CREATE statement, like all definitions here. Empty if the login may not see it. Such an object must never be compared or
     * scripted.
     */
    definition: string;
}

export interface Column {
    name: string;
    /** The complete type: "character varying(40)", "enum('a','b')". */
    type: string;
    nullable: boolean;
    value: ColumnValue;
    comment: string;
    options: Options;
}

/** Where a value comes from if a statement doesn't provide one. */
export type ColumnValue =
    | { from: "nothing" }
    | { from: "default"; expression: string }
    | { from: "identity"; always: boolean; options: Options }
    | { from: "expression"; expression: string; stored: boolean };

/** Whether only the server sets the column's values, so that nothing can be written to it. */
export const isComputed = (engine: EngineId, { type, value, options }: Pick<Column, "type" | "value" | "options">): boolean =>
    value.from === "expression" || "generated always as row" in options || (engine === "mssql" && /^(?:rowversion|timestamp)$/i.test(type));

interface Constraint {
    name: string;
    /** False if the server generated the name. Such names are ignored in comparisons. */
    named: boolean;
    options: Options;
}

export interface Index extends Constraint {
    /** Keys are constraints, and indexes are not. The text of an exclusion constraint is in `options.definition`. */
    role: "primary key" | "unique key" | "unique index" | "index" | "exclusion";
    parts: IndexPart[];
}

export interface IndexPart {
    /** The plain name of a column, or an expression. */
    column: string;
    isExpression: boolean;
    descending: boolean;
    options: Options;
}

export interface ForeignKey extends Constraint {
    columns: string[];
    targetSchema: string;
    targetTable: string;
    targetColumns: string[];
    /** "cascade", "set null" and so on. Empty if nothing happens. */
    onDelete: string;
    onUpdate: string;
}

export interface Check extends Constraint {
    expression: string;
}

export interface Parameter {
    name: string;
    type: string;
    mode: "in" | "out" | "inout" | "variadic" | "table";
    optional: boolean;
}

export interface Routine extends Described {
    kind: "function" | "procedure" | "aggregate";
    parameters: Parameter[];
    /** Empty for procedures. */
    returns: string;
    definition: string;
}

export interface Trigger extends Described {
    kind: "trigger";
    table: string;
    definition: string;
}

export interface Sequence extends Described {
    kind: "sequence";
    type: string;
}

export interface UserType extends Described {
    kind: "type";
    body:
        | { form: "enum"; values: string[] }
        /** Only the table types of SQL Server have indexes and checks. */
        | { form: "composite"; columns: Column[]; indexes?: Index[]; checks?: Check[] }
        | { form: "domain"; base: string; nullable: boolean; expression: string; checks: Check[] }
        | { form: "other"; definition: string };
}

/** Objects that are only shown, scripted and compared as text. */
export interface Scripted extends Described {
    kind:
        | "schema"
        | "extension"
        | "collation"
        | "text search dictionary"
        | "text search configuration"
        | "event"
        | "package"
        | "synonym"
        | "policy"
        | "rule"
        | "statistics"
        | "other";
    definition: string;
}

export const objectKey = ({ kind, schema, name, signature }: ObjectName): string => JSON.stringify([kind, schema, name, signature]);

/** Drops entries that are undefined or false, so that only options that differ from the default are kept. */
export function optionsOf(entries: Record<string, string | false | undefined>): Options {
    const kept = Object.entries(entries).filter((entry): entry is [string, string] => typeof entry[1] === "string");
    return kept.length > 0 ? Object.fromEntries(kept) : noOptions;
}

/** An option that is only set on a condition: `optionsOf({ strict: when(isStrict) })`. */
export const when = (condition: boolean, text = ""): string | false => condition && text;

/** Returns the properties that all objects have. */
export const describe = <Kind extends ObjectKind>(
    kind: Kind,
    schema: string,
    name: string,
    { comment = "", options = noOptions, signature = "" }: Partial<Pick<Described, "comment" | "options" | "signature">> = {},
): Described & { kind: Kind } => ({ kind, schema, name, signature, comment, options, needs: [] });
