import type { Channels } from "../../desktop/requests.ts";
import type { Ended, SeenSession, SessionDetails, SessionList, SessionName } from "./sessionTypes.ts";

export interface BrowsedServer {
    connection: string;
    /** PostgreSQL can only name the objects of the database that the session is in. */
    database?: string;
}

export interface SessionBrowserRequests {
    /** `isAnew` reads the list in a new session, which has the rights granted in the meantime. */
    read: (server: BrowsedServer, isAnew: boolean) => SessionList;
    /** Settles when the server responds in the session that reads the list, or immediately if there is no such session. */
    ping: (server: BrowsedServer) => void;
    details: (server: BrowsedServer, session: SessionName) => SessionDetails;
    /** The plan of the running statement, in the server's own format. */
    plan: (server: BrowsedServer, session: SessionName) => string;
    end: (server: BrowsedServer, session: SeenSession, what: "session" | "statement") => Ended;
}

export const SESSION_BROWSER_CHANNELS = {
    read: "sessionBrowser:read",
    ping: "sessionBrowser:ping",
    details: "sessionBrowser:details",
    plan: "sessionBrowser:plan",
    end: "sessionBrowser:end",
} as const satisfies Channels<SessionBrowserRequests>;
