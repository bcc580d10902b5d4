/*
 * Computes the new selection of a tab's list from a click or key and stores it there. "only" and
 * "toggle" move the anchor along with the cursor, while "move" and "reach" leave it, so that
 * several reaches in a row start at the same item.
 */
import { changeList, folderListOf, pathsIn } from "./folderLists.ts";

/**
 * "only" replaces the selection, "toggle" adds or removes an item, "reach" selects everything from the anchor on, and "move" doesn't select
 * anything.
 */
export type Choosing = "only" | "toggle" | "reach" | "move";

/** On a Mac, the Command key replaces Ctrl. */
export const choosingBy = ({ ctrlKey, metaKey, shiftKey }: Record<"ctrlKey" | "metaKey" | "shiftKey", boolean>): Choosing =>
    shiftKey ? "reach" : ctrlKey || metaKey ? "toggle" : "only";

/**
 * The tab must have a list. An index outside of it changes nothing.
 */
export function chooseItem(tab: string, at: number, how: Choosing): void {
    const { items, chosen, anchor } = folderListOf(tab)!;
    const cursor = items[at]?.path;
    if (cursor === undefined) {
        return;
    }
    if (how === "move") {
        changeList(tab, { cursor });
    } else if (how === "only") {
        changeList(tab, { cursor, anchor: cursor, chosen: new Set([cursor]) });
    } else if (how === "toggle") {
        // Works on a copy, so the stored set isn't changed in place. `delete` returns false if the
        // item wasn't selected, and then it is added.
        const next = new Set(chosen);
        if (!next.delete(cursor)) {
            next.add(cursor);
        }
        changeList(tab, { cursor, anchor: cursor, chosen: next });
    } else {
        // A missing anchor gives -1, which becomes the first item.
        const from = Math.max(
            0,
            items.findIndex(({ path }) => path === anchor),
        );
        // Works in both directions: with the anchor at 5 and a click on 2, `slice(2, 6)` selects 2
        // to 5.
        const reached = items.slice(Math.min(from, at), Math.max(from, at) + 1);
        changeList(tab, { cursor, chosen: new Set(reached.map(({ path }) => path)) });
    }
}

export function chooseAll(tab: string): void {
    const list = folderListOf(tab);
    if (list) {
        const chosen = pathsIn(list.items);
        // While the list is still being read, the same set is also kept as `allChosen`; otherwise
        // that is cleared. Cursor and anchor stay where they are.
        changeList(tab, { chosen, allChosen: list.state === "reading" ? chosen : undefined });
    }
}
