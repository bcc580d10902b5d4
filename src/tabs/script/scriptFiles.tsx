/*
 * Opens files as script tabs and writes scripts back, asking before it replaces what another
 * program has put in a file. Each write passes on the stamp by which the script last knew its
 * file. If the file turns out to have another one, the user compares both texts, and overwriting
 * starts a new write with the newer stamp. Saves of the same tab wait for each other, and each
 * successful one records the new stamp and print in the tab's state for the next.
 */
import { Suspense } from "react";
import type { TextFile, TextFormat } from "../../../backend/files/requests.ts";
import { replaceText } from "../../editor/editing.ts";
import type { LanguageId } from "../../editor/languages.ts";
import { TextComparison } from "../../editor/texts.ts";
import { chooseFile } from "../../files/chooseFile.ts";
import { isSamePath, nameOfPath } from "../../files/paths.ts";
import { fileRequests } from "../../files/fileRequests.ts";
import { readLike } from "../../files/readLike.ts";
import { looksLikePlan } from "../../plan/looksLikePlan.ts";
import { openPlans } from "../../plan/planStore.ts";
import { ask } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import {
    activateTab,
    closeTab,
    isNewTab,
    openTab,
    setTabSubject,
    titleOf,
    useWorkspaceStore,
    writeTabText,
} from "../../stores/workspaceStore.ts";
import { printOf, type ScriptFile } from "./scriptFile.ts";
import { changeFile, scriptStateOf } from "./scriptState.ts";
import { differsFromFile, scriptTextNow } from "./scriptTextNow.ts";
import { scriptTab, type ScriptState } from "./scriptTab.tsx";

/**
 * Only the kind "encoding" leads to a question here. Other errors are shown as a message or passed
 * to the caller.
 */
type Problem = Error & { kind?: string };

/** In bytes, the same limit as for files that are opened by their path. */
const longestScript = 100 << 20;

/**
 * For scripts without a file. A script that has one keeps its format when it is saved under
 * another path.
 */
const newFormat: TextFormat = { encoding: "utf-8", hasMark: false, lineEnd: "\n" };

/**
 * Endings that decide the language. With others, such as sql, a new script takes the language from
 * stateFor's usual state.
 */
const languagesByEnding: Partial<Record<string, LanguageId>> = {
    kql: "kusto",
    csl: "kusto",
    pls: "plsql",
    pks: "plsql",
    pkb: "plsql",
    plsql: "plsql",
    pgsql: "postgresql",
};

const { getState } = useWorkspaceStore;
const fail = (error: unknown): void => void tell((error as Error).message, { failed: true });

/** The state of a file that has just been read, when the script has the same text. */
const fileAsRead = ({ path, format, state, text }: TextFile): ScriptFile => ({
    path,
    format,
    stamp: state.stamp,
    print: printOf(text),
    isChanged: false,
});

/**
 * Returns undefined if the user declines Windows-1252, which isn't a failure.
 */
async function readFile(path: string): Promise<TextFile | undefined> {
    try {
        return await fileRequests.readText(path);
    } catch (error) {
        if ((error as Problem).kind !== "encoding") {
            throw error;
        }
    }
    const name = nameOfPath(path);
    const answer = await ask({
        title: `Read ${name} as Windows-1252?`,
        text: "It isn't UTF-8 or UTF-16 text. Older scripts from Western Europe and America often use Windows-1252. Saving keeps that encoding. If it is a MySQL dump with binary values, create it again with --hex-blob instead.",
        stay: "Don't open",
        choices: [{ id: "read", label: "Read it as Windows-1252", kind: "next" }],
    });
    return answer && fileRequests.readText(path, "windows-1252");
}

/** Returns the state of a new script, with the settings that it takes from the active one. */
function stateFor(name: string): ScriptState {
    const { activeId } = getState();
    const inFront = scriptStateOf(activeId);
    const state = inFront ? scriptTab.next!(inFront) : scriptTab.beginnings[0]!.state;
    // "Orders.KQL" gives "kql". A name without a dot is looked up as a whole.
    const language = languagesByEnding[name.split(".").at(-1)!.toLowerCase()];
    // In another language, only the language is set, so the active script's connection and
    // database aren't taken over.
    return language && language !== state.language ? { language } : state;
}

/** Opens a script, in place of the active one if that is new and untouched. */
function openScript(text: string, name: string, more: Partial<ScriptState>): void {
    // A file with a plan becomes a plan tab, whatever its ending, and gets no link to its file.
    if (looksLikePlan(text)) {
        openPlans([{ raw: text }], { source: name, origin: "file", at: Date.now() });
        return;
    }
    // Read before the new tab opens, so that the tab closed below can't be the new one.
    const { activeId } = getState();
    const id = openTab("script", scriptTab.name, { ...stateFor(name), ...more });
    writeTabText(id, () => text);
    setTabSubject(id, name);
    if (activeId !== null && scriptStateOf(activeId) && isNewTab(activeId)) {
        void closeTab(activeId);
    }
}

function showIfOpen(path: string): boolean {
    const open = getState().tabs.find(({ id }) => isSamePath(scriptStateOf(id)?.file?.path, path));
    if (open) {
        activateTab(open.id);
    }
    return open !== undefined;
}

export async function openFile(path: string): Promise<void> {
    if (showIfOpen(path)) {
        return;
    }
    try {
        const file = await readFile(path);
        // The user may have typed the path. The file has the full one.
        if (file && !showIfOpen(file.path)) {
            openScript(file.text, nameOfPath(file.path), { file: fileAsRead(file) });
        }
    } catch (error) {
        fail(error);
    }
}

export async function chooseAndOpen(): Promise<void> {
    const chosen = await chooseFile({ title: "Open a script", verb: "Open", near: scriptStateOf(getState().activeId)?.file?.path });
    if (chosen) {
        await openFile(chosen.path);
    }
}

async function openCopy(file: File): Promise<void> {
    // Checked before the content is read into memory.
    if (file.size > longestScript) {
        // Rounded up, so a file one byte over the limit is reported as 101 MB, not as 100 MB.
        const size = Math.ceil(file.size / (1 << 20));
        throw new Error(`${file.name} is ${size} MB. The limit for scripts is ${longestScript >> 20} MB. Split the file.`);
    }
    const bytes = new Uint8Array(await file.arrayBuffer());
    // A file with fewer than two bytes gives "undefined" here and is read as UTF-8.
    const mark = `${bytes[0]} ${bytes[1]}`;
    const encoding = mark === "255 254" ? "utf-16le" : mark === "254 255" ? "utf-16be" : "utf-8";
    let text: string;
    try {
        // With fatal, bytes that don't fit throw instead of turning into replacement characters.
        // The decoder also drops the byte order mark.
        text = new TextDecoder(encoding, { fatal: true }).decode(bytes);
    } catch {
        // This can't fail, since Windows-1252 decoding accepts every byte.
        text = new TextDecoder("windows-1252").decode(bytes);
    }
    // Besides binary files, this stops UTF-16 text without a mark, whose ASCII characters contain
    // zero bytes.
    if (text.includes("\0")) {
        throw new Error(`${file.name} isn't a text file, so it can't be opened as a script.`);
    }
    // A pair counts as one line end: "a\r\nb\rc" becomes "a\nb\nc".
    openScript(text.replaceAll(/\r\n?/g, "\n"), file.name, { copyOf: file.name });
}

/** A browser doesn't reveal the paths of dropped files, so these scripts are copies until they are saved. */
export async function openDropped(files: File[]): Promise<void> {
    for (const file of files) {
        // A failure is reported for its own file, and the next ones still open.
        await openCopy(file).catch(fail);
    }
}

/** Shows both texts and lets the user choose. Returns whether the file then contains the script. */
async function settle(id: string, path: string, format: TextFormat, stamp: string): Promise<boolean> {
    // If the file can't be read, the question comes without a comparison and without the choice to
    // use its text.
    const [mine, theirs] = await Promise.all([scriptTextNow(id), readLike(path, format).catch(() => undefined)]);
    const name = nameOfPath(path);
    // With equal texts there is nothing to choose, so only the stamp, format and print are
    // renewed.
    if (theirs?.text === mine) {
        changeFile(id, fileAsRead(theirs));
        return true;
    }
    const answer = await ask({
        title: `${name} was changed by another program`,
        text: (
            <>
                <p>− marks text that only the file has, + text that only your script has. F7 goes to the next difference.</p>
                {theirs && (
                    <Suspense>
                        <TextComparison before={theirs.text} after={mine} language={scriptStateOf(id)!.language} label="File and script" />
                    </Suspense>
                )}
            </>
        ),
        stay: "Leave both as they are",
        choices: [
            ...(theirs ? [{ id: "take" as const, label: "Use the file's text" }] : []),
            { id: "overwrite", label: `Overwrite ${name}`, kind: "danger" },
        ],
    });
    // This choice is only offered if the file was read, so theirs is defined.
    if (answer === "take") {
        replaceText(id, theirs!.text);
        changeFile(id, fileAsRead(theirs!));
        return true;
    }
    // The stamp belongs to the text that was just shown. If the file changes again while the
    // question is open, the write finds that and asks once more.
    return answer === "overwrite" && write(id, path, format, theirs?.state.stamp ?? stamp);
}

/**
 * A known stamp of null means that no file is expected at the path.
 */
async function write(id: string, path: string, format: TextFormat, known: string | null): Promise<boolean> {
    const text = await scriptTextNow(id);
    try {
        const outcome = await fileRequests.writeText(path, text, format, known);
        if ("found" in outcome) {
            // A different file has to be settled with the user. If the file is gone, there is
            // nothing to overwrite, and a second attempt with null creates it.
            return outcome.found ? await settle(id, path, format, outcome.found.stamp) : await write(id, path, format, null);
        }
        // The user may have typed during the write. The print describes the written text, so the
        // script then stays marked as changed.
        const isChanged = (await scriptTextNow(id)) !== text;
        changeFile(id, { path, format, stamp: outcome.state.stamp, print: printOf(text), isChanged });
        return true;
    } catch (error) {
        // For text that is already to be UTF-8, the question below would offer nothing new.
        if ((error as Problem).kind !== "encoding" || format.encoding === "utf-8") {
            fail(error);
            return false;
        }
        const answer = await ask({
            title: `Save ${nameOfPath(path)} as UTF-8?`,
            text: (error as Error).message,
            stay: "Don't save",
            choices: [{ id: "save", label: "Save as UTF-8", kind: "next" }],
        });
        // Only the encoding changes. The mark setting, line ends and known stamp stay.
        return answer === "save" && write(id, path, { ...format, encoding: "utf-8" }, known);
    }
}

/** The saves of each tab, which run one after the other, so that each one knows the file as the previous one left it. */
const saving = new Map<string, Promise<boolean>>();

/**
 * Code that runs within a turn must call write, not saveScript: awaiting a new turn there would
 * wait for itself forever.
 */
function inTurn(id: string, save: () => Promise<boolean>): Promise<boolean> {
    // Passed twice, so that a rejected save doesn't block the next one.
    const own = (saving.get(id) ?? Promise.resolve(true)).then(save, save);
    // A later save may have taken the entry by now, and removing it would let another save start
    // beside that one.
    const over = (): unknown => saving.get(id) === own && saving.delete(id);
    saving.set(id, own);
    own.then(over, over);
    return own;
}

/** Returns whether the file then contains the script. */
export const saveScript = (id: string): Promise<boolean> =>
    inTurn(id, async () => {
        // Read when the turn comes, not at the key press, so a second Ctrl+S uses the stamp that
        // the first save recorded.
        const file = scriptStateOf(id)?.file;
        return file ? write(id, file.path, file.format, file.stamp) : saveElsewhere(id);
    });

export const saveScriptAs = (id: string): Promise<boolean> => inTurn(id, () => saveElsewhere(id));

/** Shows what another program has changed in the file, and lets the user choose. A deleted file is written again. */
export async function settleFile(id: string): Promise<void> {
    const file = scriptStateOf(id)?.file;
    try {
        const found = file && (await fileRequests.look(file.path));
        // Without a file on disk, saveScript starts with the old stamp, and write then creates the
        // file again.
        if (found) {
            await settle(id, file.path, file.format, found.stamp);
        } else {
            await saveScript(id);
        }
    } catch (error) {
        fail(error);
    }
}

async function saveElsewhere(id: string): Promise<boolean> {
    const tab = getState().getTab(id);
    const state = scriptStateOf(id);
    if (!tab || !state) {
        return false;
    }
    const { file, copyOf, language } = state;
    // Replaces characters that Windows forbids in file names. A run becomes one space:
    // "Orders<>|2" gives "Orders 2".
    const title = titleOf(tab).replaceAll(/[\\/:*?"<>|]+/g, " ");
    const chosen = await chooseFile({
        title: "Save the script",
        verb: "Save",
        newName: file ? nameOfPath(file.path) : (copyOf ?? `${title}.${language === "kusto" ? "kql" : "sql"}`),
        near: file?.path,
    });
    // An existing file is written with the stamp it had when chosen, a new name with null.
    // Cancelling counts as not saved.
    return chosen !== undefined && write(id, chosen.path, file?.format ?? newFormat, chosen.state?.stamp ?? null);
}

/** Asks before a script with unsaved changes is closed. Returns whether the tab may close. */
export async function mayLeaveFile(id: string, file: ScriptFile): Promise<boolean> {
    // The isChanged of the file isn't enough here, since it lags behind by the pause after typing.
    if (!(await differsFromFile(id))) {
        return true;
    }
    const name = nameOfPath(file.path);
    const answer = await ask({
        title: `Save the changes to ${name}?`,
        text: `${file.isOutdated ? "Another program has changed or removed the file" : "The file has what you last saved"}. A closed tab can be reopened with its changes.`,
        stay: "Keep it open",
        choices: [
            { id: "leave", label: "Close without saving" },
            { id: "save", label: `Save ${name}`, kind: "next" },
        ],
    });
    // A save that fails, or that ends with both texts left as they are, keeps the tab open.
    return answer === "leave" || (answer === "save" && saveScript(id));
}
