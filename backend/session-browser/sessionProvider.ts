import type { AskRows } from "../catalogQuery.ts";
import type { Ended, SeenSession, SessionDetails, SessionList, SessionName, SessionWait } from "./sessionTypes.ts";

/** How to read the sessions of an engine's server, and how to end them. */
export interface SessionProvider {
    /** What each session that reads the list runs first. The server may refuse it. */
    begin?: string;
    list(ask: AskRows): Promise<SessionList>;
    details(ask: AskRows, session: SessionName): Promise<SessionDetails>;
    /** Missing if the engine can't show plans of other sessions. Returns nothing if the session isn't running a statement with a plan. */
    plan?(ask: AskRows, session: SessionName): Promise<string | undefined>;
    end(ask: AskRows, session: SeenSession, what: "session" | "statement"): Promise<Ended>;
}

/** What an ended session is waiting for: it stays, with its locks, until all its changes have been rolled back. */
export const rollingBack = "its rollback";

/**
 * Waits are read before the sessions, so that no session is shown with a statement that it ran before its wait. Some waits may be over by
 * then, so the waiting session must still be busy and the blocking one must still exist. Numbers up to zero are holders without a session.
 */
export const stillWaiting = (waits: readonly SessionWait[], isAtWork: ReadonlyMap<string, boolean>): SessionWait[] =>
    waits.filter(({ waiting, blocking }) => isAtWork.get(waiting) && (Number(blocking) <= 0 || isAtWork.has(blocking)));

/** Longer statements are cut off in the list. */
export const shownStatement = 500;

/** A number from the catalog; undefined if it is empty. */
export const secondsIn = (text: string): number | undefined => (text === "" ? undefined : Math.max(0, Number(text)));
