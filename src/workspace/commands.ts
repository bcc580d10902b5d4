import { startDatabase } from "../../backend/connections/savedConnection.ts";
import { engines } from "../../language/engines.ts";
import { openAssistant, openRecord } from "../assistant/openAssistant.ts";
import { openChat } from "../chat/openChat.ts";
import { exportable, openExport, openImport } from "../connection-transfer/transferDialogs.ts";
import { canPin, comparePinName, openComparePin, pinComparison, pinInFront, unpin, useComparePins } from "../compare-pins/comparePins.ts";
import { connectionOf, useConnectionStore } from "../connections/connectionStore.ts";
import { importFile } from "../data-import/openImport.ts";
import { reopenTab, activateTab, closeTab, moveTab, openTab, stepTab, useWorkspaceStore, type Tab } from "../stores/workspaceStore.ts";
import { toggleSide } from "../stores/appStore.ts";
import { openSeenSchema } from "../ai-workspace/openSeenSchema.ts";
import { buildFromBlueprint, newBlueprint } from "../database-blueprint/openBlueprint.ts";
import { newClone } from "../database-clone/openClone.ts";
import { newComparison } from "../data-compare/openCompare.ts";
import { compareStructureOf } from "../schema-compare/openStructures.ts";
import { hasJobs, openJobs } from "../job-scheduler/jobsTab.tsx";
import { hasDebugger, openDebugger } from "../oracle-debugger/debuggerTab.tsx";
import { hasSessions, openSessions } from "../session-browser/sessionsTab.tsx";
import { openMenu } from "../pieces/menus.tsx";
import { openNewTable } from "../table-designer/openDesigner.ts";
import { tabKinds } from "../tabs/index.ts";
import { restoredTab } from "../tabs/restoredTab.ts";
import { focusContent, stepRegion } from "./focus.ts";
import { isKeyOfBrowser, keysOf, onMac, shownKeys } from "./keys.ts";
import { openList } from "./lists.ts";

/** A command as it is right now. */
export interface Command {
    id: string;
    label: string;
    keys: readonly string[];
    /** A selector. Outside the matching element, the keys don't belong to the command. */
    keysIn?: string;
    applies: boolean;
    /** Whether the command repeats while its keys are held. */
    repeats?: boolean;
    run: () => void;
}

interface WindowCommand {
    label: string;
    /** Written as users know them, such as "Ctrl+S". The first one is shown. "Ctrl" is the Command key on a Mac, except in Ctrl+Tab. */
    keys?: readonly string[];
    applies?: () => boolean;
    repeats?: boolean;
    run: () => void;
}

const tabInFront = (): Tab | undefined => {
    const { activeId, getTab } = useWorkspaceStore.getState();
    return activeId === null ? undefined : getTab(activeId);
};
const hasTab = (): boolean => tabInFront() !== undefined;

/** A new script gets the active tab's connection and language, or else the language of the newest connection. */
function nextScript(): unknown {
    const inFront = tabInFront();
    const script = tabKinds.get("script")!;
    const restored = inFront && restoredTab(inFront);
    if (restored?.kind === script) {
        return script.next!(restored.state);
    }
    const { connection, database } = placeInFront() ?? {};
    if (connection) {
        return { language: engines[connection.engine].language, connection: connection.id, database };
    }
    const newest = useConnectionStore.getState().connections.at(-1);
    return newest ? { language: engines[newest.engine].language } : script.beginnings[0]!.state;
}

interface StatePlace {
    connection?: unknown;
    database?: string;
    /** The state of a comparison or a clone. */
    target?: StatePlace;
    source?: StatePlace;
}

/** Returns the connection and database of the active tab. */
export function placeInFront(): Parameters<typeof openNewTable>[0] | undefined {
    const state = (tabInFront()?.state ?? {}) as StatePlace;
    const { connection: id, database } = [state, state.target, state.source].find((place) => place?.connection !== undefined) ?? {};
    const connection = typeof id === "string" ? connectionOf(id) : undefined;
    return connection && { connection, database };
}

const closing = new Map<string, Promise<boolean>>();

/** Closes a tab, unless something would be lost and the user decides to stay. A double click asks only once. */
export function closeWithQuestion(id: string): Promise<boolean> {
    const own = closing.get(id) ?? askAndClose(id).finally(() => closing.delete(id));
    closing.set(id, own);
    return own;
}

async function askAndClose(id: string): Promise<boolean> {
    const tab = useWorkspaceStore.getState().getTab(id);
    const restored = tab && restoredTab(tab);
    if (restored?.kind?.mayClose && !(await restored.kind.mayClose(id, restored.state))) {
        return false;
    }
    // It disappears at once. With many tabs, waiting for each one's text would take seconds.
    void closeTab(id);
    return true;
}

function moveActive(step: 1 | -1): void {
    const { tabs, activeId } = useWorkspaceStore.getState();
    if (activeId !== null) {
        moveTab(activeId, tabs.findIndex(({ id }) => id === activeId) + step);
    }
}

async function closeOthers(): Promise<void> {
    const { tabs, activeId } = useWorkspaceStore.getState();
    for (const { id } of tabs) {
        if (id !== activeId && !(await closeWithQuestion(id))) {
            activateTab(id);
            return;
        }
    }
}

/** The window's own commands. The active tab adds more, which have priority if both use the same keys. */
const windowCommands = {
    commands: { label: "Find a command", keys: ["F1", "Ctrl+Shift+P"], run: () => openList("commands") },
    newScript: { label: "New script", keys: ["Ctrl+T", "Ctrl+N"], run: () => openTab("script", "Script", nextScript()) },
    openFile: {
        label: "Open a script from a file",
        keys: ["Ctrl+O"],
        run: () => void import("../tabs/script/scriptFiles.tsx").then(({ chooseAndOpen }) => chooseAndOpen()),
    },
    newTable: { label: "New table", applies: () => placeInFront() !== undefined, run: () => openNewTable(placeInFront()!) },
    importFile: { label: "Import a file into a table", run: () => importFile(placeInFront()) },
    pinComparison: { label: "Pin this comparison", applies: canPin, run: pinComparison },
    unpinComparison: {
        label: "Unpin this comparison",
        applies: () => pinInFront() !== undefined,
        run: () => unpin(pinInFront()!),
    },
    newClone: { label: "Clone a database", run: () => newClone(placeInFront()) },
    newBlueprint: { label: "Write a blueprint of a database", run: () => newBlueprint(placeInFront()) },
    seenSchema: {
        label: "Choose what the assistant sees of a database",
        run() {
            const { connection, database } = placeInFront() ?? {};
            openSeenSchema(
                connection && { connection: connection.id, ...(database !== undefined && { database }) },
                connection && (database ?? startDatabase(connection) ?? connection.name),
            );
        },
    },
    buildFromBlueprint: { label: "Create a database from a blueprint", run: () => void buildFromBlueprint() },
    newComparison: { label: "Compare rows", run: () => newComparison(tabInFront()) },
    compareStructure: { label: "Compare the structures of two databases", run: () => compareStructureOf(placeInFront()) },
    sessions: {
        label: "Server sessions",
        applies: () => hasSessions(placeInFront()?.connection),
        run: () => openSessions(placeInFront()!.connection, placeInFront()!.database),
    },
    jobs: {
        label: "Server jobs",
        applies: () => hasJobs(placeInFront()?.connection),
        run: () => openJobs(placeInFront()!.connection),
    },
    debugProgram: {
        label: "Debug a stored program",
        applies: () => hasDebugger(placeInFront()?.connection),
        run: () => openDebugger(placeInFront()!),
    },
    assistant: { label: "Assistant settings: what it may do, and how agents connect", run: openAssistant },
    assistantRecord: { label: "What the assistant did (record)", run: openRecord },
    chat: { label: "Chat with the assistant", run: () => openChat(placeInFront()) },
    terminal: { label: "Open a terminal", run: () => openTab("terminal", "Terminal", { folder: "" }) },
    importConnections: { label: "Import connections", run: openImport },
    exportConnections: { label: "Export connections", applies: () => exportable().length > 0, run: () => openExport(exportable()) },
    closeTab: { label: "Close the tab", keys: ["Ctrl+W", "Ctrl+F4"], applies: hasTab, run: () => void closeWithQuestion(tabInFront()!.id) },
    closeOthers: {
        label: "Close the other tabs",
        applies: () => useWorkspaceStore.getState().tabs.length > 1,
        run: () => void closeOthers(),
    },
    reopenTab: {
        label: "Reopen the last closed tab",
        keys: ["Ctrl+Shift+T"],
        applies: () => useWorkspaceStore.getState().closed.length > 0,
        run: reopenTab,
    },
    renameTab: { label: "Rename the tab", keys: ["Shift+F2"], applies: hasTab, run: () => openList("name") },
    tabs: { label: "Find a tab", keys: ["Ctrl+P"], applies: hasTab, run: () => openList("tabs") },
    nextTab: { label: "Next tab", keys: ["Ctrl+Tab", "Ctrl+PageDown"], repeats: true, run: () => stepTab(1) },
    previousTab: { label: "Previous tab", keys: ["Ctrl+Shift+Tab", "Ctrl+PageUp"], repeats: true, run: () => stepTab(-1) },
    moveTabRight: { label: "Move the tab to the right", keys: ["Ctrl+Shift+PageDown"], applies: hasTab, run: () => moveActive(1) },
    moveTabLeft: { label: "Move the tab to the left", keys: ["Ctrl+Shift+PageUp"], applies: hasTab, run: () => moveActive(-1) },
    nextRegion: { label: "Go to the next region", keys: ["F6"], repeats: true, run: () => stepRegion(1) },
    previousRegion: { label: "Go to the previous region", keys: ["Shift+F6"], repeats: true, run: () => stepRegion(-1) },
    side: {
        label: "Show or hide the sidebar",
        keys: ["Ctrl+B"],
        run() {
            toggleSide();
            focusContent();
        },
    },
} as const satisfies Record<string, WindowCommand>;

export type WindowCommandId = keyof typeof windowCommands;

function commandsOf(tab: Tab): Command[] {
    const restored = restoredTab(tab);
    if (!restored.kind) {
        return [];
    }
    const { kind, state } = restored;
    return Object.entries(kind.commands ?? {}).map(([id, { label, keys = [], keysIn, applies, repeats, run }]) => ({
        id,
        label,
        keys,
        keysIn,
        repeats,
        applies: applies?.(tab.id, state) ?? true,
        run: () => run(tab.id, state),
    }));
}

/** Returns all commands in their current state, starting with those of the active tab. */
export function commandsNow(): Command[] {
    const tab = tabInFront();
    const ofWindow = Object.entries<WindowCommand>(windowCommands).map(([id, { label, keys = [], applies, repeats, run }]): Command => ({
        id,
        label,
        keys,
        applies: applies?.() ?? true,
        repeats,
        run,
    }));
    const pins = useComparePins.getState().pins.map((pin): Command => ({
        id: `pin ${pin.id}`,
        label: `Open the comparison ${comparePinName(pin)}`,
        keys: [],
        applies: true,
        run: () => openComparePin(pin),
    }));
    return [...(tab ? commandsOf(tab) : []), ...ofWindow, ...pins];
}

export const commandNow = (id: string): Command | undefined => commandsNow().find((command) => command.id === id);

/** Returns a command's label with its keys, for tooltips. */
export function hintOf(id: string): string {
    const { label = "", keys: [first] = [] } = commandNow(id) ?? {};
    return first === undefined ? label : `${label} (${shownKeys(first)})`;
}

/** The last key combination, ignoring modifier keys on their own. */
let lastPressed = "";

/** Whether the editor has already taken the first part of a key sequence such as `Ctrl+K Ctrl+0`. It then needs the second part, too. */
function goesOnInEditor(event: KeyboardEvent): boolean {
    if (/^(?:Control|Shift|Alt|Meta)$/.test(event.key)) {
        return false;
    }
    const both = `${lastPressed} ${keysOf(event)}`;
    lastPressed = keysOf(event);
    return commandsNow().some(({ keys }) => keys.includes(both));
}

/** On a Mac, these keys move by a word in every text. */
const movesByWord = (event: KeyboardEvent): boolean =>
    onMac
    && /^Alt\+(?:Shift\+)?Arrow(?:Left|Right)$/.test(keysOf(event))
    && (event.target as Element).matches("input, textarea, .native-edit-context");

function runCommandOf(event: KeyboardEvent): void {
    if (goesOnInEditor(event) || movesByWord(event)) {
        return;
    }
    // An open dialog or menu gets all keys. A dialog can lose the focus, for example when its button is disabled.
    // The editor's search only calls itself one.
    const holder = (event.target as Element).closest('[role="dialog"]:not(.find-widget), [role="alertdialog"], [role="menu"]');
    if (holder || document.querySelector(".overlay")) {
        if (isKeyOfBrowser(keysOf(event))) {
            event.preventDefault();
        }
        return;
    }
    const pressed = keysOf(event);
    const isHere = (within?: string): boolean => within === undefined || (event.target as Element).closest(within) !== null;
    // A shell uses Ctrl with every letter. On a Mac, commands use the Command key instead, so there is no conflict.
    const isForShell = !onMac && /^Ctrl\+[A-Z]$/.test(pressed) && isHere("[data-shell]");
    // In the sidebar, F5 refreshes what is selected there. The editor's search selects what it finds, which would then run alone.
    const mayNotRun = /^(?:F5|Ctrl\+Enter)$/.test(pressed) && isHere('[data-region="side"], .find-widget');
    const command =
        isForShell || mayNotRun ? undefined : commandsNow().find(({ keys, keysIn }) => keys.includes(pressed) && isHere(keysIn));
    if (command) {
        event.preventDefault();
        event.stopPropagation();
        if (command.applies && (command.repeats || !event.repeat)) {
            command.run();
        }
    } else if (isKeyOfBrowser(pressed)) {
        event.preventDefault();
    }
}

/** The text that the element is a part of, for example the statement around a word with its own colour. */
const paragraphOf = (element: Element): Element =>
    getComputedStyle(element).display.startsWith("inline") ? paragraphOf(element.parentElement!) : element;

/**
 * Fields keep the browser's context menu, which can always paste. Elsewhere it has no use, except for copying a text: what is selected, or
 * else the message under the pointer.
 */
function replaceMenu(event: MouseEvent): void {
    const target = event.target as Element;
    if (event.defaultPrevented || target.matches("textarea, input:not([type=checkbox], [type=radio])")) {
        return;
    }
    event.preventDefault();
    const selection = getSelection()!;
    const isChosen = !selection.isCollapsed && selection.containsNode(target, true);
    if (!isChosen && getComputedStyle(target).userSelect === "text") {
        selection.selectAllChildren(paragraphOf(target));
    }
    const text = selection.toString();
    // No menu can be used behind an open dialog.
    if (text !== "" && selection.containsNode(target, true) && !target.closest('[role="dialog"], [role="alertdialog"]')) {
        const { clientX, clientY } = event;
        openMenu({ clientX, clientY, currentTarget: target, preventDefault: () => {} }, [
            { label: "Copy", icon: "copy", keys: shownKeys("Ctrl+C"), run: () => void navigator.clipboard.writeText(text) },
        ]);
    }
}

/** On Linux, a middle click pastes the selected text wherever the focus is: a click that closes a tab would change the script in front. */
function refusePaste(event: MouseEvent): void {
    if (event.button === 1 && !(event.target as Element).closest("input, textarea, .monaco-editor, .xterm")) {
        event.preventDefault();
    }
}

/** For the menu key, the browser's event only has the focused list and its middle. The menu is for the selected row. */
function passMenuToRow(event: MouseEvent): void {
    const list = event.target as Element;
    const row = event.button === -1 && list !== document.body ? list.querySelector('[aria-selected="true"]') : null;
    if (row) {
        event.preventDefault();
        event.stopPropagation();
        const { left, bottom } = row.getBoundingClientRect();
        row.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true, clientX: left + 12, clientY: bottom }));
    }
}

/** Runs before the editor, which uses some of the same keys. Returns a function that stops listening. */
export function listenForKeys(): () => void {
    addEventListener("keydown", runCommandOf, { capture: true });
    addEventListener("mouseup", refusePaste);
    addEventListener("contextmenu", replaceMenu);
    addEventListener("contextmenu", passMenuToRow, { capture: true });
    return () => {
        removeEventListener("keydown", runCommandOf, { capture: true });
        removeEventListener("mouseup", refusePaste);
        removeEventListener("contextmenu", replaceMenu);
        removeEventListener("contextmenu", passMenuToRow, { capture: true });
    };
}
