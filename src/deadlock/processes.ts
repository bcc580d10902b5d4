/*
 * Turns the process and frame elements of a report into plain records, and derives from such a
 * record the label and the statement to show for it. Reading a process also reads the frames of
 * its stack. A missing ID doesn't stop the reading: it is replaced, and a sentence about it is
 * added to the caller's list of warnings.
 */
import { readIntAttribute, readTextAttribute } from "./attributes.ts";
import type { DeadlockProcess, ExecutionFrame } from "./report.ts";
import { childrenNamed, firstChildNamed, type XmlTreeNode } from "./xmlTree.ts";

/**
 * The text is a string even for a frame without one: it is trimmed and may be empty, and
 * deadlockProcessStatement skips empty texts.
 */
export function readExecutionFrame(element: XmlTreeNode): ExecutionFrame {
    const { attributes } = element;
    return {
        procName: readTextAttribute(attributes.get("procname")),
        line: readIntAttribute(attributes.get("line")),
        stmtStart: readIntAttribute(attributes.get("stmtstart")),
        stmtEnd: readIntAttribute(attributes.get("stmtend")),
        sqlHandle: readTextAttribute(attributes.get("sqlhandle")),
        text: element.text.trim(),
        attributes: new Map(attributes),
    };
}

export function readDeadlockProcess(
    element: XmlTreeNode,
    index: number,
    victims: ReadonlySet<string>,
    warnings: string[],
): DeadlockProcess {
    const { attributes } = element;
    const text = (name: string): string | undefined => readTextAttribute(attributes.get(name));
    const number = (name: string): number | undefined => readIntAttribute(attributes.get(name));
    let id = text("id");
    // The substitute contains the index from 0, but the warning counts from 1: index 0 gives
    // "process-missing-id-0" and "Process #1".
    if (id === undefined) {
        id = `process-missing-id-${index}`;
        warnings.push(`Process #${index + 1} has no id attribute; using "${id}".`);
    }
    const stack = firstChildNamed(element, "executionStack");
    return {
        id,
        spid: number("spid"),
        ecid: number("ecid"),
        sbid: number("sbid"),
        isVictim: victims.has(id),
        status: text("status"),
        waitResource: text("waitresource"),
        waitTimeMs: number("waittime"),
        lockMode: text("lockMode"),
        transactionName: text("transactionname"),
        isolationLevel: text("isolationlevel"),
        hostName: text("hostname"),
        loginName: text("loginname"),
        clientApp: text("clientapp"),
        currentDbId: number("currentdb"),
        currentDbName: text("currentdbname"),
        lastBatchStarted: text("lastbatchstarted"),
        lastBatchCompleted: text("lastbatchcompleted"),
        transactionCount: number("trancount"),
        logUsed: number("logused"),
        priority: number("priority"),
        attributes: new Map(attributes),
        executionStack: stack ? childrenNamed(stack, "frame").map(readExecutionFrame) : [],
        inputBuffer: readTextAttribute(firstChildNamed(element, "inputbuf")?.text),
    };
}

export function deadlockProcessLabel({ id, spid, ecid }: Pick<DeadlockProcess, "id" | "spid" | "ecid">): string {
    if (spid === undefined) {
        return id;
    }
    // ECID 0 is left out like a missing one, whereas SPID 0 passes the check above. SPID 55 with
    // ECID 3 gives "SPID 55 / ECID 3", with ECID 0 just "SPID 55".
    return ecid ? `SPID ${spid} / ECID ${ecid}` : `SPID ${spid}`;
}

/**
 * The statement to show for a process. This is the one of the innermost frame whose text was still known to the server (it writes "unknown"
 * for a text that has left its plan cache), or else the complete batch.
 */
export function deadlockProcessStatement({
    executionStack,
    inputBuffer,
}: Pick<DeadlockProcess, "executionStack" | "inputBuffer">): string | undefined {
    // Frames are stored innermost first, so the first match is the innermost: the texts "",
    // "unknown" and "SELECT 1" give "SELECT 1". Without a match or a batch, the result is
    // undefined.
    return executionStack.find(({ text }) => text !== "" && text !== "unknown")?.text ?? inputBuffer;
}
