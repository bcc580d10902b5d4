import { fill } from "../grid/editing.ts";
import { tell } from "../pieces/toasts.tsx";
import type { TableModel } from "./tableModel.ts";

/** Returns a function that fills the selected cells with a value from a dialog. It fails if the rows have been replaced in the meantime. */
export function laterFill(model: TableModel): (value: string) => void {
    const activeRow = (): string | undefined => model.nameOf(model.selection.active.row);
    const row = activeRow();
    const { edition, selection } = model;
    const isOneRow = selection.meant.every(({ top, bottom }) => top === selection.active.row && bottom === top);
    return (value) => {
        const areSame = activeRow() === row && (isOneRow || model.edition === edition);
        if (model.tableRows.isReplaced || !areSame) {
            tell("Nothing was changed, because the rows were refreshed in the meantime. Select the cell again.", { failed: true });
        } else {
            void fill(model, value);
        }
    };
}
