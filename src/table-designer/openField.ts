/** Takes the text of the open cell. Answers false when it can't be taken; then the cell stays open and says why. */
type Finish = () => boolean;

/** By tab: one that was left with a wrong text waits for the user to come back. */
const open = new Map<string, Finish>();

/** Returns what takes the field out of account again. */
export function fieldOpened(tab: string, finish: Finish): () => void {
    open.set(tab, finish);
    return () => {
        if (open.get(tab) === finish) {
            open.delete(tab);
        }
    };
}

/** The text of an open cell counts for whatever is done next. */
export const finishField = (tab: string): boolean => open.get(tab)?.() ?? true;
