/*
 * Keeps the pinned comparisons in a store and passes each change on to the backend. Changes go to
 * the store first and the request isn't awaited, so the interface follows at once and a failed
 * save only leads to a message. What can be pinned comes from the capture registered for the tab
 * in front. Two comparisons are the same if their kind and state match; title and id don't count.
 */
import { create } from "zustand";
import {
    COMPARE_PIN_CHANNELS,
    type ComparePin,
    type ComparePinDefinition,
    type ComparePinRequests,
} from "../../backend/compare-pins/requests.ts";
import { backend } from "../backend/index.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { openTab, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { capturedPin } from "./pinCapture.ts";

const requests = backend.client<ComparePinRequests>(COMPARE_PIN_CHANNELS);

export const useComparePins = create<{ pins: readonly ComparePin[] }>(() => ({ pins: [] }));
const { getState, setState } = useComparePins;

/**
 * If the backend returns A and B while the store already has B and C, the result is A, B, C: the
 * store's own copy of B wins, and new pins stay last.
 */
export async function loadComparePins(): Promise<void> {
    try {
        const saved = await requests.list();
        // Keeps comparisons that were pinned while the list was loading.
        setState(({ pins }) => ({ pins: [...saved.filter(({ id }) => !pins.some((pin) => pin.id === id)), ...pins] }));
    } catch (error) {
        tell(`The pinned comparisons could not be read: ${(error as Error).message}`, { failed: true });
    }
}

const failed = (error: Error): void => void tell(`The pinned comparisons could not be saved: ${error.message}`, { failed: true });

function save(pin: ComparePin): void {
    setState(({ pins }) => ({ pins: [...pins, pin] }));
    requests.save(pin).catch(failed);
}

/** The comparison's title and its databases. */
export function comparePinName({ title, state }: ComparePinDefinition): string {
    const { target, source } = (state ?? {}) as Partial<Record<"target" | "source", { connection?: string } | undefined>>;
    // A side without a connection name adds an empty array, which flatMap drops.
    const sides = [target, source].flatMap((side) => connectionOf(side?.connection)?.name ?? []);
    // With the title Comparison, the target Shop and the source Test, this gives "Comparison: Shop
    // like Test". If both are Shop, the set leaves one name: "Comparison: Shop".
    return sides.length === 0 ? title : `${title}: ${[...new Set(sides)].join(" like ")}`;
}

/** The same text for the same choices, whatever order they were made in. */
const written = (state: unknown): string =>
    JSON.stringify(state, (_, value: unknown) =>
        typeof value === "object" && value !== null && !Array.isArray(value)
            ? Object.fromEntries(Object.entries(value).toSorted(([one], [other]) => (one < other ? -1 : 1)))
            : value,
    );

/** Finds the pin with exactly the same comparison. */
export const samePin = (
    pins: readonly ComparePin[],
    { kind, state }: Pick<ComparePinDefinition, "kind" | "state">,
): ComparePin | undefined => pins.find((pin) => pin.kind === kind && written(pin.state) === written(state));

export function pinInFront(): ComparePin | undefined {
    const captured = capturedPin(useWorkspaceStore.getState().activeId);
    return captured && samePin(getState().pins, captured);
}

/**
 * pinInFront is also undefined if the tab has nothing to pin, so that case is ruled out first.
 */
export const canPin = (): boolean => capturedPin(useWorkspaceStore.getState().activeId) !== undefined && pinInFront() === undefined;

export function pinComparison(): void {
    const captured = capturedPin(useWorkspaceStore.getState().activeId);
    if (captured) {
        save({ id: crypto.randomUUID(), ...captured });
        tell(`${comparePinName(captured)} is pinned. Open it from the New tab menu or the list of commands (F1).`);
    }
}

export function unpin(removed: ComparePin): void {
    setState(({ pins }) => ({ pins: pins.filter(({ id }) => id !== removed.id) }));
    requests.remove(removed.id).catch(failed);
    // Pinning again saves the same object, so it keeps its id but goes to the end of the list.
    tell(`${comparePinName(removed)} is no longer pinned.`, { action: { label: "Pin it again", run: () => save(removed) } });
}

export const openComparePin = ({ kind, title, state }: ComparePin): void => setTabSubject(openTab(kind, title, state), title);
