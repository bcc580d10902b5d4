import { readTabText } from "../../stores/workspaceStore.ts";
import { scriptNow } from "./scriptCommands.ts";
import { hasPrint } from "./scriptFile.ts";
import { scriptStateOf } from "./scriptState.ts";

/** The script as it is at this moment. Nobody can type between the answer and the next line behind `await`. */
export async function scriptTextNow(tabId: string): Promise<string> {
    const saved = scriptNow(tabId) ? "" : await readTabText(tabId);
    // It may have come into the editor meanwhile.
    return (scriptNow(tabId)?.text ?? saved).replaceAll("\r\n", "\n");
}

/** Whether the script has what its file hasn't. The state's `isChanged` is only what the strip shows, and late by a pause in typing. */
export async function differsFromFile(tabId: string): Promise<boolean> {
    const text = await scriptTextNow(tabId);
    const file = scriptStateOf(tabId)?.file;
    return file !== undefined && !hasPrint(file.print, text.length, () => text);
}
