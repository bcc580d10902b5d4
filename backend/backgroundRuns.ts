import { setTimeout as wait } from "node:timers/promises";
import { Cancelled } from "../desktop/cancelled.ts";

/** How a task ended, with its result. */
export type Ending<Result> = (Result & { state: "done" }) | { state: "cancelled" } | { state: "failed"; why: string };

export async function endingOf<Result extends object | void>(
    signal: AbortSignal,
    work: () => Promise<Result>,
    explain: (error: unknown) => string = (error) => (error as Error).message,
): Promise<Ending<Result>> {
    try {
        return { ...(await work()), state: "done" };
    } catch (error) {
        return signal.aborted ? { state: "cancelled" } : { state: "failed", why: explain(error) };
    }
}

interface UnderWay {
    cancelled: AbortController;
    ended: Promise<void>;
}

/**
 * Tasks that belong to the back end and continue without a window. Requests start, watch, cancel and remove them by ids that the window
 * knows. `Run` is what the area stores about each, also after its end.
 */
export class BackgroundRuns<Run> {
    private readonly runs = new Map<string, Run>();
    private readonly underWay = new Map<string, UnderWay>();

    get(id: string): Run | undefined {
        return this.runs.get(id);
    }

    isUnderWay(id: string): boolean {
        return this.underWay.has(id);
    }

    all(): [id: string, run: Run][] {
        return [...this.runs];
    }

    /** Adds a run that ended before the program was last started. */
    keep(id: string, run: Run): void {
        this.runs.set(id, run);
    }

    /** `work` reports its own end and never rejects. */
    start(id: string, run: Run, work: (signal: AbortSignal) => Promise<void>): void {
        const cancelled = new AbortController();
        const carryOut = async (): Promise<void> => {
            await work(cancelled.signal);
            this.underWay.delete(id);
        };
        this.runs.set(id, run);
        this.underWay.set(id, { cancelled, ended: carryOut() });
    }

    cancel(id: string): void {
        this.underWay.get(id)?.cancelled.abort(new Cancelled());
    }

    /** Removes a run. Returns false if it is still in progress, since it can't be removed then. */
    forget(id: string): boolean {
        const hasEnded = !this.isUnderWay(id);
        if (hasEnded) {
            this.runs.delete(id);
        }
        return hasEnded;
    }

    /** Cancels all runs, and gives them `patience` ms to clean up. */
    async end(patience: number): Promise<void> {
        const all = [...this.underWay.values()];
        all.forEach(({ cancelled }) => cancelled.abort(new Cancelled()));
        await Promise.race([Promise.all(all.map(({ ended }) => ended)), wait(patience, undefined, { ref: false })]);
    }
}
