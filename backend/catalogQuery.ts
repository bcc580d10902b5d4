import type { Cell, Statement } from "./sessions/engineSession.ts";

/** A question to a server's catalog, with a name for each column of its answer, in their order. */
export interface CatalogQuery<Column extends string = string> {
    text: string;
    columns: readonly Column[];
}

type Words<Text extends string> = Text extends `${infer First} ${infer Rest}` ? First | Words<Rest> : Text;

/** The columns' names are parted by blanks. */
export const catalogQuery = <const Names extends string>(names: Names, text: string): CatalogQuery<Words<Names>> => ({
    columns: names.split(" ") as Words<Names>[],
    text,
});

/** How a session gives the rows of a statement. */
export interface AskRows {
    (statement: Statement): Promise<Cell[][]>;
    /** The rows of each of several statements, in few ways to the server and back. Nothing for those that it refuses. */
    each?: (texts: readonly string[]) => Promise<(Cell[][] | undefined)[]>;
}

/** The rows by the names of their columns. A NULL is an empty text. */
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

/** Asks a set of questions, one after the other. */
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
