import { isDeepStrictEqual } from "node:util";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { calledInDdl, commentText } from "../ddl/pgsqlSchemaDdl.ts";
import { columnComment, pgsqlTableDdl } from "../ddl/pgsqlTableDdl.ts";
import { enclosed, optionText, textInSql } from "../ddl/tableDdl.ts";
import type { Column, Routine, Sequence, UserType, View } from "../metaInfo/schemaModel.ts";
import type { ObjectChange, ObjectWords, Surroundings } from "./objectWords.ts";

const name = (text: string): string => nameInSql("pgsql", text);
const path = ({ schema, name: called }: { schema: string; name: string }): string => pathInSql("pgsql", schema, called);
const text = (value: string): string => textInSql("pgsql", value);

/** Whoever calls it may go on as before. */
function canBeReplaced(from: Routine, to: Routine): boolean {
    const heads = [from, to].map(({ kind, returns, parameters }) => ({
        kind,
        returns,
        parameters: parameters.map(({ name: called, type, mode }) => ({ called, type, mode })),
    }));
    const keepsDefaults = from.parameters.every(({ optional }, at) => !optional || to.parameters[at]?.optional);
    return from.kind !== "aggregate" && keepsDefaults && isDeepStrictEqual(heads[0], heads[1]);
}

export const ownerOfSequence = (sequence: Sequence, column: string | undefined): string =>
    `ALTER SEQUENCE ${path(sequence)} OWNED BY ${column ?? "NONE"}`;

/** But for the column that owns it, which may not be there yet. */
function changeSequence(from: Sequence, to: Sequence): string[] {
    const { options } = to;
    const isRising = !options["increment by"]?.startsWith("-");
    const start = options["start with"] ?? (isRising ? (options.minvalue ?? "1") : (options.maxvalue ?? "-1"));
    const least = options.minvalue === undefined ? "NO MINVALUE" : `MINVALUE ${options.minvalue}`;
    const most = options.maxvalue === undefined ? "NO MAXVALUE" : `MAXVALUE ${options.maxvalue}`;
    const words = `INCREMENT BY ${options["increment by"] ?? 1} ${least} ${most} START WITH ${start} CACHE ${options.cache ?? 1}`;
    return [
        `ALTER SEQUENCE ${path(to)} AS ${to.type} ${words} ${"cycle" in options ? "CYCLE" : "NO CYCLE"}`,
        ...(from.options["owned by"] === options["owned by"] ? [] : [ownerOfSequence(from, undefined)]),
    ];
}

/** The server can only add values; for anything else the columns move to a new type. */
function changeEnum(from: UserType, values: readonly string[], wanted: readonly string[], { tables }: Surroundings): ObjectChange {
    const kept = wanted.filter((value) => values.includes(value));
    if (isDeepStrictEqual(kept, values)) {
        const ahead = wanted.flatMap((value, at) => {
            const place = at > 0 ? `AFTER ${text(wanted[at - 1]!)}` : `BEFORE ${text(values[0] ?? "")}`;
            return values.includes(value)
                ? []
                : [`ALTER TYPE ${path(from)} ADD VALUE ${text(value)}${values.length > 0 ? ` ${place}` : ""}`];
        });
        return { statements: [], ahead };
    }
    const old = { ...from, name: `${from.name}_before` };
    const users = tables.flatMap((table) => {
        const own = table.columns.filter(({ type, options }) => type.replace(/\[\]$/, "") === path(from) && !("inherited" in options));
        return own.flatMap((column) => moveColumn(table, column));
    });
    const gone = values.filter((value) => !wanted.includes(value));
    return {
        statements: [
            `ALTER TYPE ${path(from)} RENAME TO ${name(old.name)}`,
            `CREATE TYPE ${path(from)} AS ENUM (${wanted.map(text).join(", ")})`,
            ...users,
            `DROP TYPE ${path(old)}`,
        ],
        movesColumns: true,
        costs: `The tables that use it are written anew${gone.length > 0 ? `, and refuse it while a row has ${gone.join(" or ")}` : ""}.`,
    };
}

function moveColumn(table: { schema: string; name: string }, { name: called, type, value }: Column): string[] {
    const alter = `ALTER COLUMN ${name(called)}`;
    const isGiven = value.from === "default";
    const clauses = [
        ...(isGiven ? [`${alter} DROP DEFAULT`] : []),
        `${alter} TYPE ${type} USING ${name(called)}::text${type.endsWith("[]") ? "[]" : ""}::${type}`,
        ...(isGiven ? [`${alter} SET DEFAULT ${value.expression}`] : []),
    ];
    return [`ALTER TABLE ${path(table)} ${clauses.join(", ")}`];
}

function changeType(from: UserType, to: UserType, surroundings: Surroundings): ObjectChange | undefined {
    const [own, wanted] = [from.body, to.body];
    if (own.form === "enum" && wanted.form === "enum") {
        return changeEnum(from, own.values, wanted.values, surroundings);
    }
    if (own.form === "composite" && wanted.form === "composite") {
        const attribute = ({ name: called, type, options }: Column): string => `${name(called)} ${type}${optionText(options, "collate")}`;
        const before = new Map(own.columns.map((column) => [column.name, column]));
        const gone = own.columns.filter((column) => !wanted.columns.some((other) => other.name === column.name));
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
            statements: clauses.length > 0 ? [`ALTER TYPE ${path(to)} ${clauses.join(", ")}`] : [],
            ...(gone.length > 0 && { loses: `The values of ${gone.map((column) => column.name).join(", ")} in ${from.name} are gone.` }),
        };
    }
    if (own.form !== "domain" || wanted.form !== "domain" || own.base !== wanted.base || from.options.collate !== to.options.collate) {
        return undefined;
    }
    const checks = surroundings.sameness.pairParts(own.checks, wanted.checks);
    const clauses = [
        ...checks.own.map((check) => `DROP CONSTRAINT ${name(check.name)}`),
        ...checks.other.map((check) => `ADD CONSTRAINT ${name(check.name)} CHECK ${enclosed(check.expression)}`),
        ...(own.nullable === wanted.nullable ? [] : [wanted.nullable ? "DROP NOT NULL" : "SET NOT NULL"]),
        ...(own.expression === wanted.expression ? [] : [wanted.expression ? `SET DEFAULT ${wanted.expression}` : "DROP DEFAULT"]),
    ];
    return { statements: clauses.map((clause) => `ALTER DOMAIN ${path(to)} ${clause}`) };
}

function changeView(from: View, to: View, { sameness }: Surroundings): ObjectChange | undefined {
    if (from.kind === "materialized view") {
        // Its rows needn't be computed again for an index.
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
    const keepsColumns = from.columns.every(({ name: called, type, options }, at) => {
        const other = to.columns[at];
        return other?.name === called && other.type === type && other.options.collate === options.collate;
    });
    return keepsColumns ? { statements: [to.definition.replace(/^create view/i, "CREATE OR REPLACE VIEW")] } : undefined;
}

export const pgsqlObjectWords: ObjectWords = {
    isInTheWay: ({ kind }) => kind !== "schema" && kind !== "extension" && kind !== "sequence" && kind !== "type",
    drop: (object) => `DROP ${object.kind === "sequence" ? `SEQUENCE IF EXISTS ${path(object)}` : calledInDdl(object)}`,
    change(from, to, surroundings) {
        const { sameness } = surroundings;
        if (from.kind === "sequence" && to.kind === "sequence") {
            return { statements: changeSequence(from, to) };
        }
        if (from.kind === "type" && to.kind === "type") {
            return changeType(from, to, surroundings);
        }
        if (from.kind === "trigger" && to.kind === "trigger" && sameness.isSame({ ...from, options: to.options }, to)) {
            const state = (to.options.enabled ?? "enable").toUpperCase();
            return { statements: [`ALTER TABLE ${pathInSql("pgsql", to.schema, to.signature)} ${state} TRIGGER ${name(to.name)}`] };
        }
        if ("columns" in from && "columns" in to && "definition" in from && "definition" in to) {
            return changeView(from, to, surroundings);
        }
        return "parameters" in from && "parameters" in to && canBeReplaced(from, to) ? { statements: [to.definition] } : undefined;
    },
    comments(from, to) {
        const columns = "columns" in to && "columns" in from ? to.columns : [];
        const before = new Map("columns" in from ? from.columns.map((column) => [column.name, column.comment]) : []);
        return [
            ...(from.comment === to.comment ? [] : [commentText(to, to.comment)]),
            ...columns
                .filter((column) => column.comment !== (before.get(column.name) ?? ""))
                .map((column) => columnComment(to, column.name, column.comment)),
        ];
    },
};
