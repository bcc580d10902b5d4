import { setTimeout as wait } from "node:timers/promises";
import { Cancelled } from "../desktop/cancelled.ts";

/** How work ended, with what it has given. */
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
 * Work that belongs to the back end and goes on when no window looks. Requests start, watch, cancel and forget it by the ids that
 * windows know; `Run` is what the area keeps of each, also after its end.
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

    /** For one that ended in an earlier start of the program. */
    keep(id: string, run: Run): void {
        this.runs.set(id, run);
    }

    /** `work` tells its own end and never rejects. */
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

    /** Answers false for one that is still under way, which can't be forgotten. */
    forget(id: string): boolean {
        const hasEnded = !this.isUnderWay(id);
        if (hasEnded) {
            this.runs.delete(id);
        }
        return hasEnded;
    }

    /** Cancels all, and gives them `patience` ms to leave nothing behind. */
    async end(patience: number): Promise<void> {
        const all = [...this.underWay.values()];
        all.forEach(({ cancelled }) => cancelled.abort(new Cancelled()));
        await Promise.race([Promise.all(all.map(({ ended }) => ended)), wait(patience, undefined, { ref: false })]);
    }
}
