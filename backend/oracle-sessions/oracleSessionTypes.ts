export interface OracleSession {
    sid: string;
    user: string;
    status: string;
    machine: string;
    program: string;
    /** How long the session has been active, or idle. */
    seconds: string;
    /** The session that it is waiting for. */
    blockedBy: string;
}
