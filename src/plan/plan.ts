// What every engine's plan is read into.
import type { OperatorKind } from "./operatorKinds.ts";

export type Detail = [name: string, value: string];

export interface Operator {
    /** Its place among the plan's operators, counted from 0. */
    id: number;
    /** Nothing for one that only its server knows. */
    kind?: OperatorKind;
    /** The server's own name for it. */
    name: string;
    /** The table that it works on, or its condition, its keys. */
    on?: string;
    /** The index that leads it. */
    index?: string;
    /** All runs together. */
    expectedRows?: number;
    /** How many there really were, all runs together. */
    rows?: number;
    /** How often it really ran; 0 for one that was never needed. */
    runs?: number;
    /** Fewer rows than expected say nothing: something above it may have had enough before it was through. */
    mayStop: boolean;
    /** What it took itself, without its inputs: milliseconds, the server's cost or rows to be read, as the plan's `measure` says. */
    own?: number;
    /** The same as a part of the whole, from 0 to 1. */
    share?: number;
    /** That part stands out. */
    isCostly: boolean;
    details: Detail[];
    warnings: string[];
    inputs: Operator[];
}

/** An index that the server itself wishes for. */
export interface WishedIndex {
    table: string;
    keys: string[];
    included: string[];
    /** By how much of its cost the statement would become cheaper, as the server guesses: from 0 to 1. */
    gain: number;
    sql: string;
}

export interface StatementPlan {
    /** The statement, where the plan has it. */
    text?: string;
    /** It has run, and rows were counted. */
    isReal: boolean;
    /** Rows only where the server tells nothing better. */
    measure?: "time" | "cost" | "rows";
    /** Of the whole statement. */
    total?: number;
    root: Operator;
    /** Each before its inputs. */
    operators: Operator[];
    /** What concerns the statement as a whole. */
    details: Detail[];
    warnings: string[];
    /** What took much of the time and is no step's own doing: a lock, a slow client, the compiler. */
    delay?: string;
    wishes: WishedIndex[];
}

/** Why a text can't be shown as a plan, in words for the user. */
export class PlanProblem extends Error {
    override readonly name = "PlanProblem";
}

/** In UTF-16 units. */
export const longestPlan = 30_000_000;
export const mostOperators = 5000;
/** From an operator to its input is one step. Readers may recurse as deep. */
export const deepestPlan = 500;
