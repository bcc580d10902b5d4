import type { Cell, Statement } from "./sessions/engineSession.ts";

/** A query to a server's catalog, with names for the columns of its result, in order. */
export interface CatalogQuery<Column extends string = string> {
    text: string;
    columns: readonly Column[];
}

type Words<Text extends string> = Text extends `${infer First} ${infer Rest}` ? First | Words<Rest> : Text;

/** `names` contains the column names, separated by spaces. */
export const catalogQuery = <const Names extends string>(names: Names, text: string): CatalogQuery<Words<Names>> => ({
    columns: names.split(" ") as Words<Names>[],
    text,
});

/** Runs a statement in a session and returns its rows. */
export interface AskRows {
    (statement: Statement): Promise<Cell[][]>;
    /** Runs several statements with few round trips, and returns the rows of each, or undefined if the server refused it. */
    each?: (texts: readonly string[]) => Promise<(Cell[][] | undefined)[]>;
    /** Runs several queries with a single round trip. If one fails, all do. */
    together?: (statements: readonly Statement[]) => Promise<Cell[][][]>;
}

/** Returns the rows as objects with the column names as keys. NULL becomes an empty string. */
export async function askCatalog<Column extends string>(
    ask: AskRows,
    { text, columns }: CatalogQuery<Column>,
    parameters?: string[],
): Promise<Record<Column, string>[]> {
    const rows = await ask({ text, ...(parameters && { parameters }) });
    return rows.map((row) => Object.fromEntries(columns.map((column, at) => [column, String(row[at] ?? "")])) as Record<Column, string>);
}

type Answers<Queries extends Record<string, CatalogQuery>> = {
    [Name in keyof Queries]: Record<Queries[Name]["columns"][number], string>[];
};

/** Runs a set of queries, one after the other. */
export async function askCatalogAll<Queries extends Record<string, CatalogQuery>>(
    ask: AskRows,
    queries: Queries,
): Promise<Answers<Queries>> {
    const answers: Record<string, Record<string, string>[]> = {};
    for (const [name, query] of Object.entries(queries)) {
        answers[name] = await askCatalog(ask, query);
    }
    return answers as Answers<Queries>;
}
