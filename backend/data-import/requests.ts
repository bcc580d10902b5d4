import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import type { Encoding } from "./encodingNames.ts";
import type { FileColumn, FileForm, FilePlan, ImportOptions, LeftOutRow } from "./importTypes.ts";

export interface GuessedColumn extends Pick<FileColumn, "empty" | "nullWord" | "dayFirst"> {
    /** As the file names it; "" where it doesn't. */
    name: string;
    type: CanonicalType;
    /** Whether its times have a zone which needn't be said, so that they fit into a column without zones. */
    isUtc?: boolean;
    /** Whether it has empty values, so that it matters what they are. */
    hasEmpty: boolean;
    /** A date like "03/04/2026" where no row tells how these are meant. */
    openDate?: string;
}

export interface ShownRow {
    line: number;
    /** Long ones are cut. */
    values: (string | null)[];
}

/** What the user has said of a file's rows and needn't be guessed. */
export interface RowsKnown {
    hasNames?: boolean;
    decimalComma?: boolean;
}

export interface RowsSeen extends Required<RowsKnown> {
    columns: GuessedColumn[];
    /** Without the line of names. */
    rows: number;
    /** The first ones, without that of names. */
    shown: ShownRow[];
}

/** What the user has said of a file. All else is guessed. */
export interface FileKnown extends RowsKnown {
    encoding?: Encoding;
    delimiter?: string;
    sheet?: string;
}

/** What is known of a file after a look through all of it. */
export interface FileSeen extends RowsSeen {
    form: FileForm;
    /** In bytes. */
    size: number;
    /** When it was last changed, in milliseconds since 1970; missing for a guess by its beginning. */
    modified?: number;
    /** A workbook's. */
    sheets?: string[];
    /** The file's beginning, by which other guesses can be tried at once; none of a workbook. */
    start?: Uint8Array;
    /** A word of it where nothing tells its encoding. */
    word?: Uint8Array;
}

/** How far a look is: the file's beginning, by which a first guess can be made, then which share of all (0 to 1) is read. */
export type LookPart = { start: Uint8Array; size: number } | number;

/** A value as the table will have it; or the file's own text, and why that doesn't fit. */
export type PreviewCell = string | null | { written: string; why: string };

export interface Checked {
    /** How many rows can be imported. */
    fitting: number;
    /** How many can't. */
    misfits: number;
    /** The first of them. */
    listed: LeftOutRow[];
}

/** A type that a new column can have, and how its server writes it. */
export interface OfferedType {
    type: CanonicalType;
    written: string;
}

/** Where the rows go. */
export interface ImportPlace {
    connection: string;
    /** Nothing for the one that the connection begins in. */
    database?: string;
    schema: string;
    table: string;
    isNew: boolean;
}

export interface ExpectedRows {
    /** How many rows the file has. */
    rows: number;
    /** How many of them fit as far as the file tells. */
    fitting: number;
}

/** The current state of an import. */
export interface ImportRun extends ExpectedRows {
    place: ImportPlace;
    plan: FilePlan;
    state: "running" | "cancelling" | "done" | "cancelled" | "failed";
    /** Rows that are in. */
    written: number;
    leftOut: number;
    /** In milliseconds since 1970. */
    started: number;
    ms: number;
    /** Whether the table can't take rows back. */
    isLasting: boolean;
    /** Why it failed. */
    why?: string;
    /** What is in the table after an import that failed or was cancelled, as a sentence. */
    remains?: string;
    /** What else there is to know of the table, as sentences. */
    notes: string[];
}

/** `listed` follows those of the first rows left out that were told before; `from` says how many they were. */
export interface ImportChange {
    id: string;
    run: ImportRun;
    from: number;
    listed: LeftOutRow[];
}

export interface DataImportRequests {
    /** Keeps a copy of a file that was dropped on the window, piece by piece, until the program ends. Answers its path. */
    keepDropped: (name: string, piece: Uint8Array, path?: string) => string;
    /** Reads the whole file, for its last row may change what the first ones tell. `ms` says how long that took. */
    look: (file: string, known: FileKnown) => Lasting<LookPart, FileSeen & { ms: number }>;
    /** What a text's beginning tells at once, when the user reads it in another way. `size` is that of the whole file. */
    glance: (start: Uint8Array, size: number, known: FileKnown) => FileSeen;
    /** The first rows as they will be written, column by column. */
    preview: (columns: FileColumn[], decimalComma: boolean, rows: ShownRow[]) => PreviewCell[][];
    /** Reads the whole file as an import would and finds the rows that don't fit. The parts tell what it has found until then. */
    check: (plan: FilePlan) => Lasting<Checked, Checked>;
    /** What the columns of a new table can be, for each guess. */
    offeredTypes: (engine: EngineId, guesses: Pick<GuessedColumn, "type" | "isUtc">[]) => OfferedType[][];
    /** What the columns of a table are, by their types in its database. */
    tableTypes: (engine: EngineId, types: string[]) => CanonicalType[];
    /** Begins an import. It belongs to the back end and goes on without the tab whose id it has. */
    start: (id: string, place: ImportPlace, plan: FilePlan, options: ImportOptions, expected: ExpectedRows) => void;
    /** Tells of every import, first as it is, then as it changes, until the window ends. */
    watch: () => Lasting<ImportChange>;
    /** Ends an import and takes back what is in, where the table can do that. */
    cancel: (id: string) => void;
    /**
     * Writes the rows that an import has left out into a new CSV file ("~" is the user's folder), as their own file has them and
     * with the reason in front. Answers how many they are.
     */
    saveLeftOut: (id: string, file: string) => Lasting<never, number>;
    /** Nobody looks at an ended import any more. */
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
