import { create } from "zustand";
import {
    WORKSPACE_CHANNELS,
    type ClosedTab,
    type SavedTab,
    type SavedWorkspace,
    type WorkspaceRequests,
} from "../../backend/workspace/requests.ts";
import { backend } from "../backend/index.ts";
import { dropRescuedTexts, keepRescuedTexts, rescuedTexts } from "./rescuedTexts.ts";
import { createSaver } from "./saver.ts";
import { createTabTexts, type TextStep } from "./tabTexts.ts";

export type Tab = SavedTab;

interface WorkspaceState extends SavedWorkspace {
    /** Why the latest changes to some tabs couldn't be saved, by the tab's id. */
    saveProblems: ReadonlyMap<string, string>;
    /** How often a tab was activated, including one that was active already. */
    activations: number;
    /** Returns undefined if the tab has been closed. */
    getTab: (id: string) => Tab | undefined;
}

const closedTabsKept = 100;
/** The key for the list of tabs, next to the texts, whose keys are the tabs' ids. */
const workspaceKey = "workspace";

const requests = backend.client<WorkspaceRequests>(WORKSPACE_CHANNELS);

/** The open tabs. The back end stores them and their texts, so they survive a restart or a crash of the window. */
export const useWorkspaceStore = create<WorkspaceState>()((_, get) => ({
    tabs: [],
    closed: [],
    activeId: null,
    saveProblems: new Map(),
    activations: 0,
    getTab: (id) => get().tabs.find((tab) => tab.id === id),
}));
const { getState, setState } = useWorkspaceStore;

function setProblem(key: string, message?: string): void {
    const { saveProblems } = getState();
    if (saveProblems.get(key) !== message) {
        const problems = new Map(saveProblems);
        if (message === undefined) {
            problems.delete(key);
        } else {
            problems.set(key, message);
        }
        setState({ saveProblems: problems });
    }
}

const silence = "Pelquin's back end doesn't answer";
/** Unsaved texts that are also in the window's local storage, in case the back end ends before it answers. */
let rescued: ReadonlyMap<string, string> = new Map();
let rescuing: Promise<void> | undefined;

const unsavedTexts = (): [id: string, text: string][] => tabTexts.unsaved().map(([id, { read }]) => [id, read()]);

function rescueWhileSilent(): void {
    const unsaved = unsavedTexts();
    unsaved.forEach(([id]) => setProblem(id, silence));
    if (!rescuing && unsaved.some(([id, text]) => rescued.get(id) !== text)) {
        rescued = new Map(unsaved);
        rescuing = keepRescuedTexts(unsaved)
            .catch(() => {
                rescued = new Map();
            })
            .finally(() => {
                rescuing = undefined;
            });
    }
}

async function forgetRescued(): Promise<void> {
    await rescuing;
    if (rescued.size === 0) {
        await dropRescuedTexts().catch(() => {});
    }
}

function textSaved(id: string, problem?: string): void {
    setProblem(id, problem);
    if (rescued.size > 0 && tabTexts.unsaved().length === 0) {
        rescued = new Map();
        void forgetRescued();
    }
}

const tabTexts = createTabTexts(requests, textSaved, rescueWhileSilent);
const workspaceSaver = createSaver<SavedWorkspace>({
    write: (_key, workspace) => requests.save(workspace),
    onProblem: setProblem,
    onSilence: () => setProblem(workspaceKey, silence),
});

function workspaceChanged(): void {
    const { tabs, closed, activeId } = getState();
    workspaceSaver.changed(workspaceKey, { tabs, closed, activeId });
}

const newTabs = new Set<string>();

/** Whether nothing has ever been written in the tab. */
export const isNewTab = (id: string): boolean => newTabs.has(id);

/**
 * Returns a tab's text. It is synchronous for a new tab, which can then take the very next key, and while the newest text is still being
 * saved.
 */
export function readTabText(id: string): string | Promise<string> {
    return newTabs.has(id) ? "" : (tabTexts.newest(id)?.read() ?? readSavedText(id));
}

async function readSavedText(id: string): Promise<string> {
    const text = await requests.readText(id);
    tabTexts.noteRead(id, text);
    return text;
}

/** Saves a tab's text. `read` returns it, now or later. `step` has the changes since the last call, if they are known. */
export function writeTabText(id: string, read: () => string, step?: TextStep): void {
    newTabs.delete(id);
    tabTexts.changed(id, { read, step });
}

export const tabTextSaved = tabTexts.saved;

/** The title in the strip: the user's own name for the tab, or else one from its content. */
export const titleOf = ({ name, subject, title }: Tab): string => name ?? subject ?? title;

const newId = (): string => crypto.randomUUID();

function nextNumber(name: string): number {
    const { tabs, closed } = getState();
    const numbers = [...tabs, ...closed]
        .filter(({ title }) => title.startsWith(`${name} `))
        .map(({ title }) => Number(title.slice(name.length + 1)));
    return 1 + Math.max(0, ...numbers.filter(Number.isInteger));
}

let opensBehind = false;

/** Keeps the active tab active while `open` opens or shows others. */
export function openBehind<Result>(open: () => Result): Result {
    opensBehind = true;
    try {
        return open();
    } finally {
        opensBehind = false;
    }
}

/** Opens a tab next to the active one. Its title is the given name with a number, until its content provides a better one. */
export function openTab(kind: string, name: string, state: unknown): string {
    const tab = { id: newId(), kind, title: `${name} ${nextNumber(name)}`, state };
    newTabs.add(tab.id);
    setState(({ tabs, activeId }) => {
        const at = tabs.findIndex(({ id }) => id === activeId);
        return {
            tabs: tabs.toSpliced(at < 0 ? tabs.length : at + 1, 0, tab),
            activeId: opensBehind && activeId !== null ? activeId : tab.id,
        };
    });
    return tab.id;
}

const changeTab = (id: string, change: Partial<Tab>): void =>
    setState(({ tabs }) => ({ tabs: tabs.map((tab) => (tab.id === id ? { ...tab, ...change } : tab)) }));

export const setTabState = (id: string, state: unknown): void => changeTab(id, { state });

/** Changes the states of all tabs, also of closed ones, which may be reopened. */
export const changeTabStates = (change: (tab: Tab) => unknown): void =>
    setState(({ tabs, closed }) => ({
        tabs: tabs.map((tab) => ({ ...tab, state: change(tab) })),
        closed: closed.map((tab) => ({ ...tab, state: change(tab) })),
    }));

/** Sets what the tab's content is about, such as a file's name or the first object in a script. Empty if that isn't known. */
export function setTabSubject(id: string, subject: string): void {
    if ((getState().getTab(id)?.subject ?? "") !== subject) {
        changeTab(id, { subject: subject || undefined });
    }
}

/** Sets the user's own name for a tab. An empty name restores the title from its content. */
export const renameTab = (id: string, name: string): void => changeTab(id, { name: name.trim() || undefined });

export function activateTab(id: string): void {
    if (!opensBehind) {
        setState(({ activations }) => ({ activeId: id, activations: activations + 1 }));
    }
}

/** Activates the next tab, or the previous one with -1. After the last tab comes the first. */
export function stepTab(step: 1 | -1): void {
    setState(({ tabs, activeId }) => {
        const at = tabs.findIndex(({ id }) => id === activeId);
        return { activeId: tabs.at((at + step) % tabs.length)?.id ?? null };
    });
}

/** Moves the tab to another place, counted from 0. */
export function moveTab(id: string, place: number): void {
    setState(({ tabs }) => {
        const from = tabs.findIndex((tab) => tab.id === id);
        const to = Math.max(0, Math.min(place, tabs.length - 1));
        return from < 0 || from === to ? {} : { tabs: tabs.toSpliced(from, 1).toSpliced(to, 0, tabs[from]!) };
    });
}

const closeListeners = new Set<(tab: Tab) => void>();

/** For areas that store something for each open tab and must release it. Returns a function that removes the listener. */
export function onTabClosed(listener: (tab: Tab) => void): () => void {
    closeListeners.add(listener);
    return () => closeListeners.delete(listener);
}

async function forgetClosed(ids: string[]): Promise<void> {
    if (ids.length > 0) {
        setState(({ closed }) => ({ closed: closed.filter(({ id }) => !ids.includes(id)) }));
        ids.forEach(tabTexts.forget);
        await Promise.all(ids.map(requests.removeText));
    }
}

/**
 * Whether the tab is a script that never had any text. If text was deleted before the tab was closed, it can be restored. Other tabs
 * consist of their state.
 */
const isWorthless = async ({ id, kind }: Tab): Promise<boolean> =>
    kind === "script" && (newTabs.has(id) || ((await readTabText(id)) === "" && (await requests.readHistory(id)).length === 0));

/** Closes a tab without asking. It can be reopened as it was, unless it is an empty script. */
export async function closeTab(id: string): Promise<void> {
    const tab = getState().getTab(id);
    if (!tab) {
        return;
    }
    setState(({ tabs, closed, activeId }) => {
        const place = tabs.findIndex((open) => open.id === id);
        const rest = tabs.toSpliced(place, 1);
        const next = rest[place] ?? rest.at(-1);
        return { tabs: rest, closed: [...closed, { ...tab, place }], activeId: activeId === id ? (next?.id ?? null) : activeId };
    });
    // Called at once, since the tab may be open again before the back end answers.
    closeListeners.forEach((listener) => listener(tab));
    const isEmpty = await isWorthless(tab);
    newTabs.delete(id);
    void tabTexts.close(id);
    const { closed } = getState();
    const isStillClosed = closed.some((other) => other.id === id);
    await forgetClosed([...closed.slice(0, -closedTabsKept).map((other) => other.id), ...(isEmpty && isStillClosed ? [id] : [])]);
}

/** Reopens the tab that was closed last, in its old place. */
export function reopenTab(): void {
    setState(({ tabs, closed }) => {
        const last = closed.at(-1);
        if (!last) {
            return {};
        }
        const { place = tabs.length, ...tab }: ClosedTab = last;
        return { tabs: tabs.toSpliced(Math.min(place, tabs.length), 0, tab), closed: closed.slice(0, -1), activeId: tab.id };
    });
}

/** Loads the saved workspace and saves all changes from then on. `recover` is the kind and state for a text whose tab is lost. */
export async function loadWorkspace(recover: { kind: string; state: unknown }): Promise<void> {
    const [{ workspace, unlisted }, rescued] = await Promise.all([requests.load(), rescuedTexts().catch(() => [])]);
    const recovered = unlisted.map((id, index): Tab => ({ ...recover, id, title: `Recovered ${index + 1}` }));

    for (const [id, text] of rescued) {
        if ((await requests.readText(id)) !== text) {
            // The saved text may be newer, written by another window, so it stays.
            const tab: Tab = { ...recover, title: "Script", ...workspace.tabs.find((saved) => saved.id === id), id: newId() };
            await requests.writeText(tab.id, text);
            recovered.push({ ...tab, name: `${titleOf(tab)} (recovered)` });
        }
    }
    if (rescued.length > 0) {
        await dropRescuedTexts();
    }

    const tabs = [...workspace.tabs, ...recovered];
    const isThere = tabs.some(({ id }) => id === workspace.activeId);
    setState({ ...workspace, tabs, activeId: recovered.at(-1)?.id ?? (isThere ? workspace.activeId : (tabs[0]?.id ?? null)) });
    useWorkspaceStore.subscribe(({ tabs, closed, activeId }, before) => {
        if (tabs !== before.tabs || closed !== before.closed || activeId !== before.activeId) {
            workspaceChanged();
        }
    });
    if (recovered.length > 0) {
        workspaceChanged();
    }
}

/** Puts texts that may no longer reach the back end into the window's local storage. Returns their number. */
export async function rescueUnsaved(): Promise<number> {
    const unsaved = unsavedTexts();
    if (unsaved.length > 0) {
        await keepRescuedTexts(unsaved);
    }
    return unsaved.length;
}
