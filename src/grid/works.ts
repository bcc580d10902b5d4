/** An operation in progress. The user sees what it is and can cancel it. */
export interface Busy {
    what: string;
    stop: () => void;
}

/**
 * How an operation affects the rows. "looks" and "reads" leave them unchanged, and "grows" loads more of them in the background. Unlike
 * "looks", "reads" means the rows that are shown at that moment, so it doesn't wait until they are replaced.
 */
export type Does = "looks" | "reads" | "grows" | "changes" | "saves" | "arranges";

/**
 * The operations that must end before another can begin. Changes only wait for each other. Otherwise they would replace what the user has
 * typed into the same cells since.
 */
const waitsFor: Record<Does, readonly Does[]> = {
    looks: ["changes", "saves", "arranges"],
    reads: ["changes"],
    grows: ["changes", "saves", "arranges"],
    changes: ["changes"],
    saves: ["changes", "saves", "arranges"],
    arranges: ["changes", "saves"],
};
/** The operations that a new one makes unnecessary. All others continue. */
const replaces: Record<Does, readonly Does[]> = {
    looks: [],
    reads: [],
    grows: ["grows"],
    changes: [],
    saves: [],
    arranges: ["looks", "reads", "grows", "arranges"],
};

/** The abort reason when a newer operation replaces this one. */
export const REPLACED = "replaced";

/** The operation was ended by the user or replaced by another one. */
export class Stopped extends Error {}

interface Work extends Busy {
    does: Does;
    hasBegun: boolean;
    replace: () => void;
}

/** All operations on a grid's rows. */
export class Works {
    /** Running and waiting operations, in the order in which they were requested. */
    private readonly line = new Set<Work>();
    private waiting: (() => void)[] = [];

    /** The latest running operation of these kinds. */
    public latest(...kinds: Does[]): Busy | undefined {
        return [...this.line].findLast(({ does, hasBegun }) => hasBegun && kinds.includes(does));
    }

    /** Whether any operation of these kinds is running or waiting. */
    public has(...kinds: Does[]): boolean {
        return [...this.line].some(({ does }) => kinds.includes(does));
    }

    /** Resolves when no operation of these kinds is left. */
    public async ended(...kinds: Does[]): Promise<void> {
        while (this.has(...kinds)) {
            await this.change();
        }
    }

    public stopAll(): void {
        this.line.forEach(({ stop }) => stop());
    }

    /** Runs an operation when its turn comes. `told` is called when it begins, changes its description and ends. */
    public async run<Result>(
        does: Does,
        what: string,
        task: (signal: AbortSignal, say: (what: string) => void) => Promise<Result>,
        told: () => void,
    ): Promise<Result> {
        const controller = new AbortController();
        const leave = (): void => {
            this.line.delete(work);
            this.waiting.splice(0).forEach((wake) => wake());
        };
        const work: Work = {
            what,
            does,
            hasBegun: false,
            stop: () => controller.abort(),
            // Removed at once, so that no other operation waits for it.
            replace() {
                controller.abort(REPLACED);
                leave();
            },
        };
        // An operation that only reads and hasn't begun can also read the new rows.
        const isNeeded = (other: Work): boolean => !replaces[does].includes(other.does) || (other.does === "looks" && !other.hasBegun);
        [...this.line].filter((other) => !isNeeded(other)).forEach((other) => other.replace());
        this.line.add(work);
        try {
            while (this.mustWait(work)) {
                await this.change();
                if (controller.signal.aborted) {
                    throw new Stopped();
                }
            }
            work.hasBegun = true;
            told();
            return await task(controller.signal, (now) => {
                work.what = now;
                told();
            });
        } catch (error) {
            throw controller.signal.aborted ? new Stopped() : error;
        } finally {
            leave();
            told();
        }
    }

    /** Sorting and filtering should start soon, so they don't wait for operations that are themselves waiting. */
    private mustWait(work: Work): boolean {
        const line = [...this.line];
        const place = line.indexOf(work);
        return line.some(
            (other, at) => waitsFor[work.does].includes(other.does) && (other.hasBegun || (at < place && work.does !== "arranges")),
        );
    }

    private change(): Promise<void> {
        return new Promise((resolve) => {
            this.waiting.push(resolve);
        });
    }
}
