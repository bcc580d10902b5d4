/*
 * Draws the strip of properties and commands for a folder's selection. Deleted items are taken out
 * first, and the rest decide which entries of `panelParts` apply. An entry that applies can add a
 * head to the top row, a part below it, or both, and gets the remaining items, not the deleted
 * ones. An empty selection stands for the holder itself, whose name then becomes the title.
 */
import { useMemo, type ReactNode } from "react";
import type { StorageHolder, StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import { CommandButton } from "../../pieces/buttons.tsx";
import { keepFree } from "../../pieces/toasts.tsx";
import { commandNow } from "../../workspace/commands.ts";
import { itemsTitle, sizeOfAll } from "./itemWords.ts";
import { panelParts } from "./panelParts.tsx";

/** Always shown below the list, whatever is selected, so that rows don't move under the pointer. */
export function FolderPanel({ tab, holder, items }: { tab: string; holder: StorageHolder; items: readonly StorageItem[] }): ReactNode {
    // Keeps the same array until the selection changes, so that a part whose effects or memos
    // depend on it isn't disturbed by other renders.
    const there = useMemo(() => items.filter(({ isDeleted }) => !isDeleted), [items]);
    // An empty selection also leaves `there` empty, but must not count as deleted, or the parts
    // that describe the holder would vanish. Two deleted items give a length of 2 and nothing in
    // `there`, so no part is shown.
    const areDeleted = items.length > 0 && there.length === 0;
    const parts = areDeleted ? [] : panelParts.filter(({ applies }) => applies(there, holder));
    return (
        <section ref={keepFree} className="panel folder-panel" aria-label="Properties of the selected items" data-region="panel">
            <div className="panel-head">
                <h2>{items.length === 0 ? holder.name : itemsTitle(items)}</h2>
                {items.length > 0 && items.every(({ size }) => size !== undefined) && <small>{sizeOfAll(items)}</small>}
                <span className="push" />
                {parts.map(({ name, Head }) => Head && <Head key={name} tab={tab} holder={holder} items={there} />)}
                {commandNow("bringBackItems")?.applies && (
                    <CommandButton command="bringBackItems" icon="undo" kind={areDeleted ? "next" : "plain"}>
                        Restore
                    </CommandButton>
                )}
                <CommandButton command="itemDetails" icon="choose" />
            </div>
            {parts.length > 0 && (
                <div className="folder-panel-parts">
                    {parts.map(({ name, Part }) => Part && <Part key={name} tab={tab} holder={holder} items={there} />)}
                </div>
            )}
        </section>
    );
}
