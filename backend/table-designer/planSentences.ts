import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import { counted } from "../counted.ts";
import type { Column, Options } from "../metaInfo/schemaModel.ts";
import type { DesignStep } from "./designTypes.ts";
import type { PlanServer } from "./planServer.ts";

type Told = Pick<DesignStep, "loses" | "fails">;

export const rewriteCost = "All rows are rewritten, and nobody can read the table in the meantime.";

/** Returns the options whose values differ. */
export const changedOptions = (before: Options, after: Options): string[] =>
    [...new Set([...Object.keys(before), ...Object.keys(after)])].filter((word) => before[word] !== after[word]);

/** Reports the values that are lost with a column. Values of an expression can be computed again. */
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

/** Reports rows without a value in a column that will require one. For a new column, these are all rows. */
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
        ? { fails: `${who}${column === undefined ? "Give it a default, or allow NULL." : "Enter the values first, or allow NULL."}` }
        : {};
}

/** Types whose columns fill themselves. */
const fillingTypes: Partial<Record<EngineId, RegExp>> = { pgsql: /^(?:big|small)?serial/i, mssql: /^(?:rowversion|timestamp)$/i };

/** Whether existing rows get a value for a new column even though its design has none. A user-defined type may also do that. */
export const fillsItself = (engine: EngineId, { type }: Column): boolean =>
    type.includes(".") || (fillingTypes[engine]?.test(type) ?? false);
