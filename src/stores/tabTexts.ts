import type { TextChange, WorkspaceRequests } from "../../backend/workspace/requests.ts";
import type { Client } from "../../desktop/requests.ts";
import { createSaver, type Saver } from "./saver.ts";
import { changeBetween } from "./textChange.ts";

/** What has happened to a text since it was given to be saved last. */
export interface TextStep {
    /** The last place first, or one after the other. */
    changes: TextChange[];
    /** Of the whole text before, in UTF-16 units. */
    length: number;
}

export interface NewText {
    /** Gives the whole text. */
    read: () => string;
    /** Makes it of the text before, if that is known. */
    step?: TextStep | undefined;
}

/** From this length on only what changed of a text is sent, so that the last key before the window closes is on its way at once. */
const largeText = 30_000;
/** More changes at once than this cost more than the text itself. */
const mostChanges = 1000;
/** Half of a character can't be sent. */
const halfCharacter = /\p{Surrogate}/u;

/** A text as the back end has it when all that was sent has arrived. */
interface Sent {
    length: number;
    /** Only of a large one that was sent whole. */
    text?: string;
    /** A change before the last one has failed, so that one may have met another text. */
    isDoubtful?: boolean;
}

export interface TabTexts extends Saver<NewText> {
    /** Tells how long a text is that the back end has just given. */
    noteRead(id: string, text: string): void;
    /** Holds nothing more of a closed tab once its text is saved. */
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
            // What has been sent since the question is newer than the answer.
            if (!sent.has(id)) {
                sent.set(id, { length: text.length });
            }
        },
    };
}
