import type { FileState } from "../../../backend/files/requests.ts";
import { replaceText } from "../../editor/editing.ts";
import { nameOfPath } from "../../files/paths.ts";
import { fileRequests } from "../../files/fileRequests.ts";
import { readLike } from "../../files/readLike.ts";
import { tell } from "../../pieces/toasts.tsx";
import { useWorkspaceStore } from "../../stores/workspaceStore.ts";
import { printOf, type ScriptFile } from "./scriptFile.ts";
import { changeFile, scriptStateOf } from "./scriptState.ts";
import { differsFromFile } from "./scriptTextNow.ts";

/** In milliseconds. */
const pauseBeforeRetry = 5000;

/** Updates a script without unsaved changes from its file. One undo restores the previous text. */
async function readAgain(tabId: string, { path, format: before, stamp }: ScriptFile): Promise<void> {
    const { text, format, state } = await readLike(path, before);
    const isChanged = await differsFromFile(tabId);
    const now = scriptStateOf(tabId)?.file;
    // In the meantime, the script may have been saved or given another file.
    if (now?.path !== path || now.stamp === state.stamp) {
        return;
    }
    if (now.stamp !== stamp) {
        await readAgain(tabId, now);
    } else if (isChanged) {
        changeFile(tabId, { ...now, isChanged, isOutdated: true });
    } else {
        replaceText(tabId, text);
        changeFile(tabId, { path, format, stamp: state.stamp, print: printOf(text), isChanged: false });
        tell(`${nameOfPath(path)} was changed by another program. The script has been updated.`);
    }
}

function noteOutdated(tabId: string, path: string): void {
    const file = scriptStateOf(tabId)?.file;
    if (file?.path === path) {
        changeFile(tabId, { ...file, isOutdated: true });
    }
}

function hear(path: string, state: FileState | null): void {
    for (const { id } of useWorkspaceStore.getState().tabs) {
        const file = scriptStateOf(id)?.file;
        if (file?.path === path) {
            const isOutdated = state?.stamp !== file.stamp;
            if (isOutdated && state && !file.isChanged) {
                readAgain(id, file).catch(() => noteOutdated(id, path));
            } else if (isOutdated !== (file.isOutdated ?? false)) {
                changeFile(id, { ...file, isOutdated });
            }
        }
    }
}

/** A path comes twice if two scripts have the same file. Watching starts again with the second one, which then learns the file's state. */
const pathsNow = (): string[] =>
    useWorkspaceStore
        .getState()
        .tabs.flatMap(({ id }) => scriptStateOf(id)?.file?.path ?? [])
        .toSorted();

let watched = "";
let watching: ReturnType<typeof fileRequests.watch> | undefined;

function watch(): void {
    const paths = pathsNow();
    const wanted = JSON.stringify(paths);
    if (wanted === watched) {
        return;
    }
    watched = wanted;
    watching?.cancel();
    watching = paths.length > 0 ? fileRequests.watch([...new Set(paths)]).onPart(({ path, state }) => hear(path, state)) : undefined;
    watching?.catch(() => {
        if (watched === wanted) {
            watched = "";
            setTimeout(watch, pauseBeforeRetry);
        }
    });
}

/** Watches the files of open scripts for changes by other programs. */
export function watchScriptFiles(): void {
    watch();
    useWorkspaceStore.subscribe(({ tabs }, before) => tabs !== before.tabs && watch());
}
