import { setTimeout as wait } from "node:timers/promises";
import type { Failure } from "../../desktop/requests.ts";
import type { Target } from "../connections/savedConnection.ts";
import type { Processes, TaskProcess } from "../processes/processes.ts";
import { changesStructure } from "../query-engine-adapters/firstWord.ts";
import type { ResultStore } from "../result-cache/resultStore.ts";
import { whatIsLost } from "./lostSession.ts";
import type { Message } from "./engineSession.ts";
import type { SessionOrder, SessionReport, SessionStanding } from "./protocol.ts";
import type { Entry, RunStatement, SessionState } from "./requests.ts";

/** How long a cancel may take (ms) before the harder way is offered. */
const cancelPatience = 2000;
/** How long a session may take (ms) to take its leave of the server. */
const closePatience = 500;
/** Beyond so many entries of a run, only results and errors are added. */
const mostEntries = 10_000;

export interface SessionSurroundings {
    processes: Processes;
    results: ResultStore;
    folder: () => string;
    /** All that is needed to reach the server of a saved connection. */
    targetOf: (connection: string) => Promise<Target>;
    /** Called when a server would not open a session. */
    refused: (connection: string, failure: Failure) => void;
    /** Called when a script has changed what a database consists of, for others to see. */
    restructured: (connection: string, database: string | undefined) => void;
    /** Entries from `from` on have changed; `now` when nobody should wait for other changes. */
    changed: (from: number, now: boolean) => void;
}

export interface Explained {
    plans: string[];
    messages: Message[];
}

/** The session of one tab, with what its last run left. */
export interface OwnedSession {
    readonly state: SessionState;
    readonly entries: Entry[];
    connect(connection: string, database?: string, onlyReads?: boolean): Promise<void>;
    /** With `goesOn` the statements join the last run, and its results stay. */
    run(statements: RunStatement[], goesOn?: boolean): Promise<void>;
    cancel(): Promise<boolean>;
    /** The plans that the server would follow for a statement now, and what it says about that. Nothing of the last run is lost. */
    explain(text: string, signal: AbortSignal): Promise<Explained>;
    end(): Promise<void>;
    /** Removes the results, too. */
    forget(): Promise<void>;
}

const connectingCancelled: Failure = { message: "Connecting was cancelled." };

/** The same server, but another database of it. */
export const inDatabase = (target: Target, database: string | undefined): Target =>
    database ? { ...target, connection: { ...target.connection, database } } : target;

let runs = 0;

export function createOwnedSession(
    { processes, results, folder, targetOf, refused, restructured, changed }: SessionSurroundings,
    initialState: SessionState = { connection: null, phase: "none", transaction: "none" },
): OwnedSession {
    let state = initialState;
    let entries: Entry[] = [];
    /** Whether the user knows that messages are left out. */
    let isFull = false;
    let child: TaskProcess<SessionOrder> | undefined;
    let opening = Promise.resolve();
    let settleOpening: { resolve: () => void; reject: (why: Failure) => void } | undefined;
    let whenFree: (() => void)[] = [];
    /** How many statements the run had before the latest ones joined it. */
    let joinedAt = 0;
    /** Tells an attempt to connect that has been overtaken from the latest one. */
    let attempts = 0;
    let freed = Promise.resolve();
    let isRestructuring = false;
    let explaining: { resolve: (explained: Explained) => void; reject: (why: Error) => void } | undefined;

    const change = (changes: Partial<SessionState>): void => {
        state = { ...state, ...changes };
    };
    const stand = ({ transaction, pendingRows, database }: SessionStanding): void =>
        change({ transaction, pendingRows: pendingRows || undefined, database });

    function stopExplaining(why: string): void {
        explaining?.reject(new Error(why));
        explaining = undefined;
    }

    /** Ends the process in good order, or else at once. What it still tells is no longer heard. */
    async function endProcess(): Promise<void> {
        const ended = child;
        attempts++;
        settleOpening?.reject(connectingCancelled);
        stopExplaining("The session was ended before the plan was there.");
        child = undefined;
        if (ended) {
            ended.order({ do: "cancel" });
            ended.order({ do: "close" });
            await Promise.race([ended.ended, wait(closePatience)]);
            ended.kill();
            await ended.ended;
        }
    }

    const isBusy = (): boolean => state.run !== undefined && state.run.ms === undefined;

    /** A run ends with its session. The rows that had arrived are kept. */
    function stopRun(why: string): void {
        if (isBusy()) {
            for (const entry of entries) {
                if (entry.kind === "result" && entry.state === "arriving") {
                    entry.state = "cut off";
                    results.grow(entry.id, entry.rows, entry.state);
                }
            }
            entries.push({ statement: state.run!.statement, kind: "message", severity: "error", text: why });
            change({ run: { ...state.run!, ms: Date.now() - state.run!.started, failed: true } });
        }
        whenFree.forEach((go) => go());
        whenFree = [];
        stopExplaining(why);
    }

    function lose(reason: string, wasIdle = false): void {
        child = undefined;
        const why = `${reason} ${whatIsLost(state, wasIdle)}`;
        stopRun(why);
        change({ phase: "lost", why, lostAt: Date.now(), transaction: "none", pendingRows: undefined });
        changed(0, true);
    }

    /** The connection could not be opened. What was to run has not been sent. */
    function refuse(failure: Failure): void {
        child = undefined;
        change({ phase: "lost", why: failure.message, lostAt: Date.now(), run: undefined });
        changed(entries.length, true);
    }

    function addEntry(entry: Entry): void {
        const matters = entry.kind === "result" || (entry.kind === "message" && entry.severity === "error");
        if (matters || entries.length < mostEntries) {
            entries.push(entry);
        } else if (isFull) {
            return;
        } else {
            isFull = true;
            const text = `This run has left ${mostEntries} messages. From here on only results and errors are shown.`;
            entries.push({ statement: entry.statement, kind: "message", severity: "warning", text });
        }
        if (entry.kind === "result") {
            results.add(entry.id, entry.engine, entry.columns);
        }
        changed(entries.length - 1, false);
    }

    function take(report: SessionReport): void {
        switch (report.is) {
            case "opened":
                change({ phase: "idle", server: report.server, number: report.number });
                stand(report.standing);
                settleOpening?.resolve();
                changed(entries.length, true);
                break;
            case "refused":
                refused(state.connection!, report.failure);
                settleOpening?.reject(report.failure);
                break;
            case "lost":
                if (state.phase === "opening") {
                    settleOpening?.reject({ message: report.why });
                } else {
                    lose(report.why, report.wasIdle);
                }
                break;
            case "statement":
                stand(report.standing);
                change({ run: { ...state.run!, statement: joinedAt + report.index } });
                changed(entries.length, false);
                break;
            case "entry":
                addEntry({ ...report.entry, statement: joinedAt + report.entry.statement });
                break;
            case "rows": {
                const at = entries.findLastIndex((entry) => entry.kind === "result" && entry.id === report.id);
                const entry = entries[at] as Entry & { kind: "result" };
                const isFirst = entry.rows === 0;
                results.grow(report.id, report.rows, report.state, report.first);
                Object.assign(entry, { rows: report.rows, state: report.state, ms: report.ms });
                changed(at, isFirst || report.state !== "arriving");
                break;
            }
            case "explained":
                stand(report.standing);
                explaining?.resolve(report);
                explaining = undefined;
                changed(entries.length, true);
                break;
            case "ran":
                stand(report.standing);
                if (isRestructuring && state.transaction === "none") {
                    isRestructuring = false;
                    restructured(state.connection!, state.database);
                }
                change({ phase: "idle", run: { ...state.run!, ms: Date.now() - state.run!.started, failed: report.failed } });
                whenFree.forEach((go) => go());
                whenFree = [];
                changed(entries.length, true);
        }
    }

    async function watchEnd(started: TaskProcess<SessionOrder>, reject: (failure: Failure) => void): Promise<void> {
        const reason = `The session's process ended unexpectedly: ${await started.ended}.`;
        reject({ message: reason });
        if (child === started && state.phase !== "opening") {
            lose(reason);
        }
    }

    async function open(connection: string, database: string | undefined, onlyReads: boolean): Promise<void> {
        const attempt = attempts;
        const saved = await targetOf(connection);
        const target = onlyReads ? { ...saved, connection: { ...saved.connection, readOnly: true } } : saved;
        if (attempt !== attempts) {
            throw connectingCancelled;
        }
        await new Promise<void>((resolve, reject) => {
            settleOpening = { resolve, reject };
            const started = processes.start("session", (report) => {
                if (child === started) {
                    take(report);
                }
            });
            child = started;
            void watchEnd(started, reject);
            started.order({ do: "open", target: inDatabase(target, database) });
        });
    }

    async function forget(): Promise<void> {
        const ids = entries.flatMap((entry) => (entry.kind === "result" ? entry.id : []));
        entries = [];
        isFull = false;
        freed = results.remove(ids);
        await freed;
    }

    return {
        get state() {
            return state;
        },
        get entries() {
            return entries;
        },
        async connect(connection, database, onlyReads = false) {
            if (isBusy()) {
                throw new Error("This tab's session is running a script. Cancel that first.");
            }
            void endProcess();
            state = { connection, ...(database && { database }), phase: "opening", transaction: "none" };
            changed(entries.length, true);
            opening = open(connection, database, onlyReads);
            const own = opening;
            try {
                await own;
            } catch (error) {
                if (opening === own && state.phase === "opening") {
                    refuse(error as Failure);
                }
                throw error;
            }
        },
        async run(statements, goesOn = false) {
            if (isBusy()) {
                throw new Error("This tab's session is running a script already.");
            }
            if (explaining) {
                throw new Error("This tab's session still waits for a plan. Cancel that, or run when it is there.");
            }
            if (state.phase !== "opening" && state.phase !== "idle") {
                throw new Error("This tab has no session. Connect it first.");
            }
            // Only when the former results are gone a full disk has room again.
            const hadNoRoom = entries.some((entry) => entry.kind === "result" && entry.state === "cut off");
            const order = ++runs;
            const joined = goesOn ? state.run : undefined;
            joinedAt = joined?.statements ?? 0;
            if (!joined) {
                void forget();
            }
            change({
                run: {
                    number: joined?.number ?? order,
                    statement: joinedAt,
                    statements: joinedAt + statements.length,
                    started: Date.now(),
                },
            });
            changed(0, true);
            await opening;
            await (hadNoRoom && !joined && freed);
            if (child) {
                change({ phase: "running" });
                changed(0, true);
                isRestructuring ||= statements.some(({ text }) => changesStructure(text));
                child.order({ do: "run", run: order, statements, folder: folder() });
            }
        },
        async cancel() {
            if (state.phase === "opening") {
                const ending = endProcess();
                refuse(connectingCancelled);
                await ending;
                return true;
            }
            if (!isBusy()) {
                return true;
            }
            change({ phase: "cancelling" });
            changed(entries.length, true);
            const isFree = new Promise<boolean>((resolve) => {
                whenFree.push(() => resolve(true));
            });
            child?.order({ do: "cancel" });
            return Promise.race([isFree, wait(cancelPatience, false)]);
        },
        async explain(text, signal) {
            if (isBusy() || explaining) {
                throw new Error("This tab's session is at work. Its next plan can come when that has ended.");
            }
            await opening;
            signal.throwIfAborted();
            if (!child || state.phase !== "idle") {
                throw new Error("This tab has no session. Connect it first.");
            }
            const asked = child;
            return new Promise<Explained>((resolve, reject) => {
                explaining = { resolve, reject };
                signal.addEventListener("abort", async () => {
                    asked.order({ do: "cancel" });
                    await wait(cancelPatience);
                    reject(new Error("The server hasn't stopped its work on the plan yet. To end the session, close the tab."));
                });
                asked.order({ do: "explain", text });
            });
        },
        async end() {
            const ending = endProcess();
            stopRun(`The session was ended. ${whatIsLost(state)}`);
            change({ phase: "none", why: undefined, transaction: "none", pendingRows: undefined });
            changed(0, true);
            await ending;
        },
        forget,
    };
}
