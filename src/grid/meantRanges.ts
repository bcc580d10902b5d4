import { movedRanges, type Range } from "./cellSelection.ts";
import type { GridModel } from "./gridModel.ts";

/** The current selection. Entire columns include all rows, so missing pages are read first: all of them, or up to `most` rows. */
export async function meantRanges(model: GridModel, signal: AbortSignal, most = Infinity): Promise<readonly Range[]> {
    const { meant } = model.selection;
    if (meant.every(({ bottom }) => bottom < Infinity)) {
        return meant;
    }
    const here = model.savedRowCount;
    await model.reach(most, signal);
    return movedRanges(meant, here, model.savedRowCount - here);
}
