import { tellWork, type ShownWork } from "./toasts.tsx";

interface Told<Run> {
    watch: () => { onPart(listener: (runs: Run[]) => void): Promise<unknown> };
    /** What it is called, and how far it is: in words, and as a share of the whole where that is known. */
    work: (run: Run) => { name: string; progress: string; share: number };
    cancel: (id: string) => Promise<unknown>;
    end: (run: Run) => void;
}

/** Tells of works that go on in the back end whatever becomes of the window: while one runs, and once when it has ended. */
export function createToldRuns<Run extends { id: string; state: string }>({ watch, work, cancel, end }: Told<Run>) {
    const shown = new Map<string, ShownWork>();
    const told = new Set<string>();
    let isFollowing = false;

    function show(run: Run): void {
        const { id } = run;
        if (told.has(id)) {
            return;
        }
        if (run.state === "running") {
            const { name, progress, share } = work(run);
            const toast = shown.get(id) ?? tellWork(name, () => void cancel(id));
            shown.set(id, toast);
            toast.update(`${name}: ${progress}`, share);
            return;
        }
        told.add(id);
        shown.get(id)?.end();
        shown.delete(id);
        end(run);
    }

    return {
        /** Whoever could begin one calls it: one may have been under way when the window was opened anew. */
        follow(): void {
            if (!isFollowing) {
                isFollowing = true;
                watch()
                    .onPart((runs) => runs.forEach(show))
                    .catch(() => {
                        isFollowing = false;
                    });
            }
        },
        /** For one that goes on after its end was told. */
        tellAgain: (id: string): void => void told.delete(id),
    };
}
