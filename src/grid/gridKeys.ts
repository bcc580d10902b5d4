/*
 * Turns key presses on the grid into movements of the selection, changes of the model and calls of
 * `GridActions`. The cell editor is asked first, then `obey`, which tries Alt, movement, the space
 * bar, Ctrl and plain keys in this order. Only a key that one of them has used is kept from the
 * browser. Filter fields lie inside the same root but have listeners of their own.
 */
import type { Place } from "./cellSelection.ts";
import type { CellEditor } from "./cellEditor.ts";
import { cutSelection } from "./copying.ts";
import { addRow, deleteRows, fill, undo } from "./editing.ts";
import type { GridModel } from "./gridModel.ts";
import type { GridView } from "./gridView.ts";

/** What keys and pointer trigger outside the cells. */
export interface GridActions {
    openColumnMenu: (place: number) => void;
    /**
     * Called without coordinates when a key opens the menu.
     */
    openCellMenu: (clientX?: number, clientY?: number) => void;
    toggleValue: () => void;
    search: (backwards?: boolean) => void;
    copy: (withNames: boolean) => void;
    /** Sorts by a column: ascending, then descending, then not at all. */
    sortNext: (place: number) => void;
}

/** The cell that a navigation key moves to. Undefined for other keys. */
function target(event: KeyboardEvent, { row, column }: Place, page: number): Place | undefined {
    const isFar = event.ctrlKey || event.metaKey;
    // Places aren't limited here: Ctrl+ArrowDown gives the row Infinity, and PageUp from row 3
    // with 20 rows in sight gives -17. `model.choose` has to accept both.
    const step = isFar ? Infinity : 1;
    switch (event.key) {
        case "ArrowDown":
            return { row: row + step, column };
        case "ArrowUp":
            return { row: row - step, column };
        case "ArrowRight":
            return { row, column: column + step };
        case "ArrowLeft":
            return { row, column: column - step };
        case "PageDown":
            return { row: row + page, column };
        case "PageUp":
            return { row: row - page, column };
        case "Home":
            return { row: isFar ? 0 : row, column: 0 };
        case "End":
            return { row: isFar ? Infinity : row, column: Infinity };
        default:
            return undefined;
    }
}

/**
 * Doesn't wait for the action, because the listener must know at once, while the event is still
 * being handled, that the key was used.
 */
function act(action: () => unknown): true {
    void action();
    return true;
}

/** Explains why nothing can be changed, where the user might expect to. */
function refuse(model: GridModel): boolean {
    const { whyNoKey } = model.source;
    if (whyNoKey !== undefined) {
        model.refuse(`Nothing can be changed here. ${whyNoKey}`);
    }
    // Without a reason to show, the key counts as unused and is left to the browser.
    return whyNoKey !== undefined;
}

/** Returns whether the grid handles this key. */
function obey(event: KeyboardEvent, view: GridView, model: GridModel, editor: CellEditor, actions: GridActions): boolean {
    const { active, extent } = model.selection;
    const { key, shiftKey, altKey } = event;
    const isCommand = event.ctrlKey || event.metaKey;
    const canEdit = model.source.key !== undefined;
    // Comes before movement, so that other combinations such as Alt+ArrowLeft stay with the
    // browser.
    if (altKey) {
        return (
            (key === "ArrowDown" && act(() => actions.openColumnMenu(active.column)))
            || (key === "Enter" && act(() => actions.toggleValue()))
        );
    }
    const to = target(event, active, view.inSight.rowCount);
    if (to) {
        // With Shift, the selection grows in its present extent: selected rows stay whole rows.
        return act(() => model.choose(to, shiftKey ? extent : "cell", shiftKey ? "extend" : "new"));
    }
    // Ctrl selects the column, Shift the row, and both together everything. A space bar without
    // them gets to the end of `obey` and is typed into the cell.
    if (key === " " && (isCommand || shiftKey)) {
        return act(() => model.choose(active, isCommand && shiftKey ? "all" : isCommand ? "column" : "row", "new"));
    }
    if (isCommand) {
        // Names are in lower case because Shift turns "c" into "C". Ctrl+C without Shift and
        // Ctrl+V have no entry, so the browser goes on to its own copy and paste events.
        const commands: Record<string, () => unknown> = {
            a: () => model.choose(active, "all", "new"),
            f: () => actions.search(),
            ...(shiftKey && { c: () => actions.copy(true) }),
            ...(canEdit && {
                x: () => cutSelection(model),
                z: () => undo(model, shiftKey),
                y: () => undo(model, true),
                delete: () => deleteRows(model),
            }),
        };
        const command = commands[key.toLowerCase()];
        return command !== undefined && act(command);
    }
    switch (key) {
        case "ContextMenu":
            return act(() => actions.openCellMenu());
        case "F10":
            return shiftKey && act(() => actions.openCellMenu());
        case "F3":
            return act(() => actions.search(shiftKey));
        case "Tab":
            // The editor decides. If it returns false, Tab leaves the grid as usual.
            return editor.continueWithTab(shiftKey);
        case "Enter":
        case "F2":
            return act(() => (canEdit ? editor.open() : actions.toggleValue()));
        case "Delete":
            return canEdit ? act(() => fill(model, null)) : refuse(model);
        case "Insert":
            return canEdit ? act(() => addRow(model)) : refuse(model);
        default:
            // Characters have a `key` of length 1, while names such as "Escape" are longer. The
            // character becomes the start of the new text.
            return key.length === 1 && (canEdit ? act(() => editor.open(key)) : refuse(model));
    }
}

/** A filter is applied on Enter or when its field loses the focus. Escape gives up what has been typed. */
function listenToFilters({ root }: GridView, model: GridModel): void {
    // Change events bubble, so one listener on the root also serves fields that are drawn later.
    root.addEventListener("change", ({ target }) => {
        if (target instanceof HTMLInputElement && target.dataset["column"] !== undefined) {
            void model.filterBy(Number(target.dataset["column"]), target.value);
        }
    });
    root.addEventListener("keydown", (event) => {
        const { target, key } = event;
        if (target instanceof HTMLInputElement && (key === "Escape" || key === "ArrowDown")) {
            event.preventDefault();
            event.stopPropagation();
            if (key === "Escape") {
                // The applied filter is put back before the focus moves, so that leaving the field
                // can't apply the abandoned text. ArrowDown keeps the text, which is then applied.
                target.value = model.wanted.filters.get(Number(target.dataset["column"])) ?? "";
            }
            root.focus();
        }
    });
}

export function listenToKeys(view: GridView, model: GridModel, editor: CellEditor, actions: GridActions): void {
    listenToFilters(view, model);
    view.root.addEventListener("keydown", (event) => {
        // Stopping propagation doesn't hold back other listeners on the same element, so this
        // check is what keeps keys of the filter fields away from the cells. Keys pressed during a
        // composition belong to the input method.
        const isMeant = event.target === view.root && !event.isComposing;
        if (isMeant && (editor.takeEarly(event) || obey(event, view, model, editor, actions))) {
            event.preventDefault();
            event.stopPropagation();
        }
    });
}
