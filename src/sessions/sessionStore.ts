import { create } from "zustand";
import {
    SESSION_CHANNELS,
    type Entry,
    type RunStatement,
    type SessionRequests,
    type SessionState,
} from "../../backend/sessions/requests.ts";
import { backend } from "../backend/index.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { ask, type Question } from "../pieces/questions.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { tell } from "../pieces/toasts.tsx";
import { onTabClosed } from "../stores/workspaceStore.ts";

export interface Session {
    state: SessionState;
    /** The output of the last run, in the order in which it happened. */
    entries: readonly Entry[];
}

const noSession: Session = { state: { connection: null, phase: "none", transaction: "none" }, entries: [] };

export const sessionRequests = backend.client<SessionRequests>(SESSION_CHANNELS);

/** The sessions as reported by the back end, by owner: the id of a tab or an execution. Only the back end changes them. */
export const useSessionStore = create<{ sessions: ReadonlyMap<string, Session> }>(() => ({ sessions: new Map() }));

export const sessionOf = (owner: string): Session => useSessionStore.getState().sessions.get(owner) ?? noSession;

/** Returns a part of a session. The component is only rendered again when that part changes. */
export const useSession = <Part>(owner: string, part: (session: Session) => Part): Part =>
    useSessionStore(({ sessions }) => part(sessions.get(owner) ?? noSession));

export const isRunning = ({ run }: SessionState): boolean => run !== undefined && run.ms === undefined;

const dropSession = (owner: string): void =>
    useSessionStore.setState(({ sessions }) => ({ sessions: new Map([...sessions].filter(([other]) => other !== owner)) }));

/** Prefix for the sessions that belong to this page and not to a tab. */
export const ownWork = `explorer-${crypto.randomUUID().slice(0, 8)}-`;

/** Whether a session belongs to an earlier page that has been reloaded. Nothing waits for it any more. */
const isAbandoned = (owner: string): boolean => owner.startsWith("explorer-") && !owner.startsWith(ownWork);

/** Follows all sessions until the window ends. */
export function followSessions(): void {
    sessionRequests
        .watch()
        .onPart(({ owner, state, from, entries, isForgotten }) => {
            if (isForgotten) {
                dropSession(owner);
            } else if (isAbandoned(owner)) {
                sessionRequests.end(owner, true).catch(failed);
            } else {
                useSessionStore.setState(({ sessions }) => ({
                    sessions: new Map(sessions).set(owner, {
                        state,
                        entries: [...(sessions.get(owner)?.entries.slice(0, from) ?? []), ...entries],
                    }),
                }));
            }
        })
        // The request ends with the back end, which the window reports separately.
        .catch(() => {});
}

const failed = ({ message }: Error): unknown => tell(message, { failed: true });

/** The owners for which the user has cancelled the current attempt to connect. */
const cancelledOpenings = new Set<string>();

/** Opens a session, also in place of a lost one. Returns false if that failed, which the session's state shows, or if the user has cancelled. */
export async function connectSession(owner: string, connection: string, database?: string, onlyReads?: boolean): Promise<boolean> {
    cancelledOpenings.delete(owner);
    try {
        await sessionRequests.connect(owner, connection, database, onlyReads);
        // The session may have opened at the moment of the cancel.
        return !cancelledOpenings.has(owner);
    } catch {
        return false;
    }
}

export const runStatements = (owner: string, statements: RunStatement[]): Promise<void> => sessionRequests.run(owner, statements);

/** Asks about a running query. The question disappears when the query ends, because an answer would come too late. */
async function askWhileRunning<Id extends string>(owner: string, question: Question<Id>): Promise<Id | undefined> {
    const ended = new AbortController();
    const stop = useSessionStore.subscribe(() => isRunning(sessionOf(owner).state) || ended.abort());
    const choice = await ask({ ...question, signal: ended.signal });
    stop();
    return choice;
}

/** Cancels the running statement. If the server can't stop it, offers to end the session and explains what would be lost. */
export async function cancelRun(owner: string): Promise<void> {
    if (sessionOf(owner).state.phase === "opening") {
        cancelledOpenings.add(owner);
    }
    if (!(await sessionRequests.cancel(owner)) && isRunning(sessionOf(owner).state)) {
        const choice = await askWhileRunning(owner, {
            title: "The server hasn't answered yet. End the session?",
            text: "The session can't be used until the server answers. If you end it, its open transaction, temporary tables and settings are lost.",
            stay: "Wait",
            choices: [{ id: "end", label: "End the session", kind: "danger" }],
        });
        if (choice === "end") {
            await sessionRequests.end(owner, false).catch(failed);
        }
    }
}

/** Settles when the current run has ended. */
export function runEnded(owner: string): Promise<Session> {
    return new Promise((resolve) => {
        const look = (): boolean => {
            const session = sessionOf(owner);
            const hasEnded = !isRunning(session.state);
            if (hasEnded) {
                resolve(session);
            }
            return hasEnded;
        };
        if (!look()) {
            const stop = useSessionStore.subscribe(() => look() && stop());
        }
    });
}

/** Ends the session and deletes its results. */
export async function forgetSession(owner: string): Promise<void> {
    dropSession(owner);
    await sessionRequests.end(owner, true).catch(failed);
}

onTabClosed(({ id }) => {
    if (useSessionStore.getState().sessions.has(id)) {
        void forgetSession(id);
    }
});

/** Asks the user before closing a session with an open transaction or a running query. */
export async function maySessionEnd(owner: string, title: string, connection: string): Promise<boolean> {
    const { state } = sessionOf(owner);
    if (isRunning(state)) {
        const isOpen = state.transaction !== "none";
        const choice = await askWhileRunning(owner, {
            title: `Close ${title}?`,
            text: isOpen
                ? `It is running a query on ${connection}, in a transaction that is not committed.`
                : `It is running a query on ${connection}.`,
            stay: "Stay",
            choices: [{ id: "cancel", label: isOpen ? "Cancel the query, roll back and close" : "Cancel the query and close" }],
        });
        if (choice === undefined && !isRunning(sessionOf(owner).state)) {
            tell(`The query has ended in the meantime, so ${title} is still open.`);
        }
        // Ending the session cancels the query and rolls back.
        return choice === "cancel";
    }
    if (state.transaction !== "none") {
        const rows = state.pendingRows ? `: ${counted(state.pendingRows, "changed row")}` : "";
        const isFailed = state.transaction === "failed";
        const text = isFailed
            ? `Its transaction on ${connection} has failed and can only be rolled back.`
            : `Its transaction on ${connection} is open${rows}.`;
        const choice = await ask({
            title: `Close ${title}?`,
            text,
            stay: "Stay",
            choices: [
                { id: "rollback", label: "Roll back and close" },
                ...(isFailed ? [] : [{ id: "commit" as const, label: "Commit and close", kind: "next" as const }]),
            ],
        });
        return choice !== undefined && endTransaction(owner, choice);
    }
    return true;
}

/** SQL Server counts nested transactions, and only the last COMMIT saves the changes. */
const commitAllLevels = "COMMIT WHILE @@TRANCOUNT > 0 COMMIT";

/** Returns whether the transaction has ended. The results of the last run stay. */
export async function endTransaction(owner: string, how: "commit" | "rollback"): Promise<boolean> {
    const isNested = connectionOf(sessionOf(owner).state.connection)?.engine === "mssql";
    const commit = isNested ? commitAllLevels : "COMMIT";
    try {
        await sessionRequests.run(owner, [{ text: how === "commit" ? commit : "ROLLBACK" }], true);
        const { run, transaction } = (await runEnded(owner)).state;
        if (how === "commit" && !run?.failed && transaction !== "none") {
            tell("The transaction is still open.", { failed: true });
            return false;
        }
        return !run?.failed;
    } catch (error) {
        failed(error as Error);
        return false;
    }
}
