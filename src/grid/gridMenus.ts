/*
 * Builds the entries for the menu of a column title and for the menu of the selected cells. Both
 * read the model once, when they are called, so labels and reasons describe that moment, and the
 * work is done later in `run`. Entries that don't apply are false or undefined, and `why` holds
 * the reason against a command that can't be used now. A place is a position among the shown
 * columns, while a column is an index into the source, and `columns.order` leads from one to the
 * other.
 */
import type { MenuEntries } from "../pieces/menus.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { looksLikePlan } from "../plan/looksLikePlan.ts";
import { openPlanValue } from "../plan/openPlanValue.ts";
import { shownKeys } from "../workspace/keys.ts";
import { tableOf } from "./cellSelection.ts";
import { copySelection, copyShape } from "./copying.ts";
import type { CellEditor } from "./cellEditor.ts";
import { addRow, deleteRows, fill, takeBack } from "./editing.ts";
import type { GridModel } from "./gridModel.ts";
import type { GridView } from "./gridView.ts";
import { shapeText } from "./shapeText.ts";

/**
 * Added or taken away by each use of "Wider" or "Narrower".
 */
const widthStep = 40;

/** The menu of a column title. `place` is the column's current position. */
export function columnMenu(model: GridModel, view: GridView, place: number): MenuEntries {
    // `columns.frozen` is a number of columns counted from the left, not a place: freezing up to
    // place 2 sets it to 3.
    const { columns, source, order, filters } = model;
    const column = columns.order[place]!;
    const { name, type } = source.columns[column]!;
    const sorted = order.find((by) => by.column === column);
    // "Then by this" is only offered if another column already sorts the rows. Otherwise it would
    // do the same as the plain commands.
    const hasOthers = order.some((by) => by.column !== column);
    const allPlaces = [...columns.order.keys()];
    // For actions that alter `columns` or the model directly. Nothing else would report the
    // change, so `model.changed` has to follow.
    const change = (action: () => void) => (): void => {
        action();
        model.changed();
    };
    // The selection goes with the column to its new place, and the active row stays the same.
    // Entries at either end carry a `why`, since `to` would be -1 or the number of columns there.
    const move = (to: number) => (): void => {
        columns.move(place, to);
        model.choose({ row: model.selection.active.row, column: to }, "column", "new");
    };
    // The new width is worked out from the current one when the entry is run: a width of 120
    // becomes 160 or 80.
    const widen = (by: number): (() => void) => change(() => columns.setWidths(new Map([[place, columns.width(place) + by]]), true));
    return [
        `${name} ${type}`,
        ...(source.arrange
            ? [
                  { label: "Sort ascending", why: source.whyUnsorted, run: () => void model.sortBy(column, false, false) },
                  { label: "Sort descending", why: source.whyUnsorted, run: () => void model.sortBy(column, true, false) },
                  hasOthers && { label: "Then by this, ascending", run: () => void model.sortBy(column, false, true) },
                  hasOthers && { label: "Then by this, descending", run: () => void model.sortBy(column, true, true) },
                  sorted && { label: "Don't sort by this", run: () => void model.unsort(column) },
                  null,
                  {
                      label: "Filter…",
                      icon: "filter" as const,
                      // The order matters: the filter fields have to be shown before one of them
                      // can take the focus.
                      run: () => {
                          model.showsFilters = true;
                          model.changed();
                          view.focusFilter(place);
                      },
                  },
                  filters.size > 0 && { label: "Show all rows", run: () => void model.clearFilters() },
                  null,
              ]
            : []),
        {
            label: "Freeze columns up to here",
            why: place < columns.frozen ? "already frozen" : undefined,
            run: change(() => (columns.frozen = place + 1)),
        },
        columns.frozen > 0 && { label: "Unfreeze all columns", run: change(() => (columns.frozen = 0)) },
        { label: "Move to the left", why: place === 0 ? "first" : undefined, run: move(place - 1) },
        { label: "Move to the right", why: place === columns.count - 1 ? "last" : undefined, run: move(place + 1) },
        null,
        {
            label: "Hide",
            why: columns.count === 1 ? "the last one" : undefined,
            // Hiding takes the source's index, but the selection takes the place, where the next
            // column now stands. After hiding the last of five columns, place 4 is one beyond the
            // end, and `model.choose` has to deal with that.
            run: () => {
                columns.hide(column);
                model.choose({ row: model.selection.active.row, column: place }, "cell", "new");
            },
        },
        columns.hidden.length > 0 && {
            label: `Show ${columns.hidden.length} hidden`,
            run: change(() => columns.hidden.forEach(columns.unhide)),
        },
        null,
        { label: "Fit width to values", run: () => void view.fitColumns([place]) },
        { label: "Fit all widths to values", run: () => void view.fitColumns(allPlaces) },
        { label: "Wider", run: widen(widthStep) },
        { label: "Narrower", run: widen(-widthStep) },
    ];
}

/** The number of rows that a command applies to. "All" includes rows on pages that aren't loaded yet. */
function rowsChosen({ selection, rowCount }: GridModel): string {
    // A selection of whole columns or of everything has no last row, so no number can be given for
    // it.
    if (selection.meant.some(({ bottom }) => bottom === Infinity)) {
        return "all rows";
    }
    // Reduces each range to the same single column, because only rows count here. Cells at (1, 1)
    // and (2, 2) don't form a table, but as (1, 0) and (2, 0) they do, so the result can be relied
    // on to exist.
    const { rows } = tableOf(
        selection.meant.map((range) => ({ ...range, left: 0, right: 0 })),
        rowCount,
        1,
    )!;
    // `to` is exclusive: from 3 to 5 means two rows.
    const count = rows.reduce((sum, { from, to }) => sum + to - from, 0);
    return count === 1 ? "the row" : counted(count);
}

/** The menu of the selected cells. */
export function cellMenu(
    model: GridModel,
    editor: CellEditor,
    paste: () => void,
    showValue: (() => void) | undefined,
    search: () => void,
): MenuEntries {
    const { selection, columns, source, changes } = model;
    const { row, column: place } = selection.active;
    // Used in the labels for copying and deleting, so that they say how much is affected. The
    // entries for a single value refer to the active cell only.
    const chosen = rowsChosen(model);
    const isOne = chosen === "the row";
    const column = columns.order[place]!;
    // May be undefined or only the beginning of a long value. Both rule out filtering by it below,
    // as a filter made from a part would look for a different value.
    const value = model.value(row, column);
    // Identifies the row in `changes.rows`, independently of its current position. It can be
    // undefined, and then there are no changes to take back.
    const name = model.nameOf(row);
    const isCut = model.isCut(row, column);
    // Only text can be a shape. One that is broken is not offered for copying.
    const shape = typeof value === "string" ? shapeText(source, column, value, model.cutFrom(row, column)) : undefined;
    return [
        ...model.ownEntries(),
        { label: isOne ? "Copy" : `Copy ${chosen}`, icon: "copy", keys: shownKeys("Ctrl+C"), run: () => void copySelection(model, false) },
        { label: "Copy with column names", keys: shownKeys("Ctrl+Shift+C"), run: () => void copySelection(model, true) },
        source.key && { label: "Paste", keys: shownKeys("Ctrl+V"), run: paste },
        shape && !shape.isBroken && { label: "Copy the shape as WKT", icon: "copy", run: () => void copyShape(model) },
        null,
        showValue && { label: "Show the whole value", icon: "value", keys: shownKeys("Alt+Enter"), run: showValue },
        looksLikePlan(value) && {
            label: "Show as an execution plan",
            icon: "plan",
            // Passes a function that gets the whole value, as the one read above may have been cut
            // off.
            run: () => void openPlanValue(() => model.wholeValue(row, column)),
        },
        { label: "Find…", icon: "search", keys: shownKeys("Ctrl+F"), run: search },
        source.arrange && {
            label: "Only rows with this value",
            icon: "filter",
            why: value === undefined || isCut ? "too long" : undefined,
            // The filter is written as the user would type it, so it can be edited in its field.
            // NULL goes without quotation marks: `= NULL` finds missing values, whereas `= "NULL"`
            // finds the text NULL. The marks also keep spaces at both ends of a value and make an
            // empty text possible.
            run: () => {
                model.showsFilters = true;
                void model.filterBy(column, value === null ? "= NULL" : `= "${value}"`);
            },
        },
        ...(source.key
            ? [
                  null,
                  { label: "Change", icon: "edit" as const, keys: "F2", run: () => void editor.open() },
                  {
                      label: source.nothing === undefined ? "Set to NULL" : "Remove the value",
                      keys: shownKeys("Delete"),
                      // Null is the value for both labels. Which one is shown depends on whether
                      // the source has a `nothing` of its own.
                      run: () => void fill(model, null),
                  },
                  { label: "Set to an empty text", run: () => void fill(model, "") },
                  { label: "Add a row", icon: "add" as const, keys: shownKeys("Insert"), run: () => addRow(model) },
                  {
                      label: `Delete ${chosen}, or keep ${isOne ? "it" : "them"}`,
                      icon: "delete" as const,
                      keys: shownKeys("Ctrl+Delete"),
                      // One command for both directions, as its label says: it deletes rows or
                      // keeps them after all.
                      run: () => void deleteRows(model),
                  },
                  name !== undefined
                      && changes.rows.has(name) && {
                          label: "Undo this row's changes",
                          icon: "undo" as const,
                          // Takes back the changes of the active row only, even if more rows are
                          // selected.
                          run: () => takeBack(model, name),
                      },
              ]
            : []),
    ];
}
