import type { CatalogQuery } from "../catalogQuery.ts";
import type { QueryAnswer } from "../sessions/backendSession.ts";
import type { Statement } from "../sessions/engineSession.ts";
import type { FigureId, SeriesId } from "./figures.ts";
import type { Point, Problem, Topic, WatchedServer } from "./requests.ts";

/** Values from one moment, by name. Values that the server didn't return are missing. */
export type Numbers = Partial<Record<string, number>>;

export type Ask = (statement: string | Statement) => Promise<QueryAnswer>;

/** Two successive answers to the same question. */
export interface Step {
    now(name: string): number | undefined;
    /** The increase per second since the last answer. Undefined for the first answer, after a pause, and if the counter was reset. */
    rate(name: string): number | undefined;
}

/** A question that is asked at every beat, and the values that it provides. */
export interface Question {
    /** The figures that are missing if the server refuses to answer. */
    figures: FigureId[];
    /** The answer may contain a `clock` in seconds, which is then used to calculate the rates. */
    ask(ask: Ask): Promise<Numbers>;
    values(step: Step): Partial<Record<SeriesId, number | undefined>>;
}

/** Values that the server itself has recorded over time. */
export interface Past {
    /** The time between two records, in milliseconds. */
    pace: number;
    figure: FigureId;
    series: SeriesId;
    /** Oldest first. */
    ask(ask: Ask): Promise<Point[]>;
}

/** Totals since the server's counters were last reset. Times are in milliseconds. */
export type StatementQuery = CatalogQuery<"id" | "runs" | "ms" | "rows">;
/**
 * Largest tables first. `whole` is the size of the complete database, repeated in every row; if it is empty, the rows include all tables.
 */
export type SizeQuery = CatalogQuery<"database" | "schema" | "name" | "bytes" | "indexBytes" | "rows" | "whole">;

export interface StatementText {
    text: string;
    sample?: string;
    /** The database in which the statement ran. */
    database?: string;
}

export interface StatementSource {
    query: StatementQuery;
    /** When the server's counters were last reset. */
    since: number;
    texts(ask: Ask, ids: string[]): Promise<Map<string, StatementText>>;
}

/** How to query a server, depending on its version and the login's rights. */
export interface Questions {
    server: Omit<WatchedServer, "name">;
    /** The server's clock, in milliseconds since 1970. */
    clock: number;
    /** By names that stay the same when the questions are created again, so that rates continue. */
    questions: Record<string, Question>;
    past?: Past;
    /** Missing if `problems` has the reason. */
    statements?: StatementSource;
    sizes: SizeQuery;
    /** Undefined if all databases of the server are read together. */
    database?: string;
    /** Topics that are known to be unavailable before any query. */
    problems: Partial<Record<Topic, Problem>>;
    /** Explains why a query was refused, and how to fix that. */
    problemOf(error: Error, topic: Topic): Problem;
}

export interface PerformanceProvider {
    /** `name` is the server's name with its version. */
    learn(ask: Ask, name: string): Promise<Questions>;
    /** The plan that the server has stored for a statement. */
    keptPlan?(ask: Ask, id: string): Promise<string | undefined>;
}

export const numberOf = (value: unknown): number | undefined => {
    const number = value === null || value === undefined || value === "" ? Number.NaN : Number(value);
    return Number.isFinite(number) ? number : undefined;
};

/** The only row of an answer, by column name. */
export const oneRow =
    (text: string) =>
    async (ask: Ask): Promise<Numbers> => {
        const [result] = (await ask(text)).results;
        return Object.fromEntries((result?.columns ?? []).map(({ name }, at) => [name, numberOf(result!.rows[0]?.[at])]));
    };

/** The rows of the first result. NULL is an empty text. */
export const rowsOf = async (ask: Ask, statement: string | Statement): Promise<string[][]> =>
    ((await ask(statement)).results[0]?.rows ?? []).map((row) => row.map((value) => String(value ?? "")));

/** Rows that consist of a name and a number. */
export const namedRows =
    (text: string) =>
    async (ask: Ask): Promise<Numbers> =>
        Object.fromEntries(((await ask(text)).results[0]?.rows ?? []).map(([name, value]) => [String(name), numberOf(value)]));

/** The percentage of `part` in the sum of both; undefined if both are 0. */
export const percentOf = (part: number | undefined, rest: number | undefined): number | undefined =>
    part === undefined || rest === undefined || part + rest <= 0 ? undefined : (100 * part) / (part + rest);
