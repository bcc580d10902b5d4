/*
 * Shows one dialog with changing content: a searchable list of commands, one of open tabs, or a
 * form that renames the active tab. The shared state of `useOpenList` says which one is open, if
 * any. Entries are built by functions when a list is rendered, from what the stores hold at that
 * moment, and each entry carries the action to run.
 */
import { Dialog } from "radix-ui";
import type { ReactNode } from "react";
import { FinderDialog, FinderList, type FinderEntry } from "../pieces/FinderDialog.tsx";
import { Guard } from "../pieces/Guard.tsx";
import { useAppStore } from "../stores/appStore.ts";
import { activateTab, renameTab, titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { restoredTab } from "../tabs/restoredTab.ts";
import type { ThemeMode } from "../utils/darkMode.ts";
import { commandsNow } from "./commands.ts";
import { shownKeys } from "./keys.ts";
import { newTabCommands } from "./newTabs.ts";
import { themeModes } from "./themeModes.ts";
import { TabSigns } from "./TabSigns.tsx";
import { closeList, useOpenList, type ListId } from "./lists.ts";

/**
 * Commands that don't apply now are left out, and so is "commands", which stands for this very
 * list. Several key combinations for one command are joined with "or".
 */
const commandEntries = (): FinderEntry[] => [
    ...commandsNow()
        .filter(({ applies, id }) => applies && id !== "commands")
        .map(({ id, label, keys, run }) => ({ id, label, keys: keys.map(shownKeys).join(" or "), run })),
    ...newTabCommands(),
    ...Object.entries(themeModes).map(([mode, name]) => ({
        id: `theme ${mode}`,
        label: `Theme: ${name}`,
        // The cast is needed because `Object.entries` types its keys as plain strings.
        run: () => useAppStore.getState().setThemeMode(mode as ThemeMode),
    })),
];

const tabEntries = (): FinderEntry[] =>
    useWorkspaceStore.getState().tabs.map((tab) => {
        // A tab that couldn't be restored is still listed and can be chosen, but has no icon or
        // note. If the signs of a tab fail, the Guard drops only that note.
        const restored = restoredTab(tab);
        return {
            id: tab.id,
            label: titleOf(tab),
            icon: restored.kind ? restored.kind.icon : undefined,
            note: restored.kind && (
                <Guard instead={() => null}>
                    <TabSigns id={tab.id} restored={restored} />
                </Guard>
            ),
            run: () => activateTab(tab.id),
        };
    });

/**
 * "name" is excluded because it shows a form. Any other new `ListId` without an entry here is a
 * type error.
 */
const lists: Record<Exclude<ListId, "name">, { label: string; hint: string; entries: () => FinderEntry[] }> = {
    commands: { label: "Commands", hint: "Find a command", entries: commandEntries },
    tabs: { label: "Open tabs", hint: "Find a tab", entries: tabEntries },
};

function Name({ done }: { done: () => void }): ReactNode {
    // Read without subscribing, so the form doesn't follow later changes of the store. There must
    // be an active tab when "name" is opened, as the assertions below rely on it.
    const { activeId, getTab } = useWorkspaceStore.getState();
    const tab = getTab(activeId!)!;
    return (
        <form
            onSubmit={(event) => {
                // Otherwise the browser would submit the form itself and load the page anew.
                event.preventDefault();
                // The text is passed on as typed, even if it is empty.
                renameTab(tab.id, String(new FormData(event.currentTarget).get("name")));
                done();
            }}
        >
            <Dialog.Title className="only-spoken">Rename {titleOf(tab)}</Dialog.Title>
            <input
                name="name"
                aria-label="Name of the tab"
                placeholder="Named after its content"
                defaultValue={titleOf(tab)}
                onFocus={({ target }) => target.select()}
            />
        </form>
    );
}

/** Finds a command or a tab by typing. */
export function Finder(): ReactNode {
    // The key makes React build a new dialog when one list replaces another, so nothing typed in
    // the first carries over.
    const list = useOpenList((state) => state.list);
    return list ? (
        <FinderDialog key={list} close={closeList}>
            {(choose) => (list === "name" ? <Name done={closeList} /> : <FinderList {...lists[list]} choose={choose} />)}
        </FinderDialog>
    ) : null;
}
