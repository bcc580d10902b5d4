import { counted } from "../pieces/shownTimes.ts";
import type { Place } from "./cellSelection.ts";
import { GridModel, type Arrangement } from "./gridModel.ts";
import type { GridSource } from "./gridSource.ts";
import { REPLACED, type Busy } from "./works.ts";

/** The next page is loaded when fewer than this many rows are left below the visible ones. */
const rowsAhead = 100;
/** More rows would use too much memory, and nobody scrolls that far. */
export const MOST_ROWS = 200_000;
/** How many rows are requested at once when all of them are needed. */
const rowsAtOnce = 5000;

/** A source that reads its rows page by page. */
export interface PagedSource extends GridSource {
    /** How many rows have been read. */
    readonly count: number;
    readonly isComplete: boolean;
    /** Reads the next page and appends it, with about `count` rows if given. */
    more(signal: AbortSignal, count?: number): Promise<void>;
}

export interface WantedRows extends Arrangement {
    where: string;
}

/** A grid whose source sorts and filters the rows. It loads more of them as the user scrolls. */
export abstract class PagedModel extends GridModel {
    /** Whether the first rows have been requested. */
    public hasBegun = false;
    /** A condition that the user has written in the source's own language. */
    public where = "";
    public showsWhere = false;
    declare protected coming: WantedRows | undefined;
    private readonly pages: PagedSource;
    /** The active cell until the user chooses one. */
    private readonly firstActive = this.selection.active;
    /** The message that explains why further pages aren't loaded automatically. Loading resumes when the user closes it. */
    private whyStopped: string | undefined;

    public constructor(pages: PagedSource) {
        super(pages);
        this.pages = pages;
    }

    public override get wanted(): WantedRows {
        return this.coming ?? this;
    }

    public get isFiltered(): boolean {
        return this.filters.size > 0 || this.where !== "";
    }

    /** The page that is being loaded, if any. */
    public get growing(): Busy | undefined {
        return this.works.latest("grows");
    }

    public async setWhere(where: string): Promise<void> {
        await this.read({ where });
    }

    /** Hiding the condition also disables it. */
    public toggleWhere(): void {
        this.showsWhere = !this.showsWhere;
        this.changed();
        if (!this.showsWhere && this.where !== "") {
            void this.setWhere("");
        }
    }

    /** Removes all filters, and sets another order if one is given. */
    public async showAll(order = this.wanted.order): Promise<void> {
        if (await this.read({ order, filters: new Map(), where: "" })) {
            this.showsWhere = false;
            this.changed();
        }
    }

    /** Reads rows with some changed settings. The others stay as last requested. Returns whether the rows have arrived. */
    protected async read(change: Partial<WantedRows>, atLeast?: number): Promise<boolean> {
        const { order, filters, where } = this.wanted;
        const coming = { order, filters, where, ...change };
        this.coming = coming;
        const hasCome = await this.readWanted(coming, atLeast);
        if (this.coming === coming) {
            this.coming = undefined;
        }
        return hasCome;
    }

    /** Reads the first rows, or at least as many as given. Returns whether they have arrived. */
    protected abstract readWanted(wanted: WantedRows, atLeast?: number): Promise<boolean>;

    /** Notifies the grid that the rows have changed. */
    public takeRows(): void {
        // Not by `setRowCount`: these rows aren't all above the added ones, some of which may just have been saved.
        this.isComplete = this.pages.isComplete;
        this.reload(this.pages.count);
        this.takeColumns();
    }

    /** The active cell, to be passed to `putRows`. A cell that the user is just clicking is chosen for the new rows. */
    protected get asking(): Place {
        const { active } = this.selection;
        return this.isPressed ? { ...active } : active;
    }

    /**
     * Shows the rows that `put` replaces. After a refresh, the selection stays on its row, since the user may be about to change it. Other
     * rows are shown from the top, unless the user has chosen a cell since `asked`.
     */
    protected putRows(put: () => void, asked?: Place): void {
        const { active, meant } = this.selection;
        // Before the first rows have arrived, the user may already have added one.
        const isChosen = this.hasBegun || active !== this.firstActive;
        const name = isChosen && meant.some(({ bottom }) => bottom < Infinity) ? this.nameOf(active.row) : undefined;
        put();
        this.takeRows();
        if (asked && (active === asked || name === undefined)) {
            this.choose({ row: 0, column: active.column }, "cell", "new");
        } else if (name !== undefined) {
            const row = this.rowNamed(name);
            if (asked) {
                // The user may already be typing there. The same object as before means that it is still the cell they have chosen.
                active.row = Math.max(0, row);
                this.selection.choose(active, "cell", "new");
                this.changed();
            } else if (row >= 0 && row !== this.selection.active.row) {
                this.selection.follow(row);
            }
            this.hasLostRow = row < 0;
        }
    }

    /** Calls `remove`, which removes rows that no longer exist. The selection stays on its row. */
    public withoutRows(names: ReadonlySet<string>, remove: () => void): void {
        const { row: active } = this.selection.active;
        let row = active;
        for (let above = 0; above < Math.min(active, this.savedRowCount); above++) {
            row -= names.has(this.nameOf(above) ?? "") ? 1 : 0;
        }
        remove();
        if (names.size > 0) {
            this.selection.follow(row);
        }
    }

    /** Reads the next page. */
    public async more(): Promise<void> {
        const hasStopped = this.whyStopped !== undefined && this.problem === this.whyStopped;
        if (hasStopped || this.works.has("grows", "arranges", "changes", "saves")) {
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
            this.stopGrowing(given?.aborted ? "Loading was cancelled. Close this message to continue." : this.problem);
        }
    }

    public override async reach(end: number, signal: AbortSignal): Promise<void> {
        while (!this.isComplete && this.savedRowCount < end) {
            if (this.works.has("arranges")) {
                throw new Error("Other rows are being read. Try again once they have arrived.");
            }
            if (this.savedRowCount >= MOST_ROWS) {
                throw new Error(
                    `There are more than ${counted(MOST_ROWS)}, too many to load at once. Filter them, or export them to a file.`,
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
        // Loading more rows would push added rows, which are at the end, further away.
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
