import type { EngineId } from "../../language/engines.ts";
import type { Target } from "../connections/savedConnection.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { Cell, EngineSession } from "../sessions/engineSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { explorerProviders } from "../table-explorer/explorerProviders.ts";
import { ownCounts } from "../table-explorer/ownCounts.ts";
import type { WrittenChange } from "./compareTypes.ts";
import type { ScriptFrame } from "./scriptFrame.ts";
import { scriptLine } from "./scriptGenerator.ts";

/** How many statements go to the server at once, where it takes several and tells of each. Each time costs a way to the server and back. */
const atOnce: Record<EngineId, number> = { pgsql: 100, mssql: 100, mysql: 100, oracle: 1, sqlite: 100 };
/** No more than one statement goes beyond this length (UTF-16 units): servers and strings have limits. */
const longest = 500_000;

/** Some servers are quicker if new rows come in blocks of so many. */
const block = { rows: 500, length: longest };
const takesBlocks: ReadonlySet<EngineId> = new Set(["mysql"]);

/** A statement, and how many rows it must change. */
interface Due extends WrittenChange {
    rows: number;
}

/** The changes, with new rows that follow one another in one statement where that is quicker. */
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

/** The user is told no more often (ms). */
const tellEvery = 100;
/** What is told of a statement, in UTF-16 units. */
const longestTold = 500;

/** Runs statements and answers how many rows each has changed, until one fails. */
async function changedRows(
    session: EngineSession,
    engine: EngineId,
    changes: readonly WrittenChange[],
): Promise<{ counts: number[]; failure?: Error }> {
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

/** What is told while the changes are made: how many there are by now, and that the server is about to be asked to commit them. */
export type ChangeNews = number | "committing";

/** How many changes were made, or why it isn't all or nothing, or isn't known. That must be told even when the user has cancelled. */
export type ChangesMade = number | { failure: string };

const wordsOf = (error: unknown): string => {
    const { message, detail } = error as Error & { detail?: string };
    return [message, detail].flatMap((text) => (text ? text.replace(/\.?$/, ".") : [])).join(" ");
};

/**
 * Makes all changes in one transaction, each to exactly one row, or none. `lasting` names the tables whose changes the server can't
 * take back.
 */
export async function runChanges(
    target: Target,
    { before, after, last }: ScriptFrame,
    lasting: readonly string[],
    changes: Iterable<WrittenChange>,
    tell: (news: ChangeNews) => Promise<void>,
    signal: AbortSignal,
): Promise<ChangesMade> {
    const { engine } = target.connection;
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
        // The server tells nothing of the one that it refuses, and of those behind it.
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
        // Lets a cancel come in between, and SQLite's statements go.
        await new Promise(setImmediate);
        if (Date.now() - toldAt > tellEvery) {
            toldAt = Date.now();
            await tell(done);
        }
    }

    try {
        for (const text of before) {
            await ask({ text });
        }
        let length = 0;
        for (const change of inBlocks(engine, changes)) {
            if (waiting.length === atOnce[engine] || (waiting.length > 0 && length + change.sql.length > longest)) {
                await runWaiting();
                length = 0;
            }
            waiting.push(change);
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
        // Whoever may change the rows needn't be allowed to count on.
        await ask({ text }).catch(() => {});
    }
    await session.close();
    return done;
}
