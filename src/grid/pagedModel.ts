import { counted } from "../pieces/shownTimes.ts";
import { GridModel } from "./gridModel.ts";
import type { GridSource } from "./gridSource.ts";

/** The next page is fetched when so many rows are left below those in sight. */
const rowsAhead = 100;
/** More would fill the window's memory, and nobody scrolls so far. */
export const MOST_ROWS = 200_000;

/** Rows that are read page by page. */
export interface PagedSource extends GridSource {
    /** How many have been read. */
    readonly count: number;
    readonly isComplete: boolean;
    /** Reads the next page behind the others. */
    more(signal: AbortSignal): Promise<void>;
}

/** Whoever has the rows gives more of them while the user goes on. */
export abstract class PagedModel extends GridModel {
    /** Whether the rows have been asked for. */
    public hasBegun = false;
    /** While changes are being saved. */
    public saving: Promise<unknown> | undefined;
    /** Ends the reading of the next page. */
    public growing: AbortController | undefined;
    private readonly pages: PagedSource;

    public constructor(pages: PagedSource) {
        super(pages);
        this.pages = pages;
    }

    /** What is begun stops what runs, but never a saving: it waits for that. */
    public override async work<Result>(...work: Parameters<typeof GridModel.prototype.work<Result>>): Promise<Result | undefined> {
        await this.saving;
        return super.work(...work);
    }

    /** Tells the grid that the rows have changed. */
    public takeRows(): void {
        this.setRowCount(this.pages.count, this.pages.isComplete);
        this.takeColumns();
        this.reload(this.pages.count);
    }

    /** Reads the next page. */
    public async more(): Promise<void> {
        if (this.growing || this.problem !== undefined) {
            return;
        }
        if (this.savedRowCount >= MOST_ROWS) {
            this.problem = `${counted(MOST_ROWS)} are here, and no more are kept at once. Filter or sort them to see others.`;
            this.changed(0, 0);
            return;
        }
        const growing = new AbortController();
        this.growing = growing;
        const from = this.pages.count;
        try {
            await this.pages.more(growing.signal);
            this.setRowCount(this.pages.count, this.pages.isComplete);
            this.takeColumns();
            this.hasGrown(from);
        } catch (error) {
            if (this.growing === growing) {
                this.problem = growing.signal.aborted ? "Reading was stopped. Close this to go on." : (error as Error).message;
            }
        } finally {
            if (this.growing === growing) {
                this.growing = undefined;
            }
            this.changed(0, 0);
        }
    }

    /** Other rows are wanted, so nobody waits for the next page of these. */
    protected giveUpGrowing(): void {
        const { growing } = this;
        this.growing = undefined;
        growing?.abort();
    }

    /** Told when the rows from `from` on have come. */
    protected hasGrown(_from: number): void {}

    public override show(firstRow: number, endRow: number, columns: number[]): void {
        super.show(firstRow, endRow, columns);
        // New rows stand at the end, which would run away from them.
        const mayGrow = this.hasBegun && !this.isComplete && !this.busy && this.changes.added.length === 0;
        if (mayGrow && endRow + rowsAhead > this.savedRowCount) {
            void this.more();
        }
    }
}
