import type { Channels } from "../../desktop/requests.ts";

/** A comparison with all its choices, as a new tab of its kind can open it again. */
export interface ComparePinDefinition {
    /** The kind of the tab. */
    kind: string;
    title: string;
    /** The choices that a tab of this kind saves. */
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
