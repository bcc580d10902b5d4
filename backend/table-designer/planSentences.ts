import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import { counted } from "../counted.ts";
import type { Column, Options } from "../metaInfo/schemaModel.ts";
import type { DesignStep } from "./designTypes.ts";
import type { PlanServer } from "./planServer.ts";

type Told = Pick<DesignStep, "loses" | "fails">;

export const rewriteCost = "All rows are rewritten, and nobody can read the table in the meantime.";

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
    return { loses: filled === undefined ? `${name} is dropped with all its values.` : `${name} has values in ${counted(filled)}.` };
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
    const who = missing === undefined ? "" : `${counted(missing)} ${missing === 1 ? "has" : "have"} no value for ${called}. `;
    return who
        ? { fails: `${who}${column === undefined ? "Give it a default, or allow NULL." : "Give them one first, or allow NULL."}` }
        : {};
}

/** Types whose columns give themselves a value. */
const fillingTypes: Partial<Record<EngineId, RegExp>> = { pgsql: /^(?:big|small)?serial/i, mssql: /^(?:rowversion|timestamp)$/i };

/** Whether a new column gives the rows that are there a value, though its design names none. A type of the users' own may do so. */
export const fillsItself = (engine: EngineId, { type }: Column): boolean =>
    type.includes(".") || (fillingTypes[engine]?.test(type) ?? false);
