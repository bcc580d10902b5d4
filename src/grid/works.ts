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
/** What nobody needs any more once a work begins. All else goes on beside it. */
const replaces: Record<Does, readonly Does[]> = {
    looks: [],
    grows: ["grows"],
    changes: [],
    arranges: ["looks", "grows", "arranges"],
};

/** Why a work was ended that the user hasn't stopped. */
export const REPLACED = "replaced";

interface Running extends Busy {
    does: Does;
    replace: () => void;
    ended: Promise<unknown>;
}

/** All works on one grid's rows, in the order in which they began. */
export class Works {
    private readonly running = new Set<Running>();

    /** The latest one of these kinds. */
    public latest(...kinds: Does[]): Busy | undefined {
        return [...this.running].findLast(({ does }) => kinds.includes(does));
    }

    /** Settles when none of these kinds runs any more. */
    public async ended(...kinds: Does[]): Promise<void> {
        for (let ahead = this.of(kinds); ahead.length > 0; ahead = this.of(kinds)) {
            await Promise.all(ahead.map(({ ended }) => ended));
        }
    }

    public stopAll(): void {
        this.running.forEach(({ stop }) => stop());
    }

    /** Does something in its turn. `told` hears when it begins, says something new and ends. */
    public async run<Result>(
        does: Does,
        what: string,
        task: (signal: AbortSignal, say: (what: string) => void) => Promise<Result>,
        told: () => void,
    ): Promise<Result> {
        // Another one may have begun while this one waited.
        while (this.latest(...waitsFor[does])) {
            await this.ended(...waitsFor[does]);
        }
        this.of(replaces[does]).forEach((other) => other.replace());
        const controller = new AbortController();
        let settle: () => void;
        const ended = new Promise<void>((resolve) => {
            settle = resolve;
        });
        const leave = (): void => {
            this.running.delete(work);
            settle();
        };
        const work: Running = {
            what,
            does,
            ended,
            stop: () => controller.abort(),
            // Nobody waits for what is no longer needed.
            replace() {
                controller.abort(REPLACED);
                leave();
            },
        };
        this.running.add(work);
        told();
        try {
            return await task(controller.signal, (now) => {
                work.what = now;
                told();
            });
        } finally {
            leave();
            told();
        }
    }

    private of(kinds: readonly Does[]): Running[] {
        return [...this.running].filter(({ does }) => kinds.includes(does));
    }
}
