import type { SavedConnection } from "../connections/savedConnection.ts";

/** The steps from a name in the form to an open session, in the order in which they are tried. */
export type ConnectionStep = "name" | "proxy" | "tunnel" | "port" | "tls" | "sign-in" | "database";

/** The progress of a test. All steps are first reported as "open", then each one as it starts and ends. Steps after a failure stay open. */
export interface StepReport {
    step: ConnectionStep;
    state: "open" | "running" | "done" | "failed";
    /** The result, such as an address, a time or a name. */
    text?: string;
}

/** A fix that the program can apply: the label of its button and what it changes. */
export interface Remedy {
    label: string;
    change?: Partial<SavedConnection>;
    /** The fingerprint of the SSH server's key that the user approves with it. */
    trustedHostKey?: string;
}

export interface ConnectionProblem {
    step: ConnectionStep;
    what: string;
    advice: string;
    /** The original message of the server or the system. */
    detail?: string;
    remedies: Remedy[];
}

export interface Diagnosis {
    /** The server's name and version, such as "PostgreSQL 18.4", if a session could be opened. */
    server?: string;
    problem?: ConnectionProblem;
}
