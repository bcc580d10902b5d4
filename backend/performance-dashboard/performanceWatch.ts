import { setTimeout as wait } from "node:timers/promises";
import type { SavedConnection } from "../connections/savedConnection.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import { patienceAfter } from "../silence.ts";
import type { SeriesId } from "./figures.ts";
import type { PerformanceProvider, StatementText } from "./performanceProvider.ts";
import type { DearStatements, PerformanceNews, Point } from "./requests.ts";
import { createServerReader } from "./serverReader.ts";
import type { SizeHistory } from "./sizeHistory.ts";
import { createStatementTimes, type ShownTimes } from "./statementTimes.ts";

const hour = 3_600_000;
/** How long (ms) the session stays open in case someone comes back. */
const rest = 30_000;
/** How often (ms) the server is pinged between two readings. */
const pulse = 500;
/** How long (ms) a ping may take before the session counts as lost. */
const pulsePatience = 30_000;

export interface PerformanceWatch {
    /** Runs until the signal is aborted. Fails if the server can no longer be read. */
    follow(send: (news: PerformanceNews) => void, signal: AbortSignal): Promise<void>;
    /** Reads everything immediately, even what is usually read less often. */
    readAll(): void;
}

/** Reads a server for as long as someone is watching. The data of the last hour is kept for anyone who comes back. */
export function createPerformanceWatch(
    connection: SavedConnection,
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
    /** Data that hasn't been sent yet. */
    let news: PerformanceNews = {};
    let isReading = false;
    let isHurried = false;
    let wake: (() => void) | undefined;
    /** Returns whether the pause was ended early. */
    const pause = (ms: number): Promise<boolean> =>
        Promise.race([
            wait(ms, false, { ref: false }),
            new Promise<boolean>((resolve) => {
                wake = () => resolve(true);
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

    /** How long (ms) each question took the last time. */
    const took = new Map<string, number>();
    /** Reports since when the server has been silent, until it answers. */
    async function heard<Answer>(question: string, answer: Promise<Answer>): Promise<Answer> {
        const silentSince = Date.now();
        const timer = setTimeout(
            () => {
                learn({ silentSince });
                tell();
            },
            patienceAfter(took.get(question)),
        );
        try {
            return await answer;
        } finally {
            clearTimeout(timer);
            took.set(question, Date.now() - silentSince);
            if (known.silentSince) {
                learn({ silentSince: 0 });
            }
        }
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
            heard,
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
                const shown = new Set([...everSince, ...(lately?.times ?? [])].map(({ id }) => id));
                const unknown = [...shown].filter((id) => !texts.has(id));
                if (unknown.length > 0) {
                    (await textsOf(unknown)).forEach((text, id) => texts.set(id, text));
                }
                [...texts.keys()].filter((id) => !shown.has(id)).forEach((id) => texts.delete(id));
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
            const session = await heard("open", open());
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
                    // After a reading that took longer than a beat, the next one starts at the next full beat.
                    const next = performance.now() + beat - ((performance.now() - began) % beat);
                    for (let left = next - performance.now(); left > 0 && watchers.size > 0; left = next - performance.now()) {
                        if (await pause(Math.min(left, pulse))) {
                            break;
                        }
                        await heard("", session.query("select 1", { signal: AbortSignal.timeout(pulsePatience) }));
                        if (news.silentSince !== undefined) {
                            tell();
                        }
                    }
                    if (watchers.size === 0) {
                        await pause(rest);
                        if (session.isLost()) {
                            // Nobody is watching, so the session is replaced without a message.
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
            // The watcher has left before the connection was found, so it must not be notified later.
            if (signal.aborted) {
                return;
            }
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
