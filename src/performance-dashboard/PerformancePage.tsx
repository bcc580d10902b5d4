/*
 * Shows the performance of one server: a finding, charts, expensive statements and table sizes.
 * PerformancePage finds the connection and draws the bar; Content takes what has been read from
 * the performance store and asks the store to follow the server while the page is visible and not
 * paused. The tab's state holds the choices (minutes, period, paused), while the readings live in
 * the store under the connection's id. Chart times follow the server's clock, so the right edge is
 * the last reading and not this computer's present.
 */
import { useEffect, useId, useState, type ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { figures, type Figure, type FigureId, type SeriesId } from "../../backend/performance-dashboard/figures.ts";
import type { DearStatement } from "../../backend/performance-dashboard/requests.ts";
import { ConnectionLabel } from "../connections/ConnectionLabel.tsx";
import { useConnection } from "../connections/connectionStore.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { shownSecond } from "../pieces/shownTimes.ts";
import { Ring } from "../pieces/Signs.tsx";
import { openSessions } from "../session-browser/sessionsTab.tsx";
import type { TabProps } from "../tabs/tabKind.ts";
import { keepFree } from "../pieces/toasts.tsx";
import { FigureCharts } from "./FigureCharts.tsx";
import { findingOf } from "./findings.ts";
import { followServer, readServerNow, useServer } from "./performanceStore.ts";
import type { PerformanceState } from "./performanceTab.tsx";
import { ProblemNotes } from "./ProblemNotes.tsx";
import { SizeTable } from "./SizeTable.tsx";
import { showPlan } from "./statementPlan.ts";
import { StatementTable } from "./StatementTable.tsx";
import { spanText } from "./values.ts";
import "./performance.css";

/** The shortest period (ms) that the charts show. */
const shortest = 300_000;

/** Whether the page is visible. A hidden page doesn't query the server. */
function useIsSeen(): boolean {
    const [isSeen, setSeen] = useState(document.visibilityState === "visible");
    useEffect(() => {
        // Reads the state afresh on each event, so a missed change can't leave it inverted.
        const look = (): void => setSeen(document.visibilityState === "visible");
        // The visibility may have changed between the first render and this effect, before the
        // listener was there to notice.
        look();
        document.addEventListener("visibilitychange", look);
        return () => document.removeEventListener("visibilitychange", look);
    }, []);
    return isSeen;
}

/**
 * The panel for the statement selected in the table. It keeps no state of its own: closing it
 * clears the selection in Content, which then stops rendering it.
 */
function ChosenStatement({
    connection,
    statement,
    close,
}: {
    connection: SavedConnection;
    statement: DearStatement;
    close: () => void;
}): ReactNode {
    return (
        <section ref={keepFree} className="panel" data-region="panel" aria-label="Selected statement">
            <div className="panel-head">
                <h2>Statement</h2>
                {statement.database !== undefined && <small>in {statement.database}</small>}
                <span className="push" />
                <IconButton icon="copy" label="Copy the statement" onClick={() => void navigator.clipboard.writeText(statement.text)} />
                <button type="button" className="plain-button" onClick={() => void showPlan(connection, statement)}>
                    Show its plan
                </button>
                <IconButton icon="close" label="Hide the statement" onClick={close} />
            </div>
            <pre className="sql-box">{statement.text}</pre>
        </section>
    );
}

/**
 * Rendered only with an existing connection, so its hooks can rely on one. What is shown depends
 * on two values: `failure` brings up the notice with the button, and `readAt` decides between the
 * waiting text and the figures. Both can be set, and then the old figures stay visible below the
 * notice.
 */
function Content({ state, setState, connection }: TabProps<PerformanceState> & { connection: SavedConnection }): ReactNode {
    const seen = useServer(connection.id);
    // Before the first answer most of these are undefined. The empty defaults let the code below
    // loop over points and problems without checks, and a silentSince of 0 stands for "not
    // silent".
    const { server, points = {}, problems = {}, dearest, sizes, readAt, failure, outage, attempts, isTrying, silentSince = 0 } = seen;
    const [chosen, setChosen] = useState<string>();
    const isSeen = useIsSeen();
    // Reading needs both: a visible page and a ticked checkbox.
    const isRead = isSeen && !state.isPaused;
    // An edited connection may lead to another server.
    const saved = JSON.stringify(connection);
    // The effect returns what followServer returns, so React uses that as the cleanup when reading
    // pauses, the page is hidden or the tab closes. `saved` and `attempts` aren't used inside;
    // they are listed so that a change in either starts the following anew. Comparing the
    // connection as text avoids a restart when only the object is new.
    useEffect(() => (isRead ? followServer(connection.id) : undefined), [connection.id, saved, isRead, attempts]);
    // While the page isn't read there is no next try, so a pending timer is cleared and a hidden
    // or paused page doesn't reconnect by itself.
    const nextTry = isRead ? outage?.nextTry : undefined;
    useEffect(() => {
        // nextTry is a moment on this computer's clock: 4,000 ms ahead gives a timer of 4,000 ms.
        // If the moment has passed, the delay is negative and the timer fires as soon as possible.
        const trying = nextTry !== undefined && setTimeout(() => readServerNow(connection.id), nextTry - Date.now());
        // `trying` is false if no timer was set, and clearTimeout ignores undefined.
        return () => clearTimeout(trying || undefined);
    }, [connection.id, nextTry]);

    // An engine without figures gives an empty list.
    const all = Object.entries(figures[connection.engine] ?? {}) as [FigureId, Figure][];
    const drawn = all.filter(([id, { series, isRare = false }]) => {
        const hasPoints = Object.keys(series).some((line) => points[line as SeriesId]?.length);
        // A figure with points is drawn even if it now has a problem. Without points it is drawn
        // empty, unless it is rare or a problem explains why it is missing; ProblemNotes lists the
        // latter.
        return hasPoints || (!isRare && !problems[id]);
    });
    // False or a sentence, so it serves both as a condition and as the text. A failure takes
    // precedence, since its notice already says that the server can't be reached.
    const silence = failure === undefined && silentSince > 0 && `${connection.name} hasn't answered since ${shownSecond(silentSince)}.`;
    // Shown beside a failure or a silence, to make clear that the figures below are old.
    const asOf = readAt !== undefined && `The figures are as they were at ${shownSecond(readAt)} by the server's clock.`;
    // A finding describes the server as it is now, so there is none while the readings are out of
    // date. When there is one, a problem with the same text is filtered out below, so that the
    // sentence doesn't appear twice.
    const finding = failure === undefined && !silence ? findingOf(seen) : undefined;
    // The 0 is only a placeholder: the charts aren't rendered until readAt is known.
    const to = readAt ?? 0;
    // If there are only a few readings so far, they still fill the full width.
    const oldest = Math.min(to - shortest, ...Object.values(points).map((line) => line[0]?.[0] ?? to));
    // With `to` at 10,000,000 and 60 minutes chosen, the limit is 6,400,000. If the oldest point
    // is at 9,400,000, the charts start there and show ten minutes. If it is at 9,900,000,
    // `oldest` is 9,700,000, because at least five minutes are shown. Hence `from` is always
    // earlier than `to`, which the charts need for their division.
    const shown = { from: Math.max(oldest, to - state.minutes * 60_000), to };
    // Looked up anew on each render, in the chosen period only. If a new reading or another period
    // lacks the statement, the panel disappears, but the id stays chosen and the panel returns
    // with it.
    const statement = dearest?.[state.period]?.statements.find(({ id }) => id === chosen);
    // Works on a paused page too, because it ticks the refresh checkbox again.
    const connectAgain = (): void => {
        // A paused page would never try to connect again.
        setState({ ...state, isPaused: false });
        // Asks for a reading at once instead of waiting for the next planned try.
        readServerNow(connection.id);
    };
    return (
        <>
            <div className="scroll performance-content" data-region="content" tabIndex={0} data-focus>
                {failure !== undefined && (
                    <div className="notice" role="alert">
                        <p className="failed">
                            <Icon name="failed" /> {failure}
                        </p>
                        {asOf && <p className="muted">{asOf}</p>}
                        <button type="button" className="push-button" disabled={isTrying} onClick={connectAgain}>
                            Connect again
                        </button>
                    </div>
                )}
                {readAt === undefined ? (
                    failure === undefined && (
                        <p className="opening muted" role="status">
                            {state.isPaused ? (
                                "Nothing has been read yet. Tick “Refresh every 5 s” above."
                            ) : (
                                <>
                                    <Ring /> {silence || `Waiting for ${connection.name} to answer`}
                                </>
                            )}
                        </p>
                    )
                ) : (
                    <>
                        {silence && (
                            <h1 className="sentence selectable" role="alert">
                                <span className="failed">
                                    <Icon name="failed" /> {silence}
                                </span>
                                <small className="muted">{asOf}</small>
                            </h1>
                        )}
                        {finding && (
                            <h1 className="sentence selectable">
                                {finding.sentence}
                                {finding.more !== undefined && (
                                    <small className="muted">
                                        {finding.more}{" "}
                                        {finding.isAboutSessions && (
                                            <button type="button" className="link" onClick={() => openSessions(connection)}>
                                                Show the sessions
                                            </button>
                                        )}
                                    </small>
                                )}
                            </h1>
                        )}
                        <ProblemNotes
                            problems={Object.fromEntries(Object.entries(problems).filter(([, { text }]) => text !== finding?.sentence))}
                            figures={figures[connection.engine]!}
                        />
                        <FigureCharts figures={drawn.map(([, figure]) => figure)} points={points} shown={shown} />
                        {dearest && !problems.dearest && (
                            <StatementTable
                                dearest={dearest}
                                period={state.period}
                                setPeriod={(period) => setState({ ...state, period })}
                                chosen={chosen}
                                choose={setChosen}
                                open={(statement) => void showPlan(connection, statement)}
                            />
                        )}
                        {sizes && <SizeTable connection={connection} sizes={sizes} />}
                    </>
                )}
            </div>
            {statement && <ChosenStatement connection={connection} statement={statement} close={() => setChosen(undefined)} />}
            <footer className="script-status">
                {server && (
                    <span>
                        {server.name}
                        {server.startedAt !== undefined && `, up for ${spanText(to - server.startedAt)}`}
                    </span>
                )}
                {readAt !== undefined && (
                    <span className="status-position" data-hint="By the server's clock, in the time zone of this computer">
                        Read at {shownSecond(readAt)}, server's clock
                    </span>
                )}
            </footer>
        </>
    );
}

/**
 * The bar stays usable when the connection is gone: the choices belong to the tab's state, and
 * only the content is replaced by a notice.
 */
export default function PerformancePage(props: TabProps<PerformanceState>): ReactNode {
    const { state, setState } = props;
    const connection = useConnection(state.connection);
    // Radio buttons with the same name exclude each other across the document. A name of its own
    // for each page keeps two open performance tabs from unticking each other's choice.
    const group = useId();
    return (
        <div className="performance-page">
            <div className="bar" data-region="bar">
                {connection && <ConnectionLabel connection={connection} />}
                <span className="gap" />
                <div className="segments" role="radiogroup" aria-label="How far back">
                    {([5, 60] as const).map((minutes) => (
                        <label key={minutes}>
                            <input
                                type="radio"
                                name={group}
                                checked={minutes === state.minutes}
                                onChange={() => setState({ ...state, minutes })}
                            />
                            {minutes === 60 ? "1 hour" : `${minutes} min`}
                        </label>
                    ))}
                </div>
                <span className="push" />
                <label className="check">
                    <input type="checkbox" checked={!state.isPaused} onChange={() => setState({ ...state, isPaused: !state.isPaused })} />
                    Refresh every 5 s
                </label>
            </div>
            {connection ? (
                <Content {...props} connection={connection} />
            ) : (
                <div className="notice" role="alert" data-region="content">
                    <p className="failed">
                        <Icon name="failed" /> This tab's connection is gone.
                    </p>
                </div>
            )}
        </div>
    );
}
