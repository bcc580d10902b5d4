/** A condition that must be met before Oracle allows debugging. */
export interface Requirement {
    name: "Session" | "Program" | "Network" | "Compiled" | "Call back";
    state: "there" | "missing" | "untried";
    text: string;
    /** The statements that fix it. */
    mend?: string;
}

export interface Readiness {
    login: string;
    requirements: Requirement[];
    /** The address that called instead of the database, if there was one. */
    stranger?: string;
}
