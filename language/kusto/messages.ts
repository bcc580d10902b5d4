export interface KustoError {
    message: string;
    start: number;
    end: number;
}

export interface KustoCompletion {
    kind: "keyword" | "operator" | "column" | "table" | "function" | "variable" | "database" | "type" | "option" | "text";
    name: string;
    /** Details besides the name, such as a function's parameters. */
    detail: string;
    order: string;
    /** The text to insert, before and after the cursor. */
    before: string;
    after: string;
}

export interface KustoCompletions {
    start: number;
    end: number;
    items: KustoCompletion[];
}

/** The worker's functions for the scripts that the editor shares with it. Offsets count UTF-16 units, rows from 0. */
export interface KustoService {
    errorsOf(uri: string): KustoError[];
    /** After a key that was just typed, there are completions only where they are likely to be wanted. */
    completionsAt(uri: string, offset: number, typed?: string): KustoCompletions | null;
    hoverAt(uri: string, offset: number): string[];
    /** The tokens on the rows from the first to the last, as `TokenWriter` lists them. */
    tokensOf(uri: string, first: number, last: number): Uint32Array;
    /** The first and last row of each query that has more than one row. */
    foldsOf(uri: string): [start: number, end: number][];
}
