import type { DearStatement } from "./requests.ts";

export interface StatementTime {
    id: string;
    runs: number;
    /** In milliseconds. */
    ms: number;
    rows: number;
}

interface Stretch {
    from: number;
    to: number;
    /** For all statements in this period. */
    ms: number;
    dearest: StatementTime[];
}

const hour = 3_600_000;
/** Only the most expensive statements of each period are kept, since an hour has sixty periods. */
const mostKept = 200;
const mostShown = 12;

export type ShownTimes = Omit<DearStatement, "text" | "sample" | "database">[];

const dearest = (times: StatementTime[], all: number): ShownTimes =>
    times
        .filter(({ ms }) => ms > 0)
        .toSorted((one, other) => other.ms - one.ms)
        .slice(0, mostShown)
        .map((time) => ({ ...time, share: time.ms / all }));

const sumOf = (times: StatementTime[]): number => times.reduce((sum, { ms }) => sum + ms, 0);

/** Calculates from running totals how much time each statement took within the last hour. */
export function createStatementTimes() {
    let before: { at: number; times: Map<string, StatementTime> } | undefined;
    let stretches: Stretch[] = [];
    return {
        add(at: number, times: StatementTime[]): void {
            if (before) {
                const known = before.times;
                const steps = times.map(({ id, ...now }) => {
                    const last = known.get(id) ?? { runs: 0, ms: 0, rows: 0 };
                    // A negative difference means that the server has dropped some data, as SQL Server does with each plan that leaves its
                    // memory. What is left may be days old, so the statement is left out for this period.
                    return { id, runs: now.runs - last.runs, ms: now.ms - last.ms, rows: now.rows - last.rows };
                });
                const own = steps.filter(({ runs, ms }) => runs > 0 && ms >= 0).toSorted((one, other) => other.ms - one.ms);
                stretches.push({ from: before.at, to: at, ms: sumOf(own), dearest: own.slice(0, mostKept) });
                stretches = stretches.filter(({ from }) => from >= at - hour);
            }
            before = { at, times: new Map(times.map((time) => [time.id, time])) };
        },
        everSince: (): ShownTimes => {
            const times = [...(before?.times.values() ?? [])];
            return dearest(times, sumOf(times));
        },
        /** Undefined until there are two totals to compare. */
        lately(): { since: number; times: ShownTimes } | undefined {
            const sums = new Map<string, StatementTime>();
            for (const { id, runs, ms, rows } of stretches.flatMap((stretch) => stretch.dearest)) {
                const sum = sums.get(id) ?? { id, runs: 0, ms: 0, rows: 0 };
                sums.set(id, { id, runs: sum.runs + runs, ms: sum.ms + ms, rows: sum.rows + rows });
            }
            const all = stretches.reduce((sum, { ms }) => sum + ms, 0);
            return stretches[0] && { since: stretches[0].from, times: dearest([...sums.values()], all) };
        },
    };
}
