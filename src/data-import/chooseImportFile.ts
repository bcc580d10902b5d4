/*
 * Asks the user for a file and puts it into an import tab, where it keeps the target connection
 * and table.
 */
import { chooseFile } from "../files/chooseFile.ts";
import { nameOfPath } from "../files/paths.ts";
import { setTabState, setTabSubject } from "../stores/workspaceStore.ts";
import { readIfChanged } from "./importDrafts.ts";
import type { ImportState } from "./importState.ts";

export const askForFile = (near?: string): ReturnType<typeof chooseFile> =>
    chooseFile({ title: "Choose a file to import", verb: "Choose", ...(near && { near }) });

/** Asks the user for another file. The settings of the previous one don't apply to it. */
export async function chooseImportFile(tab: string, state: ImportState): Promise<void> {
    const chosen = await askForFile(state.file);
    if (chosen) {
        setTabState(tab, {
            ...state,
            file: chosen.path,
            newName: undefined,
            known: {},
            dayFirst: undefined,
            columns: {},
            last: undefined,
        } satisfies ImportState);
        setTabSubject(tab, nameOfPath(chosen.path));
        // Choosing the same path may leave nothing different for followImport to notice, so
        // readIfChanged compares the file's size and modification time and reads it again if they
        // differ.
        if (chosen.path === state.file) {
            await readIfChanged(tab);
        }
    }
}
