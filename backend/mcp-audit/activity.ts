import type { EngineId } from "../../language/engines.ts";

/** One line of the record. What isn't named here can't get into it: no passwords, tokens, parameters, rows or contents of files. */
export interface Activity {
    /** Joins the lines of one call: a change has one before it runs and one after it. */
    id: string;
    /** In milliseconds since 1970. */
    at: number;
    /** "Chat", "Terminal", or what an outside program calls itself. */
    client: string;
    /** The conversation or the session with that program. */
    session: string;
    tool: string;
    /** The id and the name that the connection or the account had then. */
    place?: { id: string; name: string };
    engine?: EngineId;
    /** What ran, or was to run. */
    text?: string;
    /** Who let it happen: the rule that reading is free, the user, or nobody. */
    allowed: "reads only" | "by the user" | "refused by the user" | "refused";
    /** "begun" is the line before a change; when nothing follows it, how it ended isn't known. */
    outcome: "begun" | "done" | "failed" | "cancelled";
    /** How long it took (ms). */
    took?: number;
    /** Read or changed. */
    rows?: number;
    /** Only the code: what servers say repeats values. */
    error?: string;
}
