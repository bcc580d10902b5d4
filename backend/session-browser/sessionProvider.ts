import type { AskRows } from "../catalogQuery.ts";
import type { Ended, SeenSession, SessionDetails, SessionList, SessionName, SessionWait } from "./sessionTypes.ts";

/** What an engine's server tells of its sessions, and does to them. */
export interface SessionProvider {
    list(ask: AskRows): Promise<SessionList>;
    details(ask: AskRows, session: SessionName): Promise<SessionDetails>;
    /** Missing where the engine has no plans of other sessions. Answers nothing when it runs nothing that has one. */
    plan?(ask: AskRows, session: SessionName): Promise<string | undefined>;
    end(ask: AskRows, session: SeenSession, what: "session" | "statement"): Promise<Ended>;
}

/** What a session waits for that was ended: it stays, with its locks, until all that it changed has been taken back. */
export const rollingBack = "its rollback";

/**
 * Waits are read before the sessions, so that no session is shown with a statement that it ran before its wait. Some may be over by then:
 * who waits must still be at work, and who is waited for must be there. Numbers up to zero stand for holders without a session.
 */
export const stillWaiting = (waits: readonly SessionWait[], isAtWork: ReadonlyMap<string, boolean>): SessionWait[] =>
    waits.filter(({ waiting, blocking }) => isAtWork.get(waiting) && (Number(blocking) <= 0 || isAtWork.has(blocking)));

/** Longer statements are cut in the list. */
export const shownStatement = 500;

/** A number as the catalog gives it; nothing for an empty one. */
export const secondsIn = (text: string): number | undefined => (text === "" ? undefined : Math.max(0, Number(text)));
