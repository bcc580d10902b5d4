import type { SavedConnection } from "../connections/savedConnection.ts";

/** What lies between a name in a form and a session, in the order in which it is tried. */
export type ConnectionStep = "name" | "proxy" | "tunnel" | "port" | "tls" | "sign-in" | "database";

/** How far a test is. All steps are told first as "open", then each as it begins and ends; those behind a failure stay open. */
export interface StepReport {
    step: ConnectionStep;
    state: "open" | "running" | "done" | "failed";
    /** What was found: an address, a time, a name. */
    text?: string;
}

/** A way out that the program can take: the button's words, and what they change. */
export interface Remedy {
    label: string;
    change?: Partial<SavedConnection>;
    /** The SSH server's key that the user approves by it. */
    trustedHostKey?: string;
}

export interface ConnectionProblem {
    step: ConnectionStep;
    what: string;
    advice: string;
    /** The server's or the system's own words. */
    detail?: string;
    remedies: Remedy[];
}

export interface Diagnosis {
    /** "PostgreSQL 18.4", when a session could be opened. */
    server?: string;
    problem?: ConnectionProblem;
}
