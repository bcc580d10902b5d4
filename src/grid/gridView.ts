// The grid's DOM elements, managed by hand. There are only as many rows and cells as are visible, and each is reused while scrolling. The
// browser scrolls horizontally by itself. Vertically the rows are moved by code, since no element could be as tall as all rows.
import { shownText } from "./cellText.ts";
import type { Place } from "./cellSelection.ts";
import { fitColumns, isNumeric, isTime, widthOfDigit, widthOfNumber } from "./columnWidths.ts";
import type { Value } from "./copiedText.ts";
import { filterHint } from "./filterText.ts";
import { ROW_HEIGHT, type GridModel } from "./gridModel.ts";
import type { RowChange } from "./rowChanges.ts";
import { shapeText } from "./shapeText.ts";
import { TallScroll } from "./tallScroll.ts";

/**
 * Pixels from the top of the scroller to the first row. With the filter line shown, rows begin at
 * 28 + 32 = 60. Neither height is set on an element in this module, so the style sheet has to use
 * the same numbers, or `hit` and `box` are off.
 */
export const HEAD_HEIGHT = 28;
const FILTERS_HEIGHT = 32;
/** Columns this close to the visible area (pixels) are drawn as well, so that fast scrolling shows no gaps. */
const spare = 200;
/** The number of rows that arrive at once. There may be any number after them. */
const manyRows = 200;
/** Titles narrower than this (pixels) have no room for a menu button. */
const narrow = 72;
/** Rows are positioned relative to the top of the body, which moves after scrolling this many rows. */
const reach = 100;

/**
 * `text` is the node that drawing updates in place. Its parent is `element`, except while `old`
 * exists: then `writeOld` has wrapped it in a span of its own.
 */
interface Cell {
    element: HTMLElement;
    text: Text;
    /** The old value, before the changed one. */
    old?: HTMLElement;
    /** The name that the value refers to, or the size of its shape, after the value. */
    behind?: HTMLElement;
}

/**
 * One reusable row element. Row `r` is shown by the line at index `r % lines.length`, so a line
 * changes its row only when its previous row has left the drawn range.
 */
interface Line {
    element: HTMLElement;
    number: HTMLElement;
    frozen: Cell[];
    /** The cells of the scrolling columns. A column's cell is at index `place % moving.length`. */
    moving: Cell[];
    /**
     * The row that was last written into the line, or -1 if its content is out of date and the
     * next drawing has to write it again.
     */
    row: number;
}

interface HeadCell {
    element: HTMLElement;
    name: HTMLElement;
    type?: HTMLElement;
}

/**
 * "all" is the corner where the titles and the row numbers meet.
 */
type Area = "head" | "row number" | "cell" | "all";

/**
 * `row` and `column` are filled in for each area. Above the rows, `row` is merely the nearest one,
 * so check `area` before using it.
 */
export interface Hit extends Place {
    area: Area;
}

const signs = { new: "+", deleted: "−", changed: "~" } as const;

/**
 * Appends at the end of the parent, so the order of the calls is the order in the document.
 * Elements that exist only for layout get `null` as their role.
 */
function make(className: string, role: string | null, parent: HTMLElement): HTMLElement {
    const element = document.createElement("div");
    element.className = className;
    if (role !== null) {
        element.setAttribute("role", role);
    }
    parent.append(element);
    return element;
}

/**
 * A row that is both new and deleted counts as new.
 */
export function changeKind({ isNew, isDeleted }: RowChange): keyof typeof signs {
    return isNew ? "new" : isDeleted ? "deleted" : "changed";
}

/**
 * Gives each view its own id prefix. Ids have to be unique in the document, and several grids can
 * show the same row and column.
 */
let grids = 0;

/**
 * Everything visible is produced by `draw`. Scrolling and resizing call it directly, and changes
 * in the model go through `refresh`, which marks lines as out of date and waits for the next
 * frame. "Place" means a column's position on the screen, while "column" is its number in the
 * source; `columns.order[place]` leads from one to the other. Scroll positions are also kept in
 * the model, so they outlive a hidden element.
 */
export class GridView {
    public readonly root: HTMLElement;
    private readonly model: GridModel;
    private readonly prefix = `grid-${(grids += 1)}`;
    private readonly scroller: HTMLElement;
    private readonly sizer: HTMLElement;
    private readonly pane: HTMLElement;
    private readonly head: HTMLElement;
    private readonly filterLine: HTMLElement;
    private readonly frozenFilters: HTMLElement;
    private readonly body: HTMLElement;
    private readonly scroll: TallScroll;
    /** The size of the visible area without scroll bars. */
    private readonly page = { width: 0, height: 0 };
    private readonly watcher: ResizeObserver;
    private readonly unsubscribe: () => void;
    /**
     * Has exactly as many elements as the `lineCount` of the last `build`, which the modulo in
     * `draw` depends on.
     */
    private lines: Line[] = [];
    private frozenHeads: HeadCell[] = [];
    private movingHeads: HeadCell[] = [];
    private corner: HTMLElement | undefined;
    /**
     * Filter fields by column number rather than by place, so a field follows its column when the
     * columns are reordered.
     */
    private readonly fields = new Map<number, HTMLInputElement>();
    /** The column place that each scrolling cell shows. */
    private places: number[] = [];
    /**
     * Everything that the current elements were built for, as one string. If it differs from what
     * a drawing needs, `build` starts over.
     */
    private layout = "";
    /**
     * The model's version when the titles were last written. The initial -1 makes the first
     * drawing write them.
     */
    private headVersion = -1;
    /**
     * The row that has the position 0 within the body. The other lines are positioned relative to
     * it.
     */
    private base = 0;
    /**
     * The id of the requested animation frame, or 0 if none is pending.
     */
    private frame = 0;
    /** The active cell that was last scrolled into view. The user may scroll away from it. */
    private revealed: Place;
    /**
     * The element that was last written as the active cell. After scrolling it may show a
     * different cell, which `nameActive` checks.
     */
    private activeCell: HTMLElement | undefined;
    private namedCell: HTMLElement | undefined;
    /**
     * This view's ranges in the highlight that it shares with all other grids of the document.
     */
    private readonly found = new Set<Range>();
    private drop: HTMLElement | undefined;
    private readonly font: string;
    private readonly digit: number;
    /** Columns with a truncated number, and the width they need. */
    private readonly tooNarrow = new Map<number, number>();
    /** Called after each drawing, to position elements above the cells. */
    public onDrawn: () => void = () => {};

    public constructor(host: HTMLElement, model: GridModel) {
        this.model = model;
        // Counts as revealed already, so the first drawing keeps the scroll position stored in the
        // model instead of jumping to the active cell.
        this.revealed = model.selection.active;
        this.root = make("grid", "grid", host);
        this.root.tabIndex = 0;
        this.root.ariaMultiSelectable = "true";
        this.scroller = make("grid-scroller", null, this.root);
        this.sizer = make("grid-sizer", null, this.scroller);
        this.pane = make("grid-pane", null, this.sizer);
        this.head = make("grid-head", "row", this.pane);
        this.head.setAttribute("aria-rowindex", "1");
        this.filterLine = make("grid-filters", "row", this.pane);
        this.frozenFilters = make("grid-frozen", null, this.filterLine);
        this.body = make("grid-body", "rowgroup", this.pane);
        // The root has to be in the document by now, since the computed font is used to measure
        // text.
        const { fontSize, fontFamily } = getComputedStyle(this.root);
        this.font = `${fontSize} ${fontFamily}`;
        this.digit = widthOfDigit(this.font);
        const { scroller, page } = this;
        // The height comes from `page`, which the observer fills, so reading it doesn't force a
        // layout. The getter reads the object again each time, so `page` must be changed in place
        // and not replaced.
        this.scroll = new TallScroll(
            {
                get scrollTop() {
                    return scroller.scrollTop;
                },
                set scrollTop(top) {
                    scroller.scrollTop = top;
                },
                get clientHeight() {
                    return page.height;
                },
            },
            (height) => {
                this.sizer.style.height = `${height}px`;
            },
        );
        scroller.addEventListener("scroll", () => {
            // `draw` takes the position from `scroll.top`, so the new position has to be read
            // first.
            this.scroll.read();
            this.draw();
        });
        this.watcher = new ResizeObserver(([entry]) => {
            // These values describe the old size. `box` reads `page`, so they must be worked out
            // before the new size is stored. The active row can lie beyond the last row, for
            // instance if there are none.
            const wasHidden = page.height === 0;
            const { active } = this.model.selection;
            const wasInSight = !wasHidden && active.row < this.model.rowCount && this.box(active).isInSight;
            ({ width: page.width, height: page.height } = entry!.contentRect);
            this.pane.style.height = `${page.height}px`;
            // A hidden element loses its scroll position, so it is restored from the model. The
            // first measurement takes this path too, since the height starts at 0.
            if (wasHidden && page.height > 0) {
                this.returnToPlace();
            }
            this.draw();
            // A panel that opens below the rows must not hide the active cell.
            if (wasInSight && page.height > 0) {
                this.reveal(active);
            }
        });
        // The observer also reports the initial size, which leads to the first drawing.
        this.watcher.observe(scroller);
        this.unsubscribe = model.subscribe((from, to) => this.refresh(from, to));
    }

    /**
     * Stops everything that could still call `draw`, then takes this view's ranges out of the
     * highlight. That one belongs to the document and would otherwise keep them after the elements
     * are gone.
     */
    public remove(): void {
        this.unsubscribe();
        this.watcher.disconnect();
        this.scroll.stop();
        cancelAnimationFrame(this.frame);
        this.markFound(true);
        this.root.remove();
    }

    /** The first fully visible cell outside the frozen columns, and the number of fully visible rows. */
    public get inSight(): { first: Place; rowCount: number } {
        const { columns } = this.model;
        // The frozen columns cover the left part of the page, so the scrolling columns become
        // visible only after their width.
        const left = this.scroller.scrollLeft + columns.frozenWidth;
        const column = columns.at(left);
        // Partly hidden rows and columns are skipped: scrolled down by 2.5 rows, the first row is
        // 3. If only a part of the last column is visible, that column is returned nevertheless.
        // The number of rows is at least 1, even if the page is lower than a row.
        return {
            first: {
                row: Math.ceil(this.scroll.top / ROW_HEIGHT),
                column: Math.min(columns.count - 1, columns.left(column) < left ? column + 1 : column),
            },
            rowCount: Math.max(1, Math.floor((this.page.height - this.headHeight) / ROW_HEIGHT)),
        };
    }

    public get headHeight(): number {
        return HEAD_HEIGHT + (this.model.showsFilters ? FILTERS_HEIGHT : 0);
    }

    /** The element at a point of the window, or the nearest one if the point is outside. */
    public hit(clientX: number, clientY: number): Hit {
        const { left, top } = this.scroller.getBoundingClientRect();
        const { columns, rowCount } = this.model;
        const [x, y] = [clientX - left, clientY - top];
        // Row numbers and frozen columns don't move sideways, so only points to the right of them
        // need the scroll offset.
        const column = columns.at(x < columns.frozenWidth ? x : x + this.scroller.scrollLeft);
        // The lower limit is applied last: without any rows, the upper limit is -1 and the result
        // is still 0. Callers can't conclude from `row` that such a row exists.
        const row = Math.max(0, Math.min(rowCount - 1, Math.floor((y - this.headHeight + this.scroll.top) / ROW_HEIGHT)));
        const isMargin = x < columns.margin;
        return { row, column, area: y < this.headHeight ? (isMargin ? "all" : "head") : isMargin ? "row number" : "cell" };
    }

    /** Whether a point is on rows or headers, not on a scroll bar or empty space. */
    public isWithin(clientX: number, clientY: number): boolean {
        const { left, top } = this.scroller.getBoundingClientRect();
        const [x, y] = [clientX - left, clientY - top];
        const { columns, rowCount } = this.model;
        // The columns may end before the page does, and the rows below likewise. Beyond that is
        // empty space, even though `hit` still returns the nearest cell there.
        const right = Math.min(this.page.width, columns.totalWidth - this.scroller.scrollLeft);
        return x >= 0 && y >= 0 && x < right && y < Math.min(this.page.height, this.headHeight + rowCount * ROW_HEIGHT - this.scroll.top);
    }

    /** The position of a cell within the grid's element, and whether it is fully visible. */
    public box({ row, column }: Place): { left: number; top: number; width: number; isInSight: boolean } {
        const { columns } = this.model;
        const isFrozen = column < columns.frozen;
        // Frozen columns keep their position on the page. The others move with the scroller and
        // can disappear beneath the frozen ones, hence the separate check of the left edge below.
        const left = columns.left(column) - (isFrozen ? 0 : this.scroller.scrollLeft);
        const top = this.headHeight + row * ROW_HEIGHT - this.scroll.top;
        const width = columns.width(column);
        const isInSight =
            top >= this.headHeight
            && top + ROW_HEIGHT <= this.page.height
            && (isFrozen || left >= columns.frozenWidth)
            && left < this.page.width;
        return { left, top, width, isInSight };
    }

    /** Scrolls just far enough to show the complete cell. */
    public reveal({ row, column }: Place): void {
        const { columns } = this.model;
        const top = row * ROW_HEIGHT;
        // The titles cover the top of the page, so less than the page's height is left for rows.
        const room = this.page.height - this.headHeight;
        if (top < this.scroll.top) {
            this.scroll.to(top);
        } else if (top + ROW_HEIGHT > this.scroll.top + room) {
            this.scroll.to(top + ROW_HEIGHT - room);
        }
        // Frozen columns stay in view, so horizontal scrolling could not help them.
        if (column >= columns.frozen) {
            const end = columns.left(column) + columns.width(column) - this.page.width;
            const start = columns.left(column) - columns.frozenWidth;
            // `end` is the offset at which the cell touches the right edge of the page, `start`
            // the one at which it touches the frozen columns. With a page of 400, frozen columns
            // of 50 and a cell of 100 at 500, they are 200 and 450: an offset of 0 becomes 200,
            // 600 becomes 450, and 300 stays. If the cell is wider than the space, `end` exceeds
            // `start` and the minimum shows its beginning.
            const left = Math.min(start, Math.max(this.scroller.scrollLeft, end));
            if (left !== this.scroller.scrollLeft) {
                this.scroller.scrollLeft = left;
            }
        }
    }

    /**
     * Vertical distances have to go through `scroll`, since the scroller's own offset needn't
     * equal the position among the rows.
     */
    public scrollBy(x: number, y: number): void {
        if (y !== 0) {
            this.scroll.to(this.scroll.top + y);
        }
        if (x !== 0) {
            this.scroller.scrollLeft += x;
        }
    }

    /** Fits columns to their visible values. */
    public async fitColumns(places: readonly number[], firstRow: number | null = this.inSight.first.row): Promise<void> {
        await fitColumns(this.model, places, firstRow, this.font);
    }

    /** Shows where a column that is being dragged would be inserted. */
    public markDrop(to: number | undefined, from: number): void {
        if (to === undefined) {
            this.drop?.remove();
            this.drop = undefined;
            return;
        }
        this.drop ??= make("grid-drop", null, this.root);
        // Only the horizontal position matters here, so any row would do.
        const { left, width } = this.box({ row: 0, column: to });
        // A column that moves to the right ends up behind the target, one that moves to the left
        // ends up before it. From 2 to 5 the mark is at the right edge of column 5, from 5 to 2 at
        // the left edge of column 2.
        this.drop.style.left = `${to > from ? left + width : left}px`;
    }

    /** Moves the focus to the filter field above a column. */
    public focusFilter(place: number): void {
        // Uses a row that is in view already, so that the grid scrolls sideways only.
        this.reveal({ row: this.inSight.first.row, column: place });
        // The field of a column that was out of view is created by drawing, so this can't wait for
        // the next frame. In a hidden grid nothing is drawn and the field may be missing.
        this.draw();
        this.fields.get(this.model.columns.order[place]!)?.select();
    }

    /** Redraws rows from `from` up to, but not including, `to` in the next frame, together with anything else that has changed. */
    public refresh(from = 0, to = Infinity): void {
        // Lines outside the range keep their content. Rows that aren't drawn need no mark, because
        // a line is written anyway when it takes on a new row.
        for (const line of this.lines) {
            if (line.row >= from && line.row < to) {
                line.row = -1;
            }
        }
        // Several calls before the next frame share one drawing.
        this.frame ||= requestAnimationFrame(() => this.draw());
    }

    /** Restores the scroll position before anything else is drawn. */
    private returnToPlace(): void {
        const { top, left, columns, rowCount } = this.model;
        // The size comes before the position: the browser limits `scrollLeft` to the width that
        // exists at that moment, so a larger offset would be cut off.
        this.sizer.style.width = `${columns.totalWidth}px`;
        this.scroll.resize(rowCount * ROW_HEIGHT + this.headHeight);
        this.scroll.to(top);
        this.scroller.scrollLeft = left;
    }

    /**
     * The order matters. Columns are fitted and the active cell is revealed before the scroll
     * position is read, as both can change what is visible. `placeColumns` may rebuild all
     * elements, so it precedes the rows. Widths, the active cell's id and the search marks depend
     * on the cells as written and come last.
     */
    private draw(): void {
        // This drawing covers whatever the pending frame was requested for.
        cancelAnimationFrame(this.frame);
        this.frame = 0;
        const { model, page } = this;
        // While the grid is hidden, the model keeps the last position for `returnToPlace`, and
        // lines stay marked.
        if (page.height === 0) {
            return;
        }
        const { columns } = model;
        this.fitFirstRows();
        // The titles take up a part of the page, so their height is added. Without it, the last
        // rows couldn't be scrolled out from behind the lower edge.
        this.scroll.resize(model.rowCount * ROW_HEIGHT + this.headHeight);
        // The titles count as a row for screen readers.
        const rowCount = String(model.rowCount + 1);
        if (this.root.ariaRowCount !== rowCount) {
            this.root.ariaRowCount = rowCount;
        }
        const { active } = model.selection;
        // Compares the objects, not the numbers: a new object for the same cell scrolls to it
        // again, while an unchanged one leaves the user's scroll position alone.
        if (active !== this.revealed) {
            this.revealed = active;
            this.reveal(active);
        }
        const { scrollLeft } = this.scroller;
        const { top } = this.scroll;
        Object.assign(model, { top, left: scrollLeft });

        const first = Math.floor(top / ROW_HEIGHT);
        // The additional line is for rows that are cut off at both ends: a page 10 rows high
        // touches 11 rows when scrolled by half a row.
        const lineCount = Math.ceil(page.height / ROW_HEIGHT) + 1;
        const moved = this.placeColumns(scrollLeft, lineCount);
        // Containers that set the grid's height leave room for the horizontal scroll bar.
        const isWide = columns.totalWidth > page.width;
        if (this.root.hasAttribute("data-wide") !== isWide) {
            this.root.toggleAttribute("data-wide", isWide);
        }
        const frozen = Array.from({ length: columns.frozen }, (_, place) => place);
        // The model gets the drawn rows, with an exclusive end that may lie beyond the last row,
        // and column numbers instead of places.
        model.show(
            first,
            first + lineCount,
            [...frozen, ...this.places].map((place) => columns.order[place]!),
        );
        // Short distances change nothing but the body's transform. Only after more than 100 rows
        // do the lines get new positions, which keeps their offsets small however far down the
        // rows are. If the base changes from 0 to 101, row 103 is placed two row heights below the
        // top of the body.
        if (Math.abs(first - this.base) > reach) {
            this.base = first;
            for (const { element, row } of this.lines) {
                element.style.top = `${(row - first) * ROW_HEIGHT}px`;
            }
        }
        this.body.style.transform = `translateY(${this.base * ROW_HEIGHT - top}px)`;
        for (let row = first; row < first + lineCount; row++) {
            // With 11 lines, scrolling from row 20 to 21 rewrites one line: row 31 takes index 9,
            // which row 20 has just left. All others still hold their row.
            const line = this.lines[row % lineCount]!;
            if (line.row !== row) {
                // A line with a new row, or one marked with -1, is written completely. Otherwise
                // only cells that were given another column need new content.
                this.writeLine(line, row);
            } else if (moved.length > 0 && row < model.rowCount) {
                this.writeCells(line, row, moved);
            }
        }
        this.widenColumns();
        this.nameActive(first, first + lineCount);
        this.markFound();
        this.onDrawn();
    }

    private widenColumns(): void {
        const { columns } = this.model;
        // Places that are wide enough by now are dropped. This also ends the cycle of widening and
        // redrawing, because a column is widened only if it really grows.
        const wider = [...this.tooNarrow].filter(([place, width]) => width > columns.width(place));
        this.tooNarrow.clear();
        if (wider.length > 0) {
            columns.setWidths(new Map(wider));
            this.refresh();
        }
    }

    /**
     * Column widths are set once, from the first rows. Later rows don't change them, except that columns grow if filtered rows would be
     * truncated.
     */
    private fitFirstRows(): void {
        // `fitted` advances from "nothing" to "titles" to "rows". Drawings call this each time, so
        // each step records its progress before the asynchronous measuring begins. Otherwise the
        // next frame would start the same work again.
        const { model } = this;
        const { columns, fittedColumns } = model;
        const isDone = model.fitted === "rows";
        if (isDone && model.hasOtherRows && model.savedRowCount > 0) {
            // Cleared first, so that one change of the rows leads to one measurement. Widths that
            // the user has set are left out.
            model.hasOtherRows = false;
            const places = [...columns.order.keys()].filter((place) => !columns.isSetByHand(place));
            void fitColumns(model, places, 0, this.font, true).catch(() => {});
        }
        if (isDone && fittedColumns === columns.known) {
            return;
        }
        // Once the first rows are fitted, only columns that were added since are measured. If 10
        // were fitted and 12 are known, these are the columns 10 and 11, wherever they are placed.
        const places = [...columns.order.keys()].filter(
            (place) => !columns.isSetByHand(place) && (!isDone || columns.order[place]! >= fittedColumns),
        );
        model.fittedColumns = columns.known;
        if (isDone) {
            void this.fitColumns(places).catch(() => {});
            return;
        }
        if (model.fitted === "nothing") {
            model.fitted = "titles";
            void this.fitColumns(places, null);
        }
        if (model.savedRowCount > 0) {
            model.fitted = "rows";
            // Rows stay invisible until their widths are known, so that the columns don't jump.
            // They are shown again even if measuring fails.
            this.body.style.visibility = "hidden";
            void this.fitColumns(places, 0)
                // The error is reported when the rows are read.
                .catch(() => {})
                .finally(() => {
                    this.body.style.visibility = "";
                });
        }
    }

    /** Assigns the visible columns to the scrolling cells. Returns the cells whose column has changed. */
    private placeColumns(scrollLeft: number, lineCount: number): number[] {
        const { columns, rowCount, isComplete, showsFilters, version } = this.model;
        // While rows are still arriving, the row numbers get extra room, so that the columns don't move later.
        const highest = isComplete || rowCount < manyRows ? 999 : 999_999;
        // Up to 199 rows, or once all have arrived, there is room for at least three digits; from
        // 200 rows on, while more may come, for six. 1,500 complete rows need 4 digits and thus 20
        // + 32 = 52 pixels.
        const digits = String(Math.max(highest, rowCount)).length;
        // The margin only grows here. It is part of the layout string, so a change rebuilds the
        // elements with the new width.
        columns.margin = Math.max(columns.margin, 20 + digits * 8);
        const from = columns.at(scrollLeft + columns.frozenWidth - spare);
        const to = columns.at(scrollLeft + this.page.width + spare);
        const rest = columns.count - columns.frozen;
        // Frozen columns have their own cells and don't count.
        const needed = Math.min(rest, to + 1 - Math.max(from, columns.frozen));
        const isWider = needed > this.places.length;
        // One cell more than needed is created, and the number doesn't shrink when fewer are
        // needed: if 8 are needed and 6 exist, 9 are built, and they remain when 7 would do.
        // Rebuilding while scrolling is thus rare.
        const count = isWider ? Math.min(rest, needed + 1) : Math.min(rest, this.places.length);
        const layout = `${lineCount} ${count} ${columns.margin} ${showsFilters} ${columns.frozen} ${columns.version}`;
        if (layout !== this.layout) {
            this.layout = layout;
            this.build(lineCount, count);
        }
        // Near the end, the range begins earlier so that each cell has a column: with 50 columns
        // and 9 cells, a range from 45 starts at 41 instead.
        const start = Math.max(columns.frozen, Math.min(from, columns.count - count));
        const moved: number[] = [];
        for (let place = start; place < start + count; place++) {
            // Consecutive places get different cells, so a column that stays in view keeps its
            // cell and its elements aren't touched.
            const cell = place % count;
            if (this.places[cell] !== place) {
                this.places[cell] = place;
                moved.push(cell);
                const [left, width] = [`${columns.left(place)}px`, `${columns.width(place)}px`];
                // The title and the cells of all lines at this index show the same column and move
                // together.
                for (const { element } of [this.movingHeads[cell]!, ...this.lines.map(({ moving }) => moving[cell]!)]) {
                    element.style.left = left;
                    element.style.width = width;
                    element.ariaColIndex = String(place + 1);
                }
            }
        }
        // Titles depend on their columns as well as on the model, for example on sorting and the
        // selection.
        if (moved.length > 0 || this.headVersion !== version) {
            this.headVersion = version;
            this.writeHeads();
        }
        return moved;
    }

    private build(lineCount: number, movingCount: number): void {
        const { columns, showsFilters } = this.model;
        this.root.ariaColCount = String(columns.count);
        const width = `${columns.totalWidth}px`;
        const frozenWidth = `${columns.frozenWidth}px`;
        this.sizer.style.width = width;
        this.body.style.width = width;
        // No place is -1, so `placeColumns` afterwards assigns and positions every scrolling cell.
        this.places = Array.from({ length: movingCount }, () => -1);

        this.head.replaceChildren();
        const frozenHead = make("grid-frozen", null, this.head);
        frozenHead.style.width = frozenWidth;
        this.corner = make("grid-corner", "columnheader", frozenHead);
        this.corner.style.width = `${columns.margin}px`;
        make("only-spoken", null, this.corner).textContent = "Row";
        this.frozenHeads = Array.from({ length: columns.frozen }, (_, place) => this.headCell(frozenHead, place));
        this.movingHeads = this.places.map(() => this.headCell(this.head));

        // The filter line is kept rather than rebuilt, since replacing its fields would take away
        // the focus and the text being typed.
        this.filterLine.hidden = !showsFilters;
        this.frozenFilters.style.width = frozenWidth;

        // Refers to an element that is about to be discarded.
        this.activeCell = undefined;
        this.body.replaceChildren();
        // The lines start with row -1, so the current drawing fills them. Frozen cells get their
        // final position here, scrolling ones in `placeColumns`.
        this.lines = Array.from({ length: lineCount }, () => {
            const element = make("grid-line", "row", this.body);
            element.style.width = width;
            const frozen = make("grid-frozen", null, element);
            frozen.style.width = frozenWidth;
            const number = make("grid-number", "rowheader", frozen);
            number.style.width = `${columns.margin}px`;
            return {
                element,
                number,
                frozen: Array.from({ length: columns.frozen }, (_, place) => this.cell(frozen, place)),
                moving: this.places.map(() => this.cell(element)),
                row: -1,
            };
        });
    }

    /**
     * `place` is given for frozen cells only. A scrolling cell has no fixed column and is
     * positioned later.
     */
    private cell(parent: HTMLElement, place?: number): Cell {
        const element = make("", "gridcell", parent);
        const text = document.createTextNode("");
        element.append(text);
        this.fix(element, place);
        return { element, text };
    }

    private headCell(parent: HTMLElement, place?: number): HeadCell {
        const element = make("grid-title", "columnheader", parent);
        const name = document.createElement("span");
        const menu = document.createElement("i");
        menu.className = "grid-menu-button";
        element.append(name, menu);
        this.fix(element, place);
        // Whether types are shown is decided when the titles are built, and `writeHeads` goes by
        // the presence of the element.
        if (!this.model.source.showsTypes) {
            return { element, name };
        }
        const type = document.createElement("small");
        name.after(type);
        return { element, name, type };
    }

    private fix(element: HTMLElement, place: number | undefined): void {
        if (place !== undefined) {
            element.style.left = `${this.model.columns.left(place)}px`;
            element.style.width = `${this.model.columns.width(place)}px`;
            element.ariaColIndex = String(place + 1);
        }
    }

    private writeHeads(): void {
        const { model } = this;
        const { columns, source, order, selection } = model;
        const write = ({ element, name, type: shownType }: HeadCell, place: number): void => {
            const column = columns.order[place]!;
            const { name: title, type, kind } = source.columns[column]!;
            // The position in the sort order, or -1 if the rows aren't sorted by this column.
            const at = order.findIndex((by) => by.column === column);
            const direction = at < 0 ? "none" : order[at]!.descending ? "descending" : "ascending";
            const isNumber = isNumeric(kind) && !source.naming?.includes(column);
            // A title is highlighted only for ranges without a lower end, which stand for whole
            // columns, and not for single cells below it.
            const isChosen = selection.ranges.some(({ bottom, left, right }) => bottom === Infinity && place >= left && place <= right);
            if (name.textContent !== title) {
                name.textContent = title;
            }
            if (shownType && shownType.textContent !== type) {
                shownType.textContent = type;
            }
            element.dataset["hint"] = `${title} ${type}`;
            element.className = `grid-title${isNumber ? " number" : ""}${isChosen ? " chosen" : ""}${model.filters.has(column) ? " filtered" : ""}`;
            element.ariaSort = direction;
            // On a narrow title, the button would cover everything and take all clicks.
            element.classList.toggle("narrow", columns.width(place) < narrow);
            // The number is needed only to tell several sort columns apart. With two, they are
            // marked 1 and 2; a single one stays unnumbered.
            element.dataset["sorted"] = at >= 0 && order.length > 1 ? String(at + 1) : "";
        };
        this.frozenHeads.forEach(write);
        this.movingHeads.forEach((head, cell) => write(head, this.places[cell]!));
        if (model.showsFilters) {
            this.placeFields();
        }
    }

    /** Each visible column has its own filter field. A field with the focus stays, together with its text. */
    private placeFields(): void {
        const { columns, source } = this.model;
        const { filters } = this.model.wanted;
        const places = [...this.frozenHeads.keys(), ...this.places];
        const inSight = new Set(places.map((place) => columns.order[place]!));
        for (const [column, field] of this.fields) {
            // Removing the focused field would end the input. It is kept out of view and removed
            // by a later call, once it has lost the focus.
            if (!inSight.has(column) && field !== document.activeElement) {
                field.parentElement!.remove();
                this.fields.delete(column);
            }
        }
        for (const place of places) {
            const column = columns.order[place]!;
            let field = this.fields.get(column);
            if (!field) {
                field = document.createElement("input");
                field.className = "field";
                field.dataset["column"] = String(column);
                field.dataset["hint"] = source.filterHint ?? filterHint(source.columns[column]!.kind);
                field.ariaLabel = `Filter ${source.columns[column]!.name}`;
                field.value = filters.get(column) ?? "";
                make("grid-filter", "gridcell", this.filterLine).append(field);
                this.fields.set(column, field);
            } else if (field !== document.activeElement) {
                field.value = filters.get(column) ?? "";
            }
            const cell = field.parentElement!;
            const parent = place < columns.frozen ? this.frozenFilters : this.filterLine;
            // Appending an element again would take the focus from the field in it, so it is moved
            // only when its column was frozen or released.
            if (cell.parentElement !== parent) {
                parent.append(cell);
            }
            this.fix(cell, place);
        }
    }

    private writeLine(line: Line, row: number): void {
        const { model } = this;
        const { element, number } = line;
        // Set even for a line beyond the last row, which is then hidden. Such a line is not
        // written again until a refresh covers it, so new rows have to be announced.
        line.row = row;
        element.hidden = row >= model.rowCount;
        if (element.hidden) {
            return;
        }
        element.style.top = `${(row - this.base) * ROW_HEIGHT}px`;
        // Counted from 1, after the titles, which are row 1: the first data row has the index 2.
        element.ariaRowIndex = String(row + 2);
        const change = model.changeOf(row);
        const kind = change && changeKind(change);
        const sign = kind ? signs[kind] : String(row + 1);
        if (number.textContent !== sign) {
            number.textContent = sign;
            number.ariaLabel = kind ?? null;
        }
        // The row number is highlighted only if a range spans the whole row, from 0 to Infinity.
        const look = model.selection.inRow(row).some(([left, right]) => left === 0 && right === Infinity)
            ? "grid-number chosen"
            : "grid-number";
        if (number.className !== look) {
            number.className = look;
        }
        if (element.dataset["change"] !== kind) {
            if (kind) {
                element.dataset["change"] = kind;
            } else {
                delete element.dataset["change"];
            }
        }
        this.writeCells(line, row, this.places.keys(), change);
    }

    /**
     * `moving` contains indexes of cells, not places. The frozen cells are written with each call,
     * even if only scrolling columns have changed.
     */
    private writeCells(line: Line, row: number, moving: Iterable<number>, change = this.model.changeOf(row)): void {
        const chosen = this.model.selection.inRow(row);
        for (const cell of moving) {
            this.writeCell(line.moving[cell]!, row, this.places[cell]!, chosen, change);
        }
        line.frozen.forEach((cell, place) => this.writeCell(cell, row, place, chosen, change));
    }

    private writeCell(cell: Cell, row: number, place: number, chosen: [number, number][], change: RowChange | undefined): void {
        const { model } = this;
        const { active } = model.selection;
        const column = model.columns.order[place]!;
        const isChanged = change !== undefined && change.values.has(column);
        // `null` is a missing value and is shown as such. `undefined` leaves the cell empty,
        // except in a new row, where it announces that the value comes from elsewhere.
        const value = isChanged ? change.values.get(column) : model.savedValue(row, column);
        const { kind } = model.source.columns[column]!;
        const width = model.columns.width(place);

        let text = "";
        const isNaming = model.source.naming?.includes(column) ?? false;
        let look = isNumeric(kind) && !isNaming ? "grid-cell number" : "grid-cell";
        const { nothing } = model.source;
        const noteAt = value ? model.source.noteAt?.(value) : undefined;
        // Changed values are shown as they were typed, not summarised as a shape.
        const shape =
            typeof value === "string" && !isChanged ? shapeText(model.source, column, value, model.cutFrom(row, column)) : undefined;
        if (shape) {
            text = shape.name;
            look += shape.isBroken ? " broken" : "";
        } else if (value !== undefined) {
            text = shownText(value?.slice(0, noteAt) ?? null, width, !isChanged && model.isCut(row, column), nothing);
            look += value === null ? " null" : "";
            // In an existing row, the old value stands before the new one, so both and a space
            // need room: "12" changed to "15" counts as 5 characters.
            const written = isChanged && !change.isNew ? `${change.before.get(column) ?? nothing ?? "NULL"} ${value}` : value;
            // A truncated number or time would be misleading, and users check what they have just typed.
            const isShownWhole = isNumeric(kind) || isTime(kind) || isChanged;
            // 16 pixels are reserved beside the text. With digits 7 pixels wide and a column of
            // 80, 9 characters fit and 10 don't. A width that the user has set is respected even
            // if the value is truncated.
            if (written !== null && isShownWhole && written.length * this.digit > width - 16 && !model.columns.isSetByHand(place)) {
                // Numbers may become as wide as they need, everything else is limited.
                const most = isNumeric(kind) ? Infinity : model.widest;
                const wanted = Math.min(most, widthOfNumber(written, this.digit));
                // Collects the widest value of each place. `widenColumns` applies them after all
                // lines are written, since the layout shouldn't change halfway.
                this.tooNarrow.set(place, Math.max(this.tooNarrow.get(place) ?? 0, wanted));
            }
        } else if (change?.isNew) {
            text = nothing ?? "by the database";
            look += " null";
        }
        const isTicked = model.tickOf(row, column);
        // A tick replaces the text and the look so far, including alignment and the mark for a
        // missing value.
        if (isTicked !== undefined) {
            text = "";
            look = isTicked ? "grid-cell tick ticked" : "grid-cell tick";
        }
        // Clipping a cell slows down each frame, so cells that surely fit are excluded.
        const widestLetter = kind === "text" || kind === "json" || kind === "xml" ? 13 : 9;
        // A deliberately generous estimate: a number column of 100 pixels holds 9 characters (9 *
        // 9 + 16 = 97), while 10 need 106 and are clipped. Changed and naming cells contain
        // further elements, so they are clipped regardless.
        if (isChanged || isNaming || (text.length + (shape?.size.length ?? 0)) * widestLetter + 16 > width) {
            look += " long";
        }
        const isChosen = chosen.some(([left, right]) => place >= left && place <= right);
        if (isChosen) {
            look += " chosen";
        }
        if (row === active.row && place === active.column) {
            look += " active";
            this.activeCell = cell.element;
        }
        if (isChanged && !change.isNew) {
            look += " changed";
            this.writeOld(cell, change.before.get(column) ?? null);
        } else if (cell.old) {
            // The cell was used for a changed value before. Its text is taken out of the span that
            // `writeOld` added, so this may only run while `old` exists: otherwise the parent is
            // the cell itself.
            cell.old.remove();
            cell.text.parentElement!.replaceWith(cell.text);
            delete cell.old;
        }
        if (shape) {
            this.writeBehind(cell, shape.size, "grid-size");
        } else if (noteAt !== undefined) {
            // The part before `noteAt` is already the cell's text, the rest follows in an element
            // of its own.
            this.writeBehind(cell, value!.slice(noteAt).trimStart(), "grid-size");
        } else if (isNaming || cell.behind) {
            this.writeBehind(
                cell,
                typeof value === "string" && isNaming ? (model.source.named?.(column, value) ?? "") : undefined,
                "grid-named",
            );
        }
        // Most cells stay the same between drawings, so comparing first spares the browser
        // needless work.
        if (cell.text.data !== text) {
            cell.text.data = text;
        }
        if (cell.element.className !== look) {
            cell.element.className = look;
            cell.element.ariaSelected = String(isChosen);
            cell.element.ariaDescription =
                isTicked === undefined ? (value === null ? "no value" : null) : isTicked ? "ticked" : "not ticked";
        }
    }

    /** Once the element exists, it stays, with an empty text if need be: the name that a value refers to may not be loaded yet. */
    private writeBehind(cell: Cell, text: string | undefined, look: "grid-named" | "grid-size"): void {
        // `undefined` removes the element, while an empty text keeps it for later.
        if (text === undefined) {
            cell.behind?.remove();
            delete cell.behind;
            return;
        }
        if (!cell.behind) {
            cell.behind = document.createElement("span");
            cell.element.append(cell.behind);
        }
        if (cell.behind.className !== look) {
            cell.behind.className = look;
        }
        if (cell.behind.textContent !== text) {
            cell.behind.textContent = text;
        }
    }

    private writeOld(cell: Cell, value: Value): void {
        // Later calls for the same cell only replace the old value. The order in the cell is old
        // value, new value, and then whatever `writeBehind` added.
        if (!cell.old) {
            cell.old = document.createElement("del");
            // Next to the old value, the new one needs its own element to show that it is truncated.
            const own = document.createElement("span");
            cell.text.replaceWith(own);
            own.append(cell.text);
            cell.element.prepend(cell.old);
        }
        cell.old.textContent = shownText(value, 200, false, this.model.source.nothing);
    }

    /** Screen readers identify the active cell by its id. Other cells don't need one. */
    private nameActive(first: number, end: number): void {
        const { active } = this.model.selection;
        // The active cell may be scrolled out of view, and its former element may show another
        // cell by now. Then no element has the id, and the attribute on the root is emptied.
        const isDrawn =
            active.row >= first && active.row < end && (active.column < this.model.columns.frozen || this.places.includes(active.column));
        const id = isDrawn && this.activeCell ? `${this.prefix}-${active.row}-${active.column}` : "";
        // Both are compared, since a reused element can become the active cell of another row.
        if (this.namedCell !== this.activeCell || this.namedCell?.id !== id) {
            this.namedCell?.removeAttribute("id");
            this.namedCell = this.activeCell;
            if (id) {
                this.activeCell!.id = id;
            }
            this.root.setAttribute("aria-activedescendant", id);
        }
    }

    private markFound(isOver = false): void {
        const { search, showsSearch } = this.model;
        // Nothing is marked and nothing is wanted, as in most frames.
        if (this.found.size === 0 && (!showsSearch || search === "")) {
            return;
        }
        // The name is registered once per document, so an existing highlight is reused and only
        // this view's own ranges are taken out.
        const highlight = CSS.highlights.get("grid-found") ?? new Highlight();
        CSS.highlights.set("grid-found", highlight);
        this.found.forEach((range) => highlight.delete(range));
        this.found.clear();
        if (isOver || !showsSearch || search === "") {
            return;
        }
        const wanted = search.toLowerCase();
        // Searches the drawn text and not the complete values, and marks the first match in each
        // cell.
        for (const { text } of this.lines.flatMap(({ element, frozen, moving }) => (element.hidden ? [] : [...frozen, ...moving]))) {
            const at = text.data.toLowerCase().indexOf(wanted);
            // The placeholder for a missing value isn't a match: searching for "null" must not
            // mark it.
            if (at >= 0 && !text.parentElement!.closest(".null")) {
                const range = new Range();
                range.setStart(text, at);
                // Lower case can be longer than the original, for example "İ" becomes two
                // characters. An end beyond the text would throw an error.
                range.setEnd(text, Math.min(text.length, at + wanted.length));
                highlight.add(range);
                this.found.add(range);
            }
        }
    }
}
