import type { Channels } from "../../desktop/requests.ts";

/** A comparison with all its choices, as a tab of its kind opens it again. */
export interface ComparePinDefinition {
    /** The kind of the tab. */
    kind: string;
    title: string;
    /** What that kind keeps of a tab. */
    state: unknown;
}

export interface ComparePin extends ComparePinDefinition {
    id: string;
}

export interface ComparePinRequests {
    list: () => ComparePin[];
    save: (pin: ComparePin) => void;
    remove: (id: string) => void;
}

export const COMPARE_PIN_CHANNELS = {
    list: "compare-pins:list",
    save: "compare-pins:save",
    remove: "compare-pins:remove",
} as const satisfies Channels<ComparePinRequests>;
