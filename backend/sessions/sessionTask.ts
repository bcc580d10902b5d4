// The process of a session. It holds the connection to the server, runs scripts and stores their results.
import { setTimeout as wait } from "node:timers/promises";
import type { EngineId } from "../../language/engines.ts";
import { wordsIn } from "../../language/reader/index.ts";
import { estimatePlan, runWithPlan } from "../execution-plan/explainers.ts";
import type { ConnectError } from "../network/connectError.ts";
import { changesData, changesStructure, firstWord } from "../query-engine-adapters/firstWord.ts";
import { statementKeyword } from "../readOnlySql.ts";
import type { Task } from "../processes/tasks.ts";
import { Brake } from "./brake.ts";
import type { Cell, EngineSession, Message, Sink, Statement } from "./engineSession.ts";
import { openMovableSession } from "./movableSession.ts";
import { Noexec } from "./noexec.ts";
import type { SessionOrder, SessionReport, SessionStanding } from "./protocol.ts";
import type { RunStatement } from "./requests.ts";
import { keepResult, type KeptResult } from "./resultRun.ts";
import { mostEntries } from "./runEntries.ts";

/** If the server was last heard from this long ago (ms), it is pinged first: a statement sent into a dead connection would wait forever. */
const silence = 30_000;
const patience = 5000;

/** How many cells are sent to the back end at once. */
const cellsInBlock = 5000;

/**
 * How long quick statements may run one after the other (ms) before the process handles a cancel and sends its reports. SQLite's statements
 * never wait, so they would block both.
 */
const turn = 20;

/** Statements that end a transaction or a part of one. */
const endsTransaction = new Set(["commit", "end", "rollback", "abort"]);

/** In MySQL, beginning a transaction commits the open one. MariaDB's BEGIN NOT ATOMIC is only a block. */
const beginsNext = (text: string): boolean => /^(?:begin|start)$/.test(firstWord(text)) && !/\bnot\s+atomic\b/i.test(text);

/** Whether a statement may have changed rows that the server didn't count: in a program, in a WITH, or in MariaDB with RETURNING. */
function hidesChanges(text: string, engine: EngineId, isCounted: boolean): boolean {
    const word = firstWord(text);
    return (
        ["call", "do", "exec", "execute"].includes(word)
        || (engine === "oracle" && ["begin", "declare"].includes(word))
        || (engine === "mssql" && /\bexec(?:ute)?\b/i.test(text))
        || (!isCounted && changesData(text) && /\b(?:insert|update|delete|merge|replace)\b/i.test(text))
    );
}

/**
 * Whether a batch of SQL Server that ended its transaction without an error did so because it caught one. A ROLLBACK after the CATCH ends a
 * trial run.
 */
function hidesFailure(text: string): boolean {
    const keys = wordsIn(text, "mssql").map(({ key }) => key);
    return !keys.includes("COMMIT") && keys.lastIndexOf("ROLLBACK") < keys.lastIndexOf("CATCH");
}

/** Tells why the rest of a SQL Server script didn't run. The server's own tools run it in spite of errors. */
const stopMessage = (isInTransaction: boolean, wasRolledBack: boolean): Message => ({
    severity: "warning",
    text: wasRolledBack
        ? "The run stopped here, because the next batches were meant for a transaction that has been rolled back."
        : `The run stopped here.${isInTransaction ? " Its transaction is still open." : ""}`,
    detail: "To run a script to its end in spite of errors, begin it with :on error ignore.",
});

const failedTransaction: Message = {
    severity: "warning",
    text: "The run stopped here. Its transaction has failed, so nothing that it changed is kept.",
};

/** MySQL's name for the number of rows that the last statement changed. */
const asksCount = /\brow_count\b/i;

/** How much of a statement is searched for its keyword, in UTF-16 units. */
const longestHead = 10_000;

const sessionTask: Task<SessionOrder, SessionReport> = (report) => {
    let session: EngineSession | undefined;
    let engine: EngineId;
    let isCancelled = false;
    /** Whether a statement is running that can be cancelled. A late cancel could hit the next statement. */
    let isAtWork = false;
    let isLost = false;
    let lastAnswer = Date.now();
    /** Rows changed but not committed; undefined if they can't be counted. */
    let pendingRows: number | undefined = 0;
    const noexec = new Noexec();
    /** The results of the current statement that haven't ended. Others would keep their files open until the end of the statement. */
    const kept = new Set<KeptResult>();

    async function lose(why: string, wasIdle = false): Promise<void> {
        if (!isLost) {
            isLost = true;
            // Keep all rows that have arrived.
            kept.forEach((result) => result.abandon());
            await report({ is: "lost", why, wasIdle });
            process.exit();
        }
    }

    const standing = (): SessionStanding => {
        const transaction = session!.transaction();
        if (transaction === "none") {
            pendingRows = 0;
        }
        return { transaction, pendingRows, database: session!.database(), number: session!.number };
    };

    async function open({ target }: SessionOrder & { do: "open" }): Promise<void> {
        try {
            ({ engine } = target.connection);
            session = await openMovableSession(target, (why) => void lose(why, !isAtWork));
        } catch (error) {
            const { message, name, code, step } = error as NodeJS.ErrnoException & Partial<ConnectError>;
            await report({ is: "refused", failure: { message, kind: name, code, category: step } });
            process.exit();
        }
        lastAnswer = Date.now();
        void report({ is: "opened", server: session.server, number: session.number, standing: standing() });
    }

    /**
     * Pings a server that has been silent, so that nothing is sent into a dead connection. With `told`, the session of a tab waits for the
     * answer and tells the user, because ending the session would roll back an open transaction. Other sessions end and are replaced.
     */
    async function checkServer(told?: (message: Message) => void): Promise<void> {
        if (Date.now() - lastAnswer <= silence) {
            return;
        }
        void report({ is: "silence", isOver: false });
        const hear = (): true => {
            void report({ is: "silence", isOver: true });
            return true;
        };
        // An error is an answer, too.
        const answered = session!.ping().then(hear, hear);
        if (await Promise.race([answered, wait(patience, false)])) {
            return;
        }
        const since = `The server hasn't answered for ${patience / 1000} s`;
        if (told) {
            told({ severity: "warning", text: `${since}. The statement will be sent as soon as it answers, unless you cancel it.` });
            await answered;
        } else {
            await lose(`${since}, so the statement was not sent.`, true);
        }
    }

    async function runStatement(statement: Statement, sink: Sink): Promise<boolean> {
        if (isCancelled) {
            sink.message({ severity: "error", text: "Cancelled." });
            return false;
        }
        let isCounted = false;
        const counting: Sink = {
            ...sink,
            changed(rows) {
                isCounted = true;
                if (pendingRows !== undefined && !statement.takenBack) {
                    pendingRows += rows;
                }
                sink.changed(rows);
            },
            settled: () => void (pendingRows = 0),
        };
        isAtWork = true;
        try {
            const succeeded = await (statement.withPlan
                ? runWithPlan(engine, session!, statement, counting)
                : session!.run(statement, counting));
            if (endsTransaction.has(firstWord(statement.text)) && session!.transaction() !== "none") {
                // This was a rollback to a savepoint, or ended a nested transaction. The server does not say how many rows that affected.
                pendingRows = undefined;
            } else if (engine === "mysql" && succeeded && beginsNext(statement.text)) {
                pendingRows = 0;
            } else if (
                (succeeded || engine === "mssql")
                && !statement.takenBack
                && hidesChanges(statement.text, engine, isCounted || !succeeded)
            ) {
                // In SQL Server, a batch that fails keeps what it has changed before, also in the procedures that it called.
                pendingRows = undefined;
            }
            return succeeded;
        } catch (error) {
            // Only `lose` decides that the session is lost. Any other error concerns this statement alone.
            if (isLost) {
                throw error;
            }
            sink.message({ severity: "error", text: (error as Error).message });
            return false;
        } finally {
            isAtWork = false;
            lastAnswer = Date.now();
        }
    }

    async function run({ run, statements, folder }: SessionOrder & { do: "run" }): Promise<void> {
        let results = 0;
        let hasFailed = false;
        let hasRoom = true;
        /** How many of the statements. */
        let begun = 0;
        let lastTurn = Date.now();
        /** By kind. A loop may produce millions of messages, and sending them all takes more time and memory than the loop itself. */
        const sent = { error: 0, other: 0 };
        isCancelled = false;
        const runOnce = async (index: number, statement: RunStatement): Promise<boolean> => {
            const isStructural = changesStructure(statement.text, engine);
            const keyword = statementKeyword(statement.text.slice(0, longestHead));
            const isCountAsked = asksCount.test(statements[index + 1]?.text.slice(0, longestHead) ?? "");
            const told = report({ is: "statement", index, changesStructure: isStructural, standing: standing() });
            if (Date.now() - lastTurn > turn) {
                await told;
                await new Promise(setImmediate);
                lastTurn = Date.now();
            }
            if (statement.message) {
                void report({ is: "entry", entry: { statement: index, kind: "message", ...statement.message } });
                return statement.message.severity !== "error";
            }
            const since = Date.now();
            const ms = (): number => Date.now() - since;
            kept.clear();
            let isSilent = true;
            const tell = (entry: (SessionReport & { is: "entry" })["entry"]): void => {
                isSilent = false;
                const kind = entry.kind === "message" && entry.severity === "error" ? "error" : "other";
                // Oracle stores a program that doesn't compile, and the script continues.
                hasFailed ||= kind === "error";
                // The first one beyond the limit shows the back end that some are missing.
                if (entry.kind === "result" || sent[kind]++ <= mostEntries) {
                    void report({ is: "entry", entry });
                }
            };
            const sink: Sink = {
                result(columns) {
                    const id = `${run}-${results++}`;
                    tell({ statement: index, kind: "result", id, engine, columns, rows: 0, state: "arriving", ms: 0 });
                    const result = keepResult({ id, folder, columns, since }, report, (error) => {
                        tell({
                            statement: index,
                            kind: "message",
                            severity: "error",
                            text: `No more rows could be stored: ${error.message}. The rows before that are shown.`,
                        });
                        // Cancelling keeps the session and its transaction.
                        hasRoom = false;
                        isCancelled = true;
                        session!.cancel();
                    });
                    kept.add(result);
                    return {
                        add: result.add,
                        end(state) {
                            result.end(state);
                            kept.delete(result);
                        },
                    };
                },
                // After that, the user already knows why the statement was cancelled.
                message(message) {
                    if (hasRoom) {
                        tell({ statement: index, kind: "message", ...message });
                    }
                },
                changed: (rows) => tell({ statement: index, kind: "changed", rows, ms: ms(), keyword }),
            };
            await checkServer(sink.message);
            const succeeded = await runStatement({ ...statement, isCountAsked }, sink);
            kept.forEach((result) => result.abandon());
            const succeeds = succeeded && !isCancelled;
            if (isSilent && succeeded && !noexec.isOn) {
                tell({ statement: index, kind: "done", ms: ms(), keyword });
            }
            return succeeds;
        };
        const tellNoexec = (index: number): void => {
            const news = noexec.news();
            if (news) {
                void report({ is: "entry", entry: { statement: index, kind: "message", ...news } });
            }
        };
        noexec.beginLog();
        let goesOn = true;
        while (goesOn && begun < statements.length) {
            const index = begun++;
            const statement = statements[index]!;
            const { times = 1 } = statement;
            for (let time = 1; time <= times && goesOn; time++) {
                tellNoexec(index);
                const wasInTransaction = session!.transaction() !== "none";
                const succeeds = await runOnce(index, statement);
                if (engine === "mssql") {
                    await noexec.follow(session!, statement);
                }
                if (!succeeds && !isCancelled && statement.rollsBack && session!.transaction() !== "none") {
                    const text = "The script says that everything that isn't committed is rolled back after an error.";
                    await runOnce(index, { text: "", message: { severity: "info", text } });
                    await runOnce(index, { text: "ROLLBACK" });
                }
                const isLast = time === times && begun === statements.length;
                /** Whether the next batches would run without their transaction. */
                const wasRolledBack =
                    engine === "mssql" && wasInTransaction && session!.transaction() === "none" && hidesFailure(statement.text);
                if (isCancelled) {
                    // If this statement succeeded in spite of the cancel, the next one isn't sent, and reports it.
                    goesOn = succeeds;
                } else if (!succeeds || (wasRolledBack && !isLast)) {
                    // While SQL Server executes nothing, a failure has no effect.
                    goesOn = Boolean(statement.goesOn) || noexec.isOn;
                    const transaction = session!.transaction();
                    if ((engine === "mssql" || transaction === "failed") && !goesOn && !isLast) {
                        const message = transaction === "failed" ? failedTransaction : stopMessage(transaction !== "none", wasRolledBack);
                        void report({ is: "entry", entry: { statement: index, kind: "message", ...message } });
                    }
                }
                hasFailed ||= !succeeds || !goesOn;
            }
        }
        tellNoexec(begun - 1);
        void report({ is: "ran", failed: hasFailed, standing: standing() });
    }

    let brake = new Brake();

    async function query({ statement }: SessionOrder & { do: "query" }): Promise<void> {
        const own = new Brake();
        brake = own;
        isCancelled = false;
        await checkServer();
        const succeeded = await runStatement(statement, {
            result(columns) {
                void report({ is: "columns", columns });
                const rowsInBlock = Math.max(1, Math.floor(cellsInBlock / Math.max(1, columns.length)));
                let block: Cell[][] = [];
                let length = 0;
                const send = (): void => {
                    own.take();
                    void report({ is: "block", rows: block });
                    block = [];
                    length = 0;
                };
                return {
                    add(row) {
                        block.push(row);
                        length += row.reduce((sum, value) => sum + (value?.length ?? 0), 0);
                        if (block.length >= rowsInBlock || length > 1_000_000) {
                            send();
                        }
                        return own.rest;
                    },
                    end() {
                        if (block.length > 0) {
                            send();
                        }
                    },
                };
            },
            message: (message) => void report({ is: "told", message }),
            changed: (rows) => void report({ is: "changed", rows }),
        });
        void report({ is: "answered", succeeded, standing: standing() });
    }

    async function explain({ text }: SessionOrder & { do: "explain" }): Promise<void> {
        const plans: string[] = [];
        const messages: Message[] = [];
        await checkServer((message) => messages.push(message));
        isAtWork = true;
        await estimatePlan(
            engine,
            session!,
            { text },
            {
                result: ([column]) => ({
                    add([plan]) {
                        if (column!.type === "plan") {
                            plans.push(String(plan));
                        }
                        return undefined;
                    },
                    end() {},
                }),
                message: (message) => messages.push(message),
                changed() {},
            },
        ).catch(({ message: text }: Error) => messages.push({ severity: "error", text }));
        isAtWork = false;
        lastAnswer = Date.now();
        void report({ is: "explained", plans, messages, standing: standing() });
    }

    async function close(): Promise<void> {
        // The server ends the session even if this process does not wait for it.
        await Promise.race([session?.close(), wait(patience)]);
        process.exit();
    }

    const carryOut = (order: SessionOrder): Promise<void> | undefined => {
        switch (order.do) {
            case "open":
                return open(order);
            case "run":
                return run(order);
            case "query":
                return query(order);
            case "explain":
                return explain(order);
            case "close":
                return close();
            default:
                return undefined;
        }
    };

    /** Orders are carried out one after the other, except those that control the running statement. */
    let before: Promise<void> | undefined = Promise.resolve();
    return (order) => {
        if (order.do === "cancel") {
            isCancelled = true;
            if (isAtWork) {
                session!.cancel();
            }
        } else if (order.do === "more") {
            brake.give();
        } else {
            before = before!.then(() => carryOut(order)).catch((error: Error) => lose(error.message));
        }
    };
};

export default sessionTask;
