import type { ResultColumn } from "../../backend/sessions/engineSession.ts";
import type { EngineId } from "../../language/engines.ts";
import type { PackedValues } from "../../backend/sessions/packedValues.ts";
import type { Filter, FoundRow, Order, RowWindow, Selection } from "../../backend/sessions/requests.ts";

/** Cells that are available immediately. */
export interface HeldCells {
    cell(row: number, column: number): string | null;
    /** The length of the complete value if `cell` returns only its beginning. */
    cutFrom?(row: number, column: number): number | undefined;
}

/** Rows in a given order. Row and column numbers start at 0. */
export interface GridRows {
    /** Rows that are already in the window. Without it, the grid requests the blocks that it shows. */
    held?: HeldCells;
    /** Identifies the rows to the back end, for example to export them. */
    id?: string;
    /** `endColumn` is exclusive. Truncated values are identified by their position in the response. */
    rows(first: number, count: number, firstColumn: number, endColumn: number): Promise<RowWindow>;
    /** The complete value, which `rows` may have truncated. Binary values are returned as bytes. */
    value(row: number, column: number): Promise<string | Uint8Array | null>;
    /** The complete values of a column, starting at a row: as many of `count` as fit into a response, but at least one. Needed for maps. */
    column?(column: number, first: number, count: number): Promise<PackedValues>;
    /** Returns cells in the text format that spreadsheets exchange, in parts. Without it, the grid builds the text from `rows`. */
    text?(selection: Selection, withNames: boolean, onPart: (part: string) => void, signal: AbortSignal): Promise<unknown>;
    /**
     * Finds the nearest row that contains a text, forwards or backwards, including the first row. Without it, the grid searches the rows
     * itself.
     */
    find?(text: string, from: number, backwards: boolean, signal: AbortSignal): Promise<FoundRow | null>;
}

export interface ArrangedRows {
    rowCount: number;
    rows: GridRows;
}

/** The source of a grid's rows, in their original order. */
export interface GridSource extends GridRows {
    columns: readonly ResultColumn[];
    /** The database engine, if it matters for how values are read. */
    engine?: EngineId;
    /** Sorts and filters all rows that have arrived. Earlier results may become invalid. Without it, the grid can't sort or filter. */
    arrange?(order: Order[], filters: Filter[], signal: AbortSignal): Promise<ArrangedRows>;
    /** The columns that identify a row. Cells can only be edited if this is set. */
    key?: readonly number[];
    /** Why there is no key. Shown when the user types anyway. */
    whyNoKey?: string;
    /** Why no value can be changed right now. Changes during a save are possible. */
    readonly whyLocked?: string | undefined;
    /** Whether changes are being saved, so that they can't be undone. */
    readonly isSaving?: boolean;
    /** Why a column's values can't be changed, if they can't. */
    whyFixed?(column: number, isNewRow: boolean): string | undefined;
    /** Whether the database generates a column's values, such as identity columns. */
    isGiven?(column: number): boolean;
    /** Converts a typed value to the one that is stored. By default they are the same. */
    kept?(column: number, typed: string): string;
    /** The text for a cell without a value. The default is NULL. */
    nothing?: string;
    /** Where the value ends if the text also contains a note after it. */
    noteAt?(value: string): number | undefined;
    /** Whether the title shows each column's type after its name. */
    showsTypes?: boolean;
    /** A hint for the filter fields, for sources with a filter syntax of their own. */
    filterHint?: string;
    /** Why the rows can't be sorted, if they can't. */
    whyUnsorted?: string;
    /** The SRID that the database declares for a spatial column. */
    sridOf?(column: number): Promise<number | undefined>;
    /** Columns whose values refer to something with a name. They are wide enough for the name from the start. */
    naming?: readonly number[];
    /** The name that such a value refers to, if it has been loaded. */
    named?(column: number, value: string): string | undefined;
}
