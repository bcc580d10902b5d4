import { create } from "zustand";
import { WORKSPACE_CHANNELS, type SavedTab, type SavedWorkspace, type WorkspaceRequests } from "../../backend/workspace/requests.ts";
import { backend } from "../backend/index.ts";
import { createSaver } from "./saver.ts";

export type Tab = SavedTab;

interface WorkspaceState extends SavedWorkspace {
    /** Why the latest change could not be saved. */
    saveProblem: string | undefined;
}

const closedTabsKept = 100;
/** The window's own storage takes over what the back end could no longer save. */
const RESCUED_KEY = "pelquin-rescued-texts";

const requests = backend.client<WorkspaceRequests>(WORKSPACE_CHANNELS);

/** The work tabs. The back end keeps them, and the text of each, over a restart or a crash of the window. */
export const useWorkspace = create<WorkspaceState>()(() => ({ tabs: [], closed: [], activeId: null, saveProblem: undefined }));
const { getState, setState } = useWorkspace;

const setProblem = (saveProblem?: string): void => {
    if (getState().saveProblem !== saveProblem) {
        setState({ saveProblem });
    }
};

const tabTexts = createSaver(requests.writeText, setProblem);
const workspaceSaver = createSaver((_key, workspace: SavedWorkspace) => requests.save(workspace), setProblem);

function workspaceChanged(): void {
    workspaceSaver.changed("workspace", () => {
        const { tabs, closed, activeId } = getState();
        return { tabs, closed, activeId };
    });
}

const newTabs = new Set<string>();

/** The text that belongs to a tab; "" at once for a new one, so that it takes the very next key. */
export function readTabText(id: string): string | Promise<string> {
    // A tab that is reopened at once may still be saving.
    return newTabs.has(id) ? "" : tabTexts.saved(id).then(() => requests.readText(id));
}

/** Saves the text that belongs to a tab; `read` gives it when its turn comes. */
export function writeTabText(id: string, read: () => string): void {
    newTabs.delete(id);
    tabTexts.changed(id, read);
}

export const tabTextSaved = tabTexts.saved;

const newId = (): string => crypto.randomUUID();

function nextNumber(name: string): number {
    const { tabs, closed } = getState();
    const numbers = [...tabs, ...closed]
        .filter(({ title }) => title.startsWith(`${name} `))
        .map(({ title }) => Number(title.slice(name.length + 1)));
    return 1 + Math.max(0, ...numbers.filter(Number.isInteger));
}

/** Opens a tab behind the others. Its title is the name and a number of its own. */
export function openTab(kind: string, name: string, state: unknown): string {
    const tab = { id: newId(), kind, title: `${name} ${nextNumber(name)}`, state };
    newTabs.add(tab.id);
    setState(({ tabs }) => ({ tabs: [...tabs, tab], activeId: tab.id }));
    return tab.id;
}

export function setTabState(id: string, state: unknown): void {
    setState(({ tabs }) => ({ tabs: tabs.map((tab) => (tab.id === id ? { ...tab, state } : tab)) }));
}

export function activateTab(id: string): void {
    setState({ activeId: id });
}

/** Goes to the next tab, or with -1 to the one before, and round at the ends. */
export function stepTab(step: 1 | -1): void {
    setState(({ tabs, activeId }) => {
        const at = tabs.findIndex(({ id }) => id === activeId);
        return { activeId: tabs.at((at + step) % tabs.length)?.id ?? null };
    });
}

async function forgetClosed(ids: string[]): Promise<void> {
    if (ids.length > 0) {
        setState(({ closed }) => ({ closed: closed.filter(({ id }) => !ids.includes(id)) }));
        await Promise.all(ids.map(requests.removeText));
    }
}

/** Closes a tab. It can be reopened with its text; only one without a text is forgotten. */
export async function closeTab(id: string): Promise<void> {
    setState(({ tabs, closed, activeId }) => {
        const at = tabs.findIndex((tab) => tab.id === id);
        const rest = tabs.toSpliced(at, 1);
        return {
            tabs: rest,
            closed: [...closed, tabs[at]!],
            activeId: activeId === id ? ((rest[at] ?? rest.at(-1))?.id ?? null) : activeId,
        };
    });
    newTabs.delete(id);
    const isEmpty = (await readTabText(id)) === "";
    const { closed } = getState();
    await forgetClosed([
        ...closed.slice(0, -closedTabsKept).map((tab) => tab.id),
        ...(isEmpty && closed.some((tab) => tab.id === id) ? [id] : []),
    ]);
}

export function reopenTab(): void {
    setState(({ tabs, closed }) => {
        const tab = closed.at(-1);
        return tab ? { tabs: [...tabs, tab], closed: closed.slice(0, -1), activeId: tab.id } : {};
    });
}

function takeRescued(): [id: string, text: string][] {
    try {
        return JSON.parse(localStorage.getItem(RESCUED_KEY) ?? "[]") as [string, string][];
    } catch {
        return [];
    }
}

/** Reads the saved workspace and keeps it saved from then on. `recover` tells what opens a text whose tab is lost. */
export async function loadWorkspace(recover: { kind: string; state: unknown }): Promise<void> {
    const { workspace, unlisted } = await requests.load();
    const recovered = unlisted.map((id, index): Tab => ({ ...recover, id, title: `Recovered ${index + 1}` }));

    for (const [id, text] of takeRescued()) {
        if ((await readTabText(id)) !== text) {
            // What was saved may be newer, written by another window, so it stays.
            const tab = { ...recover, title: "Script", ...workspace.tabs.find((saved) => saved.id === id), id: newId() };
            await requests.writeText(tab.id, text);
            recovered.push({ ...tab, title: `${tab.title} (recovered)` });
        }
    }
    localStorage.removeItem(RESCUED_KEY);

    const tabs = [...workspace.tabs, ...recovered];
    setState({ ...workspace, tabs, activeId: recovered.at(-1)?.id ?? workspace.activeId ?? tabs[0]?.id ?? null });
    useWorkspace.subscribe(({ tabs, closed, activeId }, before) => {
        if (tabs !== before.tabs || closed !== before.closed || activeId !== before.activeId) {
            workspaceChanged();
        }
    });
    if (recovered.length > 0) {
        workspaceChanged();
    }
}

/** What doesn't reach the back end any more goes into the window's own storage. */
function rescueUnsaved(): void {
    const unsaved = tabTexts.unsaved();
    if (unsaved.length > 0) {
        localStorage.setItem(RESCUED_KEY, JSON.stringify(unsaved));
    }
}

void backend.lost.then(rescueUnsaved);

addEventListener("pagehide", () => {
    tabTexts.flush();
    workspaceSaver.flush();
    // A large text may be cut off on its way.
    rescueUnsaved();
});
