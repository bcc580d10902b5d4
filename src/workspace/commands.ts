import { closeTab, openTab, reopenTab, stepTab, useWorkspace } from "../stores/workspaceStore.ts";
import { tabKinds } from "../tabs/index.ts";

export interface Command {
    label: string;
    /** As people write them; the first is shown. "Ctrl" is the Command key on a Mac but for Ctrl+Tab. */
    keys: string[];
    run: () => void;
}

/** A new script is of the same language as the one in front. */
function newScript(): void {
    const { tabs, activeId } = useWorkspace.getState();
    const inFront = tabs.find(({ id }) => id === activeId);
    const kind = tabKinds.get("script")!;
    openTab("script", kind.name, inFront?.kind === "script" ? inFront.state : kind.beginnings[0]!.state);
}

function closeActive(): void {
    const { activeId } = useWorkspace.getState();
    if (activeId !== null) {
        void closeTab(activeId);
    }
}

export function focusContent(): void {
    const inFront = [...document.querySelectorAll('main [role="tabpanel"]')].find((panel) => panel.checkVisibility());
    inFront?.querySelector<HTMLElement>(':is(textarea, input, select, button, [tabindex="0"])')?.focus();
}

/** Goes from the content to the strip of tabs and back. */
function switchArea(): void {
    if (document.activeElement?.closest("header")) {
        focusContent();
    } else {
        document.querySelector<HTMLElement>('header :is([role="tab"][data-state="active"], .icon-button)')?.focus();
    }
}

export const commands = {
    newScript: { label: "New script", keys: ["Ctrl+T", "Ctrl+N"], run: newScript },
    closeTab: { label: "Close tab", keys: ["Ctrl+W", "Ctrl+F4"], run: closeActive },
    reopenTab: { label: "Reopen closed tab", keys: ["Ctrl+Shift+T"], run: reopenTab },
    nextTab: { label: "Next tab", keys: ["Ctrl+Tab", "Ctrl+PageDown"], run: () => stepTab(1) },
    previousTab: { label: "Previous tab", keys: ["Ctrl+Shift+Tab", "Ctrl+PageUp"], run: () => stepTab(-1) },
    switchArea: { label: "Go to the tabs or back", keys: ["F6"], run: switchArea },
} as const satisfies Record<string, Command>;

/** These open the browser's own windows: downloads, bookmarks, printing. */
const keysOfBrowser = new Set(["Ctrl+J", "Ctrl+P", "Ctrl+Shift+N", "Ctrl+Shift+O", "Ctrl+Shift+Delete"]);

const onMac = navigator.platform.startsWith("Mac");

function keysOf({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): string {
    const command = onMac && key !== "Tab" ? metaKey : ctrlKey;
    return [command ? "Ctrl" : "", altKey ? "Alt" : "", shiftKey ? "Shift" : "", key.length === 1 ? key.toUpperCase() : key]
        .filter((part) => part !== "")
        .join("+");
}

/** As the user's keyboard names them. */
export const shownKeys = ({ keys }: Command): string =>
    onMac ? keys[0]!.replace("Ctrl", "⌘").replace("Shift", "⇧").replaceAll("+", "") : keys[0]!;

function runCommandOf(event: KeyboardEvent): void {
    const pressed = keysOf(event);
    if (keysOfBrowser.has(pressed)) {
        event.preventDefault();
    }
    const command = Object.values<Command>(commands).find(({ keys }) => keys.includes(pressed));
    if (command) {
        event.preventDefault();
        event.stopPropagation();
        command.run();
    }
}

/** Goes before the editor, which has its own use for some of the keys. Returns what stops the listening. */
export function listenForKeys(): () => void {
    addEventListener("keydown", runCommandOf, { capture: true });
    return () => removeEventListener("keydown", runCommandOf, { capture: true });
}
