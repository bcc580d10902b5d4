// The properties of the selected files in each folder tab, and the user's changes to them. They are stored here so that they survive while
// a tab is hidden.
import { create } from "zustand";
import type { ChosenItems } from "../../../backend/azure-storage/properties/requests.ts";
import type { Summary } from "../../../backend/azure-storage/properties/summary.ts";
import { onTabClosed, readTabText, writeTabText } from "../../stores/workspaceStore.ts";
import { emptyDraft, wantedChange, type ChangeDraft } from "./changeDraft.ts";
import { propertyRequests } from "./propertyRequests.ts";

export interface ChosenProperties {
    items: ChosenItems;
    /** The files' etags in the list where they were selected. */
    seen: string;
    /** "waits" until the user asks to count the files. "anew" while known properties are being refreshed. */
    state: "waits" | "reading" | "anew" | "whole" | "stopped" | "failed";
    summary?: Summary;
    failure?: string;
    draft: ChangeDraft;
}

/** Up to this many files are read automatically. Folders are only read on request. */
const fewFiles = 200;

/** By the items to which they apply. */
type Drafts = ReadonlyMap<string, ChangeDraft>;

const useChosen = create<{
    tabs: ReadonlyMap<string, ChosenProperties>;
    /** The changes in each tab that haven't been applied, including those for items that aren't selected now. */
    drafts: ReadonlyMap<string, Drafts>;
}>(() => ({ tabs: new Map(), drafts: new Map() }));
const noDrafts: Drafts = new Map();
const readings = new Map<string, { cancel: () => void }>();

export const useChosenProperties = (tab: string): ChosenProperties | undefined => useChosen(({ tabs }) => tabs.get(tab));
const chosenIn = (tab: string): ChosenProperties | undefined => useChosen.getState().tabs.get(tab);

function put(tab: string, chosen: ChosenProperties): void {
    useChosen.setState(({ tabs }) => ({ tabs: new Map(tabs).set(tab, chosen) }));
}

const change = (tab: string, changes: Partial<ChosenProperties>): void => {
    const chosen = chosenIn(tab);
    if (chosen) {
        put(tab, { ...chosen, ...changes });
    }
};

const keyOf = (items: ChosenItems): string => JSON.stringify(items);
const draftsIn = (tab: string): Drafts => useChosen.getState().drafts.get(tab) ?? noDrafts;
export const useHasDrafts = (tab: string): boolean => useChosen(({ drafts }) => (drafts.get(tab)?.size ?? 0) > 0);

const putDrafts = (tab: string, own: Drafts): void => useChosen.setState(({ drafts }) => ({ drafts: new Map(drafts).set(tab, own) }));

/** Drafts are also stored in the tab's text, so that they survive a restart or a crash of the window. */
function keepDraft(tab: string, items: ChosenItems, draft: ChangeDraft): void {
    const before = draftsIn(tab);
    const own = new Map(before);
    own.delete(keyOf(items));
    if (wantedChange(draft)) {
        own.set(keyOf(items), draft);
    }
    if (before.size + own.size > 0) {
        putDrafts(tab, own);
        writeTabText(tab, () => (own.size > 0 ? JSON.stringify([...own]) : ""));
    }
}

async function takeKeptDrafts(tab: string): Promise<void> {
    const text = await readTabText(tab);
    if (text !== "") {
        const kept = new Map(JSON.parse(text) as [string, ChangeDraft][]);
        // Changes made in the meantime are newer than the stored ones.
        putDrafts(tab, new Map([...kept, ...draftsIn(tab)]));
        const chosen = chosenIn(tab);
        const draft = chosen && kept.get(keyOf(chosen.items));
        if (draft && !wantedChange(chosen.draft)) {
            change(tab, { draft });
        }
    }
}

export const changeDraft = (tab: string, changes: Partial<ChangeDraft>): void => {
    const chosen = chosenIn(tab);
    if (chosen) {
        const draft = { ...chosen.draft, ...changes };
        put(tab, { ...chosen, draft });
        keepDraft(tab, chosen.items, draft);
    }
};

/** Removes a draft that has been applied. If the user has selected other items or made more changes in the meantime, those stay. */
export function dropDraft(tab: string, { items, draft }: Pick<ChosenProperties, "items" | "draft">): void {
    if (draftsIn(tab).get(keyOf(items)) === draft) {
        keepDraft(tab, items, emptyDraft);
    }
    if (chosenIn(tab)?.draft === draft) {
        change(tab, { draft: emptyDraft });
    }
}

/** Reads the properties of the tab's selected files and of everything in selected folders. The user's changes stay. */
export async function readProperties(tab: string): Promise<void> {
    const chosen = chosenIn(tab);
    if (!chosen) {
        return;
    }
    readings.get(tab)?.cancel();
    const isAnew = chosen.state === "whole" || chosen.state === "anew";
    change(tab, { state: isAnew ? "anew" : "reading", failure: undefined });
    const reading = propertyRequests.summarize(chosen.items);
    readings.set(tab, reading);
    const isCurrent = (): boolean => readings.get(tab) === reading;
    reading.onPart((summary) => isCurrent() && !isAnew && change(tab, { summary }));
    try {
        const summary = await reading;
        if (isCurrent()) {
            change(tab, { state: "whole", summary });
        }
    } catch (error) {
        if (isCurrent()) {
            change(tab, { state: "failed", failure: (error as Error).message });
        }
    }
}

/** Reads the displayed properties again, since they may have changed. */
export const refreshProperties = (tab: string): void => {
    const { state } = chosenIn(tab) ?? {};
    if (state === "whole" || state === "anew") {
        void readProperties(tab);
    }
};

export function stopReadingProperties(tab: string): void {
    const reading = readings.get(tab);
    readings.delete(tab);
    reading?.cancel();
    change(tab, { state: "stopped" });
}

const isSame = (one: ChosenItems, other: ChosenItems): boolean =>
    one.account === other.account
    && one.container === other.container
    && one.paths.length === other.paths.length
    && one.paths.every((path, at) => path === other.paths[at]);

/** Switches to other items. Known properties are only read again if the list shows that the items have changed. */
export function chooseProperties(tab: string, items: ChosenItems, seen: string): void {
    const before = chosenIn(tab);
    if (before && isSame(before.items, items)) {
        if (before.seen !== seen) {
            change(tab, { seen });
            refreshProperties(tab);
        }
        return;
    }
    readings.get(tab)?.cancel();
    readings.delete(tab);
    const drafts = draftsIn(tab);
    put(tab, { items, seen, state: "waits", draft: (drafts.size > 0 && drafts.get(keyOf(items))) || emptyDraft });
    if (!before) {
        void takeKeptDrafts(tab);
    }
    if (items.paths.length <= fewFiles && !items.paths.some((path) => path.endsWith("/"))) {
        void readProperties(tab);
    }
}

const without = <Value>(tabs: ReadonlyMap<string, Value>, id: string): ReadonlyMap<string, Value> =>
    new Map([...tabs].filter(([tab]) => tab !== id));

onTabClosed(({ id }) => {
    readings.get(id)?.cancel();
    readings.delete(id);
    useChosen.setState(({ tabs, drafts }) => ({ tabs: without(tabs, id), drafts: without(drafts, id) }));
});
