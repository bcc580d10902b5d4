import { comparePinName, openComparePin, useComparePins } from "../compare-pins/comparePins.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { openTab, reopenTab, titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { tabKinds } from "../tabs/index.ts";
import { commandNow } from "./commands.ts";
import { shownKeys } from "./keys.ts";

/** All that a new tab can be. */
export function newTabEntries(): MenuEntries {
    const latestClosed = useWorkspaceStore.getState().closed.at(-1);
    const { pins } = useComparePins.getState();
    const beginnings = [...tabKinds].flatMap(([id, { name, icon, beginnings }]) =>
        beginnings.map(({ label, state }) => ({ label, icon, run: () => openTab(id, name, state) })),
    );
    return [
        ...beginnings,
        commandNow("sessions")!.applies && { label: "Sessions", icon: "sessions", run: () => commandNow("sessions")!.run() },
        { label: "Chat with the assistant", icon: "chat", run: () => commandNow("chat")!.run() },
        { label: "Import a file…", icon: "import", run: () => commandNow("importFile")!.run() },
        { label: "Assistant", icon: "assistant", run: () => commandNow("assistant")!.run() },
        ...(pins.length > 0
            ? [null, ...pins.map((pin) => ({ label: comparePinName(pin), icon: "pin" as const, run: () => openComparePin(pin) }))]
            : []),
        ...(latestClosed
            ? [null, { label: `Reopen ${titleOf(latestClosed)}`, icon: "undo" as const, keys: shownKeys("Ctrl+Shift+T"), run: reopenTab }]
            : []),
    ];
}
