import type { EngineId } from "../../language/engines.ts";

/**
 * One line of the record. It has only the fields named here, so it can't contain passwords, tokens, parameters, rows or the contents of
 * files.
 */
export interface Activity {
    /** Connects the lines of one call. A change has one line before it runs and one after it. */
    id: string;
    /** In milliseconds since 1970. */
    at: number;
    /** "Chat", "Terminal", or the name that an outside program gives itself. */
    client: string;
    /** The conversation, or the session with the outside program. */
    session: string;
    tool: string;
    /** The id and the name of the connection or account at that time. */
    place?: { id: string; name: string };
    engine?: EngineId;
    database?: string;
    /** The text that ran, or that should have run. */
    text?: string;
    /** Why the call was or wasn't allowed: reading needs no permission, or the user decided, or nobody was asked. */
    allowed: "reads only" | "by the user" | "refused by the user" | "refused";
    /** When the user was asked, in milliseconds since 1970. */
    asked?: number;
    /** Whether the user allowed something that only reads from the place. */
    isQuery?: boolean;
    /** "begun" is the line before a change. If no other line follows, the result isn't known. */
    outcome: "begun" | "done" | "failed" | "cancelled";
    /** How long the call took, in milliseconds. */
    took?: number;
    /** The number of rows read or changed. */
    rows?: number;
    /** Only the code, since the server's messages repeat values. */
    error?: string;
}

/** One call with its lines combined. */
export interface RecordedCall extends Activity {
    /** Whether the call is running now. */
    isRunning?: boolean;
}

export const isChange = ({ allowed, isQuery }: Activity): boolean => allowed === "by the user" && !isQuery;
export const isRefused = ({ allowed }: Activity): boolean => allowed === "refused" || allowed === "refused by the user";

export interface RecordSearch {
    only: "all" | "changes" | "refused";
    /** Every word must appear in the text, the place, the tool or the client's name. */
    words: string;
    /** The most calls to return. */
    count: number;
}

export interface FoundCalls {
    /** The newest calls first. */
    calls: RecordedCall[];
    /** Whether there are older calls. */
    hasMore: boolean;
    today: {
        reads: number;
        refused: number;
        /** The changes that the user has allowed, with the newest first. */
        changes: Pick<RecordedCall, "place" | "rows" | "outcome" | "isRunning">[];
    };
}
