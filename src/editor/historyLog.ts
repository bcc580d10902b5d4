/** A change at one place, in UTF-16 units of the text before it. */
export interface Change {
    at: number;
    removed: number;
    text: string;
}

/** Simultaneous changes at several cursors, in the editor's order: the last place first. */
export type Moment = Change[];

/** The changes that one undo reverts. */
export type Step = Moment[];

/** The entries of a history's log, in the order of events. */
export type Entry = { text: string } | { moment: Moment; opensStep: boolean } | "undo" | "redo";

export interface TextHistory {
    /** The text at the beginning of the history. */
    text: string;
    done: Step[];
    /** The steps for redo. The next one is last. */
    undone: Step[];
    /** In bytes. Anything after this length is unreadable and must be overwritten. */
    length: number;
}

const undoSign = 0;
const redoSign = 1;
const stepSign = 2;
const momentSign = 3;

/** One line for each entry: a text, or a list of a sign followed by the place, length and text of each change. */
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

/** Joins consecutive typing or deleting into one change, which is quicker to restore. */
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

/** Returns undefined if there is no history. */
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

/** Returns entries that reproduce the history. */
export function entriesOf({ text, done, undone }: Omit<TextHistory, "length">): Entry[] {
    const entries = [...done, ...undone.toReversed()].flatMap((step) => step.map((moment, at): Entry => ({ moment, opensStep: at === 0 })));
    return [{ text }, ...entries, ...undone.map((): Entry => "undo")];
}
