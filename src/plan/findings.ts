import { counted, shownDuration } from "../pieces/shownTimes.ts";
import { doingOf } from "./operatorKinds.ts";
import type { Operator, StatementPlan } from "./plan.ts";

export const shownShare = (share: number): string => `${Math.round(share * 100)} %`;

/** Actual rows are whole numbers, but expected ones can be fractions. */
export const shownCount = (rows: number): string => (rows > 0 && rows < 0.5 ? "less than 1" : Math.round(rows).toLocaleString("en"));
export const shownRows = (rows: number): string => (rows > 0 && rows < 0.5 ? "less than 1 row" : counted(Math.round(rows)));

/** Short times need decimal places here. */
export const shownTime = (ms: number): string =>
    ms < 10 ? `${ms.toLocaleString("en", { maximumFractionDigits: ms < 1 ? 2 : 1 })} ms` : shownDuration(ms);

/** The smallest share of the time that is worth mentioning. */
export const worthTelling = 0.2;

const longestName = 60;
/** A long condition would hide the important part. */
const shortened = (operator: Operator): Operator => ((operator.on?.length ?? 0) > longestName ? { ...operator, on: undefined } : operator);
const doing = (operator: Operator): string => doingOf(shortened(operator));

/** How many times more or fewer rows there were than expected. */
export function misjudged({ expectedRows, rows, runs, mayStop }: Operator): number {
    // An operator that never ran says nothing about its rows.
    if (
        expectedRows === undefined
        || rows === undefined
        || runs === 0
        || Math.abs(rows - expectedRows) < 100
        || (mayStop && rows < expectedRows)
    ) {
        return 1;
    }
    const [less, more] = [Math.min(rows, expectedRows), Math.max(rows, expectedRows)];
    return more / Math.max(1, less);
}

const isWrong = (operator: Operator): boolean => misjudged(operator) >= 10;

/**
 * Whether the estimate is so wrong that the server may have chosen a bad plan because of it. Wrong estimates that only follow from an
 * input's aren't included.
 */
export const isMisjudged = (operator: Operator): boolean => isWrong(operator) && !operator.inputs.some(isWrong);

function aboutRows({ operators, isReal }: StatementPlan): string | undefined {
    const [worst] = operators.filter(isMisjudged).toSorted((one, other) => misjudged(other) - misjudged(one));
    if (!isReal || !worst) {
        return undefined;
    }
    const { on } = shortened(worst);
    const came = worst.rows === 0 ? "none" : shownCount(worst.rows!);
    return `The server expected ${shownRows(worst.expectedRows!)}${on ? ` from ${on}` : ""}, and ${came} came.`;
}

function withoutFigures({ operators }: StatementPlan): string {
    const whole = [...new Set(operators.filter(({ kind }) => kind === "wholeTable").map(({ on }) => on ?? "a table"))];
    if (whole.length === 0) {
        return operators.some(({ kind }) => kind === "byIndex") ? "All tables are read by index." : "No table is read in full.";
    }
    const [last] = whole.slice(-1);
    const names = whole.length === 1 ? last : whole.length > 3 ? `${whole.length} tables` : `${whole.slice(0, -1).join(", ")} and ${last}`;
    return `${names} ${whole.length === 1 ? "is" : "are"} read in full.`;
}

/** The most important fact about the plan, with a number and a name, and an explanation. */
export function finding(plan: StatementPlan): { sentence: string; more?: string } {
    const { operators, measure, total = 0 } = plan;
    const more = plan.delay ?? plan.warnings[0] ?? operators.find(({ warnings }) => warnings.length > 0)?.warnings[0] ?? aboutRows(plan);
    if (operators.length === 1 && plan.root.kind === "result") {
        return { sentence: measure === "time" ? `No table is read. It took ${shownTime(total)}.` : "No table is read.", more };
    }
    if (!measure || total === 0) {
        return { sentence: withoutFigures(plan), more };
    }
    const [first] = operators.toSorted((one, other) => (other.share ?? 0) - (one.share ?? 0));
    const share = shownShare(first!.share ?? 0);
    if (measure === "rows") {
        const part = share === "100 %" ? "all" : `${share} of them`;
        return { sentence: `The server expects to read ${shownRows(total)}, ${part} by ${doing(first!)}.`, more };
    }
    const whole = measure === "time" ? shownTime(total) : "the expected cost";
    return first!.isCostly
        ? {
              sentence: `${share} of ${whole} ${measure === "time" ? "went" : "goes"} into ${doing(first!)}.`,
              more: plan.delay ?? ((!isMisjudged(first!) && first!.warnings[0]) || (aboutRows(plan) ?? more)),
          }
        : { sentence: `No step stands out. The largest, ${doing(first!)}, takes ${share} of ${whole}.`, more };
}
