/*
 * Shows the session selected in the list with its statement and locks, and offers to copy the
 * statement, open its plan, cancel it or end the session. The row holds what was known when the
 * list was read, and the details are requested separately and fill in the rest when they arrive.
 * The engine and the session's activity decide which buttons appear, while a reason against
 * stopping it disables those that would do so.
 */
import type { ReactNode } from "react";
import type { BrowsedServer } from "../../backend/session-browser/requests.ts";
import { browsedEngines, type SessionDetails } from "../../backend/session-browser/sessionTypes.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { Icon } from "../pieces/Icon.tsx";
import { keepFree, tell } from "../pieces/toasts.tsx";
import { openPlans } from "../plan/planStore.ts";
import { SqlText } from "../tables/SqlText.tsx";
import { opensLater } from "../workspace/openLater.ts";
import type { SessionRow } from "./blockingRows.ts";
import { endSession } from "./endSession.tsx";
import { serverOf, sessionBrowser, useDetails } from "./sessionLists.ts";
import { nameOf, shownSeconds, whoIs } from "./sessionWords.ts";

/**
 * Requests the plan for the session as it was listed and opens it in the plan view, labelled as
 * estimated. The statement shown with it is the one from the list, even if the details have
 * brought another. If the request or the opening fails, a toast tells why and no error reaches the
 * caller.
 */
export async function showPlan(server: BrowsedServer, { session }: SessionRow): Promise<void> {
    const { id, started, statement } = session;
    // Called before the request, while the click is being handled. The function it returns is used
    // only once the plan has arrived.
    const openNow = opensLater();
    try {
        // The start time goes with the id, because a server can give the id of an ended session to
        // a new one.
        const raw = await sessionBrowser.plan(serverOf(server), { id, started });
        const { connection } = server;
        openNow(() => openPlans([{ raw, sql: statement }], { source: nameOf(session), origin: "estimated", connection, at: Date.now() }));
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}

/**
 * Shows nothing until the details are there, so "It has no locks." can't appear before that is
 * known. A note from the details replaces that sentence, but it can also stand below a list of
 * locks.
 */
function Locks({ details }: { details: SessionDetails | undefined }): ReactNode {
    if (!details) {
        return null;
    }
    const { locks, locksNote } = details;
    return (
        <>
            {locks.length > 0 && (
                <dl className="facts">
                    {locks.map(({ object, held, isWaiting }) => (
                        <div key={`${object} ${held} ${isWaiting}`}>
                            <dt>{object}</dt>
                            <dd>{isWaiting ? `${held}, not granted yet` : held}</dd>
                        </div>
                    ))}
                </dl>
            )}
            {locksNote !== undefined ? (
                <p className="muted">{locksNote}</p>
            ) : (
                locks.length === 0 && <p className="muted">It has no locks.</p>
            )}
        </>
    );
}

interface Props {
    connection: SavedConnection;
    server: BrowsedServer;
    row: SessionRow;
    /** When the list was read, in milliseconds since 1970. */
    at: number;
}

/**
 * If the details can't be read, their failure takes the place of the locks only. The statement
 * from the list and the buttons stay usable.
 */
export function SessionPanel({ connection, server, row, at }: Props): ReactNode {
    const { session } = row;
    const { does, stays } = session;
    const { details, failure } = useDetails(server, session, at);
    // An engine that isn't in the table gets neither the plan button nor the one that cancels a
    // statement.
    const { givesPlan = false, stopsStatement = false } = browsedEngines[connection.engine] ?? {};
    // An empty statement in the details falls back to the one from the list, which is why this
    // uses `||` and not `??`. For a "hidden" session the details aren't consulted. If both are
    // empty, copying is disabled.
    const statement = (does !== "hidden" && details?.statement) || session.statement;
    // A session with `stays` set doesn't count as working, whatever it does. Its plan and cancel
    // buttons are then missing, while the button that ends it remains, disabled, to show the
    // reason.
    const isWorking = (does === "runs" || does === "waits") && stays === undefined;
    // The session's own reason goes before that of the connection. The same text disables the
    // buttons and is their hint, so a disabled button can explain itself.
    const whyNot = stays ?? (connection.readOnly ? "This connection is read-only." : undefined);
    const end = (what: "session" | "statement"): void => void endSession(server, connection.name, row, what);
    return (
        <section ref={keepFree} className="panel" data-region="panel" aria-label="Selected session">
            <div className="panel-head">
                <h2>{nameOf(session)}</h2>
                <small>
                    {[
                        whoIs(session),
                        session.database,
                        session.transactionSeconds !== undefined && `transaction open for ${shownSeconds(session.transactionSeconds)}`,
                    ]
                        .filter(Boolean)
                        .join(", ")}
                </small>
                <span className="push" />
                <button
                    type="button"
                    className="quiet-button"
                    disabled={statement === ""}
                    data-hint="Copy the statement"
                    onClick={() => void navigator.clipboard.writeText(statement)}
                >
                    <Icon name="copy" />
                    <span>Copy</span>
                </button>
                {givesPlan && isWorking && (
                    <button type="button" className="quiet-button" onClick={() => void showPlan(server, row)}>
                        <Icon name="plan" />
                        <span>Plan</span>
                    </button>
                )}
                {stopsStatement && isWorking && (
                    <button
                        type="button"
                        className="plain-button"
                        disabled={whyNot !== undefined}
                        data-hint={whyNot}
                        onClick={() => end("statement")}
                    >
                        Cancel its statement…
                    </button>
                )}
                <button
                    type="button"
                    className="plain-button"
                    disabled={whyNot !== undefined}
                    data-hint={whyNot}
                    onClick={() => end("session")}
                >
                    End {nameOf(session).toLowerCase()}…
                </button>
            </div>
            <div className="session-details selectable">
                <div>
                    <h3>{does === "sleeps" ? "Last statement" : "Statement"}</h3>
                    {statement === "" ? (
                        <p className="muted">The server doesn't say.</p>
                    ) : (
                        <pre className="sql-box">
                            <SqlText text={statement} />
                        </pre>
                    )}
                </div>
                <div>
                    <h3>Locks</h3>
                    {failure === undefined ? <Locks details={details} /> : <p className="failed">{failure}</p>}
                </div>
            </div>
        </section>
    );
}
