/*
 * Describes the folder tab to the workspace: how its stored state is restored, which signs and
 * commands it has, and what it renders. The page is imported lazily, so its code is loaded when a
 * folder tab is first rendered.
 */
import { lazy } from "react";
import { useStorageAccount } from "../storageAccounts.ts";
import { useHasDrafts } from "../properties/chosenProperties.ts";
import type { TabKind } from "../../tabs/tabKind.ts";
import { folderTabCommands } from "./folderCommands.ts";
import { useFolderList } from "./folderLists.ts";
import { restoreFolderState, type FolderState } from "./folderState.ts";

const FolderPage = lazy(() => import("./FolderPage.tsx"));

export const folderTab: TabKind<FolderState> = {
    name: "Folder",
    icon: "open",
    // Opened from a container or a share.
    beginnings: [],
    restore: restoreFolderState,
    // Reading takes precedence over drafts: a tab with both is marked as running, and one with
    // neither has no mark.
    useSigns(id, { holder }) {
        const account = useStorageAccount(holder.account);
        const isReading = useFolderList(id)?.state === "reading";
        const hasDrafts = useHasDrafts(id);
        return {
            engine: "azure",
            place: account?.name ?? "its account is gone",
            isConnected: account !== undefined,
            ...((isReading || hasDrafts) && { mark: isReading ? "running" : "changed" }),
        };
    },
    commands: folderTabCommands,
    render: (props) => <FolderPage {...props} />,
};
