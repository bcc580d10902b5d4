import { deepestPlan, mostOperators, PlanProblem, type Detail, type Operator, type StatementPlan } from "./plan.ts";
import type { OperatorKind } from "./operatorKinds.ts";

/** An operator as a server tells it. Who tells times or costs with those of the inputs in them gives a `total`, else `own`. */
export interface ToldOperator {
    kind?: OperatorKind;
    name: string;
    on?: string;
    index?: string;
    /** Expected of one run. */
    rowsPerRun?: number;
    /** Of one run fewer may come without being a surprise. */
    mayBeFewer?: boolean;
    /** What it is expected to look at in one run, to give these. */
    readPerRun?: number;
    /** Runs anew for each row of the operator that it belongs to. */
    isPerRow?: boolean;
    /** For one that ran in several threads, how often its rows were expected. Unless given, its real runs or what loops are expected to do to it. */
    expectedRuns?: number;
    rows?: number;
    runs?: number;
    /** Milliseconds of all runs together. */
    totalTime?: number;
    ownTime?: number;
    totalCost?: number;
    ownCost?: number;
    /** It is used elsewhere than where it hangs, and that operator's time has its time in it. */
    usedBy?: ToldOperator;
    details?: (readonly [string, unknown])[];
    warnings?: string[];
    inputs: ToldOperator[];
}

export interface ToldPlan {
    root: ToldOperator;
    text?: string;
    isReal: boolean;
    /** Whether an input's cost is that of one run only. */
    costPerRun?: boolean;
    /** Of the whole, in milliseconds, where that is more than its operators tell. */
    time?: number;
    details?: (readonly [string, unknown])[];
    warnings?: string[];
    delay?: string;
    wishes?: StatementPlan["wishes"];
}

/** A value as people read it; nothing for what says nothing. */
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

/** How often an input is expected to run for one run of the operator that it belongs to. */
function repeats({ kind, inputs, rowsPerRun = 1 }: ToldOperator, input: ToldOperator): number {
    const isInner = kind === "loopJoin" && inputs[0] !== input && input.kind !== "keep";
    return Math.max(1, input.isPerRow ? rowsPerRun : isInner ? (inputs[0]!.rowsPerRun ?? 1) : 1);
}

/** From this share of the whole on an operator stands out. */
const costly = 0.2;

const sum = (numbers: number[]): number => numbers.reduce((all, one) => all + one, 0);

/** Times with those of the inputs in them. */
function totalTimes(told: ToldOperator, times: Map<ToldOperator, number>): number {
    const below = sum(told.inputs.map((input) => totalTimes(input, times)));
    const total = told.totalTime ?? (told.ownTime ?? 0) + below;
    times.set(told, total);
    return total;
}

/** What of a share of the whole cost each operator takes itself. A limit lets its inputs do less than they would; a loop, more. */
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

/** Finds out what each operator took itself, and numbers them all. */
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
            throw new PlanProblem(`The plan has more than ${mostOperators} operators. It can be read as a text.`);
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
            // Where only rows are told, those that an index leads to say nothing against it.
            operator.isCostly = operator.share >= costly && (measure !== "rows" || operator.kind !== "byIndex");
        }
    }
    const { text, isReal, details, warnings = [], delay, wishes = [] } = plan;
    return { text, isReal, measure, total, root, operators, details: shownDetails(details), warnings, delay, wishes };
}
