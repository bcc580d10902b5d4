import { deepestPlan, mostOperators, PlanProblem, type Detail, type Operator, type StatementPlan } from "./plan.ts";
import type { OperatorKind } from "./operatorKinds.ts";

/**
 * An operator as a server describes it. Times and costs are in the `total` fields if they include those of the inputs, otherwise in the
 * `own` fields.
 */
export interface ToldOperator {
    kind?: OperatorKind;
    name: string;
    on?: string;
    index?: string;
    /** The expected rows of one run. */
    rowsPerRun?: number;
    /** Whether fewer rows per run aren't a surprise. */
    mayBeFewer?: boolean;
    /** How many rows the operator is expected to read in one run, in order to return those. */
    readPerRun?: number;
    /** Whether it runs again for each row of its parent operator. */
    isPerRow?: boolean;
    /**
     * For an operator that ran in several threads, how often its rows were expected. By default this is the number of actual runs, or the
     * number expected from loops.
     */
    expectedRuns?: number;
    rows?: number;
    runs?: number;
    /** In milliseconds, for all runs together. */
    totalTime?: number;
    ownTime?: number;
    totalCost?: number;
    ownCost?: number;
    /** The operator that uses this one, if it isn't its parent. Its time includes the time of this one. */
    usedBy?: ToldOperator;
    details?: (readonly [string, unknown])[];
    warnings?: string[];
    inputs: ToldOperator[];
}

export interface ToldPlan {
    root: ToldOperator;
    text?: string;
    isReal: boolean;
    /** Whether an input's cost is only that of a single run. */
    costPerRun?: boolean;
    /** The time of the complete statement in milliseconds, if it is more than the sum of its operators. */
    time?: number;
    details?: (readonly [string, unknown])[];
    warnings?: string[];
    delay?: string;
    wishes?: StatementPlan["wishes"];
}

/** A value in readable form; undefined if it contains no information. */
function shownValue(value: unknown): string | undefined {
    if (value === null || value === undefined || value === false || value === "") {
        return undefined;
    }
    if (Array.isArray(value) && value.every((part) => typeof part !== "object")) {
        return value.length > 0 ? value.join(", ") : undefined;
    }
    if (typeof value === "object") {
        const parts = Object.entries(value);
        const isFlat = !Array.isArray(value) && parts.every(([, part]) => typeof part !== "object");
        const text = isFlat ? parts.map(([name, part]) => `${name} ${part}`).join(", ") : JSON.stringify(value);
        return parts.length > 0 ? text : undefined;
    }
    return value === true ? "yes" : typeof value === "number" ? value.toLocaleString("en", { maximumFractionDigits: 3 }) : String(value);
}

const shownDetails = (told: (readonly [string, unknown])[] = []): Detail[] =>
    told.flatMap(([name, value]) => {
        const shown = shownValue(value);
        return shown === undefined ? [] : [[name, shown] as Detail];
    });

/** How often an input is expected to run for each run of its parent operator. */
function repeats({ kind, inputs, rowsPerRun = 1 }: ToldOperator, input: ToldOperator): number {
    const isInner = kind === "loopJoin" && inputs[0] !== input && input.kind !== "keep";
    return Math.max(1, input.isPerRow ? rowsPerRun : isInner ? (inputs[0]!.rowsPerRun ?? 1) : 1);
}

/** Operators with at least this share of the total are highlighted. */
const costly = 0.2;

const sum = (numbers: number[]): number => numbers.reduce((all, one) => all + one, 0);

/** Fills in the times including those of the inputs. */
function totalTimes(told: ToldOperator, times: Map<ToldOperator, number>): number {
    const below = sum(told.inputs.map((input) => totalTimes(input, times)));
    const total = told.totalTime ?? (told.ownTime ?? 0) + below;
    times.set(told, total);
    return total;
}

/**
 * Splits a share of the total cost between an operator and its inputs. A limit makes its inputs cheaper than estimated; a loop makes them
 * more expensive.
 */
function ownCosts(told: ToldOperator, share: number, perRun: boolean, costs: Map<ToldOperator, number>): void {
    const scale = told.totalCost ? share / told.totalCost : 1;
    let left = share;
    for (const input of told.inputs) {
        const wanted = (input.totalCost ?? 0) * (perRun ? repeats(told, input) : 1) * scale;
        const given = Math.max(0, Math.min(wanted, left));
        left -= given;
        ownCosts(input, given, perRun, costs);
    }
    costs.set(told, left);
}

function fillCosts(told: ToldOperator): number {
    const below = sum(told.inputs.map(fillCosts));
    told.totalCost ??= (told.ownCost ?? 0) + below;
    return told.totalCost;
}

/** Works out each operator's own time or cost, and numbers the operators. */
export function finishPlan(plan: ToldPlan): StatementPlan {
    const operators: Operator[] = [];
    const own = new Map<ToldOperator, number>();
    const asides: ToldOperator[] = [];
    let hasTime = false;
    let hasCost = false;
    let hasReads = false;
    const check = (told: ToldOperator, depth: number, count = { all: 0 }): void => {
        if (depth > deepestPlan) {
            throw new PlanProblem(`The plan's operators are nested more than ${deepestPlan} deep. You can read it as text.`);
        }
        if (++count.all > mostOperators) {
            throw new PlanProblem(`The plan has more than ${mostOperators} operators. You can read it as text.`);
        }
        hasTime ||= told.totalTime !== undefined || told.ownTime !== undefined;
        hasCost ||= Boolean(told.totalCost) || Boolean(told.ownCost);
        hasReads ||= Boolean(told.readPerRun);
        if (told.usedBy) {
            asides.push(told);
        }
        told.inputs.forEach((input) => check(input, depth + 1, count));
    };
    check(plan.root, 0);

    const measure = hasTime ? "time" : hasCost ? "cost" : hasReads ? "rows" : undefined;
    let total: number | undefined;
    if (measure === "time") {
        const times = new Map<ToldOperator, number>();
        totalTimes(plan.root, times);
        for (const [told, time] of times) {
            own.set(told, told.ownTime ?? time - sum(told.inputs.map((input) => (input.usedBy ? 0 : times.get(input)!))));
        }
        for (const aside of asides) {
            own.set(aside.usedBy!, (own.get(aside.usedBy!) ?? 0) - times.get(aside)!);
        }
        total = Math.max(plan.time ?? 0, times.get(plan.root)!);
    } else if (measure === "cost") {
        total = fillCosts(plan.root);
        ownCosts(plan.root, total, plan.costPerRun ?? false, own);
    }

    const finish = (told: ToldOperator, runsExpected: number, mayStop: boolean): Operator => {
        const { kind, name, on, index, rowsPerRun, rows, runs, details, warnings = [], inputs } = told;
        const expectedRuns = told.expectedRuns ?? runsExpected;
        const times = plan.isReal && runs !== undefined ? (told.expectedRuns ?? Math.max(1, runs)) : expectedRuns;
        const ownPart = measure === "rows" ? (told.readPerRun ?? 0) * times : measure && Math.max(0, own.get(told) ?? 0);
        const operator: Operator = {
            id: operators.length,
            kind,
            name,
            on: on || undefined,
            index: index || undefined,
            expectedRows: rowsPerRun === undefined ? undefined : rowsPerRun * times,
            rows,
            runs,
            mayStop: mayStop || Boolean(told.mayBeFewer),
            own: ownPart,
            isCostly: false,
            details: shownDetails(details),
            warnings: [...warnings],
            inputs: [],
        };
        operators.push(operator);
        operator.inputs = inputs.map((input) =>
            finish(input, (kind === "keep" ? 1 : expectedRuns) * repeats(told, input), mayStop || kind === "limit"),
        );
        return operator;
    };
    const root = finish(plan.root, 1, false);
    if (measure === "rows") {
        total = sum(operators.map((operator) => operator.own ?? 0));
    }
    if (total) {
        for (const operator of operators) {
            operator.share = Math.min(1, operator.own! / total);
            // If only rows are known, reading many of them by index isn't a problem.
            operator.isCostly = operator.share >= costly && (measure !== "rows" || operator.kind !== "byIndex");
        }
    }
    const { text, isReal, details, warnings = [], delay, wishes = [] } = plan;
    return { text, isReal, measure, total, root, operators, details: shownDetails(details), warnings, delay, wishes };
}
