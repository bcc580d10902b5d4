/*
 * Turns mouse events on the grid's root element into selections, column widths, column moves,
 * sorting, editing and menus. A press is sorted out in `pointerdown`: resizing comes first, then
 * other buttons, the menu button, and finally selecting, which may go on as a drag. `drag` owns
 * the pointer until its capture is lost and reports positions to callbacks, which translate them
 * with `view.hit` and update the model. Text fields keep the browser's own behaviour throughout.
 */
import type { CellEditor } from "./cellEditor.ts";
import type { Extent } from "./cellSelection.ts";
import type { GridActions } from "./gridKeys.ts";
import { ROW_HEIGHT, type GridModel } from "./gridModel.ts";
import type { GridView } from "./gridView.ts";

/** How close the pointer must be to a column's edge to resize it (pixels). */
const edge = 5;
/** A title has to be dragged this far before its column moves (pixels), so that a click stays a click. */
const clickWay = 6;

/**
 * Maps the area names that `view.hit` returns to what gets selected. Lookups assert that an entry
 * exists, so a new area needs one here.
 */
const extents: Record<string, Extent> = { head: "column", "row number": "row", cell: "cell", all: "all" };

/** How far a position is outside the range. Negative below it. */
const beyond = (at: number, low: number, high: number): number => (at < low ? at - low : at > high ? at - high : 0);

/** Follows the pointer until it is released. While it rests outside the grid and the rows scroll, its position is reported repeatedly. */
function drag(view: GridView, event: PointerEvent, moved: (x: number, y: number) => void, ended: () => void = () => {}): void {
    const { root } = view;
    // Aborting it removes both listeners below, so nothing of a finished drag reacts to the next
    // one.
    const controller = new AbortController();
    const { signal } = controller;
    let [x, y] = [event.clientX, event.clientY];
    // A resting pointer sends no events, yet other cells pass beneath it while scrolling, so the
    // last position is reported again after each step.
    const timer = setInterval(() => {
        const { left, right, top, bottom } = root.getBoundingClientRect();
        // The header counts as outside, so holding the pointer over the titles scrolls up.
        const [across, down] = [beyond(x, left, right), beyond(y, top + view.headHeight, bottom)];
        if (across !== 0 || down !== 0) {
            // Vertical steps are whole rows and grow with the distance: 30 pixels below the grid
            // gives 2 rows, or 48 pixels, per tick.
            view.scrollBy(across, Math.sign(down) * Math.ceil(Math.abs(down) / ROW_HEIGHT) * ROW_HEIGHT);
            moved(x, y);
        }
    }, 50);
    const end = (): void => {
        clearInterval(timer);
        controller.abort();
        ended();
    };
    root.setPointerCapture(event.pointerId);
    root.addEventListener(
        "pointermove",
        ({ clientX, clientY }) => {
            [x, y] = [clientX, clientY];
            moved(x, y);
        },
        { signal },
    );
    // The browser releases the capture after both `pointerup` and `pointercancel`, so this one
    // event ends every drag and stops the timer.
    root.addEventListener("lostpointercapture", end, { signal });
}

function dragWidth(view: GridView, model: GridModel, event: PointerEvent, place: number): void {
    const { columns } = model;
    // Keeps the grip's offset from the edge. A width of 120 pressed at 400 gives -280, so moving
    // to 430 makes the column 150 wide.
    const start = columns.width(place) - event.clientX;
    const follow = (x: number): void => {
        columns.setWidths(new Map([[place, start + x]]), true);
        view.refresh();
    };
    // The model's listeners hear of the new width only on release; until then just the view is
    // refreshed.
    drag(view, event, follow, () => model.changed());
}

export function listenToPointer(view: GridView, model: GridModel, editor: CellEditor, actions: GridActions): void {
    const { root } = view;
    const { columns } = model;

    /** The column whose right edge is at this position. */
    const edgeAt = (clientX: number, clientY: number): number | undefined => {
        const { area, column } = view.hit(clientX, clientY);
        // Just right of an edge the pointer already hits the next column, so the previous one is
        // tried too. With an edge at 300, a pointer at 303 still finds it. For column 0 the
        // previous place is -1, which the check below rejects.
        const nearest = [column, column - 1].find((place) => {
            const { left, width } = view.box({ row: 0, column: Math.max(0, place) });
            return place >= 0 && Math.abs(clientX - root.getBoundingClientRect().left - left - width) <= edge;
        });
        return area === "head" ? nearest : undefined;
    };

    const dragColumn = (event: PointerEvent, place: number): void => {
        let to: number | undefined;
        drag(
            view,
            event,
            (x, y) => {
                // Once the title has moved more than 6 pixels, `to` stays set, so returning to the
                // start doesn't turn the drag back into a click.
                to = Math.abs(x - event.clientX) > clickWay || to !== undefined ? view.hit(x, y).column : undefined;
                view.markDrop(to === undefined || to === place ? undefined : to, place);
            },
            () => {
                view.markDrop(undefined, place);
                if (to !== undefined && to !== place) {
                    columns.move(place, to);
                    // The selection follows the column to its new place, and `choose` also
                    // notifies the model's listeners.
                    model.choose({ row: model.selection.active.row, column: to }, "column", "new");
                }
            },
        );
    };

    root.addEventListener("mousedown", (event) => {
        const isField = event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement;
        if (!isField && view.isWithin(event.clientX, event.clientY)) {
            // Otherwise the scrolling element would take the focus, and the grid would get no keys.
            event.preventDefault();
            root.focus({ preventScroll: true });
        }
    });

    root.addEventListener("pointerdown", (event) => {
        const { clientX, clientY, shiftKey, target } = event;
        if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) {
            return;
        }
        // Comes before anything that moves the selection, and also for presses that have no
        // further effect.
        editor.finish();
        const resized = event.button === 0 ? edgeAt(clientX, clientY) : undefined;
        if (resized === undefined && !view.isWithin(clientX, clientY)) {
            return;
        }
        if (resized !== undefined) {
            dragWidth(view, model, event, resized);
            return;
        }
        const hit = view.hit(clientX, clientY);
        if (event.button !== 0) {
            // Pressing another button inside the selection keeps it, so that a menu can apply to
            // all selected cells. Both ends of a range are inclusive.
            const isChosen = model.selection.inRow(hit.row).some(([left, right]) => hit.column >= left && hit.column <= right);
            if (!isChosen) {
                model.choose(hit, extents[hit.area]!, "new");
            }
            return;
        }
        // Checked before selecting, so that opening the menu neither changes the selection nor
        // starts moving the column.
        if ((target as Element).closest(".grid-menu-button")) {
            actions.openColumnMenu(hit.column);
            return;
        }
        const isCommand = event.ctrlKey || event.metaKey;
        const extent = extents[hit.area]!;
        // When an entire row or column is selected, the active cell stays visible.
        const { first } = view.inSight;
        const row = extent === "column" || extent === "all" ? first.row : hit.row;
        const column = extent === "row" || extent === "all" ? first.column : hit.column;
        model.choose({ row, column }, extent, shiftKey ? "extend" : isCommand ? "add" : "new");
        // With a modifier key, a press on a title only changes the selection.
        if (hit.area === "head" && !shiftKey && !isCommand) {
            dragColumn(event, hit.column);
        } else if (hit.area === "cell" || hit.area === "row number") {
            model.isPressed = true;
            const follow = (x: number, y: number): void => {
                const to = view.hit(x, y);
                const { active } = model.selection;
                // Dragging along row numbers keeps the starting column, so moving sideways doesn't
                // shift the active cell.
                const place = { row: to.row, column: extent === "row" ? column : to.column };
                // `choose` notifies every listener, so it is skipped while the pointer stays on
                // the active cell.
                if (place.row !== active.row || place.column !== active.column) {
                    model.choose(place, extent, "extend");
                }
            };
            drag(view, event, follow, () => {
                model.isPressed = false;
            });
        }
    });

    root.addEventListener("pointermove", ({ clientX, clientY, buttons }) => {
        // While a button is down the cursor stays as it is, since a resizing pointer may stray
        // from the edge.
        if (buttons === 0) {
            const cursor = edgeAt(clientX, clientY) === undefined ? "" : "col-resize";
            if (root.style.cursor !== cursor) {
                root.style.cursor = cursor;
            }
        }
    });

    root.addEventListener("dblclick", ({ clientX, clientY, target }) => {
        const hit = view.hit(clientX, clientY);
        const resized = edgeAt(clientX, clientY);
        if (resized !== undefined) {
            void view.fitColumns([resized]);
        } else if (!view.isWithin(clientX, clientY) || !(target instanceof HTMLElement) || target.closest("input, textarea")) {
            // Sorting needs `source.arrange`, which the model calls without checking that it
            // exists.
            return;
        } else if (hit.area === "head" && model.source.arrange) {
            actions.sortNext(hit.column);
        } else if (hit.area === "cell") {
            // Without a key, a source's rows can't be named and so can't hold changes; the value
            // display is toggled instead.
            void (model.source.key ? editor.open() : actions.toggleValue());
        }
    });

    root.addEventListener("contextmenu", (event) => {
        const { clientX, clientY, target } = event;
        if (!(target instanceof HTMLElement) || target.closest("input, textarea") || !view.isWithin(clientX, clientY)) {
            return;
        }
        // Text fields have returned above and keep the browser's menu.
        event.preventDefault();
        const { area, column } = view.hit(clientX, clientY);
        if (area === "head") {
            actions.openColumnMenu(column);
        } else {
            actions.openCellMenu(clientX, clientY);
        }
    });
}
