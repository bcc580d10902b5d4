import { setTimeout as wait } from "node:timers/promises";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { SeriesId } from "./figures.ts";
import type { PerformanceProvider, StatementText } from "./performanceProvider.ts";
import type { DearStatements, PerformanceNews, Point } from "./requests.ts";
import { createServerReader } from "./serverReader.ts";
import type { SizeHistory } from "./sizeHistory.ts";
import { createStatementTimes, type ShownTimes } from "./statementTimes.ts";

const hour = 3_600_000;
/** How long the session is kept for somebody who comes back (ms). */
const rest = 30_000;

export interface PerformanceWatch {
    /** Lasts until the signal aborts, and fails when the server can't be read any more. */
    follow(send: (news: PerformanceNews) => void, signal: AbortSignal): Promise<void>;
    /** Reads everything now, also what is read seldom. */
    readAll(): void;
}

/** Reads a server for as long as somebody looks. What it told within the last hour stays, for whoever comes back. */
export function createPerformanceWatch(
    connection: string,
    provider: PerformanceProvider,
    open: () => Promise<BackendSession>,
    history: SizeHistory,
    beat = 5000,
): PerformanceWatch {
    interface Watcher {
        send: (news: PerformanceNews) => void;
        fail: (error: Error) => void;
    }
    const watchers = new Set<Watcher>();
    const points = new Map<SeriesId, Point[]>();
    const times = createStatementTimes();
    const texts = new Map<string, StatementText>();
    let known: PerformanceNews = {};
    /** What nobody has been told yet. */
    let news: PerformanceNews = {};
    let isReading = false;
    let isHurried = false;
    let wake: (() => void) | undefined;
    const pause = (ms: number): Promise<void> =>
        Promise.race([
            wait(ms, undefined, { ref: false }),
            new Promise<void>((resolve) => {
                wake = resolve;
            }),
        ]);

    function learn(more: PerformanceNews): void {
        known = { ...known, ...more };
        news = { ...news, ...more };
    }

    function tell(): void {
        watchers.forEach(({ send }) => send(news));
        news = {};
    }

    const withTexts = (since: number, times: ShownTimes): DearStatements => ({
        since,
        statements: times.flatMap((time) => {
            const text = texts.get(time.id);
            return text ? [{ ...time, ...text }] : [];
        }),
    });

    const readerOf = (session: BackendSession) =>
        createServerReader(session, provider, beat, {
            server: (server) => learn({ server }),
            latest: (series) => points.get(series)?.at(-1)?.[0] ?? 0,
            point(series, point) {
                const line = points.get(series) ?? [];
                points.set(series, line);
                line.push(point);
                while (line[0]![0] < point[0] - hour) {
                    line.shift();
                }
                ((news.points ??= {})[series] ??= []).push(point);
            },
            async statements(at, since, sums, textsOf) {
                times.add(at, sums);
                const [everSince, lately] = [times.everSince(), times.lately()];
                const unknown = new Set([...everSince, ...(lately?.times ?? [])].map(({ id }) => id).filter((id) => !texts.has(id)));
                if (unknown.size > 0) {
                    (await textsOf([...unknown])).forEach((text, id) => texts.set(id, text));
                }
                learn({
                    dearest: { everSince: withTexts(since, everSince), ...(lately && { lately: withTexts(lately.since, lately.times) }) },
                });
            },
            async sizes(sizes) {
                learn({ sizes: await history.compare(connection, sizes) });
            },
        });

    async function read(): Promise<void> {
        isReading = true;
        try {
            const session = await open();
            try {
                const reader = await readerOf(session);
                while (watchers.size > 0) {
                    const began = performance.now();
                    if (isHurried) {
                        isHurried = false;
                        reader.hurry();
                    }
                    await reader.read();
                    learn({ problems: reader.problems(), readAt: reader.time() });
                    tell();
                    // One that took longer than its beat is followed by the next whole one.
                    await pause(beat - ((performance.now() - began) % beat));
                    if (watchers.size === 0) {
                        await pause(rest);
                        if (session.isLost()) {
                            // Nobody looked, so it is replaced without a word.
                            break;
                        }
                    }
                }
            } finally {
                await session.close();
            }
        } catch (error) {
            watchers.forEach(({ fail }) => fail(error as Error));
            watchers.clear();
        }
        isReading = false;
        if (watchers.size > 0) {
            void read();
        }
    }

    return {
        readAll() {
            isHurried = true;
            wake?.();
        },
        async follow(send, signal) {
            send({ ...known, points: Object.fromEntries(points) });
            await new Promise<void>((resolve, reject) => {
                const watcher = { send, fail: reject };
                watchers.add(watcher);
                signal.addEventListener("abort", () => {
                    watchers.delete(watcher);
                    resolve();
                });
                wake?.();
                if (!isReading) {
                    void read();
                }
            });
        },
    };
}
