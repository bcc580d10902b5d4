import type { Selection } from "../../backend/sessions/requests.ts";

/** A cell, by its row number and its column's current position. */
export interface Place {
    row: number;
    column: number;
}

/** All four bounds are inclusive. An entire row or column ends at infinity, so it includes rows and columns that arrive later. */
export interface Range {
    top: number;
    bottom: number;
    left: number;
    right: number;
}

/** What a click or key selects: the cell, its row, its column, or everything. */
export type Extent = "cell" | "row" | "column" | "all";
/** "new" replaces the selection, "add" adds to it, and "extend" continues from where the latest range began. */
export type Manner = "new" | "add" | "extend";

function rangeBetween(one: Place, other: Place, extent: Extent): Range {
    const isWhole = { rows: extent === "column" || extent === "all", columns: extent === "row" || extent === "all" };
    return {
        top: isWhole.rows ? 0 : Math.min(one.row, other.row),
        bottom: isWhole.rows ? Infinity : Math.max(one.row, other.row),
        left: isWhole.columns ? 0 : Math.min(one.column, other.column),
        right: isWhole.columns ? Infinity : Math.max(one.column, other.column),
    };
}

const holds = ({ top, bottom, left, right }: Range, inner: Range): boolean =>
    top <= inner.top && bottom >= inner.bottom && left <= inner.left && right >= inner.right;

/** Returns what is left of a range after cutting out `hole`, in up to four parts. */
function without(range: Range, hole: Range): Range[] {
    const top = Math.max(range.top, hole.top);
    const bottom = Math.min(range.bottom, hole.bottom);
    const left = Math.max(range.left, hole.left);
    const right = Math.min(range.right, hole.right);
    if (top > bottom || left > right) {
        return [range];
    }
    return [
        { ...range, bottom: top - 1 },
        { ...range, top: bottom + 1 },
        { top, bottom, left: range.left, right: left - 1 },
        { top, bottom, left: right + 1, right: range.right },
    ].filter((part) => part.top <= part.bottom && part.left <= part.right && part.top < Infinity && part.left < Infinity);
}

/** The same rows after everything from `from` on has moved down by `by`. Ranges without a lower end include the inserted rows. */
export const movedRanges = (ranges: readonly Range[], from: number, by: number): Range[] =>
    ranges.flatMap((range) => {
        const { top, bottom } = range;
        if (bottom < from || (top <= from && bottom === Infinity)) {
            return range;
        }
        const above = { ...range, top: Math.min(top, from), bottom: bottom === Infinity ? from + by - 1 : from - 1 };
        const below = { ...range, top: Math.max(top, from) + by, bottom: bottom + by };
        return top >= from && bottom < Infinity ? below : [above, below];
    });

/** The selection in a grid, and the active cell. */
export class CellSelection {
    public active: Place = { row: 0, column: 0 };
    /** What the latest click or key selected. Keys that extend the selection continue with it. */
    public extent: Extent = "cell";
    private kept: Range[] = [];
    private anchor: Place = this.active;
    private latest: Range | undefined;

    public get ranges(): Range[] {
        return this.latest ? [...this.kept, this.latest] : this.kept;
    }

    /** The cells that a command applies to: the selection, or the active cell if nothing is selected. */
    public get meant(): Range[] {
        return this.ranges.length > 0 ? this.ranges : [rangeBetween(this.active, this.active, "cell")];
    }

    public choose(place: Place, extent: Extent, manner: Manner): void {
        this.extent = extent;
        if (manner === "extend") {
            this.latest = rangeBetween(this.anchor, place, extent);
            this.active = place;
            return;
        }
        const range = rangeBetween(place, place, extent);
        if (manner === "new") {
            this.kept = [];
            this.latest = range;
        } else if (this.ranges.some((chosen) => holds(chosen, range))) {
            this.kept = this.ranges.flatMap((chosen) => without(chosen, range));
            this.latest = undefined;
        } else {
            this.kept = this.ranges;
            this.latest = range;
        }
        this.active = place;
        this.anchor = place;
    }

    /** Adjusts the selection when rows are inserted before `from`. */
    public moveRows(from: number, by: number): void {
        const latest = movedRanges(this.latest ? [this.latest] : [], from, by);
        this.kept = [...movedRanges(this.kept, from, by), ...latest.slice(0, -1)];
        this.latest = latest.at(-1);
        const moved = (place: Place): Place => (place.row >= from ? { ...place, row: place.row + by } : place);
        this.active = moved(this.active);
        this.anchor = moved(this.anchor);
    }

    /**
     * Follows the active row to its new place, without scrolling there. If several rows are selected, only the active cell stays selected,
     * since the others may be anywhere.
     */
    public follow(row: number): void {
        const isOne = this.ranges.every(({ top, bottom }) => bottom === Infinity || (top === this.active.row && bottom === top));
        const moved = isOne ? movedRanges(this.ranges, 0, row - this.active.row) : [];
        this.kept = moved.slice(0, -1);
        this.latest = moved.at(-1);
        // The same object as before means that the user hasn't chosen another cell.
        this.active.row = row;
        this.anchor = this.active;
    }

    /** Removes rows that no longer exist from the selection, since others may take their place. */
    public keepWithin(rowCount: number): void {
        const last = Math.max(0, rowCount - 1);
        const isBeyond = ({ bottom }: Range): boolean => bottom > last && bottom < Infinity;
        if (this.active.row > last || this.anchor.row > last || this.ranges.some(isBeyond)) {
            const cut = (range: Range): Range => (isBeyond(range) ? { ...range, bottom: last } : range);
            this.kept = this.kept.map(cut).filter(({ top, bottom }) => top <= bottom);
            const latest = this.latest && cut(this.latest);
            this.latest = latest && latest.top <= latest.bottom ? latest : undefined;
            this.active = { ...this.active, row: Math.min(last, this.active.row) };
            this.anchor = { ...this.anchor, row: Math.min(last, this.anchor.row) };
        }
    }

    /** The selected columns of a row, as pairs of first and last. */
    public inRow(row: number): [left: number, right: number][] {
        return this.ranges.flatMap(({ top, bottom, left, right }) => (row >= top && row <= bottom ? [[left, right]] : []));
    }
}

/** The selected rows and columns by position, if they form a table: every row has the same columns. */
export function tableOf(ranges: readonly Range[], rowCount: number, columnCount: number): Selection | undefined {
    const within = ranges.filter(({ top, left }) => top < rowCount && left < columnCount);
    const borders = new Set(within.flatMap(({ top, bottom }) => [top, Math.min(bottom + 1, rowCount)]));
    const rows: Selection["rows"] = [];
    let columns: number[] = [];
    let from: number | undefined;
    for (const border of [...borders].toSorted((a, b) => a - b)) {
        const here = within.filter(({ top, bottom }) => from !== undefined && top <= from && bottom >= from);
        if (here.length > 0) {
            const chosen = Array.from({ length: columnCount }, (_, column) => column).filter((column) =>
                here.some(({ left, right }) => column >= left && column <= right),
            );
            if (rows.length > 0 && String(chosen) !== String(columns)) {
                return undefined;
            }
            columns = chosen;
            if (rows.at(-1)?.to === from) {
                rows.at(-1)!.to = border;
            } else {
                rows.push({ from: from!, to: border });
            }
        }
        from = border;
    }
    return { rows, columns };
}
