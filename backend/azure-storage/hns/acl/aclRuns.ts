import { randomUUID } from "node:crypto";
import { Cancelled } from "../../../../desktop/cancelled.ts";
import { serviceError } from "../../serviceErrors.ts";
import type { AclChange, AclOutcome, AclProgress, AclRun } from "../requests.ts";

export interface AclRuns {
    list(): Promise<AclRun[]>;
    onChange(listener: () => void): () => void;
    start(change: AclChange, failed: string[] | undefined): string;
    cancel(id: string): void;
    forget(id: string): void;
}

/** Does the change, or tries again what has failed of it. */
type ChangeLists = (
    change: AclChange,
    failed: string[] | undefined,
    signal: AbortSignal,
    onProgress: (progress: AclProgress) => void,
) => Promise<AclOutcome>;

/** Changes of all lists below a folder. They go on when no window looks, lest one that closes leaves half of them changed. */
export function createAclRuns(changeLists: ChangeLists): AclRuns {
    const runs = new Map<string, { shown: AclRun; cancelled: AbortController }>();
    const listeners = new Set<() => void>();
    const put = (id: string, changes: Partial<AclRun>): void => {
        const run = runs.get(id);
        if (run) {
            run.shown = { ...run.shown, ...changes };
            listeners.forEach((listener) => listener());
        }
    };

    async function run({ id, change, failedBefore }: AclRun, signal: AbortSignal): Promise<void> {
        try {
            const outcome = await changeLists(change, failedBefore, signal, (progress) => put(id, progress));
            put(id, { ...outcome, state: "done" });
        } catch (error) {
            put(id, signal.aborted ? { state: "cancelled" } : { state: "failed", failure: (serviceError(error) as Error).message });
        }
    }

    return {
        list: async () => [...runs.values()].map(({ shown }) => shown),
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        start(change, failedBefore) {
            const shown: AclRun = { id: randomUUID(), change, failedBefore, state: "running", changed: 0, failed: 0, failures: [] };
            const cancelled = new AbortController();
            runs.set(shown.id, { shown, cancelled });
            put(shown.id, {});
            void run(shown, cancelled.signal);
            return shown.id;
        },
        cancel: (id) => runs.get(id)?.cancelled.abort(new Cancelled()),
        forget: (id) => void runs.delete(id),
    };
}
