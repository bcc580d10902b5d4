import type { XmlAttributes } from "./attributes.ts";
import type { ReportEncoding } from "./reportInput.ts";
import type { ResourceKind } from "./resourceKinds.ts";
import type { WaitForGraph } from "./waitForGraph.ts";

export type WrapperKind = "deadlock" | "deadlock-list" | "xe-event" | "xe-event-list";

/** Contains only plain data, so that a worker can send it to the window. */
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
    /** Complete sentences for the user. */
    warnings: string[];
    /** The incident's exact text in the report. */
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
    /** Whether the kind of resource is unknown, so that it can be shown but not used to find out who blocks whom. */
    partial: boolean;
    label: string;
    dbId?: number;
    objectName?: string;
    indexName?: string;
    hobtId?: string;
    mode?: string;
    attributes: XmlAttributes;
    /** If the element only contains another one that names the table, the attributes of that element. */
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
