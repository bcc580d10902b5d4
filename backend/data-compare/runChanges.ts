import type { EngineId } from "../../language/engines.ts";
import type { Target } from "../connections/savedConnection.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { Cell, EngineSession } from "../sessions/engineSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { explorerProviders } from "../table-explorer/explorerProviders.ts";
import { ownCounts } from "../table-explorer/ownCounts.ts";
import type { WrittenChange } from "./compareTypes.ts";
import { usualLength, withVariables } from "./longLiterals.ts";
import type { ScriptFrame } from "./scriptFrame.ts";
import { scriptLine } from "./scriptGenerator.ts";

/** The number of statements sent at once to servers that accept several and report on each. This saves round trips. */
const atOnce: Record<EngineId, number> = { pgsql: 1000, mssql: 100, mysql: 1000, oracle: 1000, sqlite: 100 };
/** In UTF-16 units. Statements are combined up to this length, since servers and strings have limits. */
const longest = 500_000;

/** Some servers are faster if new rows are inserted in blocks of this size. */
const block = { rows: 500, length: longest };
const takesBlocks: ReadonlySet<EngineId> = new Set(["mysql"]);

/** A statement, and the number of rows that it must change. */
interface Due extends WrittenChange {
    rows: number;
}

/** Combines consecutive new rows into one statement where that is faster. */
function* inBlocks(engine: EngineId, changes: Iterable<WrittenChange>): Generator<Due> {
    let due: Due | undefined;
    for (const change of changes) {
        const { sql, values } = change;
        const isMore =
            due?.values !== undefined
            && takesBlocks.has(engine)
            && due.values === values
            && due.rows < block.rows
            && due.sql.length < block.length
            && due.sql.startsWith(sql.slice(0, values));
        if (isMore) {
            due = { ...due!, sql: `${due!.sql}, ${sql.slice(values)}`, rows: due!.rows + 1 };
        } else {
            if (due) {
                yield due;
            }
            due = { ...change, rows: 1 };
        }
    }
    if (due) {
        yield due;
    }
}

/** Finds the first item at once, and the others when they are needed. */
function begun<Item>(items: Generator<Item>): Iterable<Item> {
    const first = items.next();
    return (function* () {
        if (!first.done) {
            yield first.value;
            yield* items;
        }
    })();
}

/** In milliseconds. Progress is reported no more often than this. */
const tellEvery = 100;
/** In UTF-16 units. Error messages show this much of a statement. */
const longestTold = 500;

/** Runs statements until one fails, and returns the number of rows that each has changed. */
async function changedRows(
    session: EngineSession,
    engine: EngineId,
    changes: readonly WrittenChange[],
): Promise<{ counts: number[]; failure?: Error }> {
    if (session.changeEach) {
        return session.changeEach(changes.map(({ sql }) => sql));
    }
    const own = ownCounts[engine];
    const counts: number[] = [];
    let failure: Error | undefined;
    await session.run(
        { text: changes.map((change) => scriptLine({ ...change, sql: change.sql + (own?.asked ?? "") })).join(";\n") },
        {
            result() {
                const rows: Cell[][] = [];
                return {
                    add(row) {
                        rows.push(row);
                        return undefined;
                    },
                    end: () => void (own && counts.push(own.count(rows))),
                };
            },
            message(message) {
                if (message.severity === "error") {
                    failure ??= new StatementError(message);
                }
            },
            changed: (rows) => void (own ?? counts.push(rows)),
        },
    );
    return { counts, ...(failure && { failure }) };
}

/** Reported during a run: the number of changes so far, and that the server is about to commit. */
export type ChangeNews = number | "committing";

/** The number of changes made. A failure means that some changes may be permanent, and must be shown even if the user has cancelled. */
export type ChangesMade = number | { failure: string };

const wordsOf = (error: unknown): string => {
    const { message, detail } = error as Error & { detail?: string };
    return [message, detail].flatMap((text) => (text ? text.replace(/\.?$/, ".") : [])).join(" ");
};

/**
 * Makes all changes in one transaction, or none. Each must change exactly one row. `lasting` names the tables whose changes the server
 * can't roll back.
 */
export async function runChanges(
    target: Target,
    { first, before, after, last }: ScriptFrame,
    lasting: readonly string[],
    changes: Iterable<WrittenChange>,
    tell: (news: ChangeNews) => Promise<void>,
    signal: AbortSignal,
): Promise<ChangesMade> {
    const { engine } = target.connection;
    // Finding an order for many changes takes a while, and servers may end a session that is idle in a transaction.
    const due = begun(inBlocks(engine, changes));
    const session = await openEngineSession({ ...target, takesSeveral: true }, () => {});
    const ask = askSession(session);
    let isCommitting = false;
    signal.addEventListener("abort", () => isCommitting || session.cancel());
    let done = 0;
    let toldAt = 0;
    let waiting: Due[] = [];
    let statement = "";
    const stays = lasting.length === 0 ? "Nothing was changed." : `Changes that were made in ${lasting.join(", ")} stay. Compare again.`;

    async function runWaiting(): Promise<void> {
        signal.throwIfAborted();
        const { counts, failure } = await changedRows(session, engine, waiting);
        signal.throwIfAborted();
        // The server reports nothing about the statement that it refuses, or about the ones after it.
        const wrong = failure ? Math.min(counts.length, waiting.length - 1) : waiting.findIndex(({ rows }, at) => counts[at] !== rows);
        if (wrong >= 0) {
            const { sql, rows } = waiting[wrong]!;
            const why = failure
                ? wordsOf(failure)
                : `It changed ${counts[wrong] ?? 0} rows instead of ${rows === 1 ? "one" : rows}: another user has changed them since, or the key doesn't tell them apart.`;
            statement = ` The statement was: ${sql.slice(0, longestTold)}`;
            throw new Error(why);
        }
        done += waiting.reduce((sum, { rows }) => sum + rows, 0);
        waiting = [];
        // Lets a cancellation be handled, and SQLite release its statements.
        await new Promise(setImmediate);
        if (Date.now() - toldAt > tellEvery) {
            toldAt = Date.now();
            await tell(done);
        }
    }

    for (const text of first) {
        // A login that may change the rows may not have the right to change the sequence.
        await ask({ text }).catch(() => {});
    }
    try {
        for (const text of before) {
            await ask({ text });
        }
        let length = 0;
        for (const change of due) {
            if (waiting.length === atOnce[engine] || (waiting.length > 0 && length + change.sql.length > longest)) {
                await runWaiting();
                length = 0;
            }
            const isLong = engine === "mysql" && change.sql.length > usualLength;
            waiting.push(isLong ? { ...change, sql: await withVariables(ask, change.sql) } : change);
            length += change.sql.length;
        }
        if (waiting.length > 0) {
            await runWaiting();
        }
        signal.throwIfAborted();
        isCommitting = true;
        await tell("committing");
        for (const text of after) {
            await ask({ text });
        }
    } catch (error) {
        const isTakenBack = await ask({ text: explorerProviders[engine].rollback }).then(
            () => true,
            () => false,
        );
        if (isCommitting) {
            const failure = isTakenBack
                ? `${wordsOf(error)} ${stays}`
                : `The session was lost while the changes were being committed: ${wordsOf(error)} Compare again to see whether they were made.`;
            return { failure };
        }
        if (signal.aborted && lasting.length > 0) {
            return { failure: `You stopped it. ${stays}` };
        }
        throw new Error(`${wordsOf(error)} ${stays}${statement}`, { cause: error });
    }
    for (const text of last) {
        await ask({ text }).catch(() => {});
    }
    await session.close();
    return done;
}
