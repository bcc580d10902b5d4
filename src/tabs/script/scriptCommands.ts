import type { TabCommand } from "../tabKind.ts";
import type { ScriptState } from "./scriptTab.tsx";

async function goToError(id: string, step: 1 | -1): Promise<void> {
    const editor = await import("../../editor/goToError.ts");
    editor.goToError(id, step);
}

/** What can be done with the script in front. The editor's code comes with the first script. */
export const scriptCommands: Record<string, TabCommand<ScriptState>> = {
    nextError: { label: "Go to the next error", keys: ["F8"], run: (id) => void goToError(id, 1) },
    previousError: { label: "Go to the error before", keys: ["Shift+F8"], run: (id) => void goToError(id, -1) },
};
