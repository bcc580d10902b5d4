import { deadlockProcessLabel, deadlockProcessStatement } from "./processes.ts";
import type { DeadlockProcess, ExecutionFrame } from "./report.ts";

export interface PictureSession {
    /** Unique within the picture. */
    key: string;
    /** The session's column. */
    side: "left" | "right";
    /** The position in the column, starting at the top. */
    row: number;
    label: string;
    isVictim: boolean;
    /** Program, login, host and database. */
    origin: string;
    statement?: string;
    /** The procedure and line of the statement. */
    place?: string;
    /** The isolation level, which is often the cause: "serializable". */
    isolation?: string;
    /** The callers of the statement, innermost first. */
    callers: { place: string; text: string }[];
    /** The complete batch, unless it is one of the texts above. */
    batch?: string;
    facts: [name: string, value: string][];
}

const mostCallers = 50;
const longestName = 300;

/** Names come from the report, and one with a million characters would take long to draw. */
export const clipName = (name: string): string => (name.length > longestName ? `${name.slice(0, longestName)}…` : name);

/** The server writes "unknown" for a text that has left its plan cache, and "adhoc" as the procedure of a statement outside procedures. */
const isTold = (text: string | undefined): text is string => text !== undefined && !/^(?:|unknown|adhoc)$/.test(text);

function placeOf({ procName, line }: ExecutionFrame): string {
    const place = [isTold(procName) ? clipName(procName) : undefined, line === undefined ? undefined : `line ${line}`];
    return place.filter((part) => part !== undefined).join(", ");
}

function factsOf(process: DeadlockProcess): [string, string][] {
    const { waitTimeMs, logUsed } = process;
    const facts: [string, string | number | undefined][] = [
        ["Waited", waitTimeMs === undefined ? undefined : `${(waitTimeMs / 1000).toLocaleString("en", { maximumFractionDigits: 1 })} s`],
        ["Waited for", process.waitResource],
        ["Lock mode", process.lockMode],
        ["Status", process.status],
        ["Transaction", process.transactionName],
        ["Trancount", process.transactionCount],
        ["Log used", logUsed === undefined ? undefined : `${logUsed.toLocaleString("en")} bytes`],
        ["Priority", process.priority],
        ["Program", process.clientApp],
        ["Login", process.loginName],
        ["Host", process.hostName],
        ["Database", process.currentDbName ?? process.currentDbId],
        ["Batch began", process.lastBatchStarted],
        ["Batch ended", process.lastBatchCompleted],
        ["Process", process.id],
    ];
    return facts.filter(([, value]) => value !== undefined).map(([name, value]) => [name, clipName(String(value))]);
}

/** A process that only appears in lists of owners and waiters has nothing but its ID. */
export function drawSession(id: string, process: DeadlockProcess | undefined, side: PictureSession["side"], row: number): PictureSession {
    const place = { key: `${side} ${row}`, side, row };
    if (!process) {
        return { ...place, label: clipName(id), isVictim: false, origin: "", callers: [], facts: [] };
    }
    const { executionStack, inputBuffer, clientApp, loginName, hostName, currentDbName } = process;
    const statement = deadlockProcessStatement(process);
    const own = executionStack.findIndex(({ text }) => text === statement);
    const callers = executionStack
        .slice(own + 1, own + 1 + mostCallers)
        .map((frame) => ({ place: placeOf(frame), text: isTold(frame.text) ? frame.text : "" }))
        .filter(({ place, text }) => place !== "" || text !== "");
    const isShown = inputBuffer === statement || callers.some(({ text }) => text === inputBuffer);
    return {
        ...place,
        label: clipName(deadlockProcessLabel(process)),
        isVictim: process.isVictim,
        origin: clipName([clientApp, loginName, hostName, currentDbName].filter((part) => part !== undefined).join(" · ")),
        statement,
        place: own < 0 ? undefined : placeOf(executionStack[own]!),
        // The server adds a number: "read committed (2)".
        isolation: process.isolationLevel && clipName(process.isolationLevel.replace(/\s*\(\d+\)$/, "")),
        callers,
        batch: isShown ? undefined : inputBuffer,
        facts: factsOf(process),
    };
}
