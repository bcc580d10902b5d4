import type { Channels } from "../../desktop/requests.ts";
import type { Ended, SeenSession, SessionDetails, SessionList, SessionName } from "./sessionTypes.ts";

export interface BrowsedServer {
    connection: string;
    /** PostgreSQL names the objects of the database that is asked. */
    database?: string;
}

export interface SessionBrowserRequests {
    /** `isAnew` asks over a new session, which has the rights that were granted since. */
    read: (server: BrowsedServer, isAnew: boolean) => SessionList;
    /** Settles when the server gives a sign of life in the session that reads the list. Without one, at once. */
    ping: (server: BrowsedServer) => void;
    details: (server: BrowsedServer, session: SessionName) => SessionDetails;
    /** The plan of what it runs, as the server writes it. */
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
