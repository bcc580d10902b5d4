// The common form of all engines' plans.
import type { OperatorKind } from "./operatorKinds.ts";

export type Detail = [name: string, value: string];

export interface Operator {
    /** The operator's index in the plan. */
    id: number;
    /** Undefined for operators that are specific to a server. */
    kind?: OperatorKind;
    /** The server's own name for the operator. */
    name: string;
    /** The table that the operator works on, or its condition or keys. */
    on?: string;
    /** The index that it uses. */
    index?: string;
    /** For all runs together. */
    expectedRows?: number;
    /** The actual number of rows, for all runs together. */
    rows?: number;
    /** How often the operator actually ran; 0 if it was never needed. */
    runs?: number;
    /** Whether it may have been stopped early, because the operator above had enough rows. Fewer rows than expected then mean nothing. */
    mayStop: boolean;
    /**
     * The operator's own time or cost without its inputs: in milliseconds, in the server's cost units or in rows to read, depending on the plan's
     * `measure`.
     */
    own?: number;
    /** The same as a fraction of the total, from 0 to 1. */
    share?: number;
    /** Whether this fraction is unusually large. */
    isCostly: boolean;
    details: Detail[];
    warnings: string[];
    inputs: Operator[];
}

/** An index suggested by the server. */
export interface WishedIndex {
    table: string;
    keys: string[];
    included: string[];
    /** How much cheaper the statement would be, according to the server: a fraction of its cost from 0 to 1. */
    gain: number;
    sql: string;
}

export interface StatementPlan {
    /** The statement, if the plan contains it. */
    text?: string;
    /** Whether the statement was run and its rows were counted. */
    isReal: boolean;
    /** "rows" only if the server has no better figures. */
    measure?: "time" | "cost" | "rows";
    /** For the complete statement. */
    total?: number;
    root: Operator;
    /** Each operator comes before its inputs. */
    operators: Operator[];
    /** Details about the statement, not about a single operator. */
    details: Detail[];
    warnings: string[];
    /** What took much of the time without belonging to any step: a lock, a slow client, the compiler. */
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
/** The number of levels from the result to the deepest operator. Readers may use recursion up to this depth. */
export const deepestPlan = 500;
