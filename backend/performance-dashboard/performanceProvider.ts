import type { CatalogQuery } from "../catalogQuery.ts";
import type { QueryAnswer } from "../sessions/backendSession.ts";
import type { Statement } from "../sessions/engineSession.ts";
import type { FigureId, SeriesId } from "./figures.ts";
import type { Point, Problem, Topic, WatchedServer } from "./requests.ts";

/** Numbers of one moment by their names. What the server didn't tell is missing. */
export type Numbers = Partial<Record<string, number>>;

export type Ask = (statement: string | Statement) => Promise<QueryAnswer>;

/** Two answers to the same question. */
export interface Step {
    now(name: string): number | undefined;
    /** How much more it is than before, per second. Nothing for the first answer, after a pause, and where the counter began anew. */
    rate(name: string): number | undefined;
}

/** A question that is asked at every beat, and what it gives to the figures. */
export interface Question {
    /** They are missing when the server refuses to answer. */
    figures: FigureId[];
    /** What it answers may have a `clock` in seconds, which then times the rates. */
    ask(ask: Ask): Promise<Numbers>;
    values(step: Step): Partial<Record<SeriesId, number | undefined>>;
}

/** What the server itself has noted over time. */
export interface Past {
    /** Milliseconds from one note to the next. */
    pace: number;
    figure: FigureId;
    series: SeriesId;
    /** The oldest first. */
    ask(ask: Ask): Promise<Point[]>;
}

/** Counted since the server began to. The time is in milliseconds. */
export type StatementQuery = CatalogQuery<"id" | "runs" | "ms" | "rows">;
/** The largest first. `whole` is what all of the database takes, in every row; where it is empty, the rows are all. */
export type SizeQuery = CatalogQuery<"database" | "schema" | "name" | "bytes" | "indexBytes" | "rows" | "whole">;

export interface StatementText {
    text: string;
    sample?: string;
    /** The one that it ran in. */
    database?: string;
}

export interface StatementSource {
    query: StatementQuery;
    /** When the server began to count. */
    since: number;
    texts(ask: Ask, ids: string[]): Promise<Map<string, StatementText>>;
}

/** How a server can be asked, which depends on its version and on the rights of the login. */
export interface Questions {
    server: Omit<WatchedServer, "name">;
    /** The server's clock, in milliseconds since 1970. */
    clock: number;
    /** By names that stay the same, so that rates go on. */
    questions: Record<string, Question>;
    past?: Past;
    /** Missing where the problems say why. */
    statements?: StatementSource;
    sizes: SizeQuery;
    /** Nothing where the server's databases are read together. */
    database?: string;
    /** What is known to be out of reach before it is asked for. */
    problems: Partial<Record<Topic, Problem>>;
    /** Says why an answer was refused, and what mends it. */
    problemOf(error: Error, topic: Topic): Problem;
}

export interface PerformanceProvider {
    /** `name` is the server's name with its version. */
    learn(ask: Ask, name: string): Promise<Questions>;
    /** The plan that the server has kept of a statement. */
    keptPlan?(ask: Ask, id: string): Promise<string | undefined>;
}

export const numberOf = (value: unknown): number | undefined => {
    const number = value === null || value === undefined || value === "" ? Number.NaN : Number(value);
    return Number.isFinite(number) ? number : undefined;
};

/** The one row of an answer, by the names of its columns. */
export const oneRow =
    (text: string) =>
    async (ask: Ask): Promise<Numbers> => {
        const [result] = (await ask(text)).results;
        return Object.fromEntries((result?.columns ?? []).map(({ name }, at) => [name, numberOf(result!.rows[0]?.[at])]));
    };

/** The rows of the first result; NULL is an empty text. */
export const rowsOf = async (ask: Ask, statement: string | Statement): Promise<string[][]> =>
    ((await ask(statement)).results[0]?.rows ?? []).map((row) => row.map((value) => String(value ?? "")));

/** Rows of a name and its number. */
export const namedRows =
    (text: string) =>
    async (ask: Ask): Promise<Numbers> =>
        Object.fromEntries(((await ask(text)).results[0]?.rows ?? []).map(([name, value]) => [String(name), numberOf(value)]));

/** How much of both the first one is, in percent. Without any there is nothing to say. */
export const percentOf = (part: number | undefined, rest: number | undefined): number | undefined =>
    part === undefined || rest === undefined || part + rest <= 0 ? undefined : (100 * part) / (part + rest);
