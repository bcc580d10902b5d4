import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from "react";
import { openMenu, type MenuEntries } from "../pieces/menus.tsx";
import { Split } from "../pieces/Split.tsx";
import { CellEditor } from "./cellEditor.ts";
import { copySelection } from "./copying.ts";
import { paste } from "./editing.ts";
import { FindBar } from "./FindBar.tsx";
import { findNext } from "./finding.ts";
import { listenToKeys, type GridActions } from "./gridKeys.ts";
import { cellMenu, columnMenu } from "./gridMenus.ts";
import type { GridModel } from "./gridModel.ts";
import { EmptyGrid, GridNote } from "./GridNote.tsx";
import { listenToPointer } from "./gridPointer.ts";
import { GridView, ROW_HEIGHT } from "./gridView.ts";
import { useGrid } from "./useGrid.ts";
import { ValueViewer } from "./viewer/ValueViewer.tsx";
import "./grid.css";

/** With less room than this (pixels) the value stands below the rows, if there is height for it. */
const wide = 700;
const high = 300;

function actionsOf(model: GridModel, view: GridView, editor: CellEditor): GridActions {
    const { root } = view;
    const open = (clientX: number, clientY: number, entries: MenuEntries): void =>
        openMenu({ clientX, clientY, currentTarget: root, preventDefault() {} }, entries);
    const corner = (): { left: number; top: number } => root.getBoundingClientRect();
    const toggleValue = (): void => {
        model.showsValue = !model.showsValue;
        model.changed(0, 0);
    };
    const search = (backwards?: boolean): void => {
        if (model.showsSearch && backwards !== undefined) {
            void findNext(model, backwards);
            return;
        }
        model.showsSearch = true;
        model.changed(0, 0);
        root.parentElement!.querySelector<HTMLInputElement>(".grid-find input")?.select();
    };
    return {
        openColumnMenu(place) {
            const { left } = view.box({ row: 0, column: place });
            open(Math.max(0, left) + corner().left, corner().top + 28, columnMenu(model, view, place));
        },
        openCellMenu(clientX, clientY) {
            const { left, top } = view.box(model.selection.active);
            open(clientX ?? corner().left + left, clientY ?? corner().top + top + ROW_HEIGHT, cellMenu(model, editor, toggleValue, search));
        },
        toggleValue,
        search,
        copy: (withNames) => void copySelection(model, withNames),
        sortNext: (place) => void model.sortNext(model.columns.order[place]!),
    };
}

function Cells({ model, label }: { model: GridModel; label: string }): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    const view = useRef<GridView>(undefined);
    useGrid(model);

    useEffect(() => {
        const shown = new GridView(host.current!, model);
        const editor = new CellEditor(shown, model);
        const actions = actionsOf(model, shown, editor);
        const { root } = shown;
        view.current = shown;
        shown.onDrawn = editor.follow;
        model.finishEditing = () => editor.finish();
        listenToKeys(shown, model, editor, actions);
        listenToPointer(shown, model, editor, actions);
        root.addEventListener("copy", (event) => {
            if (event.target === root) {
                event.preventDefault();
                actions.copy(false);
            }
        });
        root.addEventListener("paste", (event) => {
            const text = event.clipboardData?.getData("text/plain");
            if (event.target === root && model.source.key && text !== undefined) {
                event.preventDefault();
                void paste(model, text);
            }
        });
        return () => {
            editor.finish();
            model.finishEditing = () => {};
            shown.remove();
        };
    }, [model]);
    // It may count rows that still arrive, and the keys must stay where they are.
    useEffect(() => {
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
                        view.current!.root.focus();
                    }}
                />
            )}
            <EmptyGrid model={model} />
            <GridNote model={model} />
        </div>
    );
}

/** Shows the rows of a model, which keeps place and selection while the grid is hidden. */
export function Grid({ model, label }: { model: GridModel; label: string }): ReactNode {
    const root = useRef<HTMLDivElement>(null);
    const [isBeside, setBeside] = useState(true);
    useGrid(model);
    useLayoutEffect(() => {
        const observer = new ResizeObserver(([entry]) => {
            const { width, height } = entry!.contentRect;
            setBeside(width >= wide || height < high);
        });
        observer.observe(root.current!);
        return () => observer.disconnect();
    }, []);
    const close = (): void => {
        model.showsValue = false;
        model.changed(0, 0);
        root.current!.querySelector<HTMLElement>(".grid")!.focus();
    };
    return (
        <div className="grid-and-value" ref={root}>
            <Split
                name={isBeside ? "value-beside" : "value-below"}
                direction={isBeside ? "row" : "column"}
                sized="last"
                size={isBeside ? 420 : 220}
                label="Size of the value"
            >
                <Cells model={model} label={label} />
                {model.showsValue && <ValueViewer model={model} close={close} />}
            </Split>
        </div>
    );
}
