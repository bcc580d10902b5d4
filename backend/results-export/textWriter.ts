import type { EngineId } from "../../language/engines.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";

/** Writes a result as text: what stands before its rows, each row, given how many came before it, and what stands behind all of them. */
export interface TextWriter {
    begin: string;
    row(cells: Cell[], before: number): string;
    end(rows: number): string;
}

export interface TextResult {
    columns: ResultColumn[];
    engine: EngineId;
    /** Whether the names of the columns stand before the rows. */
    withNames: boolean;
}
