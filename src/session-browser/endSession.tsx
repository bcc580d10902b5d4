/*
 * Asks for confirmation, then ends a session or cancels just its statement, tells how it went and
 * reads the list again. The question for a whole session lists what would be lost; the one for a
 * statement says what stays open. If the user declines, nothing is sent and nothing is read.
 */
import type { ReactNode } from "react";
import type { BrowsedServer } from "../../backend/session-browser/requests.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { SqlText } from "../tables/SqlText.tsx";
import type { SessionRow } from "./blockingRows.ts";
import { readSessions, serverOf, sessionBrowser } from "./sessionLists.ts";
import { nameOf, shownSeconds, whoIs } from "./sessionWords.ts";

/**
 * `blocks` is set only for the head of a chain, so the sentence about waiting sessions appears for
 * heads alone.
 */
function WhatIsLost({ row: { session, blocks }, server }: { row: SessionRow; server: string }): ReactNode {
    // A transaction that has been open for 0 s is still mentioned, since only undefined leaves the
    // sentence out. A count of 0 changed rows is dropped.
    const { transactionSeconds, changedRows, statement, does } = session;
    return (
        <div className="what-is-lost">
            <p>
                It belongs to {whoIs(session)}, on {server}.
                {transactionSeconds !== undefined
                    && ` Its transaction, open for ${shownSeconds(transactionSeconds)}, will be rolled back${changedRows ? `: ${counted(changedRows, "changed row")}` : ""}.`}
            </p>
            {blocks > 0 && (
                <p>
                    {counted(blocks, "session")} {blocks === 1 ? "is" : "are"} waiting behind it.
                </p>
            )}
            {statement !== "" && (
                <>
                    <p>{does === "sleeps" ? "Its last statement:" : "It is running:"}</p>
                    <pre className="sql-box">
                        <SqlText text={statement} />
                    </pre>
                </>
            )}
        </div>
    );
}

/** Asks first, since what the session was doing can't be restored. */
export async function endSession(server: BrowsedServer, serverName: string, row: SessionRow, what: "session" | "statement"): Promise<void> {
    const name = nameOf(row.session);
    const isWhole = what === "session";
    const choice = await ask({
        title: isWhole ? `End ${name.toLowerCase()}?` : `Cancel the statement of ${name.toLowerCase()}?`,
        text: isWhole ? (
            <WhatIsLost row={row} server={serverName} />
        ) : (
            <>
                <p>
                    It belongs to {whoIs(row.session)}, on {serverName}. The session stays open, and so does a transaction that was already
                    open.
                </p>
                <pre className="sql-box">
                    <SqlText text={row.session.statement} />
                </pre>
            </>
        ),
        stay: isWhole ? "Keep it" : "Let it run",
        choices: [{ id: "end", label: isWhole ? `End ${name.toLowerCase()}` : "Cancel the statement", kind: "danger" }],
    });
    // There is only one choice, so any answer means yes.
    if (!choice) {
        return;
    }
    // Taken from the row that the question showed, even if a newer list has been read while it was
    // open.
    const { id, started, statement } = row.session;
    try {
        // The caller may pass its whole tab state as the server; `serverOf` keeps only the
        // connection and the database.
        const ended = await sessionBrowser.end(serverOf(server), { id, started, statement }, what);
        // A refusal is an answer, not an error. If it names a statement that would grant the
        // right, the message offers to copy it.
        if (ended.is === "refused") {
            const { text, grant } = ended;
            tell(`${name} continues. ${text}`, {
                failed: true,
                ...(grant && {
                    action: { label: "Copy the statement that grants it", run: () => void navigator.clipboard.writeText(grant) },
                }),
            });
        } else {
            // One entry for each answer other than a refusal, which was handled above.
            const words = {
                ended: isWhole ? "has ended." : "has been cancelled.",
                ending: "is ending. It keeps its locks until all its changes have been rolled back.",
                gone: "had already ended.",
            };
            tell(`${isWhole ? name : `The statement of ${name.toLowerCase()}`} ${words[ended.is]}`);
        }
    } catch (error) {
        // Told here and not thrown, so the list is still read below.
        tell(`${name} could not be ended: ${(error as Error).message}`, { failed: true });
    }
    // Also after a refusal or an error, as the session may have changed meanwhile. If a reading is
    // already under way, `readSessions` starts another one after it.
    await readSessions(server, false);
}
