import { shownKeys } from "../workspace/keys.ts";
import { tell } from "./toasts.tsx";

/** Returns the text to paste from a menu. If the browser refuses, tells the user and returns undefined. */
export async function clipboardText(): Promise<string | undefined> {
    try {
        return await navigator.clipboard.readText();
    } catch {
        tell(`The browser doesn't let menus read the clipboard. Paste with ${shownKeys("Ctrl+V")}.`, { failed: true });
        return undefined;
    }
}
