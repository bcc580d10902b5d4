import type { TextChange, WorkspaceRequests } from "../../backend/workspace/requests.ts";
import type { Client } from "../../desktop/requests.ts";
import { createSaver, type Saver } from "./saver.ts";
import { changeBetween } from "./textChange.ts";

/** The changes to a text since it was last handed over for saving. */
export interface TextStep {
    /** Either the last place first, or in the order in which they happened. */
    changes: TextChange[];
    /** The length of the text before the changes, in UTF-16 units. */
    length: number;
}

export interface NewText {
    /** Returns the complete text. */
    read: () => string;
    /** The changes since the previous text, if they are known. */
    step?: TextStep | undefined;
}

/** From this length on, only the changes to a text are sent, so that the last key before the window closes is on its way at once. */
const largeText = 30_000;
/** With more changes than this, sending the whole text is cheaper. */
const mostChanges = 1000;
/** Half a surrogate pair can't be sent. */
const halfCharacter = /\p{Surrogate}/u;

/** A text as the back end will have it once everything sent has arrived. */
interface Sent {
    length: number;
    /** Only for a large text that was sent in full. */
    text?: string;
    /** An earlier change has failed, so the last one may have been applied to a different text. */
    isDoubtful?: boolean;
}

export interface TabTexts extends Saver<NewText> {
    /** Records the length of a text that was just read from the back end. */
    noteRead(id: string, text: string): void;
    /** Forgets a closed tab once its text is saved. */
    close(id: string): Promise<void>;
}

export function createTabTexts(
    requests: Pick<Client<WorkspaceRequests>, "writeText" | "changeText">,
    onProblem: (id: string, message?: string) => void,
    onSilence: () => void,
): TabTexts {
    const sent = new Map<string, Sent>();

    function send(id: string, { read, step }: NewText): Promise<void> {
        const before = sent.get(id);
        const isKnown = before !== undefined && !before.isDoubtful;
        if (
            step
            && isKnown
            && step.length === before.length
            && step.length >= largeText
            && step.changes.length <= mostChanges
            && !step.changes.some(({ text }) => halfCharacter.test(text))
        ) {
            const length = step.changes.reduce((sum, { from, to, text }) => sum - (to - from) + text.length, step.length);
            sent.set(id, { length });
            return requests.changeText(id, step.changes, step.length);
        }
        const text = read();
        sent.set(id, { length: text.length, ...(text.length >= largeText && { text }) });
        return isKnown && before.text !== undefined
            ? requests.changeText(id, [changeBetween(before.text, text)], before.length)
            : requests.writeText(id, text);
    }

    async function write(id: string, text: NewText): Promise<void> {
        try {
            await send(id, text);
            while (sent.get(id)?.isDoubtful) {
                await send(id, { read: text.read });
            }
        } catch (error) {
            const now = sent.get(id);
            if (now) {
                now.isDoubtful = true;
            }
            throw error;
        }
    }

    const saver = createSaver<NewText>({ write, onProblem, onSilence });
    return {
        ...saver,
        forget(id) {
            sent.delete(id);
            saver.forget(id);
        },
        async close(id) {
            await saver.saved(id);
            sent.delete(id);
        },
        noteRead(id, text) {
            // Anything sent since the request is newer than the answer.
            if (!sent.has(id)) {
                sent.set(id, { length: text.length });
            }
        },
    };
}
