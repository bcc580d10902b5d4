import { createFollower } from "../backend/follow.ts";
import { tell, tellWork, type ShownWork } from "./toasts.tsx";

interface Told<Run> {
    watch: () => { onPart(listener: (runs: Run[]) => void): Promise<unknown> };
    /** Returns the work's name and its progress, as text and, if known, as a share of the whole. */
    work: (run: Run) => { name: string; progress: string; share: number };
    cancel: (id: string) => Promise<unknown>;
    end: (run: Run) => void;
}

/**
 * Shows messages about work in the back end, which continues even if the window is closed: one while the work is running, and one when it
 * has ended.
 */
export function createToldRuns<Run extends { id: string; state: string }>({ watch, work, cancel, end }: Told<Run>) {
    const shown = new Map<string, { name: string; toast: ShownWork }>();
    const told = new Set<string>();

    function show(run: Run): void {
        const { id } = run;
        if (told.has(id)) {
            return;
        }
        if (run.state === "running") {
            const { name, progress, share } = work(run);
            const { toast } = shown.get(id) ?? { toast: tellWork(name, () => void cancel(id)) };
            shown.set(id, { name, toast });
            toast.update(`${name}: ${progress}`, share);
            return;
        }
        told.add(id);
        shown.get(id)?.toast.end();
        shown.delete(id);
        end(run);
    }

    /** The process that did the work has ended, and its successor knows nothing about it. */
    function tellLost(runs: readonly Run[]): void {
        const known = new Set(runs.map(({ id }) => id));
        for (const [id, { name, toast }] of [...shown].filter(([id]) => !known.has(id))) {
            toast.end();
            shown.delete(id);
            tell(`${name} was interrupted because its process ended. Check what has been done, then start it again.`, { failed: true });
        }
    }

    return {
        /** Called by everything that can start such work, since some may already be running when the window opens. */
        follow: createFollower(watch, (runs, isFirst) => {
            if (isFirst) {
                tellLost(runs);
            }
            runs.forEach(show);
        }),
        /** For work that continues after its end was reported. */
        tellAgain: (id: string): void => void told.delete(id),
    };
}
