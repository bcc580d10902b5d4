export interface KustoError {
    message: string;
    start: number;
    end: number;
}

export interface KustoCompletion {
    kind: "keyword" | "operator" | "column" | "table" | "function" | "variable" | "database" | "type" | "option" | "text";
    name: string;
    /** What the name alone doesn't tell, as a function's parameters. */
    detail: string;
    order: string;
    /** The cursor comes between these two. */
    before: string;
    after: string;
}

export interface KustoCompletions {
    start: number;
    end: number;
    items: KustoCompletion[];
}

/** What the worker answers about the scripts that the editor shares with it. Offsets count UTF-16 units, rows from 0. */
export interface KustoService {
    errorsOf(uri: string): KustoError[];
    /** Behind a key that was just typed there are completions only where they are likely to be wanted. */
    completionsAt(uri: string, offset: number, typed?: string): KustoCompletions | null;
    hoverAt(uri: string, offset: number): string[];
    /** The tokens on the rows from the first to the last, as `TokenWriter` lists them. */
    tokensOf(uri: string, first: number, last: number): Uint32Array;
    /** The first and last row of each query that has several. */
    foldsOf(uri: string): [start: number, end: number][];
}
