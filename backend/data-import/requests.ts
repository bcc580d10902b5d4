import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import type { Encoding } from "./encodingNames.ts";
import type { FileColumn, FileForm, FilePlan, ImportOptions, LeftOutRow } from "./importTypes.ts";
import type { JoinedLines } from "./quotes.ts";

export interface GuessedColumn extends Pick<FileColumn, "empty" | "nullWord" | "dayFirst" | "isYearFirst" | "currency" | "decimalComma"> {
    /** The column's name in the file, or "" if it has none. */
    name: string;
    type: CanonicalType;
    /** Whether all its times are in UTC, so that they also fit a column without time zones. */
    isUtc?: boolean;
    /** Whether it has empty values, so that the page must ask what they mean. */
    hasEmpty: boolean;
    /** A date such as "03/04/2026", if no row settles the order of day and month. */
    openDate?: string;
    /** A number such as "1.234", if nothing in the file settles whether it is more than a thousand. */
    openNumber?: string;
}

export interface ShownRow {
    line: number;
    /** Long values are cut. */
    values: (string | null)[];
    /** The columns whose values are numbers in the sheet, not texts. */
    numbers?: number[];
}

/** The settings for a file's rows that the user has chosen. They aren't guessed. */
export interface RowsKnown {
    hasNames?: boolean;
    decimalComma?: boolean;
    /** Whether a sign is between thousands in numbers such as "1.234", if the user had to say it. */
    thousands?: Partial<Record<string, boolean>>;
}

export interface RowsSeen extends Required<Pick<RowsKnown, "hasNames" | "decimalComma">> {
    columns: GuessedColumn[];
    /** Without the row of column names. */
    rows: number;
    /** The first rows, without the row of column names. */
    shown: ShownRow[];
    /** The number of lines such as ";;;" that are left out. */
    emptyLines?: number;
}

/** The settings for a file that the user has chosen. All others are guessed. */
export interface FileKnown extends RowsKnown {
    /** The user's language, such as "cs-CZ". Text files from spreadsheets have an encoding that suits it. */
    language?: string;
    encoding?: Encoding;
    delimiter?: string;
    sheet?: string;
    /** Whether quotes belong to the text instead of enclosing values. */
    areQuotesText?: boolean;
    /** Whether the table begins with the first line, even if that looks like a note. */
    keepsNotes?: boolean;
    /** Whether lines such as ";;;" are rows. */
    keepsEmpty?: boolean;
}

/** What is known about a file after it has been read completely. */
export interface FileSeen extends RowsSeen {
    form: FileForm;
    /** In bytes. */
    size: number;
    /** The time of the last change, in milliseconds since 1970; missing for a guess from the file's beginning. */
    modified?: number;
    /** The sheets of a workbook. */
    sheets?: string[];
    /** The beginning of the file, for a preview of other settings; missing for a workbook. */
    start?: Uint8Array;
    /** Whether the file has quotes, so that the page must show what they mean. */
    hasQuotes?: boolean;
    /** Lines that are one row if quotes enclose values, and several if they don't, if nothing in the file settles that. */
    joinedLines?: JoinedLines;
    /** The bytes of a word from the file, if nothing settles its encoding. */
    word?: Uint8Array;
    /** Whether the file has bytes that aren't valid in its encoding. They become U+FFFD. */
    isGarbled?: boolean;
}

/** Progress while a file is read: first the beginning of the file, for a first guess, then the share read so far (0 to 1). */
export type LookPart = { start: Uint8Array; size: number } | number;

/** A value as it will be in the table, or the text in the file and the reason why it doesn't fit. */
export type PreviewCell = string | null | { written: string; why: string };

export interface Checked {
    /** The number of rows that can be imported. */
    fitting: number;
    /** The number of rows that can't. */
    misfits: number;
    /** The first rows that can't be imported. */
    listed: LeftOutRow[];
}

/** A type for a new column, with its spelling on the server. */
export interface OfferedType {
    type: CanonicalType;
    written: string;
}

/** The table that receives the rows. */
export interface ImportPlace {
    connection: string;
    /** Missing for the connection's default database. */
    database?: string;
    schema: string;
    table: string;
    isNew: boolean;
}

export interface ExpectedRows {
    /** The number of rows in the file. */
    rows: number;
    /** How many of them fit, as far as the file shows. */
    fitting: number;
}

/** The current state of an import. */
export interface ImportRun extends ExpectedRows {
    place: ImportPlace;
    plan: FilePlan;
    state: "running" | "cancelling" | "done" | "cancelled" | "failed";
    /** Rows that are in the table. */
    written: number;
    leftOut: number;
    /** In milliseconds since 1970. */
    started: number;
    ms: number;
    /** Whether the table can't undo changes. */
    isLasting: boolean;
    /** The reason if the import failed. */
    why?: string;
    /** A sentence that says what is in the table after an import that failed or was cancelled. */
    remains?: string;
    /** Further sentences for the user about the table. */
    notes: string[];
}

/** `listed` has the rows left out since the last message, `from` how many were sent before them. */
export interface ImportChange {
    id: string;
    run: ImportRun;
    from: number;
    listed: LeftOutRow[];
}

export interface DataImportRequests {
    /** Stores a copy of a file that was dropped on the window, piece by piece, until the program ends. Returns its path. */
    keepDropped: (name: string, piece: Uint8Array, path?: string) => string;
    /** Reads the complete file, since its last row may change what the first ones suggest. `ms` is the time that this took. */
    look: (file: string, known: FileKnown) => Lasting<LookPart, FileSeen & { ms: number }>;
    /**
     * Returns a guess from the beginning of a text, for a preview when the user changes a setting. `size` is the size of the complete file.
     */
    glance: (start: Uint8Array, size: number, known: FileKnown) => FileSeen;
    /** Returns the first rows as they will be written, column by column. */
    preview: (columns: FileColumn[], decimalComma: boolean, rows: ShownRow[]) => PreviewCell[][];
    /** Reads the complete file as an import would and finds the rows that don't fit. The parts have the findings so far. */
    check: (plan: FilePlan) => Lasting<Checked, Checked>;
    /** Returns the types offered for each column of a new table. */
    offeredTypes: (engine: EngineId, guesses: Pick<GuessedColumn, "type" | "isUtc">[]) => OfferedType[][];
    /** Converts the column types of an existing table. */
    tableTypes: (engine: EngineId, types: string[]) => CanonicalType[];
    /** Starts an import. It belongs to the back end and continues even if the tab with this id is closed. */
    start: (id: string, place: ImportPlace, plan: FilePlan, options: ImportOptions, expected: ExpectedRows) => void;
    /** Sends every import as it is, and then its changes, until the window closes. */
    watch: () => Lasting<ImportChange>;
    /** Cancels an import and undoes its changes if the table supports that. */
    cancel: (id: string) => void;
    /**
     * Writes the rows that an import left out into a new CSV file ("~" is the user's home folder), as they appear in the original file,
     * with the reason in the first column. Returns their number.
     */
    saveLeftOut: (id: string, file: string) => Lasting<never, number>;
    /** Called when no tab shows an ended import any more. */
    forget: (id: string) => void;
}

export const DATA_IMPORT_CHANNELS = {
    keepDropped: "data-import:keepDropped",
    look: "data-import:look",
    glance: "data-import:glance",
    preview: "data-import:preview",
    check: "data-import:check",
    offeredTypes: "data-import:offeredTypes",
    tableTypes: "data-import:tableTypes",
    start: "data-import:start",
    watch: "data-import:watch",
    cancel: "data-import:cancel",
    saveLeftOut: "data-import:saveLeftOut",
    forget: "data-import:forget",
} as const satisfies Channels<DataImportRequests>;
