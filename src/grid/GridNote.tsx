/*
 * Tells the user about the state of a grid in place of its rows or next to them. One part explains
 * an empty result. The other shows a single note at a time: work in progress comes before a
 * problem, and a problem before the hint about rows missing from the current order. Both read the
 * model on each render and hold no copy of it except for the work whose wait is over.
 */
import { useEffect, useState, type ReactNode } from "react";
import { IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import type { GridModel } from "./gridModel.ts";

/** Shorter waits aren't shown (ms). */
const patience = 200;

/** Explains why there are no rows, and offers a way to get them back. */
export function EmptyGrid({ model }: { model: GridModel }): ReactNode {
    // No rows may just mean that none have arrived yet, so this waits until the result is complete
    // and nothing is running.
    if (model.rowCount > 0 || !model.isComplete || model.busy) {
        return null;
    }
    return (
        <div className="grid-empty nothing">
            <p>{model.filters.size > 0 ? "No row matches the filter." : "There are no rows."}</p>
            {model.filters.size > 0 && (
                <button type="button" className="plain-button" onClick={() => void model.clearFilters()}>
                    Show all rows
                </button>
            )}
        </div>
    );
}

/** Shows what the grid is doing, what went wrong, and whether rows are missing from the current order. */
export function GridNote({ model }: { model: GridModel }): ReactNode {
    const { problem } = model;
    const busy = model.busy ?? model.works.latest("grows");
    // Starts with the current work, so a grid that opens during a long task shows it at once.
    const [shown, setShown] = useState(busy);
    useEffect(() => {
        // Work that ends or is replaced within 200 ms clears its timer and never appears. The end
        // of work is taken over without that delay.
        const timer = setTimeout(setShown, busy ? patience : 0, busy);
        return () => clearTimeout(timer);
    }, [busy]);
    // Comparing the two makes new work wait for its own 200 ms, even if it directly follows work
    // that was already shown.
    if (busy && shown === busy) {
        return (
            <p className="grid-note" role="status">
                <Ring />
                <span>{busy.what}</span>
                <button type="button" className="quiet-button" onClick={busy.stop}>
                    Cancel
                </button>
            </p>
        );
    }
    if (problem !== undefined) {
        return (
            <p className="grid-note failed" role="alert">
                <Icon name="failed" />
                <span>{problem}</span>
                <IconButton
                    icon="close"
                    label="Close"
                    onClick={() => {
                        model.problem = undefined;
                        model.changed(0, 0);
                    }}
                />
            </p>
        );
    }
    // While work is running on a complete result, the advice to sort again is left out. If rows
    // are still arriving, the other text may appear even before the work itself is shown.
    return (
        model.isArrangedInPart
        && !(busy && model.isComplete) && (
            <p className="grid-note" role="status">
                <span>
                    {model.isComplete
                        ? "The rows that arrived last are missing here. Sort or filter again to include them."
                        : "Rows are still arriving. They are included once all have arrived."}
                </span>
            </p>
        )
    );
}
