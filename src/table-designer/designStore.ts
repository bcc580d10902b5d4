// The designs of the open tabs. They outlive the components that show them, and unsaved changes are stored in the tab's text.
import { create } from "zustand";
import type { DesignStep } from "../../backend/table-designer/designTypes.ts";
import { TABLE_DESIGNER_CHANNELS, type ReadDesign, type TableDesignerRequests } from "../../backend/table-designer/requests.ts";
import { backend } from "../backend/index.ts";
import { tell } from "../pieces/toasts.tsx";
import { onTabClosed, readTabText, setTabSubject, useWorkspaceStore, writeTabText } from "../stores/workspaceStore.ts";
import { asNew, changeCount, designOf, draftOf, emptyDraft, isEqual, rebase, type Draft } from "./designDraft.ts";
import { placeOf, restoreDesignerState, type DesignerState } from "./designerState.ts";
import { missing, sections, type SectionId } from "./sections.ts";

export const designerRequests = backend.client<TableDesignerRequests>(TABLE_DESIGNER_CHANNELS);

/** The cell that has the keyboard focus. */
export interface ActiveCell {
    row: string;
    /** The row's position, in case the row disappears. */
    at: number;
    /** The cell's number in its section. */
    cell: number;
}

/** The statements for the changes. */
export interface Plan {
    /** The draft that the plan was made for. */
    of: Draft;
    steps: DesignStep[];
    /** Why there are no statements. */
    problem?: string;
}

/** Why the design couldn't be saved. */
export interface Refusal {
    /** The refused statement; missing if all statements ran but had to be rolled back. */
    step?: DesignStep;
    why: string;
    code?: string;
    /** The number of earlier statements that remain in effect. */
    done: number;
    /** Whether the server may have finished the statement nevertheless. */
    isUnknown?: boolean;
}

export interface Design {
    read: ReadDesign;
    readAt: Date;
    draft: Draft;
    past: readonly Draft[];
    future: readonly Draft[];
    active: Partial<Record<SectionId, ActiveCell>>;
    /** Set while the active cell is being edited, with the character that started it. */
    field?: { typed?: string };
    plan?: Plan;
    refusal?: Refusal;
    /** Changes that other users have made to the table. */
    news?: string;
    /** Whether the fields for the table's name and comment are shown. */
    showsFields?: boolean;
    /** The progress of the save. */
    saving?: { step: number; of: number; cancel: () => void };
    /** The statements of a save that have taken effect since the table was last read. */
    done?: readonly DesignStep[];
}

type OpenDesign = { is: "opening" } | { is: "failed"; why: string } | { is: "open"; design: Design };

export const useDesigns = create<{ tabs: ReadonlyMap<string, OpenDesign> }>(() => ({ tabs: new Map() }));

const put = (tab: string, open: OpenDesign): void => useDesigns.setState(({ tabs }) => ({ tabs: new Map(tabs).set(tab, open) }));

export function designIn(tab: string): Design | undefined {
    const open = useDesigns.getState().tabs.get(tab);
    return open?.is === "open" ? open.design : undefined;
}

export function changeDesign(tab: string, changes: Partial<Design>): void {
    const design = designIn(tab);
    if (design) {
        put(tab, { is: "open", design: { ...design, ...changes } });
    }
}

/** Whether closing the tab would lose changes. */
export const isChanged = ({ draft }: Design): boolean =>
    draft.before ? changeCount(draft) > 0 : draft.name !== "" || draft.columns.some(({ now }) => now.name !== "");

/** How long to wait for further changes before a new plan is requested, in milliseconds. */
const patience = 150;
const planning = new Map<string, AbortController>();

const stateOf = (tab: string): DesignerState => restoreDesignerState(useWorkspaceStore.getState().getTab(tab)?.state);

/** Requests the statements for the current design. Only the latest call's answer is used. */
export async function planDesign(tab: string, wait = 0): Promise<void> {
    planning.get(tab)?.abort();
    const { draft, plan, read } = designIn(tab)!;
    if (!isChanged(designIn(tab)!)) {
        changeDesign(tab, { plan: undefined });
        return;
    }
    // The previous statements stay visible while something new is being filled in.
    if (plan?.of === draft || missing(draft, read.offers.engine).length > 0) {
        return;
    }
    const turn = new AbortController();
    planning.set(tab, turn);
    await new Promise((resolve) => {
        setTimeout(resolve, wait);
    });
    if (turn.signal.aborted) {
        return;
    }
    const asked = designerRequests.plan(placeOf(stateOf(tab)), draft.before, designOf(draft, read.offers.engine));
    turn.signal.addEventListener("abort", () => asked.cancel());
    const made = await asked.then(
        (steps) => ({ steps }),
        ({ message }: Error) => ({ steps: [], problem: message }),
    );
    if (!turn.signal.aborted) {
        changeDesign(tab, { plan: { of: draft, ...made } });
    }
}

function keep(tab: string): void {
    const design = designIn(tab)!;
    // A closed tab can be reopened only if it has a text.
    writeTabText(tab, () => JSON.stringify(isChanged(design) ? { draft: design.draft, done: design.done } : {}));
    if (!design.draft.before) {
        setTabSubject(tab, design.draft.name || "New table");
    }
    void planDesign(tab, patience);
}

/** Replaces the draft. The previous one can be restored with undo. */
export function edit(tab: string, draft: Draft): void {
    const design = designIn(tab)!;
    if (draft !== design.draft && !design.saving) {
        changeDesign(tab, { draft, past: [...design.past, design.draft], future: [], refusal: undefined, news: undefined });
        keep(tab);
    }
}

/** Adds to the user's last change, so that both are undone together. */
export function amend(tab: string, change: (draft: Draft) => Draft): void {
    const design = designIn(tab);
    if (design && !design.saving) {
        changeDesign(tab, { draft: change(design.draft) });
        keep(tab);
    }
}

/** Undoes or redoes one change. */
export function step(tab: string, way: "past" | "future"): void {
    const design = designIn(tab)!;
    const draft = design[way].at(-1);
    if (draft && !design.saving) {
        const other = way === "past" ? "future" : "past";
        changeDesign(tab, { draft, [way]: design[way].slice(0, -1), [other]: [...design[other], design.draft], refusal: undefined });
        keep(tab);
    }
}

/** Applies a draft to the current table. If the table no longer exists, the draft becomes a new one. */
export const upon = (draft: Draft, { design, offers }: ReadDesign, done?: readonly DesignStep[]): Draft =>
    design && (draft.before || done?.length) ? rebase(draft, design, offers.engine, done) : design || !draft.before ? draft : asNew(draft);

/** The active cells follow their parts, whose ids may have changed. */
const followActive = ({ draft, active }: Design, now: Draft): Design["active"] =>
    Object.fromEntries(
        Object.entries(active).map(([id, cell]) => {
            const { entries } = sections[id as SectionId];
            const name = entries(draft).find(({ row }) => row.id === cell.row)?.row.now.name;
            const row = entries(now).find((entry) => entry.row.now.name === name)?.row.id ?? cell.row;
            return [id, { ...cell, row }];
        }),
    );

/** Stores the table as read from the server. Pending changes are applied to it, unless they have just been saved. */
export function takeRead(tab: string, read: ReadDesign, isSaved: boolean, more: Partial<Design> = {}): void {
    const design = designIn(tab)!;
    const renew = (one: Draft): Draft => upon(one, read, design.done);
    const draft = isSaved ? draftOf(read.design!) : renew(design.draft);
    const [past, future] = isSaved ? [[], []] : [design.past.map(renew), design.future.map(renew)];
    changeDesign(tab, { read, readAt: new Date(), draft, past, future, active: followActive(design, draft), done: undefined, ...more });
    keep(tab);
}

/** A draft without changes. For a new table, it begins with an empty column. */
export const freshDraft = ({ design }: ReadDesign, schema: string): Draft =>
    design ? draftOf(design) : sections.columns.add(emptyDraft(schema)).draft;

/** Reads the table and restores unsaved changes. */
export async function openDesign(tab: string): Promise<void> {
    const state = stateOf(tab);
    put(tab, { is: "opening" });
    try {
        const [read, text] = await Promise.all([designerRequests.read(placeOf(state)), readTabText(tab)]);
        const { draft: kept, done } = (text === "" ? {} : JSON.parse(text)) as { draft?: Draft; done?: DesignStep[] };
        if (state.name !== "" && !read.design && !kept) {
            throw new Error(`The table ${state.name} no longer exists.`);
        }
        const draft = kept ? upon(kept, read, done) : freshDraft(read, state.schema);
        const isOther = kept?.before !== undefined && !isEqual(kept.before, read.design);
        if (useDesigns.getState().tabs.get(tab)?.is === "opening") {
            const news = isOther ? changedMeanwhile(kept.before!.name, read.design !== undefined) : undefined;
            put(tab, { is: "open", design: { read, readAt: new Date(), draft, past: [], future: [], active: {}, news } });
            keep(tab);
        }
    } catch (error) {
        put(tab, { is: "failed", why: (error as Error).message });
    }
}

/** Reads the table again; unsaved changes stay. */
export async function refreshDesign(tab: string): Promise<void> {
    const asked = designIn(tab);
    try {
        const read = await designerRequests.read(placeOf(stateOf(tab)));
        const design = designIn(tab);
        if (!design) {
            return;
        }
        if (design.read !== asked?.read) {
            // A save has read a newer version in the meantime.
            await refreshDesign(tab);
            return;
        }
        const { before } = design.draft;
        const isOther = before !== undefined && !isEqual(before, read.design);
        const news = isOther && isChanged(design) ? changedMeanwhile(before.name, read.design !== undefined) : undefined;
        takeRead(tab, read, false, { news });
    } catch (error) {
        if (designIn(tab)) {
            tell((error as Error).message, { failed: true });
        }
    }
}

export const changedMeanwhile = (name: string, isThere: boolean): string =>
    isThere
        ? `Someone else has changed ${name} in the meantime. Your changes now apply to the current version.`
        : `Someone else has dropped ${name}. Saving this would create it again, without its rows.`;

onTabClosed(({ id, kind }) => {
    if (kind === "design") {
        planning.get(id)?.abort();
        planning.delete(id);
        useDesigns.setState(({ tabs }) => ({ tabs: new Map([...tabs].filter(([tab]) => tab !== id)) }));
    }
});
