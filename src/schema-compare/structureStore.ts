/*
 * Keeps the state of each comparison tab and drives its requests: compare, plan a script for the
 * ticked objects, run it, and compare again. State is replaced, not changed in place, so the
 * identity of `of` tells whether a late answer still belongs to the current comparison, and that
 * of `taken` does the same for plans. A comparison and a running script share the tab's one
 * `cancel`, while a plan's is handed to the caller. Closing a tab cancels its work and drops its
 * state.
 */
import { create } from "zustand";
import type { ComparedObject, ComparedSchemas, CompareProgress, ObjectState } from "../../backend/schema-compare/compareTypes.ts";
import {
    SCHEMA_COMPARE_CHANNELS,
    type ChangesMade,
    type SchemaCompareRequests,
    type ShownPlan,
} from "../../backend/schema-compare/requests.ts";
import { wasCancelled } from "../../desktop/cancelled.ts";
import { backend } from "../backend/index.ts";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { onTabClosed, setTabSubject } from "../stores/workspaceStore.ts";
import type { ComparedStructures, StructureState } from "./structureState.ts";

export const structureRequests = backend.client<SchemaCompareRequests>(SCHEMA_COMPARE_CHANNELS);

export interface StructureComparison {
    /** The sides and options of this result. The tab's current choices may differ. */
    of: ComparedStructures;
    /**
     * "compared" also stands for a comparison that failed or was stopped. Then `failure` is set
     * and `found` is missing.
     */
    phase: "comparing" | "compared" | "changing";
    /** The start time, in milliseconds since 1970. */
    began: number;
    ms?: number;
    progress: Partial<Record<CompareProgress["side"], CompareProgress["part"] | "done">>;
    found?: ComparedSchemas;
    /** The keys of the objects that should become like those of the source. */
    taken: ReadonlySet<string>;
    /** The keys of the objects that the user has ticked or unticked. */
    chosen: ReadonlySet<string>;
    /** The object whose texts are shown. */
    shown?: string;
    /**
     * Holds the set that the script was made for. If that isn't the same object as the current
     * `taken`, the plan belongs to earlier ticks.
     */
    plan?: { taken: ReadonlySet<string>; is: ShownPlan | { failure: string } };
    /** The statement that is running, counted from 0. */
    step?: number;
    failure?: string;
}

interface TabState {
    comparison?: StructureComparison;
    cancel?: () => void;
    search: string;
    /** Kinds that are hidden from the list. */
    hidden: ReadonlySet<string>;
    /** States whose objects are collapsed. */
    folded: ReadonlySet<ObjectState>;
}

/**
 * Tabs without an entry share this one object, so it must not be changed in place.
 */
const fresh: TabState = { search: "", hidden: new Set(), folded: new Set(["equal"]) };
const useTabs = create<{ tabs: ReadonlyMap<string, TabState> }>(() => ({ tabs: new Map() }));

export const structureTabOf = (tab: string): TabState => useTabs.getState().tabs.get(tab) ?? fresh;
export const useStructureTab = (tab: string): TabState => useTabs(({ tabs }) => tabs.get(tab)) ?? fresh;

/**
 * Makes an entry if the tab has none. Late answers must therefore check that their comparison is
 * still there before they call this, or a closed tab would get its state back.
 */
export const putStructureTab = (tab: string, changes: Partial<TabState>): void =>
    useTabs.setState(({ tabs }) => ({ tabs: new Map(tabs).set(tab, { ...(tabs.get(tab) ?? fresh), ...changes }) }));

/**
 * Does nothing for a tab without a comparison, so messages that arrive after it was closed are
 * dropped.
 */
function change(tab: string, changes: Partial<StructureComparison>): void {
    const { comparison } = structureTabOf(tab);
    if (comparison) {
        putStructureTab(tab, { comparison: { ...comparison, ...changes } });
    }
}

/** While a script is running, nothing else can start in the tab. */
export const isChanging = (tab: string): boolean => structureTabOf(tab).comparison?.phase === "changing";

export const showObject = (tab: string, shown: string): void => change(tab, { shown });

export const canBeTaken = ({ state, isSystem }: ComparedObject): boolean => !isSystem && state !== "equal" && state !== "unseen";

/** Deletions aren't ticked automatically. */
const isTakenAtFirst = (object: ComparedObject): boolean => canBeTaken(object) && object.state !== "extra";

/**
 * `taken` becomes a new set even if its keys stay the same, and a plan requested for the old set
 * is then ignored. The keys passed in count as chosen whether they are ticked or unticked, which
 * later keeps them from being changed automatically.
 */
export function takeObjects(tab: string, objects: readonly string[], isTaken: boolean): void {
    const { taken: before, chosen = [] } = structureTabOf(tab).comparison ?? {};
    const taken = new Set(before);
    objects.forEach((key) => (isTaken ? taken.add(key) : taken.delete(key)));
    change(tab, { taken, chosen: new Set([...chosen, ...objects]) });
}

const messageOf = (error: unknown): string => (wasCancelled(error) ? "You stopped it." : (error as Error).message);

/** Reads both sides and compares them. The previous comparison is forgotten. */
export async function compareStructures(tab: string, { target, source, options }: StructureState): Promise<void> {
    if (!target || !source || isChanging(tab)) {
        return;
    }
    // Only a comparison can still be under way here, because a running script has already led to a
    // return.
    structureTabOf(tab).cancel?.();
    const of: ComparedStructures = { target, source, options };
    const { comparison: last } = structureTabOf(tab);
    // The sides are compared as text, since equal ones may be different objects. The options don't
    // count, so what was unticked by hand stays unticked when only they change.
    const isSame = last !== undefined && JSON.stringify([last.of.target, last.of.source]) === JSON.stringify([target, source]);
    /** What the user has unticked isn't ticked again. */
    const leftOut = new Set(isSame ? [...last.chosen].filter((key) => !last.taken.has(key)) : []);
    setTabSubject(tab, "Structure");
    const began = Date.now();
    // `chosen` starts with the keys left out, so that they survive further comparisons too. Keys
    // ticked by hand aren't carried over: a change that loses data must be ticked again after each
    // comparison.
    putStructureTab(tab, { comparison: { of, phase: "comparing", began, progress: {}, taken: new Set(), chosen: leftOut } });
    // `of` is made anew in each call, so two comparisons of the same sides are still told apart.
    const isNow = (): boolean => structureTabOf(tab).comparison?.of === of;
    const comparing = structureRequests.compare(tab, target, source, options).onPart(({ side, part }) => {
        if (isNow()) {
            // A message without a part means that this side has been read. The other side's
            // progress is kept.
            change(tab, { progress: { ...structureTabOf(tab).comparison!.progress, [side]: part ?? "done" } });
        }
    });
    putStructureTab(tab, { cancel: () => comparing.cancel() });
    try {
        const found = await comparing;
        if (isNow()) {
            // The object shown before stays selected if it still exists, even if it is equal by
            // now. Otherwise the first one that can be ticked is shown, or none.
            const shown = (found.objects.find(({ key }) => key === last?.shown) ?? found.objects.find(canBeTaken))?.key;
            const taken = new Set(
                found.objects.filter((object) => isTakenAtFirst(object) && !leftOut.has(object.key)).map(({ key }) => key),
            );
            change(tab, { phase: "compared", ms: Date.now() - began, found, taken, ...(shown !== undefined && { shown }) });
        }
    } catch (error) {
        if (isNow()) {
            change(tab, { phase: "compared", ms: Date.now() - began, failure: messageOf(error) });
        }
    }
    // If a newer comparison has taken over, `cancel` is already that one's and must stay.
    if (isNow()) {
        putStructureTab(tab, { cancel: undefined });
    }
}

/** Requests the script for the ticked objects. Returns the function that cancels it. */
export function planStructure(tab: string, taken: ReadonlySet<string>): () => void {
    const planning = structureRequests.plan(tab, [...taken]);
    const put = (is: ShownPlan | { failure: string }): void => {
        const { comparison } = structureTabOf(tab);
        // The ticks have changed since the request, so this answer is out of date. Identity counts
        // here, not the keys.
        if (comparison?.taken !== taken) {
            return;
        }
        // A key that isn't ticked counts as meant too. There is no tick to remove for it, and
        // treating it as a loss would keep the plan from ever being stored.
        const isMeant = (key: string): boolean => comparison.chosen.has(key) || !taken.has(key);
        const losing = "told" in is ? is.told.filter(({ key, loses }) => loses !== undefined && !isMeant(key)) : [];
        if (losing.length > 0) {
            // Changes that lose data aren't ticked automatically either.
            const rest = new Set(taken);
            losing.forEach(({ key }) => rest.delete(key));
            // The plan isn't stored, because it covers objects that have just been unticked. If
            // customer and invoice were ticked automatically and customer loses data, only invoice
            // stays, and that new set needs a plan of its own.
            change(tab, { taken: rest });
        } else {
            change(tab, { plan: { taken, is } });
        }
    };
    // A cancelled request leaves no trace, while any other error is stored in place of the script.
    planning.then(put, (error: Error) => !wasCancelled(error) && put({ failure: error.message }));
    return () => planning.cancel();
}

function whatStays({ done, step, isUnknown }: Extract<ChangesMade, { is: "refused" }>): string {
    const before = done === 0 ? "" : done === 1 ? "The statement before it stays. " : `The ${counted(done, "statement")} before it stay. `;
    // This goes before the last line because, even with `done` at 0, the server may have changed
    // something, and "Nothing was changed." could be wrong.
    if (isUnknown) {
        return `${before}The server may have ${step ? "finished this one" : "made all the changes"}. Compare again to see.`;
    }
    return done === 0 ? "Nothing was changed." : `${before}Compare again to see what is left.`;
}

/** Runs the script that is shown, and compares again. No difference should be left. */
export async function changeStructure(tab: string, { of }: StructureComparison, { number, count }: ShownPlan, name: string): Promise<void> {
    const { comparison } = structureTabOf(tab);
    // The script belongs to the comparison it was planned for. A second call while it runs also
    // ends here, since the phase is "changing" by then.
    if (comparison?.phase !== "compared" || comparison.of !== of) {
        return;
    }
    const running = structureRequests.run(tab, number).onPart((step) => change(tab, { step }));
    change(tab, { phase: "changing", step: 0, failure: undefined });
    putStructureTab(tab, { cancel: () => running.cancel() });
    const isOpen = (): boolean => structureTabOf(tab).comparison?.of === of;
    /** `leaves` says whether the database has, or may have, something new. */
    const end = (failure: string, leaves: boolean): void => {
        // An open tab shows the failure itself. Once it is closed a toast has to do so, but only
        // if the database may have been changed.
        if (isOpen()) {
            change(tab, { phase: "compared", step: undefined, failure });
            putStructureTab(tab, { cancel: undefined });
        } else if (leaves) {
            tell(failure, { failed: true });
        }
    };
    try {
        const made = await running;
        if (made.is === "done") {
            const { faults = [] } = made;
            // Faults don't undo the run. They are added to the message, which is then marked as
            // failed.
            tell([`${counted(count, "statement")} ran on ${name}.`, ...faults].join(" "), { failed: faults.length > 0 });
            if (isOpen()) {
                // The phase has to leave "changing" first, or `compareStructures` would return
                // without doing anything.
                change(tab, { phase: "compared", step: undefined });
                await compareStructures(tab, of);
            }
        } else if (made.is === "changed") {
            end(`${made.names.join(", ")} changed since the comparison, so nothing ran. Compare again.`, false);
        } else {
            // MySQL's messages end without a full stop.
            end(
                [`${made.why.replace(/\w$/, "$&.")} ${whatStays(made)}`, made.step?.sql].filter(Boolean).join("\n"),
                made.done > 0 || made.isUnknown === true,
            );
        }
    } catch (error) {
        // Cancelling that arrives as an error counts as nothing having run, so it stays silent if
        // the tab is closed. After any other error, changes are possible.
        const isStopped = wasCancelled(error);
        end(isStopped ? "You stopped it before anything ran." : (error as Error).message, !isStopped);
    }
}

onTabClosed(({ id, kind }) => {
    if (kind === "schemaCompare") {
        // `cancel` is kept in the tab's state, so it must be called before that state is removed.
        structureTabOf(id).cancel?.();
        useTabs.setState(({ tabs }) => ({ tabs: new Map([...tabs].filter(([tab]) => tab !== id)) }));
        void structureRequests.forget(id);
    }
});
