import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import type { Column, Options } from "../metaInfo/schemaModel.ts";
import type { DesignStep } from "./designTypes.ts";
import { inEnglish, rowsText, type PlanServer } from "./planServer.ts";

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
    const [, before = "", sizes = "", behind = ""] = /^([^(]*)(?:\(([\d, ]+)\))?(.*)$/s.exec(type.toLowerCase()) ?? [];
    return { base: `${before.trim()}${behind && ` ${behind.trim()}`}`.trim(), sizes: sizes ? sizes.split(",").map(Number) : [] };
}

/** Types whose length only limits what comes in. */
const growing =
    /^(?:n?varchar2?|character varying|bit varying|varbit|varbinary|timestamp|time|interval|datetime2|datetimeoffset|n?varchar)\b/;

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
        return false;
    }
    if (/^(?:numeric|decimal|number)$/.test(old.base) && old.sizes.length > 0) {
        const unlimited = wanted.sizes.length === 0;
        return unlimited || (wanted.sizes[0]! >= old.sizes[0]! && (wanted.sizes[1] ?? 0) === (old.sizes[1] ?? 0));
    }
    return growing.test(old.base) && (wanted.sizes.length === 0 || (old.sizes.length > 0 && wanted.sizes[0]! >= old.sizes[0]!));
}

/** How each engine turns a value into another type and back, for a look at what changes on the way. */
const casts: Partial<Record<EngineId, (column: string, from: string, to: string) => string>> = {
    pgsql: (column, from, to) => `(${column}::${to}::${from})::text IS DISTINCT FROM ${column}::text`,
};

const textTypes = /^(?:character|varchar|char|bpchar|n?varchar2?|n?char)\b/i;

/** Values that another type can't hold as they are. Too long texts are refused by the server, digits and times are cut. */
export async function typeChangeLoss(
    engine: EngineId,
    path: string,
    column: string,
    from: string,
    to: string,
    count: PlanServer["count"],
): Promise<Told> {
    const differs = casts[engine]?.(nameInSql(engine, column), from, to);
    if (differs === undefined) {
        return { loses: `Values of ${column} that don't fit into ${to} are cut or refused.` };
    }
    try {
        const other = await count(`SELECT COUNT(*) FROM ${path} WHERE ${differs}`);
        if (other === 0) {
            return {};
        }
        if (other === undefined) {
            return { loses: `Values of ${column} that don't fit into ${to} are cut or refused.` };
        }
        const values = `${inEnglish(other)} ${other === 1 ? "value" : "values"} of ${column}`;
        return textTypes.test(to)
            ? { fails: `${values} ${other === 1 ? "is" : "are"} too long for ${to}.` }
            : { loses: `${values} ${other === 1 ? "changes" : "change"} in ${to}.` };
    } catch (error) {
        return { fails: `Not every value of ${column} can become ${to}: ${(error as Error).message}` };
    }
}
