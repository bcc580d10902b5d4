/*
 * Shows the sessions of one server and lets the user find, inspect and end them. The page draws
 * the bar and keeps the list being read; the content takes the latest list from the shared store,
 * arranges it as rows, filters them for the table and hands the chosen one to the panel. The
 * place, the filter, the choice and whether to follow live in the tab's state, so each change
 * replaces that state as a whole. The headline and the counts come from the unfiltered rows.
 */
import { useEffect, useMemo, type ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { browsedEngines, type LackingRight } from "../../backend/session-browser/sessionTypes.ts";
import { engines } from "../../language/engines.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { useSilence } from "../backend/useSilence.ts";
import { CommandButton } from "../pieces/buttons.tsx";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { openMenu } from "../pieces/menus.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { counted, shownSecond } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { keepFree } from "../pieces/toasts.tsx";
import { blockingRows, type SessionRow } from "./blockingRows.ts";
import { endSession } from "./endSession.tsx";
import { pace, readSessions, serverKey, serverOf, sessionBrowser, useSessionList, useSessionsRead } from "./sessionLists.ts";
import { SessionPanel, showPlan } from "./SessionPanel.tsx";
import { SessionTable } from "./SessionTable.tsx";
import type { SessionsState } from "./sessionsTab.tsx";
import { nameOf, whatMatters, whoIs } from "./sessionWords.ts";
import "./sessions.css";

/**
 * Shows the statement that would grant the missing right. The text asks for a refresh because the
 * regular readings pass false for `isAsked`, and `readSessions` then doesn't ask for the new
 * session in which the right takes effect.
 */
function Lacking({ lacks: { grant } }: { lacks: LackingRight }): ReactNode {
    return (
        <div className="session-lack selectable">
            <Icon name="warning" />
            <div>
                <p>Someone with the right can run this; then refresh:</p>
                <pre>{grant}</pre>
            </div>
            <button type="button" className="plain-button" onClick={() => void navigator.clipboard.writeText(grant)}>
                Copy the statement
            </button>
        </div>
    );
}

/** The headline never claims that everything is fine if the login can't see it. */
function headline(rows: readonly SessionRow[], lacks: LackingRight | undefined): ReturnType<typeof whatMatters> {
    // Worked out from the visible rows alone, so it may miss what the login can't see.
    const known = whatMatters(rows);
    if (!lacks) {
        return known;
    }
    // If waits are hidden, both sentences are replaced, since the rows prove nothing about
    // blocking. Otherwise the first sentence stays. The note on the missing right is added to the
    // second one if some session is waiting, and takes its place if none is.
    return lacks.hidesWaits
        ? { first: lacks.text, more: "Whether one session blocks others can't be seen from here." }
        : { first: known.first, more: rows.some(({ session }) => session.does === "waits") ? `${known.more} ${lacks.text}` : lacks.text };
}

/**
 * The words must already be in lower case. Each one has to occur, but they may be in different
 * fields: "bob orders" finds a session of bob whose statement mentions orders.
 */
const holds = ({ session, wait }: SessionRow, words: string[]): boolean => {
    // The spaces between the fields keep a word from matching across two of them: id "12" followed
    // by a name "3x" isn't found by "123".
    const text = [session.id, whoIs(session), session.database, session.statement, wait?.object ?? "", session.waitsFor ?? ""]
        .join(" ")
        .toLowerCase();
    return words.every((word) => text.includes(word));
};

/**
 * The hooks all stand before the early return for a missing list, because React needs them in the
 * same order at every render. A new hook belongs up there too.
 */
function Content({ state, setState, connection }: TabProps<SessionsState> & { connection: SavedConnection }): ReactNode {
    // A list and a failure can come together: a failed reading keeps the list before it.
    const { list, failure, at } = useSessionList(state);
    // Arranged again only for a new list, not for each letter typed into the filter.
    const rows = useMemo(() => (list ? blockingRows(list.sessions, list.waits) : []), [list]);
    // "  Foo  bar " gives "foo" and "bar". Dropping empty parts matters for an empty filter too,
    // which would otherwise give one empty word instead of none.
    const words = state.filter.toLowerCase().split(/\s+/).filter(Boolean);
    // A row keeps its level when the filter hides the session above it, so a match may be indented
    // with nothing over it.
    const shown = words.length === 0 ? rows : rows.filter((row) => holds(row, words));
    const { chosen } = state;
    // Both must match, so a later session with the same id doesn't inherit the choice.
    const isChosen = ({ session }: SessionRow): boolean => session.id === chosen?.id && session.started === chosen.started;
    // Only the id and the start are kept, since each new list comes with new row objects.
    const choose = ({ session: { id, started } }: SessionRow): void => setState({ ...state, chosen: { id, started } });
    // A session that is only waiting must not look like the culprit.
    const head = rows[0]?.session.does === "waits" && rows[0].blocks === 0 ? undefined : rows[0];
    useEffect(() => {
        // The first row may be a different session after the next reading. Choosing one now keeps the buttons from changing their meaning.
        if (!chosen && head) {
            // If the list is empty or its first row is only waiting, nothing is chosen yet, and a
            // later list with a suitable first row brings the effect back here.
            choose(head);
        }
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- once, with the first list
    }, [!chosen && head]);
    // The last argument turns false when the list isn't followed or a reading has failed; a
    // failure has its own message below.
    const silentSince = useSilence(
        () => sessionBrowser.ping(serverOf(state)),
        () => readSessions(state, false),
        serverKey(state),
        state.isFollowed && failure === undefined,
    );
    // False or undefined-free text isn't needed here: without silence this is false, and the
    // places that use it fall back to their usual words.
    const silence = silentSince !== undefined && `${connection.name} hasn't answered since ${shownSecond(silentSince)}.`;
    if (!list) {
        // Without any list, a failure takes up the whole content. Once there is a list, a failure
        // only changes the headline and the old rows stay.
        return failure === undefined ? (
            <p className="opening muted" role="status">
                <Ring /> {silence || `Asking ${connection.name}`}
            </p>
        ) : (
            <FailedNotice why={failure}>
                <CommandButton command="readSessions" icon="refresh" kind="next">
                    Try again
                </CommandButton>
            </FailedNotice>
        );
    }
    const { first, more } = headline(rows, list.lacks);
    // Belongs to the list, so it stays the same when later readings fail, unlike `at`, which is
    // set when any reading ends.
    const readAt = shownSecond(list.at);
    const waiting = rows.filter(({ session }) => session.does === "waits").length;
    // Searched in all rows, not in the filtered ones: the panel stays open while the filter hides
    // its row. Undefined with a choice set means that the session is no longer in the list.
    const row = rows.find(isChosen);
    const end = (ended: SessionRow): void => {
        // The Delete key gets here without passing the menu, so the two conditions that the menu
        // shows as reasons are tested here again.
        if (ended.session.stays === undefined && !connection.readOnly) {
            void endSession(state, connection.name, ended, "session");
        }
    };
    // Silence counts only while there is no failure, so a failed reading always has the last of
    // the three headlines.
    return (
        <>
            {failure === undefined && silence ? (
                <h1 className="sentence selectable" role="alert">
                    <span className="failed">
                        <Icon name="failed" /> {silence}
                    </span>
                    <small className="muted">The list is as it was at {readAt}.</small>
                </h1>
            ) : failure === undefined ? (
                <h1 className="sentence selectable">
                    {first}
                    <small className="muted">{more}</small>
                </h1>
            ) : (
                <h1 className="sentence selectable" role="alert">
                    <span className="failed">
                        <Icon name="failed" /> Nothing has been read from {connection.name} since {readAt}.
                    </span>
                    <small className="muted">{failure} The list is as it was then.</small>
                </h1>
            )}
            {list.lacks && <Lacking lacks={list.lacks} />}
            <div className="session-content" data-region="content">
                <SessionTable
                    rows={shown}
                    chosen={shown.findIndex(isChosen)}
                    choose={choose}
                    end={end}
                    offer={(event, of) =>
                        openMenu(event, [
                            {
                                label: "Copy its statement",
                                icon: "copy",
                                // The full text with its line breaks, while the table shows it
                                // with white space folded. `of` is the row under the pointer.
                                run: () => void navigator.clipboard.writeText(of.session.statement),
                            },
                            browsedEngines[connection.engine]!.givesPlan
                                && of.session.does !== "sleeps" && {
                                    label: "Show its plan",
                                    icon: "plan",
                                    // Not offered for a sleeping session. The engine lookup above
                                    // can't be undefined, because the page shows this content only
                                    // for engines that have an entry.
                                    run: () => void showPlan(state, of),
                                },
                            null,
                            {
                                label: `End ${nameOf(of.session).toLowerCase()}…`,
                                icon: "delete",
                                keys: "Del",
                                ...(connection.readOnly && { why: "read only" }),
                                ...(of.session.stays !== undefined && { why: "can't be ended" }),
                                // If both reasons apply, "can't be ended" is shown, since it is
                                // spread last.
                                run: () => end(of),
                            },
                        ])
                    }
                />
                {shown.length === 0 && <p className="side-hint">No session matches "{state.filter}".</p>}
            </div>
            {row ? (
                <SessionPanel connection={connection} server={state} row={row} at={at} />
            ) : (
                chosen && (
                    <section ref={keepFree} className="panel" data-region="panel" aria-label="Selected session">
                        <div className="panel-head">
                            <h2>Session {chosen.id} has ended</h2>
                        </div>
                        <div className="session-details" />
                    </section>
                )
            )}
            <footer className="script-status">
                <span>
                    {counted(rows.length, "session")}, {waiting === 0 ? "none waiting" : `${waiting} waiting`}
                </span>
                <span className="status-position">Read at {readAt} by the server's clock, in your time zone</span>
            </footer>
        </>
    );
}

/**
 * The reading is started here and not in the content, which is absent without a browsable
 * connection. The hook is still called then, with false, and sets no timer.
 */
export default function SessionsPage(props: TabProps<SessionsState>): ReactNode {
    const { state, setState } = props;
    const connection = useConnection(state.connection);
    const isBrowsed = connection !== undefined && browsedEngines[connection.engine] !== undefined;
    // With following switched off, a server without a list is still read once. With it on, the
    // next reading is due 5 s after the last one ended.
    useSessionsRead(state, state.isFollowed, isBrowsed);
    // Another place clears the choice, which belongs to the old server, so that the content can
    // choose the first row of the new list. The filter is kept.
    return (
        <div className="sessions-page">
            <div className="bar" data-region="bar">
                <PlaceButton
                    place={state}
                    hint="Show another server's sessions"
                    choose={({ connection: id, database }) => setState({ ...state, connection: id, database, chosen: undefined })}
                />
                <label className="search">
                    <Icon name="search" />
                    <input
                        type="search"
                        placeholder="Find a session"
                        aria-label="Find a session"
                        value={state.filter}
                        onChange={({ target }) => setState({ ...state, filter: target.value })}
                    />
                </label>
                <span className="push" />
                <label className="check">
                    <input
                        type="checkbox"
                        checked={state.isFollowed}
                        onChange={({ target }) => setState({ ...state, isFollowed: target.checked })}
                    />
                    Refresh every {pace / 1000} s
                </label>
                <CommandButton command="readSessions" icon="refresh" />
            </div>
            {isBrowsed ? (
                <Content {...props} connection={connection} />
            ) : (
                <p className="notice" data-region="content">
                    {connection
                        ? `Sessions can't be shown for ${engines[connection.engine].name}.`
                        : "This tab's connection is gone. Choose another one above."}
                </p>
            )}
        </div>
    );
}
