import { setTimeout as wait } from "node:timers/promises";
import type { Failure } from "../../desktop/requests.ts";
import { startSetting, termsOf, type Target } from "../connections/savedConnection.ts";
import type { Processes } from "../processes/processes.ts";
import type { ResultStore } from "../result-cache/resultStore.ts";
import { whatIsLost } from "./lostSession.ts";
import type { Message } from "./engineSession.ts";
import type { SessionReport, SessionStanding } from "./protocol.ts";
import type { Entry, RunStatement, SessionState } from "./requests.ts";
import { RunEntries } from "./runEntries.ts";
import { openSessionProcess, type SessionProcess } from "./sessionProcess.ts";

/** How long a cancel may take (ms) before the user is offered the choice to end the session. */
const cancelPatience = 2000;

export interface SessionSurroundings {
    processes: Processes;
    results: ResultStore;
    folder: () => string;
    /** Returns everything that is needed to reach the server of a saved connection. */
    targetOf: (connection: string) => Promise<Target>;
    /**
     * Called when a server refused to open a session for `used`. Returns whether `targetOf` will now return or ask for another password.
     */
    refused: (connection: string, failure: Failure, used: Target) => Promise<boolean>;
    /** Called when a script has changed the structure of a database and the change is committed. */
    restructured: (connection: string, database: string | undefined) => void;
    /** Called when the entries from `from` on have changed; with `now`, the window must be told without delay. */
    changed: (from: number, now: boolean) => void;
}

export interface Explained {
    plans: string[];
    messages: Message[];
}

/** A running script. */
interface Run {
    /** The ids of the run's results begin with this number. */
    number: number;
    /** The number of statements in the log before this run was added to it. */
    joinedAt: number;
    /** Whether the session's process has received the script. Before that, cancelling just means not sending it. */
    isSent: boolean;
    over: Promise<void>;
    end: () => void;
}

/** A pending request for a plan. */
interface Explaining {
    resolve: (explained: Explained) => void;
    reject: (why: Error) => void;
}

/** The same server with another database. */
export const inDatabase = (target: Target, database: string | undefined): Target =>
    database ? { ...target, connection: { ...target.connection, [startSetting(target.connection.engine)]: database } } : target;

let runs = 0;

function createRun(number: number, joinedAt: number): Run {
    let end!: () => void;
    const over = new Promise<void>((resolve) => {
        end = resolve;
    });
    return { number, joinedAt, isSent: false, over, end };
}

/** The session of one tab, with the log and the results of its last run. */
export class OwnedSession {
    public state: SessionState;
    private readonly surroundings: SessionSurroundings;
    private readonly left: RunEntries;
    /** Aborts the current attempt to connect, if there is one. */
    private connecting: AbortController | undefined;
    /** Settles with the latest attempt to connect. */
    private opening: Promise<void> = Promise.resolve();
    private process: SessionProcess | undefined;
    /** Settles when the processes of former sessions have ended. Until then they may still write results. */
    private ended: Promise<unknown> = Promise.resolve();
    private running: Run | undefined;
    private explaining: Explaining | undefined;
    /** Whether the current statement waits for a silent server, which hasn't received it. */
    private isUnsent = false;
    /** Whether the open transaction may have changed the structure of the database. Other sessions can't see that until it ends. */
    private isRestructured = false;
    /** Whether they can see a change that `restructured` has not been called for yet. */
    private isVisible = false;

    public constructor(
        surroundings: SessionSurroundings,
        initialState: SessionState = { connection: null, phase: "none", transaction: "none" },
    ) {
        this.surroundings = surroundings;
        this.state = initialState;
        this.left = new RunEntries(surroundings.results, surroundings.changed);
    }

    public get entries(): Entry[] {
        return this.left.all;
    }

    public async connect(connection: string, database?: string, onlyReads = false): Promise<void> {
        if (this.running) {
            throw new Error("This tab's session is running a script. Cancel that first.");
        }
        void this.leave();
        // An open transaction is rolled back with the old session, and its changes to the structure with it.
        this.isRestructured = false;
        this.isVisible = false;
        // The results of the last run stay until the next one.
        const { run } = this.state;
        this.state = { connection, ...(database && { database }), phase: "opening", transaction: "none", ...(run && { run }) };
        this.tell();
        const attempt = new AbortController();
        this.connecting = attempt;
        this.opening = this.open(connection, database, onlyReads, attempt.signal);
        try {
            await this.opening;
        } catch (error) {
            if (this.connecting === attempt) {
                this.refuse(error as Failure);
            }
            throw error;
        }
    }

    /** With `goesOn`, the statements are added to the last run, whose results stay. */
    public async run(statements: RunStatement[], goesOn = false): Promise<void> {
        if (this.running) {
            throw new Error("This tab's session is running a script already.");
        }
        if (this.explaining) {
            throw new Error("This tab's session is still waiting for a plan. Cancel that, or run the script once the plan has arrived.");
        }
        if (this.state.phase !== "opening" && this.state.phase !== "idle") {
            throw new Error("This tab has no session. Connect it first.");
        }
        // Fails before anything has started if there is no room for the results.
        const folder = this.surroundings.folder();
        const number = ++runs;
        const joined = goesOn ? this.state.run : undefined;
        // If the disk was full, there is only room once the old results are deleted.
        const needsRoom = !joined && this.left.isCutOff;
        if (!joined) {
            void this.forget();
        }
        const run = createRun(number, joined?.statements ?? 0);
        this.running = run;
        this.change({
            run: {
                number: joined?.number ?? number,
                connection: joined?.connection ?? this.state.connection!,
                statement: run.joinedAt,
                statements: run.joinedAt + statements.length,
                started: Date.now(),
            },
        });
        this.surroundings.changed(0, true);
        await this.opening;
        await (needsRoom && this.left.freed);
        // The run may have been cancelled in the meantime, or the session replaced.
        if (this.running === run) {
            run.isSent = true;
            this.change({ phase: "running" });
            this.surroundings.changed(0, true);
            this.process!.order({ do: "run", run: number, statements, folder });
        }
    }

    /** Returns whether the session is free again. */
    public async cancel(): Promise<boolean> {
        const run = this.running;
        if (this.connecting) {
            const attempt = this.connecting;
            this.refuse({ message: "Connecting was cancelled." });
            attempt.abort(new Error("Connecting was cancelled."));
        } else if (run && !run.isSent) {
            this.breakOff("Cancelled.");
            this.surroundings.changed(0, true);
        } else if (run) {
            this.change({ phase: "cancelling" });
            this.tell();
            this.process!.order({ do: "cancel" });
            return Promise.race([run.over.then(() => true), wait(cancelPatience, false)]);
        }
        return true;
    }

    /** Returns the plans that the server would use for a statement now, and its messages. The log of the last run stays. */
    public async explain(text: string, signal: AbortSignal): Promise<Explained> {
        const refuseWhenBusy = (): void => {
            if (this.running || this.explaining) {
                throw new Error("This tab's session is busy. Ask for the plan again when it has finished.");
            }
        };
        refuseWhenBusy();
        await this.opening;
        signal.throwIfAborted();
        refuseWhenBusy();
        const own = this.process;
        if (!own) {
            throw new Error("This tab has no session. Connect it first.");
        }
        return new Promise<Explained>((resolve, reject) => {
            this.explaining = { resolve, reject };
            signal.addEventListener("abort", async () => {
                own.order({ do: "cancel" });
                await wait(cancelPatience);
                reject(new Error("The server is still working on the plan. To end the session, close the tab."));
            });
            own.order({ do: "explain", text });
        });
    }

    public async end(): Promise<void> {
        const why = `The session was ended${this.isUnsent ? " before the statement was sent" : ""}. ${whatIsLost(this.state, this.isUnsent)}`;
        const ending = this.leave();
        this.breakOff(why);
        this.change({ phase: "none", why: undefined, transaction: "none", pendingRows: undefined });
        this.tellStructure();
        this.surroundings.changed(0, true);
        await ending;
    }

    /** Deletes the results. */
    public forget = (): Promise<void> => this.left.forget(this.ended);

    private change(changes: Partial<SessionState>): void {
        this.state = { ...this.state, ...changes };
    }

    /** Sends the state to the window when no entry has changed. */
    private tell(): void {
        this.surroundings.changed(this.entries.length, true);
    }

    private stand({ transaction, pendingRows, database, number }: SessionStanding): void {
        this.change({ transaction, pendingRows: pendingRows || undefined, database, number });
    }

    private async open(connection: string, database: string | undefined, onlyReads: boolean, signal: AbortSignal): Promise<void> {
        const { processes, targetOf, refused } = this.surroundings;
        const listeners = {
            report: (report: SessionReport): void => this.take(report),
            lost: (why: string, wasIdle: boolean): void => this.lose(why, wasIdle),
        };
        let saved = await targetOf(connection);
        let process: SessionProcess | undefined;
        while (!process) {
            const own = onlyReads ? { ...saved.connection, readOnly: true } : saved.connection;
            const target = inDatabase({ ...saved, connection: own, runsScripts: true }, database);
            try {
                process = await openSessionProcess(processes, target, listeners, signal);
            } catch (error) {
                if (signal.aborted || !(await refused(connection, error as Failure, saved))) {
                    throw error;
                }
                saved = await targetOf(connection);
            }
        }
        if (signal.aborted) {
            await process.end();
            throw signal.reason;
        }
        this.process = process;
        const { server, number, standing } = process.opened;
        this.connecting = undefined;
        this.change({ phase: "idle", server, terms: termsOf(saved.connection), number });
        this.stand(standing);
        this.tell();
    }

    /** Ends the session or the attempt to open one, and ignores anything its process still reports. */
    private leave(): Promise<unknown> {
        const { connecting, process, running } = this;
        this.connecting = undefined;
        this.process = undefined;
        this.isUnsent = false;
        connecting?.abort(new Error("Connecting was cancelled."));
        this.stopExplaining("The session was ended before the plan arrived.");
        this.ended = Promise.all([this.ended, process?.end()]).then(
            () => running && this.surroundings.results.removeUntold(running.number),
        );
        return this.ended;
    }

    private stopExplaining(why: string): void {
        this.explaining?.reject(new Error(why));
        this.explaining = undefined;
    }

    /** Ends the current run early, if there is one. */
    private breakOff(why: string): void {
        const run = this.running;
        if (run) {
            this.left.breakOff(this.state.run!.statement, why);
            this.endRun(run, true);
        }
    }

    private endRun(run: Run, failed: boolean): void {
        this.running = undefined;
        this.change({ run: { ...this.state.run!, ms: Date.now() - this.state.run!.started, failed } });
        run.end();
    }

    /** Called when the connection could not be opened. A waiting script was never sent. */
    private refuse({ message }: Failure): void {
        const run = this.running;
        this.connecting = undefined;
        this.running = undefined;
        this.change({ phase: "lost", why: message, ...(run && { run: undefined }) });
        this.tell();
        run?.end();
    }

    private lose(reason: string, wasIdle: boolean): void {
        const why = `${reason} ${whatIsLost(this.state, wasIdle)}`;
        this.process = undefined;
        this.isUnsent = false;
        this.stopExplaining(why);
        this.breakOff(why);
        this.change({ phase: "lost", why, lostAt: Date.now(), transaction: "none", pendingRows: undefined });
        this.tellStructure();
        this.surroundings.changed(0, true);
    }

    /** Some servers end the transaction with each change of the structure, so a later statement may have begun another one. */
    private noticeStructure(): void {
        if (this.isRestructured && this.state.transaction === "none") {
            this.isRestructured = false;
            this.isVisible = true;
        }
    }

    private tellStructure(): void {
        this.noticeStructure();
        if (this.isVisible) {
            this.isVisible = false;
            this.surroundings.restructured(this.state.connection!, this.state.database);
        }
    }

    private take(report: SessionReport): void {
        switch (report.is) {
            case "silence":
                this.isUnsent = !report.isOver;
                break;
            case "statement":
                this.stand(report.standing);
                this.noticeStructure();
                this.isRestructured ||= report.changesStructure;
                this.change({ run: { ...this.state.run!, statement: this.running!.joinedAt + report.index } });
                this.surroundings.changed(this.entries.length, false);
                break;
            case "entry":
                this.left.add({ ...report.entry, statement: this.running!.joinedAt + report.entry.statement });
                break;
            case "rows":
                this.left.grow(report);
                break;
            case "explained":
                this.stand(report.standing);
                this.explaining?.resolve(report);
                this.explaining = undefined;
                this.tell();
                break;
            case "ran":
                this.stand(report.standing);
                this.change({ phase: "idle" });
                this.tellStructure();
                this.endRun(this.running!, report.failed);
                this.tell();
                break;
            default:
        }
    }
}
