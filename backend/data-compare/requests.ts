import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";
import type {
    ComparedPair,
    ComparedRows,
    CompareOptions,
    ComparePlace,
    CompareProgress,
    RowSet,
    ShownScript,
    TakenRows,
} from "./compareTypes.ts";

/** The parts of a table, a view or a query that can be compared. */
export interface DescribedRows {
    /** `isMasked` if the login only sees masks in place of the values. */
    columns: { name: string; type: string; isMasked: boolean }[];
    /** The columns that identify a row, if the database knows them. */
    key: string[];
    /** Whether the rows belong to another requested table, as a partition or as its history. */
    isPartition?: boolean;
}

/** The rows that differ are a result like any other. `FIRST_VALUE` explains its columns. */
export interface ComparedResult extends Omit<ComparedRows, "file"> {
    result: string;
    resultColumns: ResultColumn[];
    engine: EngineId;
}

export type CompareNews = CompareProgress | { pair: number; failure: string } | { pair: number; compared: ComparedResult };

/** Each tab has one comparison, which is kept until the tab compares again or forgets it. */
export interface DataCompareRequests {
    /** Describes the requested sets of rows, in the same order. */
    describe: (place: ComparePlace, rows: RowSet[]) => Lasting<never, (DescribedRows | { failure: string })[]>;
    /** Reads all rows of each pair, one pair after another. If one fails, the others continue. */
    compare: (
        tab: string,
        target: ComparePlace,
        source: ComparePlace,
        pairs: ComparedPair[],
        options: CompareOptions,
    ) => Lasting<CompareNews>;
    /** The beginning of the script that makes the target like the source. `taken` has an entry for each pair. */
    script: (tab: string, taken: TakenRows[]) => Lasting<never, ShownScript>;
    /** The complete script. Fails if it is too long for an editor. */
    scriptText: (tab: string, taken: TakenRows[]) => Lasting<never, string>;
    writeScript: (tab: string, taken: TakenRows[], file: string) => Lasting<never>;
    /** Makes all changes or none. Reports and returns the number of changes made. */
    run: (tab: string, taken: TakenRows[]) => Lasting<number, number>;
    forget: (tab: string) => void;
}

export const DATA_COMPARE_CHANNELS = {
    describe: "data-compare:describe",
    compare: "data-compare:compare",
    script: "data-compare:script",
    scriptText: "data-compare:scriptText",
    writeScript: "data-compare:writeScript",
    run: "data-compare:run",
    forget: "data-compare:forget",
} as const satisfies Channels<DataCompareRequests>;
