import type { ResultColumn } from "../../backend/sessions/engineSession.ts";
import type { EngineId } from "../../language/engines.ts";
import type { PackedValues } from "../../backend/sessions/packedValues.ts";
import type { Filter, FoundRow, Order, RowWindow, Selection } from "../../backend/sessions/requests.ts";

/** Cells that needn't be waited for. */
export interface HeldCells {
    cell(row: number, column: number): string | null;
    /** The length of the whole value if `cell` gives only its beginning. */
    cutFrom?(row: number, column: number): number | undefined;
}

/** Rows in one order. They and their columns count from 0. */
export interface GridRows {
    /** For rows that are in the window already. Without it the grid asks for the blocks that it shows. */
    held?: HeldCells;
    /** Names them to the back end, which can write them into a file. */
    id?: string;
    /** `endColumn` itself isn't wanted. What was cut is named by its place in the answer. */
    rows(first: number, count: number, firstColumn: number, endColumn: number): Promise<RowWindow>;
    /** The whole of a value that `rows` may have cut; bytes for a binary one. */
    value(row: number, column: number): Promise<string | Uint8Array | null>;
    /** The whole values of a column from a row on: as many of `count` as fit into an answer, at least one. Maps need it. */
    column?(column: number, first: number, count: number): Promise<PackedValues>;
    /** Cells as the text that spreadsheets exchange, in parts. Without it the grid puts it together from `rows`. */
    text?(selection: Selection, withNames: boolean, onPart: (part: string) => void, signal: AbortSignal): Promise<unknown>;
    /** The nearest row with a text, from a row on or back from it; that row counts. Without it the grid reads the rows. */
    find?(text: string, from: number, backwards: boolean, signal: AbortSignal): Promise<FoundRow | null>;
}

export interface ArrangedRows {
    rowCount: number;
    rows: GridRows;
}

/** Where a grid's rows come from, in the order in which they came. */
export interface GridSource extends GridRows {
    columns: readonly ResultColumn[];
    /** Whose values they are, as far as it matters how they are read. */
    engine?: EngineId;
    /** Sorts and filters all rows that have arrived; what it answered before may end with that. Without it the grid offers neither. */
    arrange?(order: Order[], filters: Filter[], signal: AbortSignal): Promise<ArrangedRows>;
    /** The columns that tell each row from all others. With them the grid lets its cells be changed. */
    key?: readonly number[];
    /** Why there is no key, for people who type all the same. */
    whyNoKey?: string;
    /** Why no value can be changed just now. */
    readonly whyLocked?: string | undefined;
    /** Why a column's values can't be changed, where they can't. */
    whyFixed?(column: number, isNewRow: boolean): string | undefined;
    /** Whether a column's values are the database's own business, as the numbers of new rows are. */
    isGiven?(column: number): boolean;
    /** What is kept of a typed value; the value itself unless given. */
    kept?(column: number, typed: string): string;
    /** What a cell without a value says; NULL unless given. */
    nothing?: string;
    /** Where a value ends that has a note behind it in the same text. */
    noteAt?(value: string): number | undefined;
    /** Whether each column's type stands behind its name. */
    showsTypes?: boolean;
    /** What may be typed above the columns, where the source reads it in its own way. */
    filterHint?: string;
    /** Why the rows stand in one order only, where they do. */
    whyUnsorted?: string;
    /** The reference system that the database declares for a column of shapes. */
    sridOf?(column: number): Promise<number | undefined>;
    /** Columns whose values name something. They have room for its name from the start. */
    naming?: readonly number[];
    /** What such a value names, as far as it is known by now. */
    named?(column: number, value: string): string | undefined;
}
