/** One place of a text that changed, in UTF-16 units of the text before. */
export interface Change {
    at: number;
    removed: number;
    text: string;
}

/** Changes that happen at once, at several cursors; the last place first, as the editor tells them. */
export type Moment = Change[];

/** What one undo takes back. */
export type Step = Moment[];

/** What a history is written as, in the order in which it happens. */
export type Entry = { text: string } | { moment: Moment; opensStep: boolean } | "undo" | "redo";

export interface TextHistory {
    /** Where it begins. */
    text: string;
    done: Step[];
    /** What redo brings back; the next one last. */
    undone: Step[];
    /** In bytes; what stands behind can't be read and is to be written over. */
    length: number;
}

const undoSign = 0;
const redoSign = 1;
const stepSign = 2;
const momentSign = 3;

/** One line for each entry: a text or a list that begins with a sign, then place, length and text of each change. */
function lineOf(entry: Entry): string {
    if (entry === "undo" || entry === "redo") {
        return `[${entry === "undo" ? undoSign : redoSign}]\n`;
    }
    if ("text" in entry) {
        return `${JSON.stringify(entry.text)}\n`;
    }
    const { moment, opensStep } = entry;
    return `${JSON.stringify([opensStep ? stepSign : momentSign, ...moment.flatMap(({ at, removed, text }) => [at, removed, text])])}\n`;
}

export const writeEntries = (entries: Entry[]): Uint8Array<ArrayBuffer> => new TextEncoder().encode(entries.map(lineOf).join(""));

function momentOf(parts: (number | string)[]): Moment {
    const moment: Moment = [];
    for (let at = 0; at < parts.length; at += 3) {
        moment.push({ at: parts[at] as number, removed: parts[at + 1] as number, text: parts[at + 2] as string });
    }
    return moment;
}

/** Letters typed or removed one after the other become one change, which is as quick to bring back. */
function joined(before: Moment | undefined, next: Moment): Change | undefined {
    const [one] = before ?? [];
    const [other] = next;
    if (!one || !other || before!.length > 1 || next.length > 1) {
        return undefined;
    }
    if (other.removed === 0 && other.at === one.at + one.text.length) {
        return { ...one, text: one.text + other.text };
    }
    return one.text === "" && other.text === "" && other.at + other.removed === one.at
        ? { at: other.at, removed: other.removed + one.removed, text: "" }
        : undefined;
}

function add(history: TextHistory, [sign, ...parts]: (number | string)[]): void {
    const { done, undone } = history;
    if (sign === undoSign || sign === redoSign) {
        const [from, to] = sign === undoSign ? [done, undone] : [undone, done];
        to.push(...from.splice(-1));
        return;
    }
    const moment = momentOf(parts);
    const last = done.at(-1);
    if (sign === stepSign || !last || undone.length > 0) {
        done.push([moment]);
    } else {
        const together = joined(last.at(-1), moment);
        if (together) {
            last.splice(-1, 1, [together]);
        } else {
            last.push(moment);
        }
    }
    undone.length = 0;
}

/** Nothing when there is none. */
export function readHistory(bytes: Uint8Array): TextHistory | undefined {
    const end = bytes.lastIndexOf(10) + 1;
    const lines = new TextDecoder().decode(bytes.subarray(0, end)).split("\n").slice(0, -1);
    let history: TextHistory | undefined;
    for (const [at, line] of lines.entries()) {
        try {
            const read = JSON.parse(line) as string | (number | string)[];
            if (typeof read === "string") {
                history = { text: read, done: [], undone: [], length: end };
            } else if (history) {
                add(history, read);
            }
        } catch {
            return history && { ...history, length: new TextEncoder().encode(lines.slice(0, at).join("\n")).length + 1 };
        }
    }
    return history;
}

/** The entries that give the history again. */
export function entriesOf({ text, done, undone }: Omit<TextHistory, "length">): Entry[] {
    const entries = [...done, ...undone.toReversed()].flatMap((step) => step.map((moment, at): Entry => ({ moment, opensStep: at === 0 })));
    return [{ text }, ...entries, ...undone.map((): Entry => "undo")];
}
