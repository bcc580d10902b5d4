import type { XmlAttributes } from "./attributes.ts";
import type { ReportEncoding } from "./reportInput.ts";
import type { ResourceKind } from "./resourceKinds.ts";
import type { WaitForGraph } from "./waitForGraph.ts";

export type WrapperKind = "deadlock" | "deadlock-list" | "xe-event" | "xe-event-list";

/** Plain data through and through: it passes from a worker to the window as it is. */
export interface DeadlockReport {
    wrapper: WrapperKind;
    encoding: ReportEncoding;
    byteLength: number;
    incidents: DeadlockIncident[];
}

export interface DeadlockIncident {
    index: number;
    id: string;
    timestamp?: string;
    victimProcessIds: string[];
    processes: DeadlockProcess[];
    resources: DeadlockResource[];
    graph: WaitForGraph;
    /** Whole sentences for the user. */
    warnings: string[];
    /** The incident exactly as the report has it. */
    rawXml?: string;
}

export interface DeadlockProcess {
    id: string;
    spid?: number;
    ecid?: number;
    sbid?: number;
    isVictim: boolean;
    status?: string;
    waitResource?: string;
    waitTimeMs?: number;
    lockMode?: string;
    transactionName?: string;
    isolationLevel?: string;
    hostName?: string;
    loginName?: string;
    clientApp?: string;
    currentDbId?: number;
    currentDbName?: string;
    lastBatchStarted?: string;
    lastBatchCompleted?: string;
    transactionCount?: number;
    logUsed?: number;
    priority?: number;
    attributes: XmlAttributes;
    /** Innermost frame first. */
    executionStack: ExecutionFrame[];
    inputBuffer?: string;
}

export interface ExecutionFrame {
    procName?: string;
    line?: number;
    stmtStart?: number;
    stmtEnd?: number;
    sqlHandle?: string;
    text: string;
    attributes: XmlAttributes;
}

export interface DeadlockResource {
    id: string;
    kind: ResourceKind;
    rawTagName: string;
    /** Shown, but not understood well enough to say who blocks whom. */
    partial: boolean;
    label: string;
    dbId?: number;
    objectName?: string;
    indexName?: string;
    hobtId?: string;
    mode?: string;
    attributes: XmlAttributes;
    /** Of an element that only holds another one, which names the table: what that one says. */
    underlying?: XmlAttributes;
    owners: LockParticipant[];
    waiters: LockParticipant[];
}

export interface LockParticipant {
    processId: string;
    role: "owner" | "waiter";
    mode?: string;
    requestType?: string;
    attributes: XmlAttributes;
}
