/*
 * Shows a folder's contents in a tab: the bar, the list, the details of the selection and a status
 * line. The tab's state says which folder or search is wanted, while the list itself is kept in
 * `folderLists.ts` under the tab's ID. An effect compares the keys of both and starts reading when
 * they differ. The list's `state` then decides what is drawn, from progress and a stop button to a
 * notice with another try.
 */
import { useEffect, type ReactNode } from "react";
import { folderOf } from "../../../backend/azure-storage/storageItems.ts";
import { FailedNotice } from "../../pieces/FailedNotice.tsx";
import { openMenu, type MenuEntries } from "../../pieces/menus.tsx";
import { Split } from "../../pieces/Split.tsx";
import { Ring } from "../../pieces/Signs.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { SignedInAs } from "../AccountLabel.tsx";
import { learnLake } from "../acl/dataLakes.ts";
import type { TabProps } from "../../tabs/tabKind.ts";
import { commandEntries } from "../../workspace/commandEntries.ts";
import { commandNow } from "../../workspace/commands.ts";
import { FolderBar } from "./FolderBar.tsx";
import { commandGroups, folderCommands } from "./folderCommands.ts";
import { FolderPanel } from "./FolderPanel.tsx";
import { chosenItems, keyOf, mostItems, readFolder, sortList, stopReading, useFolderList, type FolderList } from "./folderLists.ts";
import { shownIn, type FolderState } from "./folderState.ts";
import { ItemList } from "./ItemList.tsx";
import { openItem } from "./openFolder.ts";
import "./storageFolder.css";

/** The commands that are currently available, by group. */
function menuNow(): MenuEntries {
    // A command that `commandNow` doesn't know is left out, like one that doesn't apply.
    const groups = commandGroups.map((group) =>
        Object.keys(folderCommands).filter((id) => folderCommands[id]!.group === group && commandNow(id)?.applies),
    );
    // Empty groups are removed first, so `at` counts only those that remain. If the second of
    // three groups is empty, the result has one null between the entries of the first and the
    // third, and none at either end.
    return groups.filter(({ length }) => length > 0).flatMap((ids, at) => [...(at > 0 ? [null] : []), ...commandEntries(ids)]);
}

/**
 * A selection replaces the plain count. In a search, `items` are those found and `read` is how
 * many were searched, so the two numbers differ. A stopped search passes `goesOn` to continue, but
 * a stopped folder is requested without it. A failure is only mentioned here if some items
 * arrived, because otherwise the page shows a notice in place of the list.
 */
function FolderStatus({ tab, state, list, chosen }: { tab: string; state: FolderState; list: FolderList; chosen: number }): ReactNode {
    const { items, read, order } = list;
    const isSearch = shownIn(state).search !== undefined;
    const count = items.length.toLocaleString("en");
    return (
        <div className="script-status">
            <span>
                {chosen > 0
                    ? `${chosen.toLocaleString("en")} of ${count} selected`
                    : `${counted(items.length, "item")}${isSearch ? " found" : ""}`}
            </span>
            {list.state === "reading" && (
                <span className="folder-reading">
                    <Ring />
                    {read.toLocaleString("en")} {isSearch ? "searched" : "read"} so far{order.by !== "name" && ", sorted among these"}
                    <button type="button" onClick={() => stopReading(tab)}>
                        Stop
                    </button>
                </span>
            )}
            {list.state === "stopped" && (
                <span className="folder-reading">
                    {isSearch ? `Stopped after ${read.toLocaleString("en")}.` : "Stopped. There may be more."}
                    <button type="button" onClick={() => void readFolder(tab, state, { goesOn: isSearch })}>
                        {isSearch ? "Continue" : "Read all"}
                    </button>
                </span>
            )}
            {list.state === "full" && <span>Only {mostItems.toLocaleString("en")} are shown. Find others by a part of their names.</span>}
            {list.state === "failed" && items.length > 0 && <span className="status-failure">This may not be all. {list.failure}</span>}
            <SignedInAs account={state.holder.account} />
        </div>
    );
}

/** Explains why the list is empty. */
function whyEmpty(state: FolderState): string {
    // An empty folder path means the top, which is named by the holder's kind, as in "This
    // container is empty."
    const { folder, search } = shownIn(state);
    const place = folder === "" ? state.holder.kind : "folder";
    return search === undefined ? `This ${place} is empty.` : `Nothing under this ${place} has "${search}" in its name.`;
}

export default function FolderPage({ id, state, setState }: TabProps<FolderState>): ReactNode {
    const list = useFolderList(id);
    const { folder, search } = shownIn(state);
    const key = keyOf(state);
    // `list` is deliberately no dependency. If it were, a request that fails with an empty list
    // would start the next one at once, again and again. A failed list that has items isn't read
    // again by itself either.
    useEffect(() => {
        // This also runs when the tab is shown again. The network may be back by then, or the account's key known.
        if (list?.key !== key || (list.state === "failed" && list.items.length === 0)) {
            void readFolder(id, state);
        }
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the state's other parts don't change what is read
    }, [id, key]);
    // Sorting copies the state but keeps the same holder object, so it doesn't run this again.
    useEffect(() => learnLake(state.holder), [state.holder]);
    // Has to come after the hooks, which React needs in the same order in every render. There is
    // no list until the first read has begun.
    if (!list) {
        return null;
    }
    const chosen = chosenItems(id);
    const isEmpty = list.items.length === 0;
    // The notice replaces the list only if nothing could be read. The text for an empty folder
    // waits for "whole", since an empty list proves nothing while reading or after a stop. In a
    // search, each item's place is shown without the beginning that it shares with the searched
    // folder.
    const content =
        isEmpty && list.state === "failed" ? (
            <FailedNotice why={list.failure!}>
                <button type="button" className="push-button" onClick={() => void readFolder(id, state)}>
                    Try again
                </button>
            </FailedNotice>
        ) : (
            <div className="folder-content" data-region="content">
                <ItemList
                    tab={id}
                    list={list}
                    label={`Folders and files in ${folder || state.holder.name}`}
                    placeOfItem={search === undefined ? undefined : ({ path }) => folderOf(path).slice(folder.length)}
                    sort={(order) => {
                        // Both calls are needed: one sorts the list that is shown, the other keeps
                        // the order in the tab's state. The key stays the same, so nothing is read
                        // again.
                        sortList(id, order);
                        setState({ ...state, order });
                    }}
                    open={(item) => openItem({ tab: id, state }, item)}
                    offer={(event) => openMenu(event, menuNow())}
                />
                {isEmpty && list.state === "whole" && <p className="folder-empty">{whyEmpty(state)}</p>}
            </div>
        );
    // The details are left out if the user has hidden them, and also beside the failure notice,
    // where there is nothing to select.
    return (
        <div className="folder-page">
            <FolderBar id={id} state={state} />
            <Split name="folderPanel" direction="column" sized="last" size={176} least={72} label="Height of the details">
                {content}
                {!state.isPanelHidden && !(isEmpty && list.state === "failed") && (
                    <FolderPanel tab={id} holder={state.holder} items={chosen} />
                )}
            </Split>
            <FolderStatus tab={id} state={state} list={list} chosen={chosen.length} />
        </div>
    );
}
