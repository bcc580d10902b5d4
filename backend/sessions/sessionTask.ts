// A session's process: it holds the connection to the server, runs scripts and keeps their results.
import { setTimeout as wait } from "node:timers/promises";
import type { EngineId } from "../../language/engines.ts";
import { estimatePlan, runWithPlan } from "../execution-plan/explainers.ts";
import type { ConnectError } from "../network/connectError.ts";
import { changesStructure, firstWord } from "../query-engine-adapters/firstWord.ts";
import { statementKeyword } from "../readOnlySql.ts";
import type { Task } from "../processes/tasks.ts";
import { Brake } from "./brake.ts";
import type { Cell, EngineSession, Message, Sink, Statement } from "./engineSession.ts";
import { openMovableSession } from "./movableSession.ts";
import type { SessionOrder, SessionReport, SessionStanding } from "./protocol.ts";
import { keepResult, type KeptResult } from "./resultRun.ts";

/** After so long without an answer (ms) the server is asked whether it is there: what is sent into a dead connection waits for ever. */
const silence = 30_000;
const patience = 5000;

/** How many cells a block has that goes to the back end. */
const cellsInBlock = 5000;

/** What ends a transaction, or a part of one. */
const endsTransaction = new Set(["commit", "end", "rollback", "abort"]);

/** What a statement is called is told by its beginning, in UTF-16 units. */
const longestHead = 10_000;

const sessionTask: Task<SessionOrder, SessionReport> = (report) => {
    let session: EngineSession | undefined;
    let engine: EngineId;
    let isCancelled = false;
    /** Whether the server does something that can be cancelled. A cancel that comes too late might hit the next statement. */
    let isAtWork = false;
    let isLost = false;
    let lastAnswer = Date.now();
    /** Rows changed and not committed, as far as they can be counted. */
    let pendingRows: number | undefined = 0;
    /** The results of the statement that runs. */
    let kept: KeptResult[] = [];

    async function lose(why: string, wasIdle = false): Promise<void> {
        if (!isLost) {
            isLost = true;
            // The rows that had arrived are kept to the last.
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
     * Nothing is sent into a silent connection. With `told` the session waits until its server answers, and the user is told: ending
     * it would roll back a transaction. Otherwise it is lost, and its area opens another.
     */
    async function checkServer(told?: (message: Message) => void): Promise<void> {
        if (Date.now() - lastAnswer <= silence) {
            return;
        }
        // A refusal is an answer, too.
        const answered = session!.ping().then(
            () => true,
            () => true,
        );
        if (await Promise.race([answered, wait(patience, false)])) {
            return;
        }
        const since = `The server hasn't answered for ${patience / 1000} s`;
        if (told) {
            told({ severity: "warning", text: `${since}. The statement is sent when it does, unless you cancel it.` });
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
        const counting: Sink = {
            ...sink,
            changed(rows) {
                if (pendingRows !== undefined && !statement.takenBack) {
                    pendingRows += rows;
                }
                sink.changed(rows);
            },
        };
        isAtWork = true;
        try {
            const succeeded = await (statement.withPlan
                ? runWithPlan(engine, session!, statement, counting)
                : session!.run(statement, counting));
            if (endsTransaction.has(firstWord(statement.text)) && session!.transaction() !== "none") {
                // It went back to a savepoint, or ended an inner transaction. Nobody tells how many rows that concerned.
                pendingRows = undefined;
            }
            return succeeded;
        } catch (error) {
            // Only the session's lifeline knows when it is lost. Everything else is a failure of this statement.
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
        isCancelled = false;
        for (const [index, statement] of statements.entries()) {
            let succeeds = true;
            const isStructural = changesStructure(statement.text, engine);
            const keyword = statementKeyword(statement.text.slice(0, longestHead));
            for (let time = 0; time < (statement.times ?? 1) && succeeds; time++) {
                void report({ is: "statement", index, changesStructure: isStructural, standing: standing() });
                if (statement.message) {
                    void report({ is: "entry", entry: { statement: index, kind: "message", ...statement.message } });
                    succeeds = statement.message.severity !== "error";
                    continue;
                }
                const since = Date.now();
                const ms = (): number => Date.now() - since;
                kept = [];
                let isSilent = true;
                const tell = (entry: (SessionReport & { is: "entry" })["entry"]): void => {
                    isSilent = false;
                    void report({ is: "entry", entry });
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
                                text: `No more rows could be kept: ${error.message}. Those before are here.`,
                            });
                            // The session and its transaction live on.
                            hasRoom = false;
                            isCancelled = true;
                            session!.cancel();
                        });
                        kept.push(result);
                        return result;
                    },
                    // That it was cancelled for want of room has been told.
                    message: (message) => hasRoom && tell({ statement: index, kind: "message", ...message }),
                    changed: (rows) => tell({ statement: index, kind: "changed", rows, ms: ms(), keyword }),
                };
                await checkServer(sink.message);
                const succeeded = await runStatement(statement, sink);
                kept.forEach((result) => result.abandon());
                succeeds = succeeded && !isCancelled;
                if (isSilent && succeeded) {
                    tell({ statement: index, kind: "done", ms: ms(), keyword });
                }
            }
            hasFailed ||= !succeeds;
            if (isCancelled || (!succeeds && !statement.goesOn)) {
                break;
            }
        }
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
        // What the server has been told to end ends there, even when this process doesn't wait for it.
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

    /** Orders wait for one another, except for those that are about what runs. */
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
