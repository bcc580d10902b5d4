import { importDropped } from "../data-import/openImport.ts";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import { restoredTab } from "../tabs/restoredTab.ts";
import { placeInFront } from "./commands.ts";

/** Whether the tab in front has a use of its own for what is dropped. */
function isTakenByTab(): boolean {
    const { activeId, getTab } = useWorkspaceStore.getState();
    const tab = activeId === null ? undefined : getTab(activeId);
    return tab !== undefined && restoredTab(tab).kind?.takesFiles === true;
}

/** Rows become tables, everything else is a script. */
async function takeFiles(files: readonly File[]): Promise<void> {
    const scripts = await importDropped(files, placeInFront());
    if (scripts.length > 0) {
        const { openDropped } = await import("../tabs/script/scriptFiles.tsx");
        await openDropped(scripts);
    }
}

/** Opens what is dropped anywhere on the window. A file that nobody takes would open as a page in a window of its own. */
export function listenForDrops(): void {
    addEventListener("dragover", (event) => {
        if (event.dataTransfer?.types.includes("Files") && !isTakenByTab()) {
            event.preventDefault();
            event.dataTransfer.dropEffect = "copy";
        }
    });
    addEventListener(
        "drop",
        (event) => {
            const files = [...(event.dataTransfer?.files ?? [])];
            if (files.length > 0 && !isTakenByTab()) {
                event.preventDefault();
                event.stopPropagation();
                void takeFiles(files);
            }
        },
        { capture: true },
    );
}
