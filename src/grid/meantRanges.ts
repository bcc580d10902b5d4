import { movedRanges, type Range } from "./cellSelection.ts";
import type { GridModel } from "./gridModel.ts";

/**
 * What is chosen at this moment. Whole columns mean all rows, so those that no page has brought yet are read first: all of them,
 * or as many as `most`.
 */
export async function meantRanges(model: GridModel, signal: AbortSignal, most = Infinity): Promise<readonly Range[]> {
    const { meant } = model.selection;
    if (meant.every(({ bottom }) => bottom < Infinity)) {
        return meant;
    }
    const here = model.savedRowCount;
    await model.reach(most, signal);
    return movedRanges(meant, here, model.savedRowCount - here);
}
