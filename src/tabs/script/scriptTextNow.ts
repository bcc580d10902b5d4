import { readTabText } from "../../stores/workspaceStore.ts";
import { scriptNow } from "./scriptCommands.ts";
import { hasPrint } from "./scriptFile.ts";
import { scriptStateOf } from "./scriptState.ts";

/** Returns the script as it is at this moment. No typing can come between the answer and the line after `await`. */
export async function scriptTextNow(tabId: string): Promise<string> {
    const saved = scriptNow(tabId) ? "" : await readTabText(tabId);
    // The script may have been opened in the editor in the meantime.
    return (scriptNow(tabId)?.text ?? saved).replaceAll("\r\n", "\n");
}

/**
 * Whether the script has changes that its file doesn't have. The state's `isChanged` is only for the strip, and is updated after a pause in
 * typing.
 */
export async function differsFromFile(tabId: string): Promise<boolean> {
    const text = await scriptTextNow(tabId);
    const file = scriptStateOf(tabId)?.file;
    return file !== undefined && !hasPrint(file.print, text.length, () => text);
}
