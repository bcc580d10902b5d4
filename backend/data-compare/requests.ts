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

/** What can be compared of a table, a view or a query. */
export interface DescribedRows {
    columns: { name: string; type: string; isComputed: boolean }[];
    /** The columns that tell each row from all others, where the database knows any. */
    key: string[];
    /** Its rows are also those of another table that is asked for. */
    isPartition?: boolean;
}

/** The rows that differ are a result like any other, whose columns `FIRST_VALUE` explains. */
export interface ComparedResult extends Omit<ComparedRows, "file"> {
    result: string;
    resultColumns: ResultColumn[];
    engine: EngineId;
}

export type CompareNews = CompareProgress | { pair: number; failure: string } | { pair: number; compared: ComparedResult };

/** Each tab has one comparison, which is kept until the tab compares again or forgets it. */
export interface DataCompareRequests {
    /** What the rows are made of, in the order of the rows that are asked for. */
    describe: (place: ComparePlace, rows: RowSet[]) => Lasting<never, (DescribedRows | { failure: string })[]>;
    /** Reads all rows of each pair, one pair after the other. One that fails doesn't end the others. */
    compare: (
        tab: string,
        target: ComparePlace,
        source: ComparePlace,
        pairs: ComparedPair[],
        options: CompareOptions,
    ) => Lasting<CompareNews>;
    /** The beginning of what makes the target like the source. `taken` has an entry for each pair. */
    script: (tab: string, taken: TakenRows[]) => Lasting<never, ShownScript>;
    /** All of it, unless it is too long for an editor. */
    scriptText: (tab: string, taken: TakenRows[]) => Lasting<never, string>;
    writeScript: (tab: string, taken: TakenRows[], file: string) => Lasting<never>;
    /** Makes the changes, all or none. Tells and answers how many are made. */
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
