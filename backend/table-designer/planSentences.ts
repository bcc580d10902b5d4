import { isDeepStrictEqual } from "node:util";
import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import type { Check, Column, ForeignKey, Index, Options } from "../metaInfo/schemaModel.ts";
import type { DesignStep } from "./designTypes.ts";
import { inEnglish, rowsText, type PlanServer } from "./planServer.ts";
import type { TableChanges } from "./tableChanges.ts";

type Told = Pick<DesignStep, "loses" | "fails">;

export const rewriteCost = "All rows are written anew, and nobody can read the table meanwhile.";

/** The words whose values differ. */
export const changedOptions = (before: Options, after: Options): string[] =>
    [...new Set([...Object.keys(before), ...Object.keys(after)])].filter((word) => before[word] !== after[word]);

/** Values that go with a column. Those of an expression can be computed again. */
export async function droppedColumnLoss(
    engine: EngineId,
    path: string,
    { name, value }: Column,
    count: PlanServer["count"],
): Promise<Told> {
    if (value.from === "expression") {
        return {};
    }
    const filled = await count(`SELECT COUNT(*) FROM ${path} WHERE ${nameInSql(engine, name)} IS NOT NULL`);
    if (filled === 0) {
        return {};
    }
    return { loses: filled === undefined ? `${name} goes with all its values.` : `${name} has values in ${rowsText(filled)}.` };
}

/** Rows that lack a value which they must have from now on; all of them for a new column. */
export async function missingValues(
    engine: EngineId,
    path: string,
    column: string | undefined,
    count: PlanServer["count"],
    called = column,
): Promise<Told> {
    const missing = await count(`SELECT COUNT(*) FROM ${path}${column === undefined ? "" : ` WHERE ${nameInSql(engine, column)} IS NULL`}`);
    if (missing === 0) {
        return {};
    }
    const who = missing === undefined ? "" : `${rowsText(missing)} ${missing === 1 ? "has" : "have"} no value for ${called}. `;
    return who
        ? { fails: `${who}${column === undefined ? "Give it a default, or allow NULL." : "Give them one first, or allow NULL."}` }
        : {};
}

interface Size {
    base: string;
    /** Absent where there is no limit. */
    sizes: number[];
}

function sizeOf(type: string): Size {
    const [, before = "", sizes = "", behind = ""] = /^([^(]*)(?:\(([\d, ]+)(?: byte| char)?\))?(.*)$/s.exec(type.toLowerCase()) ?? [];
    return { base: `${before.trim()}${behind && ` ${behind.trim()}`}`.trim(), sizes: sizes ? sizes.split(",").map(Number) : [] };
}

/** Types whose length only limits what comes in. */
const growing =
    /^(?:n?varchar2?|character varying|bit varying|varbit|varbinary|timestamp|time|interval|datetime2|datetimeoffset|n?varchar)\b/;

/** What a number of so many digits takes in SQL Server. */
const decimalBytes = (digits = 18): number => [9, 19, 28, 38].findIndex((most) => digits <= most) * 4 + 5;

/** Whether a type takes all values of another one as they lie there. */
export function keepsRows(engine: EngineId, from: string, to: string): boolean {
    const [old, wanted] = [sizeOf(from), sizeOf(to)];
    if (from === to) {
        return true;
    }
    if (
        engine === "pgsql"
        && /^(?:character varying|varchar|text)$/.test(wanted.base)
        && /^(?:character varying|varchar|text)$/.test(old.base)
    ) {
        return wanted.sizes.length === 0 || (old.sizes.length > 0 && wanted.sizes[0]! >= old.sizes[0]!);
    }
    if (old.base !== wanted.base) {
        // A longer list keeps the numbers of the old values.
        return engine === "mysql" && /^(?:enum|set)\(/i.test(from) && to.startsWith(`${from.slice(0, -1)},`);
    }
    if (engine === "mysql" && old.base === "varchar" && old.sizes[0]! <= 63 && wanted.sizes[0]! > 63) {
        // From 256 bytes on a text's length takes two; a character may take four.
        return false;
    }
    if (Object.hasOwn(integerBytes, old.base.split(" ")[0]!)) {
        // What stands behind them is only how wide they are shown.
        return true;
    }
    if (/^(?:numeric|decimal|number)$/.test(old.base) && old.sizes.length > 0) {
        if (engine === "mysql" || (engine === "mssql" && decimalBytes(old.sizes[0]!) !== decimalBytes(wanted.sizes[0]!))) {
            return false;
        }
        const unlimited = wanted.sizes.length === 0;
        return unlimited || (wanted.sizes[0]! >= old.sizes[0]! && (wanted.sizes[1] ?? 0) === (old.sizes[1] ?? 0));
    }
    return growing.test(old.base) && (wanted.sizes.length === 0 || (old.sizes.length > 0 && wanted.sizes[0]! >= old.sizes[0]!));
}

/** How many there are for whole numbers of a size, in bytes. */
const integerBytes: Record<string, number> = { tinyint: 1, smallint: 2, mediumint: 3, int: 4, integer: 4, bigint: 8 };

const textTypes = /^(?:character|varchar|char|bpchar|n?varchar2?|n?char)\b/i;

interface Misfit {
    /** Fits the values that the other type can't hold as they are. */
    condition: string;
    /** Whether the server refuses them, rather than to cut them. */
    isRefused: boolean;
}

function mysqlMisfit(column: string, from: string, to: string): Misfit | undefined {
    const { base, sizes } = sizeOf(to);
    const [first = 0, second = 0] = sizes;
    const [kind = "", unsigned] = base.split(" ");
    const isNumber = /int|decimal|numeric|float|double|bit|year/.test(sizeOf(from).base);
    const isTime = /date|time/.test(sizeOf(from).base);
    if (/^(?:var)?char$/.test(kind)) {
        return { condition: `CHAR_LENGTH(${column}) > ${first}`, isRefused: true };
    }
    if (isNumber && kind in integerBytes) {
        const bits = BigInt(integerBytes[kind]! * 8);
        const [least, most] = unsigned === "unsigned" ? [0n, 2n ** bits - 1n] : [-(2n ** (bits - 1n)), 2n ** (bits - 1n) - 1n];
        return { condition: `ROUND(${column}) <> ${column} OR ${column} < ${least} OR ${column} > ${most}`, isRefused: false };
    }
    if (isNumber && /^(?:decimal|numeric)$/.test(kind)) {
        return { condition: `CAST(${column} AS DECIMAL(${first || 10}, ${second})) <> ${column}`, isRefused: false };
    }
    if (isTime && /^(?:date|datetime|time)$/.test(kind)) {
        return { condition: `CAST(${column} AS ${kind}${first ? `(${first})` : ""}) <> ${column}`, isRefused: false };
    }
    return undefined;
}

/** Texts that look like numbers become numbers when the column does: "007" is 7 then. */
const sqliteMisfit = (column: string, _: string, to: string): Misfit => ({
    condition: /int|real|floa|doub|num|dec|date|bool/i.test(to)
        ? `typeof(${column}) = 'text' AND ${column} GLOB '*[0-9]*' AND NOT ${column} GLOB '*[^0-9.eE+-]*' AND CAST(CAST(${column} AS NUMERIC) AS TEXT) <> ${column}`
        : "0",
    isRefused: false,
});

const misfits: Record<EngineId, (column: string, from: string, to: string) => Misfit | undefined> = {
    pgsql: (column, from, to) => ({
        condition: `(${column}::${to}::${from})::text IS DISTINCT FROM ${column}::text`,
        isRefused: textTypes.test(to),
    }),
    mysql: mysqlMisfit,
    sqlite: sqliteMisfit,
    mssql: (column, from, to) => ({
        condition: `${column} IS NOT NULL AND (TRY_CONVERT(${to}, ${column}) IS NULL OR TRY_CONVERT(${from}, TRY_CONVERT(${to}, ${column})) <> ${column})`,
        isRefused: textTypes.test(to),
    }),
    // It changes a type only where there are no values, but for the length of texts.
    oracle: (column, from, to) => ({
        condition:
            sizeOf(from).base.split(" ")[0] === sizeOf(to).base.split(" ")[0] && textTypes.test(to)
                ? `LENGTH(${column}) > ${/\d+/.exec(to)?.[0] ?? 1}`
                : `${column} IS NOT NULL`,
        isRefused: true,
    }),
};

/** Values that another type can't hold as they are. */
export async function typeChangeLoss(
    engine: EngineId,
    path: string,
    column: string,
    from: string,
    to: string,
    count: PlanServer["count"],
): Promise<Told> {
    const misfit = misfits[engine](nameInSql(engine, column), from, to);
    const unknown = { loses: `Values of ${column} that don't fit into ${to} are cut or refused.` };
    if (!misfit) {
        return unknown;
    }
    try {
        const other = await count(`SELECT COUNT(*) FROM ${path} WHERE ${misfit.condition}`);
        if (other === undefined) {
            return unknown;
        }
        const values = `${inEnglish(other)} ${other === 1 ? "value" : "values"} of ${column}`;
        if (other === 0) {
            return {};
        }
        return misfit.isRefused
            ? { fails: `${values} ${other === 1 ? "doesn't" : "don't"} fit into ${to}.` }
            : { loses: `${values} ${other === 1 ? "changes" : "change"} in ${to}.` };
    } catch (error) {
        return { fails: `Not every value of ${column} can become ${to}: ${(error as Error).message}` };
    }
}

/** By their names before the save; none where a column is new. */
function oldNames(changes: TableChanges, columns: readonly string[]): string[] | undefined {
    const names = columns.map((column) => changes.after.columns.find(({ name }) => name === column)?.was);
    return names.every((name) => name !== undefined) ? names : undefined;
}

/** What can't be counted is left for the server to say. */
async function countOrNothing(count: PlanServer["count"], query: string): Promise<number> {
    return (await count(query).catch(() => 0)) ?? 0;
}

/** Rows that a new key, index, foreign key or check doesn't allow. */
export async function rowsAgainst(
    engine: EngineId,
    changes: TableChanges,
    part: Index | ForeignKey | Check,
    count: PlanServer["count"],
): Promise<Told> {
    const path = pathInSql(engine, changes.before.schema, changes.before.name);
    const name = (text: string): string => nameInSql(engine, text);
    const dropped: readonly unknown[] = [...changes.indexes.dropped, ...changes.foreignKeys.dropped, ...changes.checks.dropped];
    if (dropped.includes(part)) {
        // It was there before, and only gives way to another change.
        return {};
    }
    if ("role" in part) {
        const keys = part.parts.filter(({ options }) => !("include" in options));
        const columns = keys.some(({ isExpression }) => isExpression)
            ? undefined
            : oldNames(
                  changes,
                  keys.map(({ column }) => column),
              );
        if (part.role === "index" || part.role === "exclusion" || part.options.where || !columns) {
            return {};
        }
        const names = columns.map(name);
        // SQL Server counts NULLs as equal.
        const filled = engine === "mssql" ? "" : ` WHERE ${names.map((column) => `${column} IS NOT NULL`).join(" AND ")}`;
        const groups = `SELECT 1 AS n FROM ${path}${filled} GROUP BY ${names.join(", ")} HAVING COUNT(*) > 1`;
        const twice = await countOrNothing(count, `SELECT COUNT(*) FROM (${groups}) ${engine === "oracle" ? "" : "AS "}d`);
        const what = columns.join(" and ");
        return twice === 0
            ? {}
            : {
                  fails: `${inEnglish(twice)} ${twice === 1 ? "value of" : "values of"} ${what} ${twice === 1 ? "stands" : "stand"} in several rows.`,
              };
    }
    if ("expression" in part) {
        const against = await countOrNothing(count, `SELECT COUNT(*) FROM ${path} WHERE NOT (${part.expression})`);
        return against === 0 ? {} : { fails: `${rowsText(against)} ${against === 1 ? "doesn't" : "don't"} keep to ${part.expression}.` };
    }
    const isSame = (other: ForeignKey): boolean =>
        other.targetTable === part.targetTable
        && isDeepStrictEqual([other.columns, other.targetColumns], [part.columns, part.targetColumns]);
    if (changes.foreignKeys.dropped.some(isSame)) {
        return {};
    }
    const columns = oldNames(changes, part.columns);
    const isOwn = part.targetTable === changes.after.name && part.targetSchema === changes.after.schema;
    const targets = isOwn ? oldNames(changes, part.targetColumns) : part.targetColumns;
    if (!columns || !targets || targets.length !== columns.length) {
        return {};
    }
    const target = isOwn ? path : pathInSql(engine, part.targetSchema, part.targetTable);
    const filled = columns.map((column) => `o.${name(column)} IS NOT NULL`).join(" AND ");
    const same = columns.map((column, at) => `t.${name(targets[at]!)} = o.${name(column)}`).join(" AND ");
    const orphans = await countOrNothing(
        count,
        `SELECT COUNT(*) FROM ${path} o WHERE ${filled} AND NOT EXISTS (SELECT 1 FROM ${target} t WHERE ${same})`,
    );
    return orphans === 0 ? {} : { fails: `${rowsText(orphans)} ${orphans === 1 ? "names" : "name"} no row of ${part.targetTable}.` };
}
