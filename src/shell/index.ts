import { create } from "zustand";
import { SHELL_CHANNELS, type DockBadge, type ShellRequests } from "../../desktop/shellRequests.ts";
import { backend } from "../backend/index.ts";
import { mayClonesEnd } from "../database-clone/cloneRuns.ts";
import { mayImportsEnd } from "../data-import/importRuns.ts";
import { tell } from "../pieces/toasts.tsx";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import { restoredTab } from "../tabs/restoredTab.ts";
import { askBeforeClosing, letWindowClose } from "./closing.ts";
import { comeBackWithBackEnd } from "./comeBack.ts";
import { showWindowBadge } from "./windowBadge.ts";

const shell = backend.client<ShellRequests>(SHELL_CHANNELS);

const useDockBadge = create<{ badge: DockBadge }>(() => ({ badge: null }));

/** Whether a newer version of Pelquin is ready to replace this one. */
export const useUpdateReady = (): boolean => useDockBadge(({ badge }) => badge === "updateReady");

/** Tabs are restored, but a transaction ends with its session, and an import or a clone with the program. */
async function mayEnd(): Promise<boolean> {
    if (!(await mayImportsEnd()) || !(await mayClonesEnd())) {
        return false;
    }
    for (const tab of useWorkspaceStore.getState().tabs) {
        const restored = restoredTab(tab);
        if (restored.kind?.mayClose && !(await restored.kind.mayClose(tab.id, restored.state))) {
            return false;
        }
    }
    return true;
}

/** Ends this Pelquin. The newer version opens the next window with all tabs. */
export async function restartAsNewer(): Promise<void> {
    if (!(await mayEnd())) {
        return;
    }
    letWindowClose();
    try {
        await shell.restart();
    } catch (error) {
        letWindowClose(false);
        tell((error as Error).message, { failed: true });
    }
}

/** Connects the window to the program around it: its badge, its end and its return. */
export function followShell(): void {
    askBeforeClosing();
    const watching = shell.watchBadge().onPart((badge) => {
        useDockBadge.setState({ badge });
        void showWindowBadge(badge);
        if (badge === "updateReady") {
            tell("A new version of Pelquin is ready. All tabs will be restored.", {
                action: { label: "Restart", run: () => void restartAsNewer() },
            });
        }
    });
    const noticed = shell.takeNotice().then((notice) => notice !== null && tell(notice));
    // These fail only if the back end does, and the window reports that already.
    Promise.all([comeBackWithBackEnd(backend), watching, noticed]).catch(() => {});
}
