import { counted } from "../pieces/shownTimes.ts";
import { GridModel } from "./gridModel.ts";
import type { GridSource } from "./gridSource.ts";
import { REPLACED, type Busy } from "./works.ts";

/** The next page is fetched when so many rows are left below those in sight. */
const rowsAhead = 100;
/** More would fill the window's memory, and nobody scrolls so far. */
export const MOST_ROWS = 200_000;
/** So many are asked for at once where they are needed all. */
const rowsAtOnce = 5000;

/** Rows that are read page by page. */
export interface PagedSource extends GridSource {
    /** How many have been read. */
    readonly count: number;
    readonly isComplete: boolean;
    /** Reads the next page behind the others, with about so many rows if that is given. */
    more(signal: AbortSignal, count?: number): Promise<void>;
}

/** Whoever has the rows gives more of them while the user goes on. */
export abstract class PagedModel extends GridModel {
    /** Whether the rows have been asked for. */
    public hasBegun = false;
    private readonly pages: PagedSource;
    /** Why the next page isn't asked for by itself any more, as long as the user reads it. */
    private whyStopped: string | undefined;

    public constructor(pages: PagedSource) {
        super(pages);
        this.pages = pages;
    }

    /** The next page, while it is being read. */
    public get growing(): Busy | undefined {
        return this.works.latest("grows");
    }

    /** Tells the grid that the rows have changed. */
    public takeRows(): void {
        this.setRowCount(this.pages.count, this.pages.isComplete);
        this.takeColumns();
        this.reload(this.pages.count);
    }

    /** Reads the next page. */
    public async more(): Promise<void> {
        const hasStopped = this.whyStopped !== undefined && this.problem === this.whyStopped;
        if (hasStopped || this.works.has("grows", "arranges", "changes")) {
            return;
        }
        this.whyStopped = undefined;
        if (this.savedRowCount >= MOST_ROWS) {
            this.stopGrowing(`The first ${counted(MOST_ROWS)} are shown; no more can be shown at once. Filter or sort to see others.`);
            return;
        }
        let given: AbortSignal | undefined;
        const hasCome = await this.work(
            "Looking for more rows",
            async (signal) => {
                given = signal;
                await this.readNext(signal);
                return true;
            },
            "grows",
        );
        if (!hasCome && given?.reason !== REPLACED) {
            this.stopGrowing(given?.aborted ? "Reading was stopped. Close this to go on." : this.problem);
        }
    }

    public override async reach(end: number, signal: AbortSignal): Promise<void> {
        while (!this.isComplete && this.savedRowCount < end) {
            if (this.works.has("arranges")) {
                throw new Error("Other rows are being read. Try again when they are here.");
            }
            if (this.savedRowCount >= MOST_ROWS) {
                throw new Error(
                    `There are more than ${counted(MOST_ROWS)}, too many to be kept at once. Filter them, or export them into a file.`,
                );
            }
            if (this.growing) {
                await this.works.ended("grows");
            } else {
                await this.readNext(signal, Math.min(rowsAtOnce, Math.max(0, end - this.savedRowCount)));
                signal.throwIfAborted();
            }
        }
    }

    public override show(firstRow: number, endRow: number, columns: number[]): void {
        super.show(firstRow, endRow, columns);
        // New rows stand at the end, which would run away from them.
        const mayGrow = this.hasBegun && !this.isComplete && this.changes.added.length === 0;
        if (mayGrow && endRow + rowsAhead > this.savedRowCount) {
            void this.more();
        }
    }

    private async readNext(signal: AbortSignal, count?: number): Promise<void> {
        await this.pages.more(signal, count);
        this.setRowCount(this.pages.count, this.pages.isComplete);
        this.takeColumns();
    }

    private stopGrowing(why: string | undefined): void {
        this.problem = why;
        this.whyStopped = why;
        this.changed(0, 0);
    }
}
