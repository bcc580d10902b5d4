/*
 * Shows the record of what the assistant did and follows it live. The tab's state holds the
 * filter, the search words and the chosen entry; RecordPage passes it with a count to useCalls,
 * whose subscription delivers the calls found. Calls draws them as a headline, a table and, for
 * the chosen entry, a CallPanel. Changing the filter, words or count starts a new subscription,
 * while choosing an entry doesn't.
 */
import { useEffect, useId, useState, type ReactNode } from "react";
import type { FoundCalls, RecordedCall, RecordSearch } from "../../backend/mcp-audit/activity.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { openScript } from "../objectTree/openObject.ts";
import { CommandButton } from "../pieces/buttons.tsx";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { ListTable, type ListColumn } from "../pieces/ListTable.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { SqlText } from "../tables/SqlText.tsx";
import type { TabProps } from "../tabs/tabKind.ts";
import { useFirstFocus } from "../workspace/useFirstFocus.ts";
import { keepFree } from "../pieces/toasts.tsx";
import { mcpServerRequests, useMcpServer } from "./mcpServer.ts";
import type { RecordState } from "./recordTab.tsx";
import { allowedOf, clockOf, headline, outcomeOf, titleOf, whenOf } from "./recordWords.ts";
import "./assistant.css";

/**
 * The satisfies clause makes the compiler demand a label for each value of the filter, and the
 * order here is the order of the buttons.
 */
const kinds = { all: "All", changes: "Changes", refused: "Refused" } as const satisfies Record<RecordSearch["only"], string>;
/** The number of calls shown at first. */
const firstCount = 200;

/**
 * Outcome looks its sign up by what outcomeOf returns, so refused is listed although it has no
 * sign.
 */
const signs = {
    done: <Icon name="done" />,
    failed: <Icon name="failed" />,
    running: <Ring />,
    refused: undefined,
};

function Outcome({ call }: { call: RecordedCall }): ReactNode {
    const { is, text } = outcomeOf(call);
    return (
        <span className="call-outcome" data-is={is}>
            {signs[is]}
            {text}
        </span>
    );
}

/**
 * Cuts before it collapses white space, so a huge statement costs no more than 300 characters of
 * work per row. A line break with an indent becomes one space: "select 1", a break, two spaces and
 * "from t" give "select 1 from t".
 */
const oneLine = (text: string): string => text.slice(0, 300).replaceAll(/\s+/g, " ").trim();

/**
 * A call without text is shown by its tool, with spaces for underscores. SqlCode is declared
 * further down, which works because show runs at drawing time, after the module has been
 * evaluated.
 */
const columns: readonly ListColumn<RecordedCall>[] = [
    { title: "When", show: ({ at }) => whenOf(at) },
    { title: "Who", isRare: true, show: ({ client }) => client },
    { title: "Where", show: ({ place }) => place?.name },
    { title: "What", is: "fills", show: ({ text, tool }) => (text ? <SqlCode text={oneLine(text)} /> : tool.replaceAll("_", " ")) },
    { title: "Allowed", isRare: true, show: allowedOf },
    { title: "Outcome", show: (call) => <Outcome call={call} /> },
];

const SqlCode = ({ text }: { text: string }): ReactNode => (
    <code>
        <SqlText text={text} />
    </code>
);

/** Follows the record while the page is visible. The previous result stays until there is a newer one. */
function useCalls({ only, words }: RecordState, count: number): { found?: FoundCalls; failure?: string } {
    // A new part replaces the whole object and thereby clears an earlier failure. A failure keeps
    // the last result, so the table stays and the reason appears in the footer.
    const [state, setState] = useState<{ found?: FoundCalls; failure?: string }>({});
    // Depends on the single fields and not on the state object, which is replaced when an entry is
    // chosen and would then restart the subscription.
    useEffect(() => {
        const following = mcpServerRequests.record({ only, words, count }).onPart((found) => setState({ found }));
        // Set before cancel in the cleanup, so that a late rejection from a subscription that is
        // no longer wanted doesn't put a failure into the state of its successor.
        let isOver = false;
        following.catch((error: Error) => !isOver && setState(({ found }) => ({ found, failure: error.message })));
        return () => {
            isOver = true;
            following.cancel();
        };
    }, [only, words, count]);
    return state;
}

/** The text of a call and its result. */
function CallPanel({ call }: { call: RecordedCall }): ReactNode {
    const { text, place, engine, database, tool, client, at, took, asked, allowed } = call;
    // Undefined for a call without an engine or whose connection isn't found. The button is drawn
    // only with an engine, so there it means a missing connection; the button is disabled then,
    // which is why onClick may assert that there is one.
    const connection = engine && connectionOf(place?.id);
    const keepsValues = useMcpServer(({ server }) => server?.keepsValues);
    // For a finished call, at is the time it ended, so the start is at minus took: 10000 and 2500
    // give 7500. For a call that has begun but not ended, at is the start itself. Without took,
    // start and end coincide.
    const began = call.outcome === "begun" ? at : at - (took ?? 0);
    return (
        <section ref={keepFree} className="panel" data-region="panel" aria-label="The chosen entry">
            <div className="panel-head">
                <h2>{titleOf(call)}</h2>
                <span className="push" />
                {text && engine && (
                    <button
                        type="button"
                        className="plain-button"
                        disabled={!connection}
                        data-hint={connection ? undefined : "Its connection is gone"}
                        onClick={() => openScript({ connection: connection!, database }, text)}
                    >
                        Open in a script
                    </button>
                )}
            </div>
            <div className="call-details selectable">
                <div>
                    {text ? (
                        <pre className="sql-box">
                            <SqlText text={text} />
                        </pre>
                    ) : (
                        <p className="muted">It ran no SQL.</p>
                    )}
                    {text?.includes("…") && !keepsValues && <small>Texts and numbers aren't kept: … replaces each of them.</small>}
                </div>
                <dl className="facts">
                    <dt>By</dt>
                    <dd>
                        {client}, with {tool}
                    </dd>
                    {database !== undefined && (
                        <>
                            <dt>Database</dt>
                            <dd>{database}</dd>
                        </>
                    )}
                    {asked !== undefined && (
                        <>
                            <dt>Asked</dt>
                            <dd>{clockOf(asked)}</dd>
                        </>
                    )}
                    {allowed === "by the user" && (
                        <>
                            <dt>Allowed</dt>
                            <dd>{clockOf(began)}, by you in this window</dd>
                        </>
                    )}
                    <dt>{call.outcome === "begun" ? "Since then" : "Ended"}</dt>
                    <dd>
                        {call.outcome !== "begun" && `${clockOf(at)}, `}
                        <Outcome call={call} />
                    </dd>
                </dl>
            </div>
        </section>
    );
}

function Calls({ state, setState, found, more }: TabProps<RecordState> & { found: FoundCalls; more: () => void }): ReactNode {
    const { calls, hasMore, today } = found;
    // The sentence is made from today, which arrives beside the calls that fill the table.
    const { first, more: rest } = headline(today);
    // The id is kept instead of a row number, since rows can shift while the record is followed.
    // The result is -1 if nothing is chosen or the entry isn't among the loaded calls; the panel
    // is hidden then, and returns if the entry turns up again.
    const at = calls.findIndex(({ id }) => id === state.chosen);
    // Words of spaces alone don't count as a search. This decides whether an empty table is
    // explained as no match or as an empty record.
    const isSearched = state.only !== "all" || state.words.trim() !== "";
    return (
        <>
            <h1 className="sentence selectable">
                {first}
                <small className="muted">{rest}</small>
            </h1>
            <div className="record-calls" data-region="content">
                {calls.length > 0 ? (
                    <ListTable
                        label="What the assistant did"
                        isFirst
                        columns={columns}
                        rows={calls}
                        chosen={at}
                        choose={({ id }) => setState({ ...state, chosen: id })}
                    />
                ) : (
                    <p className="notice muted">
                        {isSearched ? "No entry matches." : "The assistant has done nothing yet. Whatever it does will appear here."}
                    </p>
                )}
                {hasMore && (
                    <p className="record-more">
                        <button type="button" className="plain-button" onClick={more}>
                            Show older entries
                        </button>
                    </p>
                )}
            </div>
            {at >= 0 && <CallPanel call={calls[at]!} />}
        </>
    );
}

export default function RecordPage(props: TabProps<RecordState>): ReactNode {
    // Edits spread the old state, so the other fields, the chosen entry included, survive a change
    // of filter or words.
    const { state, setState } = props;
    const own = useFirstFocus<HTMLDivElement>();
    // Doubled by the button for older entries: 200, 400, 800. The larger count stays when the
    // filter or the words change, because nothing resets it.
    const [count, setCount] = useState(firstCount);
    // Leads to three cases below: a result is drawn even beside a failure, neither of them means
    // that the first answer is still awaited, and a failure alone takes the place of the table.
    const { found, failure } = useCalls(state, count);
    const keepsValues = useMcpServer(({ server }) => server?.keepsValues);
    const group = useId();
    return (
        <div ref={own} className="record-page">
            <div className="bar" data-region="bar">
                <div className="segments" role="radiogroup" aria-label="What">
                    {Object.entries(kinds).map(([only, words]) => (
                        <label key={only}>
                            <input
                                type="radio"
                                name={group}
                                checked={only === state.only}
                                onChange={() => setState({ ...state, only: only as RecordSearch["only"] })}
                            />
                            {words}
                        </label>
                    ))}
                </div>
                <span className="gap" />
                <label className="search">
                    <Icon name="search" />
                    <input
                        type="search"
                        placeholder="Find in the record"
                        aria-label="Find in the record"
                        value={state.words}
                        onChange={({ target }) => setState({ ...state, words: target.value })}
                    />
                </label>
                <span className="push" />
                <CommandButton command="assistant" icon="settings" />
            </div>
            {found ? (
                <Calls {...props} found={found} more={() => setCount(count * 2)} />
            ) : failure === undefined ? (
                <p className="opening muted" role="status">
                    <Ring /> Reading the record
                </p>
            ) : (
                <FailedNotice why={failure} />
            )}
            <footer className="script-status">
                <span>{keepsValues ? "Contains complete statements, but no rows" : "Contains no passwords, parameters or rows"}</span>
                {found && failure !== undefined && <span className="failed">Can't be refreshed: {failure}</span>}
                <span className="status-position">Times in {Intl.DateTimeFormat().resolvedOptions().timeZone}</span>
            </footer>
        </div>
    );
}
