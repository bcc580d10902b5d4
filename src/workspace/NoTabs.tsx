/*
 * Fills the empty work area with a button for each labelled entry of the new tab menu. Entries of
 * other forms are skipped but still counted, so `at` is the place in the full list, and the focus
 * goes to a button only if the very first entry has a label.
 */
import type { ReactNode } from "react";
import { Icon } from "../pieces/Icon.tsx";
import { newTabEntries } from "./newTabs.ts";

export function NoTabs(): ReactNode {
    return (
        <nav className="no-tabs" data-region="content" aria-label="New tab">
            {newTabEntries().map(
                (entry, at) =>
                    entry
                    && typeof entry === "object"
                    && "label" in entry && (
                        <button key={at} type="button" className="choice" autoFocus={at === 0} onClick={entry.run}>
                            {entry.icon && <Icon name={entry.icon} />}
                            {entry.label}
                            {entry.keys && <kbd>{entry.keys}</kbd>}
                        </button>
                    ),
            )}
        </nav>
    );
}
