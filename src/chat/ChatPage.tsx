/*
 * Shows a conversation with the assistant: the place it is about, the log of entries and the box
 * for the next message. The draft and the place belong to the tab's state, while the entries come
 * from the chat store under the tab's id. Sending empties the draft and hands its text to the
 * store, whose updates then make the log grow. The log keeps to its end unless the user has
 * scrolled up or is working in a result page. Requests for approval aren't entries; they come from
 * a separate list and are shown after the entries.
 */
import { SeenSchemaLine } from "../ai-workspace/SeenSchemaLine.tsx";
import { memo, useCallback, useEffect, useLayoutEffect, useRef, type ReactNode } from "react";
import type { McpServerState } from "../../backend/mcp-server/requests.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { mcpServerRequests, showApproval, useMcpServer } from "../assistant/mcpServer.ts";
import { connectionRequests, useConnection } from "../connections/connectionStore.ts";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { CommandButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { Badge, Ring } from "../pieces/Signs.tsx";
import { tell } from "../pieces/toasts.tsx";
import { openTab } from "../stores/workspaceStore.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { useFirstFocus } from "../workspace/useFirstFocus.ts";
import { Answer } from "./Answer.tsx";
import { CallView } from "./CallView.tsx";
import "./chat.css";
import { loadConversation, sendMessage, stopAnswer, useConversation } from "./chatStore.ts";
import type { ChatState } from "./chatTab.tsx";
import type { Conversation, Entry } from "./conversation.ts";
import { useWaiting } from "./waiting.ts";

/**
 * Serves as the rejection handler of the requests on this page, so that a failure appears as a
 * message.
 */
const tellFailure = (error: Error): unknown => tell(error.message, { failed: true });

/**
 * Reading is the fallback: a connection set to "ask" that is itself read-only also ends up as
 * "Read only", because there is nothing to ask about.
 */
function accessOf({ assistant, readOnly }: SavedConnection): string {
    return assistant === undefined
        ? "Not open to the assistant"
        : assistant === "ask" && !readOnly
          ? "Reads; asks before it changes"
          : "Read only";
}

/** A server that is still starting counts as available, since its callers wait for it. */
const mayAnswer = ({ isOn, failure }: McpServerState): boolean => isOn && failure === undefined;

/** Explains why the assistant can't reach the databases, with a button that fixes it. */
function Need({ connection }: { connection: SavedConnection | undefined }): ReactNode {
    // This is null as long as the server's state isn't known. No complaint is shown then, which
    // avoids a warning that flashes up while the window starts.
    const server = useMcpServer((state) => state.server);
    // The server comes before the connection, as access to a connection is of no use without it.
    // Only one need is shown at a time.
    if (server && !mayAnswer(server)) {
        // Both cases send the same request. For a server that is on but has failed, switching it
        // on again is the new attempt.
        return (
            <p className="chat-need">
                <Icon name="warning" />
                <span>
                    {server.failure === undefined
                        ? "The assistant's server is off. Without it the assistant can't look at your databases."
                        : `The assistant's server isn't running. ${server.failure}`}
                </span>
                <button type="button" className="plain-button" onClick={() => mcpServerRequests.set({ isOn: true }).catch(tellFailure)}>
                    {server.failure === undefined ? "Switch it on" : "Try again"}
                </button>
            </p>
        );
    }
    // Without a chosen connection there is nothing to open, so nothing is shown. The button grants
    // "read" only, never the right to ask for changes.
    if (connection && connection.assistant === undefined) {
        return (
            <p className="chat-need">
                <Icon name="readOnly" />
                <span>
                    {connection.name} isn't open to the assistant. What it reads there is sent to the company behind the agent that answers.
                </span>
                <button
                    type="button"
                    className="plain-button"
                    onClick={() => connectionRequests.setAssistant(connection.id, "read").catch(tellFailure)}
                >
                    Let it read {connection.name}
                </button>
            </p>
        );
    }
    return null;
}

/** Not rendered again while another entry grows. */
const EntryView = memo(function EntryView({ entry, chat, isLatest }: { entry: Entry; chat: string; isLatest: boolean }): ReactNode {
    // An entry's kind decides its view. `isLatest` only matters to calls, but when it changes, the
    // other entries are rendered once more, too.
    switch (entry.kind) {
        case "question":
            return <p className="question selectable">{entry.text}</p>;
        case "answer":
            return <Answer text={entry.text} chat={chat} />;
        case "call":
            return <CallView call={entry} chat={chat} isLatest={isLatest} />;
        case "end":
            // An end that isn't a failure is shown muted and without an icon. The terminal button
            // only appears if the entry asks for it.
            return (
                <p className={`chat-end selectable ${entry.failed ? "failed" : "muted"}`}>
                    {entry.failed && <Icon name="failed" />}
                    <span>
                        {entry.text}
                        {entry.needsTerminal && (
                            <>
                                {" "}
                                <button type="button" className="link" onClick={() => openTab("terminal", "Terminal", { folder: "" })}>
                                    Open a terminal
                                </button>
                            </>
                        )}
                    </span>
                </p>
            );
    }
});

/** Returns the result page that has the focus. */
const pageInUse = (log: HTMLElement): HTMLIFrameElement | undefined =>
    [...log.querySelectorAll("iframe")].find((page) => page === document.activeElement);

function Log({ id, conversation, connection }: { id: string; conversation: Conversation; connection?: SavedConnection }): ReactNode {
    const waiting = useWaiting(id);
    const log = useRef<HTMLDivElement>(null);
    // Starts as true, so that a conversation opens at its end. It is a ref because it changes
    // while scrolling and nothing that is rendered depends on it.
    const isAtEnd = useRef(true);
    const { entries, isAnswering } = conversation;
    // Without any question this is -1, and every entry counts as coming after it. While an answer
    // arrives, all entries behind the last question are the latest ones, not just the final one.
    const latestQuestion = entries.findLastIndex(({ kind }) => kind === "question");
    // A user who has scrolled up stays there.
    const follow = useCallback(() => {
        // Setting the position to the full height is more than the browser allows, so it stops at
        // the very end.
        if (isAtEnd.current) {
            log.current!.scrollTop = log.current!.scrollHeight;
        }
    }, []);
    // The observer is created once, since `follow` never changes. It reports sizes instead of new
    // entries, so it also notices growth that happens without a render of the log, such as a
    // result page that becomes taller.
    useLayoutEffect(() => {
        // The same applies to a user who is working in a result page: a button that moves away while it is pressed does nothing.
        const grow = (): void => {
            // While the focus is inside an iframe, the iframe itself is the document's active
            // element. That is how the page in use is found.
            if (!pageInUse(log.current!)) {
                follow();
            }
        };
        const sizes = new ResizeObserver(grow);
        // The log's own size changes with the window and with the box below it. Without this, the
        // last lines could slip out of view when the log becomes shorter.
        sizes.observe(log.current!);
        // The log's height doesn't change when entries are added, but that of its first child
        // does. That child must therefore remain the element that wraps all the entries.
        sizes.observe(log.current!.firstElementChild!);
        return () => sizes.disconnect();
    }, [follow]);
    // A question to the user is always scrolled into view.
    useLayoutEffect(follow, [follow, waiting.length]);
    // Entries are keyed by their position, which works as long as new ones are added at the end.
    // Anything inserted further up would take over the state of the entry that was there, such as
    // whether a call is expanded.
    return (
        <div
            ref={log}
            className="chat"
            data-region="content"
            tabIndex={0}
            role="log"
            aria-label="Conversation"
            // Scrolling outside a result page means that the user has returned to the conversation.
            onWheel={({ currentTarget }) => pageInUse(currentTarget)?.blur()}
            onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
                // The last 24 pixels count as the end. With a height of 1000, of which 400 are
                // visible, a position of 577 still follows (977 > 976), but 576 doesn't. Scrolling
                // back down makes the log follow again.
                isAtEnd.current = scrollTop + clientHeight > scrollHeight - 24;
            }}
        >
            <div>
                {entries.length === 0 && (
                    <p className="muted">
                        Ask about {connection ? connection.name : "your databases"} in your own words. The assistant looks things up by
                        itself, and shows you every change first.
                    </p>
                )}
                {entries.map((entry, at) => (
                    <EntryView key={at} entry={entry} chat={id} isLatest={isAnswering && at > latestQuestion} />
                ))}
                {waiting.map((approval) => (
                    <section key={approval.id} className="call">
                        <div className="call-head call-waiting">
                            <Icon name="warning" />
                            <span>{approval.title}</span>
                            <small>Waiting for your answer</small>
                            <button type="button" className="push-button" onClick={() => showApproval(approval)}>
                                Review it…
                            </button>
                        </div>
                    </section>
                ))}
                {isAnswering && waiting.length === 0 && (
                    <p className="chat-end muted" role="status">
                        <Ring /> <span>The assistant is working</span>
                    </p>
                )}
            </div>
        </div>
    );
}

/**
 * The parent keeps the state, so each change here passes a complete new one to `setState`.
 */
export default function ChatPage({ id, state, setState }: TabProps<ChatState>): ReactNode {
    const own = useFirstFocus<HTMLDivElement>();
    const conversation = useConversation(id);
    const connection = useConnection(state.connection);
    // A state that isn't known yet counts as on. Otherwise, sending would be blocked for a moment
    // without any explanation, as Need shows nothing then either.
    const isOn = useMcpServer(({ server }) => server === null || mayAnswer(server));
    // Until the conversation has been loaded, it is undefined: the page shows that it is being
    // read, and nothing can be sent.
    useEffect(() => void loadConversation(id).catch(tellFailure), [id]);
    // A draft of nothing but spaces can't be sent, and neither can a second message during an
    // answer. A connection that is closed to the assistant doesn't prevent sending; Need only
    // offers to open it.
    const maySend = isOn && conversation !== undefined && !conversation.isAnswering && state.draft.trim() !== "";
    function send(): void {
        // The button is disabled in this case, but the Enter key calls this function regardless,
        // so the check is repeated here.
        if (maySend) {
            // `state` is the value from this render. It still holds the text after this call, so
            // the message below is sent with the full draft.
            setState({ ...state, draft: "" });
            void sendMessage(id, { text: state.draft, connection: state.connection, database: state.database });
        }
    }
    // Choosing a place keeps only the draft and takes everything else from the new place. If the
    // old state were spread in as well, changing from a place with a database to one without would
    // leave the old database selected.
    return (
        <div ref={own} className="chat-page">
            <div className="bar" data-region="bar">
                <PlaceButton
                    place={state.connection === undefined ? undefined : { connection: state.connection, database: state.database }}
                    hint="Choose what the conversation is about"
                    choose={(place) => setState({ draft: state.draft, ...place })}
                />
                {connection && <Badge icon="readOnly">{accessOf(connection)}</Badge>}
                <span className="push" />
                <CommandButton command="assistant" icon="settings" />
                <CommandButton command="assistantRecord" icon="record">
                    What it did
                </CommandButton>
            </div>
            {conversation ? (
                <Log id={id} conversation={conversation} connection={connection} />
            ) : (
                <p className="opening muted">
                    <Ring /> Reading the conversation
                </p>
            )}
            <div className="composer">
                <Need connection={connection} />
                <div className="composer-box">
                    <textarea
                        aria-label="Message"
                        data-focus
                        placeholder={`Ask about ${connection?.name ?? "your databases"}`}
                        value={state.draft}
                        onChange={({ target }) => setState({ ...state, draft: target.value })}
                        onKeyDown={(event) => {
                            // Shift+Enter starts a new line. During composition, as when typing
                            // Japanese, Enter confirms the suggested characters and must not send
                            // a half-written message.
                            if (event.key === "Enter" && !event.shiftKey && !event.nativeEvent.isComposing) {
                                // This happens even if nothing can be sent at the moment: Enter
                                // then leaves the draft as it is and adds no line break.
                                event.preventDefault();
                                send();
                            }
                        }}
                    />
                    {connection?.assistant && (
                        <SeenSchemaLine
                            place={{ connection: connection.id, database: state.database }}
                            name={state.database ?? connection.name}
                        />
                    )}
                    <span className="push" />
                    {conversation?.isAnswering && (
                        <button type="button" className="plain-button" onClick={() => stopAnswer(id)}>
                            <Icon name="cancel" /> <span>Stop</span>
                        </button>
                    )}
                    <button type="button" className="push-button" data-hint="Send (Enter)" disabled={!maySend} onClick={send}>
                        Send
                    </button>
                </div>
            </div>
        </div>
    );
}
