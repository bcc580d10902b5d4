/** What Oracle asks for before it lets anyone debug. */
export interface Requirement {
    name: "Session" | "Program" | "Network" | "Compiled" | "Call back";
    state: "there" | "missing" | "untried";
    text: string;
    /** The statements that mend it. */
    mend?: string;
}

export interface Readiness {
    login: string;
    requirements: Requirement[];
    /** Who called in place of the database, as far as that is known. */
    stranger?: string;
}
