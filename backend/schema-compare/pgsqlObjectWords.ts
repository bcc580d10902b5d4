/*
 * Turns the difference between two versions of a PostgreSQL object into the statements that make
 * the first like the second. The exported object's change method picks a helper by kind and gets
 * back statements, often with notes on what is lost, rewritten or bound to fail. A result of
 * undefined means that the object can't be altered in place. The helpers share no state: they read
 * both versions and the surroundings, which hold the tables, the types and the rules for equality.
 */
import { isDeepStrictEqual } from "node:util";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { calledInDdl, commentText, viewDefault } from "../ddl/pgsqlSchemaDdl.ts";
import { columnComment, firstNumber, indexRoles, partComment, pgsqlTableDdl } from "../ddl/pgsqlTableDdl.ts";
import { enclosed, isKey, optionText } from "../ddl/tableDdl.ts";
import { schemaDdl } from "../ddl/schemaDdl.ts";
import type { Check, Column, Index, Routine, Sequence, Table, UserType, View } from "../metaInfo/schemaModel.ts";
import { usesColumn } from "../table-designer/tableChanges.ts";
import { isOfType } from "./changeScope.ts";
import type { ObjectChange, ObjectWords, Surroundings } from "./objectWords.ts";

const name = (text: string): string => nameInSql("pgsql", text);
const path = ({ schema, name: called }: { schema: string; name: string }): string => pathInSql("pgsql", schema, called);
const text = (value: string): string => textInSql("pgsql", value);

/** Whether a routine can be replaced without breaking its callers. */
function canBeReplaced(from: Routine, to: Routine): boolean {
    const heads = [from, to].map(({ kind, returns, parameters }) => ({
        kind,
        returns,
        parameters: parameters.map(({ name: called, type, mode }) => ({ called, type, mode })),
    }));
    // A default may be added or changed but not taken away, since callers may leave the argument
    // out. If f(a, b DEFAULT 1) becomes f(a, b), the parameter at 1 is optional only in the old
    // version, and the result is false.
    const keepsDefaults = from.parameters.every(({ optional }, at) => !optional || to.parameters[at]?.optional);
    return from.kind !== "aggregate" && keepsDefaults && isDeepStrictEqual(heads[0], heads[1]);
}

export const ownerOfSequence = (sequence: Sequence, column: string | undefined): string =>
    `ALTER SEQUENCE ${path(sequence)} OWNED BY ${column ?? "NONE"}`;

/** Changes everything except the column that owns the sequence, which may not exist yet. */
function changeSequence(to: Sequence): string[] {
    const { options } = to;
    // ALTER SEQUENCE keeps whatever isn't mentioned, so each setting is written out even at its
    // default. Otherwise a limit that only the old sequence had would stay.
    const least = options.minvalue === undefined ? "NO MINVALUE" : `MINVALUE ${options.minvalue}`;
    const most = options.maxvalue === undefined ? "NO MAXVALUE" : `MAXVALUE ${options.maxvalue}`;
    // START WITH only changes the recorded start for a later RESTART. The sequence goes on from
    // its current value.
    const words = `INCREMENT BY ${options["increment by"] ?? 1} ${least} ${most} START WITH ${firstNumber(options)} CACHE ${options.cache ?? 1}`;
    return [`ALTER SEQUENCE ${path(to)} AS ${to.type} ${words} ${"cycle" in options ? "CYCLE" : "NO CYCLE"}`];
}

/** PostgreSQL can only add values to an enum. For any other change, the columns move to a new type. */
function changeEnum(
    from: UserType,
    to: UserType,
    values: readonly string[],
    wanted: readonly string[],
    surroundings: Surroundings,
): ObjectChange {
    // These are the wanted values that already exist, in their new order. They equal the old list
    // only if nothing was removed or moved.
    const kept = wanted.filter((value) => values.includes(value));
    if (isDeepStrictEqual(kept, values)) {
        // Each value is placed after its predecessor in the wanted list, which exists already or
        // was added by an earlier statement, so the statements must keep their order. From b to a,
        // b, c this adds 'a' BEFORE 'b' and then 'c' AFTER 'b'. An enum without values has no
        // neighbour to name.
        const ahead = wanted.flatMap((value, at) => {
            const place = at > 0 ? `AFTER ${text(wanted[at - 1]!)}` : `BEFORE ${text(values[0] ?? "")}`;
            return values.includes(value)
                ? []
                : [`ALTER TYPE ${path(from)} ADD VALUE ${text(value)}${values.length > 0 ? ` ${place}` : ""}`];
        });
        // PostgreSQL doesn't let a transaction use a value that it has itself added to an existing
        // enum, so these statements are kept apart from the others.
        return { statements: [], ahead };
    }
    const gone = values.filter((value) => !wanted.includes(value));
    const refusal = gone.length > 0 ? `, which fails while a row has ${gone.join(" or ")}` : "";
    return { ...replaceType(from, to, surroundings), costs: `The tables that use it are rewritten${refusal}.` };
}

export const domainRule = (domain: UserType, { name: called, expression }: Check, does: "ADD" | "DROP"): string =>
    `ALTER DOMAIN ${path(domain)} ${does} CONSTRAINT ${name(called)}${does === "ADD" ? ` CHECK ${enclosed("pgsql", expression)}` : ""}`;

const kindOf = ({ body }: UserType): string => (body.form === "domain" ? "DOMAIN" : "TYPE");

/** Recreates a type and moves the columns to it. */
function replaceType(from: UserType, to: UserType, { tables, types }: Surroundings): ObjectChange {
    // The old type gives up its name, so that the new one can be created under it while columns
    // still use the old one.
    const old = { ...from, name: `${from.name}_before` };
    const users = tables.flatMap((table) => {
        const columns = table.columns.filter(({ type }) => isOfType(type, from));
        return columns.length > 0 ? [{ table, columns }] : [];
    });
    // Indexes and checks that compare the column with a value still use the old type.
    const parts = users.flatMap(({ table, columns }) =>
        [
            ...table.indexes.filter(
                ({ parts: own, options }) => options.where ?? options.definition ?? own.some(({ isExpression }) => isExpression),
            ),
            ...table.checks,
        ]
            .filter((part) =>
                columns.some((column) =>
                    "role" in part ? usesColumn.index("pgsql", part, column.name) : usesColumn.check("pgsql", part, column.name),
                ),
            )
            .map((part) => ({ table, part })),
    );
    const holders = types.filter(({ body }) =>
        body.form === "composite"
            ? body.columns.some(({ type }) => isOfType(type, from))
            : body.form === "domain" && isOfType(body.base, from),
    );
    // PostgreSQL changes the attributes of a composite type only while no column has that type.
    const isStored = (holder: UserType): boolean =>
        holder.body.form === "domain" || tables.some(({ columns }) => columns.some(({ type }) => isOfType(type, holder)));
    // A domain can't be given another base type, so a domain built on this type blocks the change
    // even if no column uses that domain.
    const stuck = holders.find(isStored);
    const attributes = holders.flatMap((holder) =>
        holder.body.form !== "composite" || isStored(holder)
            ? []
            : holder.body.columns
                  .filter(({ type }) => isOfType(type, from))
                  .map((column) => `ALTER TYPE ${path(holder)} ALTER ATTRIBUTE ${name(column.name)} TYPE ${column.type}`),
    );
    // The order is essential. The rename frees the name for the new type. Dependent indexes and
    // checks must be gone before the columns change, and return once the columns have the new
    // type. The old type is dropped last, without CASCADE, so the server refuses while anything
    // still refers to it. Inherited columns are skipped, because changing the parent's column
    // changes them too.
    return {
        statements: [
            `ALTER ${kindOf(from)} ${path(from)} RENAME TO ${name(old.name)}`,
            ...schemaDdl("pgsql", [to]).statements,
            ...parts.map(({ table, part }) => dropPart(table, part)),
            ...users.flatMap(({ table, columns }) =>
                columns.filter(({ options }) => !("inherited" in options)).flatMap((column) => moveColumn(table, column)),
            ),
            ...parts.flatMap(({ table, part }) => makePart(table, part)),
            ...attributes,
            `DROP ${kindOf(from)} ${path(old)}`,
        ],
        disturbsUsers: true,
        ...(stuck && { fails: `The type ${path(stuck)} uses it and is in use itself, so the server refuses to drop the old type.` }),
        costs: "The tables that use it are rewritten.",
    };
}

/**
 * An index behind a key belongs to its constraint, and PostgreSQL refuses to drop it on its own.
 */
const dropPart = (table: Table, part: Index | Check): string =>
    "role" in part && !isKey(part)
        ? `DROP INDEX ${pathInSql("pgsql", table.schema, part.name)}`
        : `ALTER TABLE ${path(table)} DROP CONSTRAINT ${name(part.name)}`;

const makePart = (table: Table, part: Index | Check): string[] => [
    "role" in part && !isKey(part)
        ? pgsqlTableDdl.createIndex(table, part)
        : `ALTER TABLE ${path(table)} ADD ${"role" in part ? pgsqlTableDdl.key(part) : pgsqlTableDdl.check(part)}`,
    ...("role" in part ? indexRoles(table, part) : []),
    ...partComment(table, part),
];

/**
 * PostgreSQL has no built-in cast from one enum to another, so each value goes through text. A
 * column state of type mood[] gets USING state::text[]::mood[]. If the new type can't read the
 * text of a value, the statement fails.
 */
function moveColumn(table: { schema: string; name: string }, { name: called, type, value }: Column): string[] {
    const alter = `ALTER COLUMN ${name(called)}`;
    const isGiven = value.from === "default";
    // The old default may not convert to the new type, so it is removed first and set again
    // afterwards. One ALTER TABLE does all of it, so other sessions never see the column without
    // its default.
    const clauses = [
        ...(isGiven ? [`${alter} DROP DEFAULT`] : []),
        `${alter} TYPE ${type} USING ${name(called)}::text${type.endsWith("[]") ? "[]" : ""}::${type}`,
        ...(isGiven ? [`${alter} SET DEFAULT ${value.expression}`] : []),
    ];
    return [`ALTER TABLE ${path(table)} ${clauses.join(", ")}`];
}

/**
 * Enums and composite types have their own ways to change. A domain is altered in place if its
 * base and collation stay the same. Everything else, including a change from one form to another,
 * goes to replaceType.
 */
function changeType(from: UserType, to: UserType, surroundings: Surroundings): ObjectChange | undefined {
    const [own, wanted] = [from.body, to.body];
    if (own.form === "enum" && wanted.form === "enum") {
        return changeEnum(from, to, own.values, wanted.values, surroundings);
    }
    if (own.form === "composite" && wanted.form === "composite") {
        const attribute = ({ name: called, type, options }: Column): string => `${name(called)} ${type}${optionText(options, "collate")}`;
        const before = new Map(own.columns.map((column) => [column.name, column]));
        // Attributes are matched by name. Renaming street to road therefore drops street with its
        // values and adds an empty road.
        const gone = own.columns.filter((column) => !wanted.columns.some((other) => other.name === column.name));
        const isOtherType = wanted.columns.some(
            (column) => before.has(column.name) && attribute(before.get(column.name)!) !== attribute(column),
        );
        // PostgreSQL can add and drop attributes while a column has this type, but it can't change
        // an attribute's type then. The tables are searched only in that case.
        const user = isOtherType && surroundings.tables.find((table) => table.columns.some(({ type }) => isOfType(type, from)));
        const hasTables = surroundings.tables.some((table) => isOfType(table.options.of ?? "", from));
        const clauses = [
            ...gone.map((column) => `DROP ATTRIBUTE ${name(column.name)}`),
            ...wanted.columns.flatMap((column) => {
                const known = before.get(column.name);
                if (!known) {
                    return [`ADD ATTRIBUTE ${attribute(column)}`];
                }
                const isSame = attribute(known) === attribute(column);
                return isSame ? [] : [`ALTER ATTRIBUTE ${name(column.name)} TYPE ${column.type}${optionText(column.options, "collate")}`];
            }),
        ];
        return {
            // CASCADE changes the tables of this type, too.
            statements:
                clauses.length > 0
                    ? [`ALTER TYPE ${path(to)} ${clauses.map((clause) => `${clause}${hasTables ? " CASCADE" : ""}`).join(", ")}`]
                    : [],
            ...(user && { fails: `The table ${path(user)} has values of ${from.name}, so the server refuses to change the types in it.` }),
            ...(gone.length > 0 && { loses: `The values of ${gone.map((column) => column.name).join(", ")} in ${from.name} are lost.` }),
        };
    }
    if (own.form !== "domain" || wanted.form !== "domain" || own.base !== wanted.base || from.options.collate !== to.options.collate) {
        return replaceType(from, to, surroundings);
    }
    const checks = surroundings.sameness.pairParts(own.checks, wanted.checks);
    // Drops come before additions, because a check can change under the same name. If positive
    // goes from VALUE > 0 to VALUE >= 0, the old constraint must be gone before the new one is
    // added.
    const clauses = [
        ...checks.own.map((check) => `DROP CONSTRAINT ${name(check.name)}`),
        ...checks.other.map((check) => `ADD CONSTRAINT ${name(check.name)} CHECK ${enclosed("pgsql", check.expression)}`),
        ...(own.nullable === wanted.nullable ? [] : [wanted.nullable ? "DROP NOT NULL" : "SET NOT NULL"]),
        ...(own.expression === wanted.expression ? [] : [wanted.expression ? `SET DEFAULT ${wanted.expression}` : "DROP DEFAULT"]),
    ];
    return { statements: clauses.map((clause) => `ALTER DOMAIN ${path(to)} ${clause}`) };
}

function changeView(from: View, to: View, { sameness }: Surroundings): ObjectChange | undefined {
    if (from.kind === "materialized view") {
        // A new index doesn't require the view's rows to be computed again.
        const indexes = sameness.pairParts(from.indexes, to.indexes);
        return sameness.isSame({ ...from, indexes: [] }, { ...to, indexes: [] })
            ? {
                  statements: [
                      ...indexes.own.map((index) => `DROP INDEX ${pathInSql("pgsql", from.schema, index.name)}`),
                      ...indexes.other.map((index) => pgsqlTableDdl.createIndex(to, index)),
                  ],
              }
            : undefined;
    }
    // CREATE OR REPLACE VIEW accepts new columns only at the end. Going from (id, name) to (id,
    // name, city) works, but with (id, city, name) the names at position 1 differ, and the result
    // is undefined.
    const keepsColumns = from.columns.every(({ name: called, type, options }, at) => {
        const other = to.columns[at];
        return other?.name === called && other.type === type && other.options.collate === options.collate;
    });
    return keepsColumns ? { statements: [to.definition.replace(/^create view/i, "CREATE OR REPLACE VIEW")] } : undefined;
}

/** Each statement after the first one adds a mapping. A configuration that columns are computed with can't be dropped. */
function changeMappings([head, ...own]: string[], [wanted, ...others]: string[]): ObjectChange | undefined {
    // A mapping whose text changed is dropped here and added again below. The drops come first,
    // because a token type can't get a second mapping while it has one. For example, "alter text
    // search configuration c add mapping for word with simple" becomes "alter text search
    // configuration c drop mapping for word".
    const gone = own.filter((text) => !others.includes(text)).map((text) => text.replace(/ add (mapping for \S+) with .*$/s, " drop $1"));
    const costs = "Values that were computed with it stay as they are.";
    return head === wanted ? { statements: [...gone, ...others.filter((text) => !own.includes(text))], costs } : undefined;
}

export const pgsqlObjectWords: ObjectWords = {
    isInTheWay: ({ kind }) => kind !== "schema" && kind !== "extension" && kind !== "sequence" && kind !== "type",
    // A sequence that a column owns disappears with that column or its table, so it may already be
    // gone when this statement runs.
    drop: (object) => `DROP ${object.kind === "sequence" ? `SEQUENCE IF EXISTS ${path(object)}` : calledInDdl(object)}`,
    change(from, to, surroundings) {
        const { sameness } = surroundings;
        if (from.kind === "extension") {
            // Dropping it would delete everything that users have stored in its tables.
            return { statements: [`ALTER EXTENSION ${name(to.name)} SET SCHEMA ${name(to.schema)}`] };
        }
        if (from.kind === "sequence" && to.kind === "sequence") {
            return { statements: changeSequence(to) };
        }
        if (from.kind === "type" && to.kind === "type") {
            return changeType(from, to, surroundings);
        }
        // If the versions are equal once the old one takes over the new options, only the options
        // differ, and switching the trigger's state is enough. Without an enabled option, that is
        // a plain ENABLE.
        if (from.kind === "trigger" && to.kind === "trigger" && sameness.isSame({ ...from, options: to.options }, to)) {
            const state = (to.options.enabled ?? "enable").toUpperCase();
            return { statements: [`ALTER TABLE ${pathInSql("pgsql", to.schema, to.signature)} ${state} TRIGGER ${name(to.name)}`] };
        }
        if (from.kind === "text search configuration" && "definition" in to) {
            return changeMappings(from.definition.split(";\n"), to.definition.split(";\n"));
        }
        if ("columns" in from && "columns" in to && "definition" in from && "definition" in to) {
            return changeView(from, to, surroundings);
        }
        return "parameters" in from && "parameters" in to && canBeReplaced(from, to) ? { statements: [to.definition] } : undefined;
    },
    comments(from, to) {
        const columns = "columns" in to && "columns" in from ? to.columns : [];
        // A new column has no entry here, so its old comment counts as empty below, and it gets a
        // statement only if it has a comment.
        const known = new Map("columns" in from ? from.columns.map((column) => [column.name, column]) : []);
        return [
            ...(to.kind === "view" ? to.columns.flatMap((column) => viewDefault(to, column, known.get(column.name))) : []),
            ...(from.comment === to.comment ? [] : [commentText(to, to.comment)]),
            ...columns
                .filter((column) => column.comment !== (known.get(column.name)?.comment ?? ""))
                .map((column) => columnComment(to, column.name, column.comment)),
        ];
    },
};
