/*
 * Turns the one selected item into pairs of label and text for a `FactList`, and draws nothing for
 * several items.
 */
import type { ReactNode } from "react";
import { nameOf } from "../../../backend/azure-storage/storageItems.ts";
import type { PanelPartProps } from "./panelParts.tsx";
import { FactList } from "../../pieces/FactList.tsx";
import { shownMoment } from "../moments.ts";

/** Shows everything that the list knows about a single item. */
export function ItemFacts({ items }: PanelPartProps): ReactNode {
    const [item] = items;
    if (items.length > 1) {
        return null;
    }
    // Needs at least one item, since an empty list passes the check above and would fail here.
    const { path, size, changed, contentType, tier } = item!;
    // What the list doesn't know stays undefined. For the size, `?.` skips the whole chain, so "
    // bytes" isn't added to a missing number, while 0 still gives "0 bytes".
    const facts: [string, string | undefined][] = [
        ["Name", nameOf(path)],
        ["Path", path],
        ["Size", size?.toLocaleString("en").concat(" bytes")],
        ["Changed", changed === undefined ? undefined : shownMoment(changed)],
        ["Type", contentType],
        ["Tier", tier],
    ];
    return <FactList facts={facts} />;
}
