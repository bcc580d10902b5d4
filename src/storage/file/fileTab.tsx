/*
 * Opens the tab for a single file and describes how such a tab is stored, named and drawn.
 * `openFile` compares the holder and path of the open tabs with the wanted file, and opens a new
 * tab only if none matches. It reads their states through `restore`, so incomplete ones get the
 * same defaults as when a tab is restored. The page's code is loaded when a file tab is first
 * rendered.
 */
import { lazy } from "react";
import { isSameHolder, nameOf, type StorageHolder } from "../../../backend/azure-storage/storageItems.ts";
import { useStorageAccount } from "../storageAccounts.ts";
import { openSignedAddress } from "../properties/storageDialogs.ts";
import { activateTab, openTab, setTabSubject, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import type { TabKind } from "../../tabs/tabKind.ts";
import { readFile } from "./fileContents.ts";

export interface FileTabState {
    holder: StorageHolder;
    path: string;
    /** The key of the selected content. */
    chosen?: string;
    /** Whether the content itself is shown. */
    isRead?: boolean;
}

const kind = "file";

/** Shows a file's history and lease, in an existing tab if there is one. */
export function openFile(holder: StorageHolder, path: string): void {
    const state: FileTabState = { holder, path };
    const open = useWorkspaceStore.getState().tabs.find((tab) => {
        // Tabs of other kinds are skipped before `restore`, which would turn any state into that
        // of a file.
        const shown = tab.kind === kind ? fileTab.restore(tab.state) : undefined;
        return shown?.path === path && isSameHolder(shown.holder, holder);
    });
    if (open) {
        activateTab(open.id);
    } else {
        setTabSubject(openTab(kind, "File", state), nameOf(path));
    }
}

const FilePage = lazy(() => import("./FilePage.tsx"));

export const fileTab: TabKind<FileTabState> = {
    name: "File",
    icon: "document",
    // Opened from a folder.
    beginnings: [],
    // Accepts anything, since the stored value has no guaranteed shape. A path that isn't a string
    // becomes "", and any holder kind but "share" becomes "container". `chosen` and `isRead` are
    // left out unless they are valid.
    restore(stored) {
        const { holder, path, chosen, isRead } = (stored ?? {}) as Partial<Record<keyof FileTabState, unknown>>;
        const { account, kind: of, name } = (holder ?? {}) as Partial<Record<keyof StorageHolder, unknown>>;
        return {
            holder: {
                account: typeof account === "string" ? account : "",
                kind: of === "share" ? of : "container",
                name: typeof name === "string" ? name : "",
            },
            path: typeof path === "string" ? path : "",
            ...(typeof chosen === "string" && { chosen }),
            ...(isRead === true && { isRead }),
        };
    },
    useSigns(_, { holder }) {
        return { engine: "azure", place: useStorageAccount(holder.account)?.name ?? "its account is gone" };
    },
    commands: {
        signFile: { label: "Signed address…", run: (_, { holder, path }) => openSignedAddress({ account: holder.account, holder, path }) },
        readFile: { label: "Refresh the file's history", keys: ["F5"], run: (_, { holder, path }) => void readFile(holder, path) },
    },
    render: (props) => <FilePage {...props} />,
};
