import { importDropped } from "../data-import/openImport.ts";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import { restoredTab } from "../tabs/restoredTab.ts";
import { placeInFront } from "./commands.ts";

/** Whether the active tab accepts dropped files itself. */
function isTakenByTab(): boolean {
    const { activeId, getTab } = useWorkspaceStore.getState();
    const tab = activeId === null ? undefined : getTab(activeId);
    return tab !== undefined && restoredTab(tab).kind?.takesFiles === true;
}

/** Files with rows are imported into tables, all others open as scripts. */
async function takeFiles(files: readonly File[]): Promise<void> {
    const scripts = await importDropped(files, placeInFront());
    if (scripts.length > 0) {
        const { openDropped } = await import("../tabs/script/scriptFiles.tsx");
        await openDropped(scripts);
    }
}

/** Opens files that are dropped anywhere on the window. Otherwise the browser would open them in a window of their own. */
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
