/*
 * Shows a toggle that looks in the shared store for a pin with the same kind and state. If there
 * is none, a click pins what the tab in front captures, not these props.
 */
import type { ReactNode } from "react";
import { IconButton } from "../pieces/buttons.tsx";
import { pinComparison, samePin, unpin, useComparePins } from "./comparePins.ts";

/** Pins or unpins the comparison with these choices. */
export function PinButton({ kind, state }: { kind: string; state: unknown }): ReactNode {
    const pin = samePin(
        useComparePins(({ pins }) => pins),
        { kind, state },
    );
    return (
        <IconButton
            icon="pin"
            label={pin ? "Unpin this comparison" : "Pin this comparison to the New tab menu"}
            pressed={pin !== undefined}
            onClick={() => (pin ? unpin(pin) : pinComparison())}
        />
    );
}
