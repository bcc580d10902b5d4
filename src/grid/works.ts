/** Work that lasts; the user sees what it is and can end it. */
export interface Busy {
    what: string;
    stop: () => void;
}

/** What a work does to the rows. One that looks leaves them as they are; one that grows brings more of them by itself. */
export type Does = "looks" | "grows" | "changes" | "arranges";

/** What must have ended before a work begins. */
const waitsFor: Record<Does, readonly Does[]> = {
    looks: ["changes", "arranges"],
    grows: ["changes", "arranges"],
    changes: ["changes", "arranges"],
    arranges: ["changes"],
};
/** What is no longer needed once a work is asked for. Everything else continues beside it. */
const replaces: Record<Does, readonly Does[]> = {
    looks: [],
    grows: ["grows"],
    changes: [],
    arranges: ["looks", "grows", "arranges"],
};

/** Why a work was ended that the user hasn't stopped. */
export const REPLACED = "replaced";

/** The work was ended, by the user or for another one. */
export class Stopped extends Error {}

interface Work extends Busy {
    does: Does;
    hasBegun: boolean;
    replace: () => void;
}

/** All works on one grid's rows. */
export class Works {
    /** Those that run and those that wait, in the order in which they were asked for. */
    private readonly line = new Set<Work>();
    private waiting: (() => void)[] = [];

    /** The latest one of these kinds that has begun. */
    public latest(...kinds: Does[]): Busy | undefined {
        return [...this.line].findLast(({ does, hasBegun }) => hasBegun && kinds.includes(does));
    }

    /** Whether there are any of these kinds, if only in the line. */
    public has(...kinds: Does[]): boolean {
        return [...this.line].some(({ does }) => kinds.includes(does));
    }

    /** Settles when there are none of these kinds any more. */
    public async ended(...kinds: Does[]): Promise<void> {
        while (this.has(...kinds)) {
            await this.change();
        }
    }

    public stopAll(): void {
        this.line.forEach(({ stop }) => stop());
    }

    /** Does something in its turn. `told` hears when it begins, says something new and ends. */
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
            // No other work waits for one that is no longer needed.
            replace() {
                controller.abort(REPLACED);
                leave();
            },
        };
        // One that only looks and hasn't begun can look at the other rows as well.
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

    /** Other rows are wanted soon, so they wait for nothing that waits itself. */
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
