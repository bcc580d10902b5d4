import { setTimeout as wait } from "node:timers/promises";
import type { Call } from "../../desktop/requests.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Target } from "../connections/savedConnection.ts";
import { buildLease } from "../oracle-lease/oracleLeaseSession.ts";
import type { BackendSession, StatementError } from "../sessions/backendSession.ts";
import type { Message } from "../sessions/engineSession.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { awaitCallBack, type CallBack } from "./callBack.ts";
import { createDebuggedProgram, type DebuggedProgram } from "./debuggedProgram.ts";
import type { DebugEnd } from "./ipcTypes.ts";
import type { Readiness } from "./ipcTypesExtensions.ts";
import type { DebugMessage, DebugProgress } from "./ipcTypesRuntime.ts";
import type { DebugStart } from "./ipcTypesSession.ts";
import { JdwpConnection } from "./jdwp/jdwpConnection.ts";
import { checkReadiness } from "./readiness.ts";

/** How long (ms) the database may take to call back. */
const callPatience = 20_000;
/** How long (ms) the connection may take to arrive here after the database has reported it. This process or a tunnel may be busy. */
const arrivalPatience = 2000;
/** How long (ms) the call may continue after the debugger's connection has ended. */
const endPatience = 3000;
/** How long (ms) before the program is released the server is told to stop the call. Otherwise the program would continue. */
const stopHeadStart = 200;

/** The debugger has its own settings for the format of values. */
const connect = `begin
  dbms_debug_jdwp.connect_tcp(host => :1, port => :2, option_flags => 1);
  begin
    dbms_debug_jdwp.set_nls_parameter('NLS_NUMERIC_CHARACTERS', '.,');
    dbms_debug_jdwp.set_nls_parameter('NLS_TIMESTAMP_FORMAT', 'YYYY-MM-DD HH24:MI:SS.FF');
  exception
    when others then null; -- then values are written as the session has them
  end;
end;`;

export interface DebugSurroundings {
    open: Sessions["open"];
    targetOf: (connection: string) => Promise<Target>;
}

/** The requirements, with the reason why the database hasn't called back. */
function notCalled(readiness: Readiness, { port, strangers }: CallBack, address: string, why: string): { lacks: Readiness } {
    const stranger = strangers.at(-1);
    const text = stranger
        ? `${stranger} called, which isn't a known address of the database`
        : `The server could not reach ${address} at port ${port}: ${why}`;
    return {
        lacks: {
            ...readiness,
            requirements: readiness.requirements.map((one) => (one.name === "Call back" ? { ...one, state: "missing", text } : one)),
            ...(stranger && { stranger }),
        },
    };
}

interface Met {
    jdwp: JdwpConnection;
    /** Settles when the session is connected, so that its next statement will be debugged. */
    connected: Promise<unknown>;
}

/** Returns the connection for debugging the database, or why it hasn't called back. */
async function meet(session: BackendSession, callBack: CallBack, address: string, signal: AbortSignal): Promise<Met | string> {
    const patience = AbortSignal.timeout(callPatience);
    const connected = session.query(
        { text: connect, parameters: [address, String(callBack.port)] },
        { signal: AbortSignal.any([signal, patience]) },
    );
    const refused = connected.then(
        () => wait(arrivalPatience, "another program answered"),
        (error: unknown) => (patience.aborted ? `it gave up after ${callPatience / 1000} s` : (error as Error).message),
    );
    const socket = await Promise.race([callBack.socket, refused]);
    signal.throwIfAborted();
    return typeof socket === "string" ? socket : { jdwp: await JdwpConnection.open(socket), connected };
}

interface Debugged {
    start: DebugStart;
    session: BackendSession;
    /** Aborted when debugging ends, for any reason. */
    signal: AbortSignal;
    tell: (changes: Partial<DebugProgress>) => void;
    begun: (program: DebuggedProgram) => Promise<void>;
}

async function debugCall({ jdwp, connected }: Met, { start, session, signal, tell, begun }: Debugged): Promise<DebugEnd> {
    const failed = new AbortController();
    const stopping = AbortSignal.any([signal, failed.signal]);
    const program = await createDebuggedProgram(jdwp, start, {
        stopped: (stop) => tell({ debugState: "stopped", ...stop }),
        running: () => tell({ debugState: "running", callStack: [], variables: [], condition: undefined, problem: undefined }),
        placed: (lines) => tell({ lines }),
        failed: (error) => failed.abort(error),
    });
    await connected;
    await begun(program);
    tell({ debugState: "running" });
    stopping.addEventListener("abort", async () => {
        await wait(stopHeadStart);
        await jdwp.close();
    });
    // If the program can no longer be stopped, it must not continue as if it were being debugged.
    const watchEnd = async (): Promise<void> => {
        const why = await jdwp.ended;
        await wait(endPatience);
        failed.abort(new Error(`${why} The call has therefore been stopped.`));
    };
    void watchEnd();

    const { call, keepsChanges } = start;
    const messages: DebugMessage[] = [];
    const onMessage = ({ severity, text }: Message): void => {
        if (severity !== "error") {
            messages.push({ type: severity === "info" ? "output" : "info", content: text });
        }
    };
    let isKept = false;
    let isCommitting = false;
    try {
        await session.query(call, { signal: stopping, onMessage });
        if (keepsChanges && session.transaction() !== "none") {
            isCommitting = true;
            await session.query("commit", { signal });
            isKept = true;
        }
    } catch (error) {
        const { message, detail } = error as Partial<StatementError>;
        const content = [message, detail].filter(Boolean).join("\n");
        messages.push(signal.aborted ? { type: "info", content: "Stopped." } : { type: "error", content });
    }
    if (isCommitting && session.isLost()) {
        return { messages, changes: "unknown" };
    }
    return { messages, changes: isKept ? "kept" : session.transaction() === "none" ? "none" : "taken back" };
}

/** Debugs a call from start to end. `begun` receives the program as soon as it exists. */
export async function runDebugged(
    { open, targetOf }: DebugSurroundings,
    start: DebugStart,
    { signal: cancelled, send }: Call<DebugProgress>,
    begun: (program: DebuggedProgram) => Promise<void>,
): Promise<DebugEnd> {
    const target = await targetOf(start.connection);
    const { name, readOnly, host = "localhost" } = target.connection;
    if (readOnly) {
        throw new Error(`${name} is read-only. Debugging needs a connection that isn't.`);
    }
    let progress: DebugProgress = { debugState: "starting", stops: 0, callStack: [], variables: [], lines: {} };
    const tell = (changes: Partial<DebugProgress>): void => {
        progress = { ...progress, ...changes };
        void send(progress);
    };
    tell({});
    // Names in the call that have no schema mean the program's own.
    const lease = buildLease(await open(start.connection, start.unit.owner, cancelled));
    const { session } = lease;
    const over = new AbortController();
    const signal = AbortSignal.any([cancelled, over.signal]);
    let callBack: CallBack | undefined;
    let met: Met | string | undefined;
    try {
        const ask: AskRows = (statement) => session.rows(statement, { signal });
        const { readiness, isReady, address, server, ports } = await checkReadiness(ask, target, start.unit);
        if (!isReady) {
            return { lacks: readiness };
        }
        callBack = await awaitCallBack(address, ports, [host, server, ...start.callers]);
        met = await meet(session, callBack, address, signal);
        return typeof met === "string"
            ? notCalled(readiness, callBack, address, met)
            : await debugCall(met, { start, session, signal, tell, begun });
    } finally {
        over.abort(new Error("The debugger has ended."));
        if (typeof met === "object") {
            await met.jdwp.close();
        }
        callBack?.close();
        await lease.giveBack();
    }
}
