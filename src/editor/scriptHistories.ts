import { LONGEST_HISTORY, WORKSPACE_CHANNELS, type WorkspaceRequests } from "../../backend/workspace/requests.ts";
import { backend } from "../backend/index.ts";
import { changeBetween } from "../stores/textChange.ts";
import { entriesOf, readHistory, writeEntries, type Entry, type Step, type TextHistory } from "./historyLog.ts";
import { monaco, type Model } from "./monaco.ts";
import { edit, repeatForGood, replay } from "./replay.ts";

/** The number of undo steps that are restored when a text is opened again. Restoring more would cause a noticeable delay. */
const mostSteps = 500;
/** In UTF-16 units. The most text that those steps may insert in total. */
const mostText = 4 << 20;
/** In UTF-16 units. To repeat a step, the editor copies all the text that earlier steps have inserted. */
const mostCopied = 32 << 20;
/** In bytes, in addition to the text. A longer log is rewritten when its text is opened. */
const longLog = 1 << 20;
/** In bytes. A closing page may still send twice as much, so there is room for the next key press. */
const longestPiece = 1 << 15;
/** In milliseconds. */
const pauseBeforeWriting = 300;
const pauseBeforeRetry = 3000;

interface Recording {
    model: Model;
    /** The length of the back end's log, in bytes. */
    length: number;
    waiting: Entry[];
    timer?: ReturnType<typeof setTimeout>;
    writing?: Promise<void>;
}

const requests = backend.client<WorkspaceRequests>(WORKSPACE_CHANNELS);
const recordings = new Map<string, Recording>();

const pause = (ms: number): Promise<void> =>
    new Promise((resolve) => {
        setTimeout(resolve, ms);
    });

/** Whether the back end has everything that was sent to it. */
const isInOrder = async (tabId: string, { length }: Recording): Promise<boolean> =>
    (await requests.readHistory(tabId).catch(() => undefined))?.length === length;

/**
 * Sends the log and returns whether all of it has arrived. Sends it in pieces, since the next key press may have to overtake it when the
 * window closes.
 */
async function send(tabId: string, recording: Recording, bytes: Uint8Array): Promise<boolean> {
    let sent = 0;
    while (sent < bytes.length) {
        const piece = bytes.slice(sent, sent + longestPiece);
        try {
            await requests.writeHistory(tabId, piece, recording.length);
            recording.length += piece.length;
            sent += piece.length;
        } catch {
            await pause(pauseBeforeRetry);
            if (recording.model.isDisposed() || !(await isInOrder(tabId, recording))) {
                return false;
            }
        }
    }
    return true;
}

async function write(tabId: string, recording: Recording): Promise<void> {
    while (recording.waiting.length > 0 && !recording.model.isDisposed()) {
        const bytes = writeEntries(recording.waiting.splice(0));
        if (recording.length + bytes.length > LONGEST_HISTORY) {
            recordings.delete(tabId);
            return;
        }
        if (!(await send(tabId, recording, bytes))) {
            // Starts the log again with the current text.
            recording.length = 0;
            recording.waiting = [{ text: recording.model.getValue() }];
        }
    }
}

function flush(tabId: string): Promise<void> {
    const recording = recordings.get(tabId);
    if (!recording) {
        return Promise.resolve();
    }
    clearTimeout(recording.timer);
    recording.timer = undefined;
    recording.writing ??= write(tabId, recording).finally(() => {
        recording.writing = undefined;
    });
    return recording.writing;
}

addEventListener("pagehide", () => [...recordings.keys()].forEach(flush));

/** Records all changes to a text from now on. They follow the back end's log and the entries that are still waiting. */
function record(tabId: string, model: Model, length: number, entries: Entry[]): void {
    const recording: Recording = { model, length, waiting: [] };
    recordings.set(tabId, recording);
    const note = (...entries: Entry[]): void => {
        if (recordings.get(tabId) !== recording) {
            return;
        }
        recording.waiting.push(...entries);
        recording.timer ??= setTimeout(() => void flush(tabId), pauseBeforeWriting);
    };

    // The editor has no event for the end of a step, but it calls this method there.
    let opensStep = true;
    const endStep = model.pushStackElement.bind(model);
    model.pushStackElement = () => {
        endStep();
        opensStep = true;
    };
    const goOnWithStep = model.popStackElement.bind(model);
    model.popStackElement = () => {
        goOnWithStep();
        opensStep = false;
    };

    // A text that is only read needs no history.
    const beginnings = length === 0 ? entries : [];
    if (beginnings.length === 0 && entries.length > 0) {
        note(...entries);
    }
    model.onDidChangeContent(({ changes, isUndoing, isRedoing, isFlush, isEolChange }) => {
        if (isFlush || isEolChange) {
            note({ text: model.getValue() });
        } else if (isUndoing || isRedoing) {
            note(...beginnings.splice(0), isUndoing ? "undo" : "redo");
            opensStep = true;
        } else {
            const moment = changes.map(({ rangeOffset: at, rangeLength: removed, text }) => ({ at, removed, text }));
            note(...beginnings.splice(0), { moment, opensStep });
            opensStep = false;
        }
    });
    model.onWillDispose(() => {
        if (recordings.get(tabId) === recording) {
            recordings.delete(tabId);
        }
    });
}

/** Returns the number of recent steps that should be restored. */
function stepsToKeep(done: Step[]): number {
    let text = 0;
    let copied = 0;
    const tooFar = done.findLastIndex((step, at) => {
        const behind = done.length - at;
        const own = step.flat().reduce((sum, change) => sum + change.text.length, 0);
        text += own;
        copied += own * behind;
        return behind > mostSteps || text > mostText || copied > mostCopied;
    });
    return done.length - 1 - tooFar;
}

interface Restored {
    model: Model;
    /** The length of the back end's log that is still valid, or 0 if all of it must be rewritten. */
    length: number;
    entries: Entry[];
}

function restore(history: TextHistory, text: string): Restored {
    const model = monaco.editor.createModel(history.text, "plaintext");
    try {
        const kept = stepsToKeep(history.done);
        const done = history.done.slice(history.done.length - kept);
        repeatForGood(model, history.done.slice(0, history.done.length - kept));
        const isShort = done.length === history.done.length && history.length < longLog + 2 * text.length;
        const entries = isShort ? [] : entriesOf({ text: model.getValue(), done, undone: history.undone });
        replay(model, { done, undone: history.undone });
        const now = model.getValue();
        if (now !== text) {
            // The last changes before a crash are missing, or the text was changed elsewhere.
            const { from, to, text: instead } = changeBetween(now, text);
            const moment = [{ at: from, removed: to - from, text: instead }];
            edit(model, moment);
            model.pushStackElement();
            entries.push({ moment, opensStep: true });
        }
        if (model.getValue() !== text) {
            throw new Error("The history leads to another text.");
        }
        return { model, length: isShort ? history.length : 0, entries };
    } catch (error) {
        model.dispose();
        throw error;
    }
}

export function openWithoutHistory(tabId: string, text: string): Model {
    const model = monaco.editor.createModel(text, "plaintext");
    record(tabId, model, 0, [{ text }]);
    return model;
}

/** Creates the model of a text with its undo and redo steps. */
export async function openWithHistory(tabId: string, reading: string | Promise<string>): Promise<Model> {
    const [text, bytes] = await Promise.all([reading, requests.readHistory(tabId).catch(() => new Uint8Array())]);
    const history = readHistory(bytes);
    if (!history) {
        return openWithoutHistory(tabId, text);
    }
    try {
        const { model, length, entries } = restore(history, text);
        record(tabId, model, length, entries);
        return model;
    } catch {
        return openWithoutHistory(tabId, text);
    }
}

/** Resolves when the undo steps are saved. Returns false if that isn't possible, because a very long history would take too much room. */
export async function historySaved(tabId: string): Promise<boolean> {
    await flush(tabId);
    return recordings.has(tabId);
}
