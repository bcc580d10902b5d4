import { askCatalog, type AskRows } from "../catalogQuery.ts";
import { StatementError, type BackendSession } from "../sessions/backendSession.ts";
import type { SeriesId } from "./figures.ts";
import type { Ask, Numbers, PerformanceProvider, Question, Questions, Step } from "./performanceProvider.ts";
import type { Point, Problem, Sizes, Topic, WatchedServer } from "./requests.ts";
import type { StatementTime } from "./statementTimes.ts";

const statementPace = 60_000;
const sizePace = 600_000;
/** How soon (ms) the server is asked again after a refusal. An administrator may have granted the right in the meantime. */
const refusalPace = 60_000;
const patience = 30_000;
const mostTables = 25;

/** Receives the answers. Times are by the server's clock. */
export interface Takers {
    /** Waits for an answer. The same question always has the same name. */
    heard<Answer>(question: string, answer: Promise<Answer>): Promise<Answer>;
    server(server: WatchedServer): void;
    point(series: SeriesId, point: Point): void;
    /** The time of the series' latest point. */
    latest(series: SeriesId): number;
    statements(at: number, since: number, times: StatementTime[], textsOf: (ids: string[]) => ReturnType<StatementTexts>): Promise<void>;
    sizes(sizes: Sizes): Promise<void>;
}
type StatementTexts = NonNullable<Questions["statements"]>["texts"];

export interface ServerReader {
    /** Asks all questions that are due. Only fails if the session is lost. */
    read(): Promise<void>;
    /** Makes all questions due, including the one about the login's rights. */
    hurry(): void;
    problems(): Partial<Record<Topic, Problem>>;
    time(): number;
}

/** Reads a server in a single session, since its counters can only be compared within one. `beat` is how often (ms) `read` is called. */
export async function createServerReader(
    session: BackendSession,
    provider: PerformanceProvider,
    beat: number,
    takers: Takers,
): Promise<ServerReader> {
    const before = new Map<string, { at: number; clock: number; numbers: Numbers }>();
    const due = new Map<string, number>();
    const refusals = new Map<string, Partial<Record<Topic, Problem>>>();

    const ask: Ask = async (statement) => {
        const slow = AbortSignal.timeout(patience);
        try {
            const text = typeof statement === "string" ? statement : statement.text;
            return await takers.heard(text.slice(0, 100), session.query(statement, { signal: slow }));
        } catch (error) {
            throw slow.aborted ? new Error(`The server didn't answer within ${patience / 1000} s.`) : error;
        }
    };
    const askRows: AskRows = async (statement) => (await ask(statement)).results[0]?.rows ?? [];

    async function learn(): Promise<{ questions: Questions; ahead: number }> {
        const sent = Date.now();
        const questions = await provider.learn(ask, session.server);
        takers.server({ name: session.server, ...questions.server });
        return { questions, ahead: questions.clock - (sent + Date.now()) / 2 };
    }
    /** `ahead` is how far (ms) the server's clock is ahead of this computer's. */
    let { questions, ahead } = await learn();
    due.set("rights", performance.now() + refusalPace);
    const time = (): number => Math.round(Date.now() + ahead);

    async function whenDue(name: string, pace: number, topics: Topic[], work: () => Promise<void>): Promise<void> {
        const now = performance.now();
        // The time between two calls is never exactly one beat.
        if (now < (due.get(name) ?? 0) - beat / 2) {
            return;
        }
        due.set(name, now + pace);
        try {
            await work();
            refusals.delete(name);
        } catch (error) {
            if (!(error instanceof StatementError)) {
                // If the session is lost, this fails, too.
                await ask("select 1");
            }
            // Asking more often would only fill the server's log.
            due.set(name, now + Math.max(pace, refusalPace));
            refusals.set(name, Object.fromEntries(topics.map((topic) => [topic, questions.problemOf(error as Error, topic)])));
        }
    }

    async function readQuestion(name: string, question: Question): Promise<void> {
        const numbers = await question.ask(ask);
        // Unlike `performance.now`, this includes the time while the computer was asleep.
        const at = Date.now();
        const clock = numbers.clock ?? at / 1000;
        const last = before.get(name);
        before.set(name, { at, clock, numbers });
        const seconds = last ? clock - last.clock : 0;
        const isNext = last !== undefined && seconds > 0 && at - last.at <= 3 * beat;
        const step: Step = {
            now: (column) => numbers[column],
            rate(column) {
                const [now, then] = [numbers[column], last?.numbers[column]];
                return isNext && now !== undefined && then !== undefined && now >= then ? (now - then) / seconds : undefined;
            },
        };
        for (const [series, value] of Object.entries(question.values(step)) as [SeriesId, number | undefined][]) {
            if (value !== undefined && Number.isFinite(value)) {
                takers.point(series, [time(), value]);
            }
        }
    }

    async function readPast({ series, pace, ask: askPast }: NonNullable<Questions["past"]>): Promise<void> {
        for (const point of await askPast(ask)) {
            // The same record is returned again and again, with small differences in its time.
            if (point[0] > takers.latest(series) + pace / 2) {
                takers.point(series, point);
            }
        }
    }

    async function readStatements({ query, since, texts }: NonNullable<Questions["statements"]>): Promise<void> {
        const rows = await askCatalog(askRows, query);
        const times = rows.map(({ id, runs, ms, rows }) => ({ id, runs: Number(runs), ms: Number(ms), rows: Number(rows) }));
        await takers.statements(time(), since, times, (ids) => texts(ask, ids));
    }

    async function readSizes({ sizes, database }: Questions): Promise<void> {
        const rows = await askCatalog((statement) => askRows({ ...statement, readsCatalog: true }), sizes);
        // Even a database without tables has one row, which contains its size.
        const tables = rows
            .filter(({ name }) => name !== "")
            .map(({ database, schema, name, bytes, indexBytes, rows }) => ({
                ...(database !== "" && { database }),
                schema,
                name,
                bytes: Number(bytes),
                indexBytes: Number(indexBytes),
                rows: Number(rows),
            }));
        const bytes = Number(rows[0]?.whole) || tables.reduce((sum, table) => sum + table.bytes, 0);
        await takers.sizes({ at: time(), ...(database !== undefined && { database }), bytes, tables: tables.slice(0, mostTables) });
    }

    let isHurried = false;
    const isWhole = (): boolean => refusals.size === 0 && Object.keys(questions.problems).length === 0;

    return {
        time,
        hurry() {
            due.clear();
            isHurried = true;
        },
        problems: () => Object.assign({}, ...refusals.values(), questions.problems),
        async read() {
            if (!isWhole() || isHurried) {
                isHurried = false;
                await whenDue("rights", refusalPace, [], async () => {
                    ({ questions, ahead } = await learn());
                });
            }
            const { past, statements } = questions;
            for (const [name, question] of Object.entries(questions.questions)) {
                await whenDue(name, beat, question.figures, () => readQuestion(name, question));
            }
            if (past) {
                await whenDue("past", past.pace, [past.figure], () => readPast(past));
            }
            if (statements) {
                await whenDue("statements", statementPace, ["dearest"], () => readStatements(statements));
            }
            await whenDue("sizes", sizePace, ["sizes"], () => readSizes(questions));
        },
    };
}
