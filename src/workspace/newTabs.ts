/*
 * Turns the kinds of tabs into ways to open them: a flat list of commands and a grouped menu, both
 * built from tabKinds. Each beginning of a kind becomes one entry, and running it passes the
 * kind's id, its name and the beginning's state to openTab. The menu also takes in commands looked
 * up by id, the pins and the latest closed tab. It reads them while it is being built, so an old
 * result doesn't show later changes.
 */
import { comparePinName, openComparePin, useComparePins } from "../compare-pins/comparePins.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { openTab, reopenTab, titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { tabKinds } from "../tabs/index.ts";
import { commandNow } from "./commands.ts";
import { shownKeys } from "./keys.ts";

/** Kinds of tabs that have their own group in the menu. */
const first = ["script"];
const places = ["connection", "storageAccount"];
const assistant = ["terminal"];

/**
 * Every id must be in tabKinds, or this throws. A kind with several beginnings gives several
 * entries, which share its icon.
 */
const beginningsOf = (ids: readonly string[]): MenuEntries =>
    ids.flatMap((id) => {
        const { name, icon, beginnings } = tabKinds.get(id)!;
        return beginnings.map(({ label, state }) => ({ label, icon, run: () => openTab(id, name, state) }));
    });

/** Returns a command for each kind of tab, for the list behind F1. */
export const newTabCommands = (): { id: string; label: string; run: () => void }[] =>
    [...tabKinds].flatMap(([id, { name, beginnings }]) =>
        beginnings.map(({ label, state }) => ({
            id: `new ${id} ${label}`,
            label: `New: ${label.replace("…", "")}`,
            run: () => void openTab(id, name, state),
        })),
    );

/** Returns the entries of the menu for new tabs. */
export function newTabEntries(): MenuEntries {
    const latestClosed = useWorkspaceStore.getState().closed.at(-1);
    const { pins } = useComparePins.getState();
    // A kind that none of the three groups names lands here, in the order of tabKinds, so a new
    // kind reaches the menu without a change in this file.
    const others = [...tabKinds.keys()].filter((id) => ![first, places, assistant].flat().includes(id));
    return [
        ...beginningsOf(first),
        null,
        ...beginningsOf(places),
        null,
        { label: "Import a file…", icon: "import", run: () => commandNow("importFile")!.run() },
        ...beginningsOf(others),
        commandNow("sessions")!.applies && { label: "Sessions", icon: "sessions", run: () => commandNow("sessions")!.run() },
        null,
        { label: "Chat with the assistant", icon: "chat", run: () => commandNow("chat")!.run() },
        ...beginningsOf(assistant),
        { label: "The assistant's settings", icon: "assistant", run: () => commandNow("assistant")!.run() },
        ...(pins.length > 0
            ? [null, ...pins.map((pin) => ({ label: comparePinName(pin), icon: "pin" as const, run: () => openComparePin(pin) }))]
            : []),
        ...(latestClosed
            ? [null, { label: `Reopen ${titleOf(latestClosed)}`, icon: "undo" as const, keys: shownKeys("Ctrl+Shift+T"), run: reopenTab }]
            : []),
    ];
}
