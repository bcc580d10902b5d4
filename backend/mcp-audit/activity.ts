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
    database?: string;
    /** What ran, or was to run. */
    text?: string;
    /** Who let it happen: the rule that reading is free, the user, or nobody. */
    allowed: "reads only" | "by the user" | "refused by the user" | "refused";
    /** When the user was asked. */
    asked?: number;
    /** The user allowed what only reads from the place. */
    isQuery?: boolean;
    /** "begun" is the line before a change; when nothing follows it, how it ended isn't known. */
    outcome: "begun" | "done" | "failed" | "cancelled";
    /** How long it took (ms). */
    took?: number;
    /** Read or changed. */
    rows?: number;
    /** Only the code: what servers say repeats values. */
    error?: string;
}

/** One call, in one piece. */
export interface RecordedCall extends Activity {
    /** It goes on right now. */
    isRunning?: boolean;
}

export const isChange = ({ allowed, isQuery }: Activity): boolean => allowed === "by the user" && !isQuery;
export const isRefused = ({ allowed }: Activity): boolean => allowed === "refused" || allowed === "refused by the user";

export interface RecordSearch {
    only: "all" | "changes" | "refused";
    /** All of them stand in the text, the place, the tool or the client's name. */
    words: string;
    /** How many calls at most. */
    count: number;
}

export interface FoundCalls {
    /** The newest first. */
    calls: RecordedCall[];
    /** There are older ones. */
    hasMore: boolean;
    today: {
        reads: number;
        refused: number;
        /** Those that the user has allowed, the newest first. */
        changes: Pick<RecordedCall, "place" | "rows" | "outcome" | "isRunning">[];
    };
}
