/*
 * Checks and converts values of parsed JSON whose type isn't certain. The converters return
 * undefined for what they can't use, whereas `nextDepth` throws, which stops a recursive reader at
 * the deepest level allowed.
 */
import { deepestPlan, PlanProblem } from "../plan.ts";

export type JsonObject = { [name: string]: unknown };

export const isObject = (value: unknown): value is JsonObject => typeof value === "object" && value !== null && !Array.isArray(value);

/** Some numbers are written as strings. */
export function numberOf(value: unknown): number | undefined {
    // `Number` would turn a blank string into 0, so it is left as it is and gives undefined.
    const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
    return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}

export const textOf = (value: unknown): string | undefined =>
    Array.isArray(value) ? value.join(", ") : typeof value === "string" || typeof value === "number" ? String(value) : undefined;

export function nextDepth(depth: number): number {
    if (depth >= deepestPlan) {
        throw new PlanProblem(`The plan's operators are nested more than ${deepestPlan} deep. You can read it as text.`);
    }
    return depth + 1;
}
