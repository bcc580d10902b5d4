/*
 * Adapts the result of a comparison to the grid. A result row starts with its kind, its number and
 * a list of differing columns, followed by two equally wide blocks of values. The grid gets the
 * first block behind a column for ticks, and the second supplies the values before the change.
 * While rows are fetched, DifferenceRows remembers their differences, so that they can then be
 * looked up without waiting. Each arrangement gets its own instance, because a position means
 * another row there.
 */
import { FIRST_VALUE, type DifferenceKind } from "../../backend/data-compare/compareTypes.ts";
import type { ComparedResult } from "../../backend/data-compare/requests.ts";
import type { Value } from "../grid/copiedText.ts";
import type { ArrangedRows, GridRows, GridSource } from "../grid/gridSource.ts";
import { resultSource } from "../grid/resultSource.ts";
import type { RowChange } from "../grid/rowChanges.ts";

/** A row that differs. Its values are stored by the column numbers of the grid. */
interface DifferentRow {
    kind: DifferenceKind;
    /** The row's number in the result, whatever the order. */
    number: number;
    change: RowChange & { values: Map<number, Value>; before: Map<number, Value> };
}

/** More rows than the grid itself caches. */
const mostKept = 30_000;
/** The column before the values, with the box for ticking a row. */
export const TICK_COLUMN = 0;
/**
 * Value n, counted from 0, is column n + 1 in the grid and column n + FIRST_VALUE in the result.
 */
const firstValue = 1;

/** The rows of a comparison as the grid shows them, with one column for each pair of values, and the differences separately. */
export class DifferenceRows implements GridRows {
    private readonly inner: GridRows;
    private readonly columnCount: number;
    /**
     * Keyed by position in the current order. A Map keeps the order of insertion, so the rows
     * fetched longest ago come first.
     */
    private readonly known = new Map<number, DifferentRow>();

    public constructor(inner: GridRows, columnCount: number) {
        this.inner = inner;
        this.columnCount = columnCount;
    }

    /** Undefined until the row has arrived. */
    public at(row: number): DifferentRow | undefined {
        return this.known.get(row);
    }

    public async rows(first: number, count: number, firstColumn: number, endColumn: number): ReturnType<GridRows["rows"]> {
        // The end is exclusive: grid columns 2 to 5 become FIRST_VALUE + 1 to FIRST_VALUE + 4.
        const from = Math.max(firstColumn, firstValue) - firstValue + FIRST_VALUE;
        // Reads at least one value column, even if only the ticks are asked for, so the range is
        // never empty.
        const end = Math.max(endColumn - firstValue + FIRST_VALUE, from + 1);
        const [facts, wanted, own] = await Promise.all([
            this.inner.rows(first, count, 0, FIRST_VALUE),
            this.inner.rows(first, count, from, end),
            this.inner.rows(first, count, from + this.columnCount, end + this.columnCount),
        ]);
        for (const [at, [kind, number, differing]] of facts.rows.entries()) {
            const row = first + at;
            // A row seen before keeps its entry, so differences from columns fetched earlier
            // remain when the grid scrolls sideways.
            const known = this.known.get(row) ?? {
                kind: kind as DifferenceKind,
                number: Number(number),
                change: { key: [], isNew: kind === "missing", isDeleted: kind === "extra", values: new Map(), before: new Map() },
            };
            // Only differences inside the fetched columns have values at hand. If three columns
            // from FIRST_VALUE + 1 were read and the list is "0,2", column 0 gets place -1 and is
            // skipped, while column 2 gets place 1 and is stored as grid column 3.
            for (const column of differing ? differing.split(",").map(Number) : []) {
                const place = column + FIRST_VALUE - from;
                if (place >= 0 && place < end - from) {
                    known.change.values.set(column + firstValue, wanted.rows[at]![place]!);
                    known.change.before.set(column + firstValue, own.rows[at]![place]!);
                }
            }
            // Deleting first moves the row to the end of the Map, so it is dropped last.
            this.known.delete(row);
            this.known.set(row, known);
        }
        for (const oldest of this.known.keys()) {
            if (this.known.size <= mostKept) {
                break;
            }
            this.known.delete(oldest);
        }
        // The ticks have no text in the result, so an empty one is put in front, and the positions
        // of cut values move along by one.
        const hasTicks = firstColumn < firstValue;
        return {
            rows: hasTicks ? wanted.rows.map((row) => ["", ...row]) : wanted.rows,
            cut: hasTicks ? wanted.cut.map(([row, column, length]) => [row, column + firstValue, length]) : wanted.cut,
        };
    }

    public value(row: number, column: number): Promise<string | Uint8Array | null> {
        return column < firstValue ? Promise.resolve(null) : this.inner.value(row, column - firstValue + FIRST_VALUE);
    }
}

/** Sorting by the boxes sorts by the kind of difference. */
const resultColumn = (column: number): number => (column < firstValue ? 0 : column - firstValue + FIRST_VALUE);

export function differenceSource({ result, engine, resultColumns, columns }: ComparedResult): GridSource & { rowsNow: DifferenceRows } {
    const inner = resultSource(result, engine, resultColumns);
    const rowsNow = new DifferenceRows(inner, columns.length);
    return {
        engine,
        columns: [{ name: "", type: "", kind: "text" }, ...resultColumns.slice(FIRST_VALUE, FIRST_VALUE + columns.length)],
        rowsNow,
        rows: (...given) => rowsNow.rows(...given),
        value: (...given) => rowsNow.value(...given),
        // The inner source knows only result columns, so the grid's columns are translated.
        // Filters without a column pass unchanged.
        async arrange(order, filters, signal): Promise<ArrangedRows> {
            const arranged = await inner.arrange!(
                order.map(({ column, ...by }) => ({ ...by, column: resultColumn(column) })),
                filters.map((filter) => ({ ...filter, ...(filter.column !== undefined && { column: resultColumn(filter.column) }) })),
                signal,
            );
            return { rowCount: arranged.rowCount, rows: new DifferenceRows(arranged.rows, columns.length) };
        },
    };
}
