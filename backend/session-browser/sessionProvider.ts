import type { AskRows } from "../catalogQuery.ts";
import type { Ended, SeenSession, SessionDetails, SessionList, SessionName } from "./sessionTypes.ts";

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

/** Longer statements are cut in the list. */
export const shownStatement = 500;

/** A number as the catalog gives it; nothing for an empty one. */
export const secondsIn = (text: string): number | undefined => (text === "" ? undefined : Math.max(0, Number(text)));
