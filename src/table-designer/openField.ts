/** Takes what stands in the open cell. Answers false when it can't be taken; then the cell stays open and says why. */
type Finish = () => boolean;

/** At most one cell is open in the window. */
let finish: Finish | undefined;

/** Returns what takes the field out of account again. */
export function fieldOpened(take: Finish): () => void {
    finish = take;
    return () => {
        if (finish === take) {
            finish = undefined;
        }
    };
}

/** What stands in an open cell counts for whatever is done next. */
export const finishField = (): boolean => finish?.() ?? true;
