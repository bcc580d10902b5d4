import type { EngineId } from "../../language/engines.ts";

/**
 * What only some engines have, under the words of their own DDL: `{ fillfactor: "70" }`, `{ engine: "Aria" }`, `{ strict: "" }`.
 * Only what differs from the server's default stands here. Who writes an engine's DDL knows its words; tree, comparison and
 * assistant show them without knowing any.
 */
export type Options = Readonly<Record<string, string>>;

/** Most objects share it. */
export const noOptions: Options = Object.freeze({});

export type ObjectKind = SchemaObject["kind"];

/** Overloaded routines differ in their `signature`. That of a trigger, a rule or a policy is its table. */
export interface ObjectName {
    kind: ObjectKind;
    schema: string;
    name: string;
    signature: string;
}

/** The structure of a database. All texts are the server's own spelling, so that equal things are written equally. */
export interface DatabaseSchema {
    engine: EngineId;
    version: string;
    /** The database's own, such as its collation. */
    options: Options;
    objects: SchemaObject[];
}

export type SchemaObject = Table | View | Routine | Trigger | Sequence | UserType | Scripted;

export interface Described extends ObjectName {
    comment: string;
    options: Options;
    /** Keys (`objectKey`) of what must be there first. Foreign keys don't count: they come last. */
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
    /** The whole CREATE statement, as everywhere here. Empty where the login may not see it: never compare or script that. */
    definition: string;
}

export interface Column {
    name: string;
    /** Whole: "character varying(40)", "enum('a','b')". */
    type: string;
    nullable: boolean;
    value: ColumnValue;
    comment: string;
    options: Options;
}

/** Where a value comes from when nobody gives one. */
export type ColumnValue =
    | { from: "nothing" }
    | { from: "default"; expression: string }
    | { from: "identity"; always: boolean; options: Options }
    | { from: "expression"; expression: string; stored: boolean };

interface Constraint {
    name: string;
    /** False when the server made the name up: then it doesn't count in comparisons. */
    named: boolean;
    options: Options;
}

export interface Index extends Constraint {
    /** Keys are constraints, indexes are not. An exclusion has its text in `options.definition`. */
    role: "primary key" | "unique key" | "unique index" | "index" | "exclusion";
    parts: IndexPart[];
}

export interface IndexPart {
    /** A column's plain name, or an expression. */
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
    /** "cascade", "set null" and so on; empty when nothing happens. */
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
        | { form: "composite"; columns: Column[] }
        | { form: "domain"; base: string; nullable: boolean; expression: string; checks: Check[] }
        | { form: "other"; definition: string };
}

/** What is only shown, scripted and compared as text. */
export interface Scripted extends Described {
    kind: "schema" | "extension" | "collation" | "event" | "package" | "synonym" | "policy" | "rule" | "statistics" | "other";
    definition: string;
}

export const objectKey = ({ kind, schema, name, signature }: ObjectName): string => JSON.stringify([kind, schema, name, signature]);

/** Keeps what deviates: an absent value or false says that it doesn't. */
export function optionsOf(entries: Record<string, string | false | undefined>): Options {
    const kept = Object.entries(entries).filter((entry): entry is [string, string] => typeof entry[1] === "string");
    return kept.length > 0 ? Object.fromEntries(kept) : noOptions;
}

/** An option that is there on a condition: `optionsOf({ strict: when(isStrict) })`. */
export const when = (condition: boolean, text = ""): string | false => condition && text;

/** What every object begins with. */
export const describe = <Kind extends ObjectKind>(
    kind: Kind,
    schema: string,
    name: string,
    { comment = "", options = noOptions, signature = "" }: Partial<Pick<Described, "comment" | "options" | "signature">> = {},
): Described & { kind: Kind } => ({ kind, schema, name, signature, comment, options, needs: [] });
