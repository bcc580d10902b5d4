/*
 * Reads several plans into one list of statements. Whatever is thrown on the way becomes a
 * refusal, so callers get a value to show instead of an exception.
 */
import { longestPlan, PlanProblem } from "./plan.ts";
import type { PlanReading, WrittenPlan } from "./planDocument.ts";
import { readPlan } from "./readPlan.ts";
import { nameTables } from "./tablesByAlias.ts";

export function readWritten(plans: WrittenPlan[]): PlanReading {
    try {
        // `readPlan` checks each text by itself, so several that are short enough could exceed the
        // limit together.
        const length = plans.reduce((sum, { raw }) => sum + raw.length, 0);
        if (length > longestPlan) {
            throw new PlanProblem(
                `The plan has ${length.toLocaleString("en")} characters. Up to ${longestPlan.toLocaleString("en")} can be read.`,
            );
        }
        return {
            statements: plans.flatMap(({ raw, sql }, written) =>
                readPlan(raw).map((plan) => {
                    // `written` is the index of the source plan, as one plan can yield several
                    // statements.
                    const statement = { ...plan, text: plan.text ?? sql, written };
                    nameTables(statement, raw);
                    return statement;
                }),
            ),
        };
    } catch (error) {
        if (error instanceof PlanProblem) {
            return { refusal: error.message };
        }
        return { refusal: `This plan isn't in the expected form (${(error as Error).message}). You can read it as text.` };
    }
}
