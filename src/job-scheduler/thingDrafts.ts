// The alert, operator or proxy that is being edited in each tab.
import { create } from "zustand";
import type { AgentThings } from "../../backend/job-scheduler/types/agentPropertyTypes.ts";
import { onTabClosed } from "../stores/workspaceStore.ts";
import type { ThingPart } from "./agentStore.ts";

interface ThingDraft {
    part: ThingPart;
    /** The server that it was read from. */
    place: string;
    /** The item on the server; missing for a new one. */
    before?: AgentThings[ThingPart];
    /** The values that the fields had at the beginning. */
    first: AgentThings[ThingPart];
    now: AgentThings[ThingPart];
}

const useDrafts = create<{ drafts: ReadonlyMap<string, ThingDraft> }>(() => ({ drafts: new Map() }));

export const useThingDraft = (tab: string): ThingDraft | undefined => useDrafts(({ drafts }) => drafts.get(tab));

export const thingDraftIn = (tab: string): ThingDraft | undefined => useDrafts.getState().drafts.get(tab);

export const setThingDraft = (tab: string, draft: ThingDraft | undefined): void =>
    useDrafts.setState(({ drafts }) => {
        const next = new Map(drafts);
        if (draft) {
            next.set(tab, draft);
        } else {
            next.delete(tab);
        }
        return { drafts: next };
    });

/** The item's name in questions to the user. */
export const nameOfDraft = (tab: string): string => thingDraftIn(tab)?.now.name || "the unnamed item";

/** Whether unsaved changes would be lost. */
export function hasChangedThing(tab: string): boolean {
    const draft = thingDraftIn(tab);
    return draft !== undefined && JSON.stringify(draft.first) !== JSON.stringify(draft.now);
}

onTabClosed(({ id }) => setThingDraft(id, undefined));
