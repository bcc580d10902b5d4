import { fill } from "../grid/editing.ts";
import { tell } from "../pieces/toasts.tsx";
import type { TableModel } from "./tableModel.ts";

/** For a value that is chosen in a dialog: what fills the chosen cells with it, unless other rows have come to their places meanwhile. */
export function laterFill(model: TableModel): (value: string) => void {
    const activeRow = (): string | undefined => model.nameOf(model.selection.active.row);
    const row = activeRow();
    return (value) => {
        if (model.tableRows.isReplaced || activeRow() !== row) {
            tell("Nothing was changed: other rows have come meanwhile. Choose the cell again.", { failed: true });
        } else {
            void fill(model, value);
        }
    };
}
