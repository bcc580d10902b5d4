import { createFollower } from "../backend/follow.ts";
import { tell, tellWork, type ShownWork } from "./toasts.tsx";

interface Told<Run> {
    watch: () => { onPart(listener: (runs: Run[]) => void): Promise<unknown> };
    /** What it is called, and how far it is: in words, and as a share of the whole where that is known. */
    work: (run: Run) => { name: string; progress: string; share: number };
    cancel: (id: string) => Promise<unknown>;
    end: (run: Run) => void;
}

/** Tells of works that go on in the back end whatever becomes of the window: while one runs, and once when it has ended. */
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

    /** The process that did them has ended, and the one after it knows nothing of them. */
    function tellLost(runs: readonly Run[]): void {
        const known = new Set(runs.map(({ id }) => id));
        for (const [id, { name, toast }] of [...shown].filter(([id]) => !known.has(id))) {
            toast.end();
            shown.delete(id);
            tell(`${name} was broken off, since its process ended. See what has been done, then start it again.`, { failed: true });
        }
    }

    return {
        /** Whoever could begin one calls it: one may have been under way when the window was opened anew. */
        follow: createFollower(watch, (runs, isFirst) => {
            if (isFirst) {
                tellLost(runs);
            }
            runs.forEach(show);
        }),
        /** For one that goes on after its end was told. */
        tellAgain: (id: string): void => void told.delete(id),
    };
}
