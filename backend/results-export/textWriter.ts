import type { EngineId } from "../../language/engines.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";

/** Writes a result as text: the text before its rows, each row with the number of rows before it, and the text after them. */
export interface TextWriter {
    begin: string;
    row(cells: Cell[], before: number): string;
    end(rows: number): string;
}

export interface TextResult {
    columns: ResultColumn[];
    engine: EngineId;
    /** Whether the first line contains the names of the columns. */
    withNames: boolean;
}
