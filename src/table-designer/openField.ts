/** Applies the text of the open cell. If the text is invalid, returns false, and the cell stays open with an explanation. */
type Finish = () => boolean;

/** By tab. A cell with an invalid text stays open until the user returns. */
const open = new Map<string, Finish>();

/** Returns a function that unregisters the field. */
export function fieldOpened(tab: string, finish: Finish): () => void {
    open.set(tab, finish);
    return () => {
        if (open.get(tab) === finish) {
            open.delete(tab);
        }
    };
}

/** Applies the text of the open cell before the next action. */
export const finishField = (tab: string): boolean => open.get(tab)?.() ?? true;
