/*
 * Connects a grid drawn outside React with the model that holds its state. An effect creates the
 * view and the cell editor for a model, then attaches the listeners for keys, pointer, composing
 * and clipboard, which share one set of actions. React itself renders just the find bar and the
 * notes around the view. On cleanup, typed text goes into the model before the view is removed,
 * because the model may be shown again later.
 */
import { useEffect, useRef, type ReactNode } from "react";
import { clipboardText } from "../pieces/clipboardText.ts";
import { openMenu, type MenuEntries } from "../pieces/menus.tsx";
import { CellEditor } from "./cellEditor.ts";
import { listenToComposing } from "./composing.ts";
import { isCopiedCell } from "./copiedText.ts";
import { copySelection, textToPaste } from "./copying.ts";
import { paste } from "./editing.ts";
import { FindBar } from "./FindBar.tsx";
import { findNext } from "./finding.ts";
import { listenToKeys, type GridActions } from "./gridKeys.ts";
import { cellMenu, columnMenu } from "./gridMenus.ts";
import { ROW_HEIGHT, type GridModel } from "./gridModel.ts";
import { EmptyGrid, GridNote } from "./GridNote.tsx";
import { listenToPointer } from "./gridPointer.ts";
import { GridView, HEAD_HEIGHT } from "./gridView.ts";
import { useGrid } from "./useGrid.ts";
import "./grid.css";

/**
 * Builds the actions that keys and pointer have in common. They read the model and the view when
 * they are called, so they follow later changes to the selection and the scroll position.
 */
function actionsOf(model: GridModel, view: GridView, editor: CellEditor, hasViewer: boolean): GridActions {
    const { root } = view;
    // Supplies the parts of a mouse event that are needed here, as a menu may also be opened
    // without one.
    const open = (clientX: number, clientY: number, entries: MenuEntries, height?: number): void =>
        openMenu({ clientX, clientY, currentTarget: root, preventDefault() {} }, entries, height);
    const corner = (): { left: number; top: number } => root.getBoundingClientRect();
    const toggleValue = (): void => {
        model.showsValue = !model.showsValue;
        model.changed(0, 0);
    };
    // With a direction and an open bar, this steps to a match. Otherwise it opens the bar, or
    // selects the text if the bar is already there.
    const search = (backwards?: boolean): void => {
        if (model.showsSearch && backwards !== undefined) {
            void findNext(model, backwards);
            return;
        }
        model.showsSearch = true;
        model.changed(0, 0);
        // If the bar hasn't been rendered yet, no field is found here, and `FindBar` selects its
        // text once it is mounted.
        root.parentElement!.querySelector<HTMLInputElement>(".grid-find input")?.select();
    };
    /** Does the same as the keys. */
    const pasteText = async (): Promise<void> => {
        const text = await clipboardText();
        if (text !== undefined) {
            const clipboardData = new DataTransfer();
            clipboardData.setData("text/plain", text);
            // Goes through the paste listener below, so the menu is subject to the same checks and
            // messages as the keys.
            root.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
        }
    };
    return {
        openColumnMenu(place) {
            // A column that is partly scrolled out on the left has a negative position. The menu
            // then opens at the grid's edge: with -40, it uses 0.
            const { left } = view.box({ row: 0, column: place });
            open(Math.max(0, left) + corner().left, corner().top, columnMenu(model, view, place), HEAD_HEIGHT);
        },
        // Without coordinates, the menu opens at the active cell's left edge, one row height below
        // its top, so it doesn't cover the cell.
        openCellMenu(clientX, clientY) {
            const { left, top } = view.box(model.selection.active);
            open(
                clientX ?? corner().left + left,
                clientY ?? corner().top + top + ROW_HEIGHT,
                cellMenu(model, editor, () => void pasteText(), hasViewer ? toggleValue : undefined, search),
            );
        },
        toggleValue: hasViewer ? toggleValue : () => {},
        search,
        copy: (withNames) => void copySelection(model, withNames),
        // `place` is the position on the screen. The model sorts by the column's number in the
        // source, which differs once columns have been rearranged.
        sortNext: (place) => void model.sortNext(model.columns.order[place]!),
    };
}

/**
 * Outlives a grid together with its model. If it were created inside the component, its closure would keep the grid's elements in memory.
 */
const doNothing = (): void => {};

interface Props {
    model: GridModel;
    label: string;
    /** Whether a viewer next to the grid shows the complete value of a cell. */
    hasViewer?: boolean;
}

/** Only the rows of a model. `Grid` adds a viewer for values. */
export function GridCells({ model, label, hasViewer = false }: Props): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    // Set by the first effect, for code that runs after it: the effect for the label and the
    // closing of the find bar.
    const view = useRef<GridView>(undefined);
    useGrid(model);

    useEffect(() => {
        const shown = new GridView(host.current!, model);
        const editor = new CellEditor(shown, model);
        const actions = actionsOf(model, shown, editor, hasViewer);
        const { root } = shown;
        view.current = shown;
        shown.onDrawn = editor.follow;
        // Lets code that knows only the model write an open field into the changes.
        model.finishEditing = () => editor.finish();
        listenToKeys(shown, model, editor, actions);
        listenToPointer(shown, model, editor, actions);
        const gone = new AbortController();
        listenToComposing(shown, model, editor, gone.signal);
        // The cell editor's field lies inside the root, so its clipboard events arrive here, too.
        // They are left to the browser, which copies and pastes within the text.
        const isInField = ({ target }: Event): boolean => (target as Element).matches("input, textarea");
        root.addEventListener("copy", (event) => {
            if (!isInField(event)) {
                event.preventDefault();
                actions.copy(false);
            }
        });
        const refuse = (why: string): void => {
            model.problem = `Nothing was pasted, because ${why}.`;
            model.changed(0, 0);
        };
        root.addEventListener("paste", (event) => {
            const copied = event.clipboardData;
            if (!isInField(event) && model.source.key && copied) {
                event.preventDefault();
                // Undefined stands for cells that are still being copied. An empty text is
                // accepted only if the clipboard has no other type and `isCopiedCell` recognizes
                // it, so that a copied empty cell can still be pasted.
                const text = textToPaste(copied.getData("text/plain"));
                if (text === undefined) {
                    refuse("the cells are still being copied. Try again once they have been copied");
                } else if (text === "" && (copied.types.some((type) => type !== "text/plain") || !isCopiedCell(text))) {
                    // A picture, or nothing at all, would be pasted as NULL.
                    refuse("the clipboard has no text");
                } else {
                    void paste(model, text);
                }
            }
        });
        // The text in an open cell is restored with the other changes when the window is opened again.
        const finish = (): void => editor.finish();
        addEventListener("pagehide", finish, { capture: true });
        return () => {
            // The listener is on the window and would outlive the grid. It is only removed if
            // `capture` is the same as when it was added.
            removeEventListener("pagehide", finish, { capture: true });
            // Must come before the view is removed, while the field is still open and its text can
            // be written into the model.
            editor.finish();
            model.finishEditing = doNothing;
            // The model is kept, so a press that was under way would otherwise still be set when
            // the next grid shows it.
            model.isPressed = false;
            gone.abort();
            shown.remove();
        };
    }, [model, hasViewer]);
    // The label may contain a count of rows that are still arriving. Updating it must not move the focus.
    useEffect(() => {
        // Runs after the effect above, so the view exists. A different model gets a new root,
        // which needs the label even if the text is the same.
        view.current!.root.ariaLabel = label;
    }, [model, label]);

    return (
        <div className="grid-host">
            <div className="grid-place" ref={host} />
            {model.showsSearch && (
                <FindBar
                    model={model}
                    close={() => {
                        model.showsSearch = false;
                        model.changed(0, 0);
                        // The focused field disappears with the bar, so the focus goes back to the
                        // rows for further keys.
                        view.current!.root.focus();
                    }}
                />
            )}
            <EmptyGrid model={model} />
            <GridNote model={model} />
        </div>
    );
}
