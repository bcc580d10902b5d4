/*
 * Shows the messages of a queue in a tab: a sentence on what stands out, a table, and the full
 * text of the chosen message. QueuePage starts the reading and draws the bar, while Messages takes
 * the result from useQueueMessages; both pass the tab's state, which names the queue. Each message
 * goes through showMessage, which adds its text in the selected form. The table shortens that
 * text, the panel lays it out if it is JSON, and the copy button writes it without the layout. The
 * choice of a message is kept as an id in the tab's state.
 */
import type { ReactNode } from "react";
import { changeText } from "../../files/fileFacts.ts";
import type { QueueMessage } from "../../../backend/azure-storage/queues/queuePort.ts";
import { mostPeeked } from "../../../backend/azure-storage/queues/requests.ts";
import { CommandButton } from "../../pieces/buttons.tsx";
import { FailedNotice } from "../../pieces/FailedNotice.tsx";
import { Icon } from "../../pieces/Icon.tsx";
import { ListTable, type ListColumn } from "../../pieces/ListTable.tsx";
import { Ring } from "../../pieces/Signs.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { AccountLabel } from "../AccountLabel.tsx";
import { shownMoment } from "../moments.ts";
import type { TabProps } from "../../tabs/tabKind.ts";
import { keepFree } from "../../pieces/toasts.tsx";
import { chooseForm, decoded, useMessageForm, useQueueMessages, useQueueRead, type MessageForm } from "./queueMessages.ts";
import type { QueueTabState } from "./openQueue.ts";
import "./queue.css";

/**
 * A message together with what the page displays for it. The original text stays in the inherited
 * field, so another form can be applied at any time.
 */
interface ShownMessage extends QueueMessage {
    shown: string;
    /** Why it looks different from the others. */
    note?: string;
}

/** If programs receive a message this many times without deleting it, they probably can't process it. */
const suspicious = 3;

/**
 * Applies the selected form to one message. Text that can't be decoded is shown as it was stored,
 * with a note, so one odd message doesn't hide the rest. The check is for undefined, as a message
 * that decodes to an empty text is valid.
 */
function showMessage(message: QueueMessage, form: MessageForm): ShownMessage {
    const text = form === "base64" ? decoded(message.text) : message.text;
    return text === undefined ? { ...message, shown: message.text, note: "no text in base64" } : { ...message, shown: text };
}

/**
 * The hint of the first column has the exact time in UTC, while the cell has the form that
 * shownMoment gives it.
 */
const columns: ListColumn<ShownMessage>[] = [
    { title: "Put in", show: ({ addedAt }) => <span data-hint={new Date(addedAt).toISOString()}>{shownMoment(addedAt)}</span> },
    { title: "Taken", is: "number", show: ({ taken }) => taken },
    {
        title: "Expires",
        // A message without an expiry time stays until it is deleted.
        show: ({ expiresAt }) => (expiresAt === undefined ? <span className="muted">never</span> : shownMoment(expiresAt)),
    },
    {
        title: "Message",
        is: "fills",
        // Only the first 1000 characters go into a row, which keeps long messages from slowing
        // down the table. The panel has the whole text.
        show: ({ shown, note }) => (
            <>
                <code>{shown.slice(0, 1000)}</code>
                {note && <small className="muted"> {note}</small>}
            </>
        ),
    },
];

/** Formats JSON. Only white space is added, so numbers keep all their digits. */
function laidOut(text: string): string {
    // Parsing only tells whether the text is JSON; its result isn't used, since writing it out
    // again would round long numbers. Anything else is returned untouched.
    try {
        JSON.parse(text);
    } catch {
        return text;
    }
    // The number of brackets open at this point, which is also the number of indentation steps.
    // The callback of map changes it, so the parts must be handled from first to last.
    let depth = 0;
    // Splits the text into whole strings, single punctuation marks and other values such as
    // numbers. Strings come first, so that brackets and commas within them don't count as
    // structure. White space between the parts matches nothing and is dropped, so JSON that was
    // already indented comes out the same way.
    const parts = text.match(/"(?:[^"\\]|\\.)*"|[[\]{},:]|[^\s"[\]{},:]+/g) ?? [];
    const line = (): string => `\n${"  ".repeat(depth)}`;
    return parts
        .map((part, at) => {
            // Undefined for the first part, which therefore gets neither a line break nor a space.
            const before = parts[at - 1];
            const isEmpty = (before === "{" && part === "}") || (before === "[" && part === "]");
            if (part === "}" || part === "]") {
                // The depth falls before line() is called, so a closing bracket is aligned with
                // the line that opened it. An empty pair stays together as {} or [].
                depth--;
                return isEmpty ? part : line() + part;
            }
            // For {"a":[1,{}]}, "a" follows a bracket and starts a line with two spaces, [ follows
            // a colon and gets one space, 1 starts a line with four spaces, and so does { after
            // the comma. Then } stays next to its {, ] goes to a line with two spaces and the last
            // } to one with none.
            const begins = before === "{" || before === "[" || before === ",";
            const lead = begins ? line() : before === ":" ? " " : "";
            // Raised only after the lead has been made, so an opening bracket is still indented
            // like its surroundings and just its content goes deeper.
            depth += part === "{" || part === "[" ? 1 : 0;
            return lead + part;
        })
        .join("");
}

/**
 * Chooses the sentence at the top. count is the service's approximate number for the whole queue,
 * while messages are only those that could be looked at, so the two may differ. Messages that were
 * taken suspiciously often come before the plain number.
 */
function whatMatters(messages: readonly QueueMessage[], count: number): { first: string; more: string } {
    const worst = messages.filter(({ taken }) => taken >= suspicious).length;
    // The 0 makes this work for an empty list, for which Math.max alone would give -Infinity.
    const most = Math.max(0, ...messages.map(({ taken }) => taken));
    // With 32 messages of about 40, the list is incomplete. If fewer than mostPeeked arrived, the
    // limit wasn't the cause, so the others must be taken or not visible yet; otherwise the limit
    // was reached.
    const more =
        count > messages.length
            ? `These are the first ${messages.length} of about ${count.toLocaleString("en")}. ${messages.length < mostPeeked ? "The others are taken or not visible yet." : "The service shows no more at a time."}`
            : "Looking doesn't remove anything.";
    // No messages doesn't mean an empty queue: if the count is above 0, they exist but can't be
    // looked at now.
    if (messages.length === 0) {
        return count > 0
            ? {
                  first: `${counted(count, "message")}, all of them taken or not visible yet.`,
                  more: "They appear here when a program returns them, or when they become visible.",
              }
            : { first: "The queue is empty.", more: "" };
    }
    // For messages taken 1 and 4 times, worst is 1 and most is 4, which can only be the count of
    // that one message, as the others are below the threshold. For 0, 3 and 5 there are two, so
    // the sentence names the threshold instead of a single count.
    return {
        first:
            worst === 0
                ? `About ${counted(count, "message")}.`
                : worst === 1
                  ? `One message has been taken ${most} times and is still here.`
                  : `${worst} messages have been taken ${suspicious} times or more and are still here.`,
        more,
    };
}

/**
 * Draws the part below the bar. Messages that were read earlier stay on screen when a later
 * attempt fails, and the footer then tells why; the large notice is only for when there is nothing
 * to show.
 */
function Messages({ state, setState }: TabProps<QueueTabState>): ReactNode {
    const { state: queue, at, failure } = useQueueMessages(state);
    const form = useMessageForm(state);
    if (!queue) {
        return failure === undefined ? (
            <p className="opening muted" role="status">
                <Ring /> Looking at {state.queue}
            </p>
        ) : (
            <FailedNotice why={failure}>
                <CommandButton command="readQueue" icon="refresh" kind="next">
                    Try again
                </CommandButton>
            </FailedNotice>
        );
    }
    const messages = queue.messages.map((message) => showMessage(message, form));
    // findIndex gives -1 if nothing was chosen yet or if the chosen message is gone, for instance
    // because it was taken out. Math.max turns that into 0, the first message.
    const chosen = Math.max(
        0,
        messages.findIndex(({ id }) => id === state.chosen),
    );
    // Undefined if the list is empty, and then both the table and the panel are left out.
    const message = messages[chosen];
    const { first, more } = whatMatters(messages, queue.count);
    return (
        <>
            <h1 className="sentence selectable">
                {first}
                <small className="muted">{more}</small>
            </h1>
            <div className="queue-messages" data-region="content">
                {message && (
                    <ListTable
                        isFirst
                        label="Messages"
                        columns={columns}
                        rows={messages}
                        chosen={chosen}
                        choose={({ id }) => setState({ ...state, chosen: id })}
                    />
                )}
            </div>
            {message && (
                <section ref={keepFree} className="panel queue-message" data-region="panel" aria-label="The chosen message">
                    <div className="panel-head">
                        <h2>Message of {shownMoment(message.addedAt)}</h2>
                        <span className="push" />
                        <button type="button" className="quiet-button" onClick={() => void navigator.clipboard.writeText(message.shown)}>
                            <Icon name="copy" />
                            <span>Copy</span>
                        </button>
                    </div>
                    <pre className="sql-box selectable" tabIndex={0}>
                        {laidOut(message.shown)}
                    </pre>
                </section>
            )}
            <footer className="script-status">
                <span>Looking doesn't remove anything</span>
                {failure !== undefined && (
                    <span className="failed" role="alert" data-hint={failure}>
                        <Icon name="failed" /> Can't be refreshed: {failure}
                    </span>
                )}
                {at !== undefined && (
                    <span className="status-position">
                        Read at {changeText(at)}, times in {Intl.DateTimeFormat().resolvedOptions().timeZone}
                    </span>
                )}
            </footer>
        </>
    );
}

/**
 * The whole tab. useQueueRead is called for its effect alone, here and not in Messages, which only
 * displays. The name of the radio buttons contains the tab's id, because buttons with the same
 * name in one document would form a single group across tabs.
 */
export default function QueuePage(props: TabProps<QueueTabState>): ReactNode {
    const { id, state } = props;
    useQueueRead(state);
    const form = useMessageForm(state);
    return (
        <div className="queue-page">
            <div className="bar" data-region="bar">
                <AccountLabel account={state.account} />
                <nav className="crumbs" aria-label="Place">
                    <Icon name="unfold" />
                    <b>{state.queue}</b>
                </nav>
                <div className="segments" role="radiogroup" aria-label="How its messages are written">
                    {(["text", "base64"] as const).map((one) => (
                        <label key={one}>
                            <input type="radio" name={`form ${id}`} checked={one === form} onChange={() => chooseForm(state, one)} />
                            {one === "text" ? "Text" : "Base64"}
                        </label>
                    ))}
                </div>
                <span className="push" />
                <CommandButton command="addMessage" icon="add">
                    Add…
                </CommandButton>
                <CommandButton command="takeFirst" icon="export">
                    Take the first…
                </CommandButton>
                <CommandButton command="clearQueue" icon="delete">
                    Clear…
                </CommandButton>
                <CommandButton command="readQueue" icon="refresh" />
            </div>
            <Messages {...props} />
        </div>
    );
}
