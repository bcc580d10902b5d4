/*
 * Shows one table tab: the bar, the grid with its rows, the related rows, the waiting changes and
 * a status line. TablePage opens the table for the current place in the tab's navigation and
 * displays its progress or failure. Once the table is open, Rows and Status work on the same
 * model, which holds the rows, the filter and the unsaved changes. After opening, the keyboard
 * focus moves to the grid or to its filter, unless something else should keep it.
 */
import { useEffect, useRef, type ReactNode } from "react";
import { connectionOf } from "../connections/connectionStore.ts";
import { OwnCondition } from "../grid/OwnCondition.tsx";
import { useGrid } from "../grid/useGrid.ts";
import { GridWithMap, MapStatus } from "../map/GridWithMap.tsx";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { focusArrived, focusContent, mayTakeKeys } from "../workspace/focus.ts";
import { openTable, useOpenTable, waitingRows } from "./openTables.ts";
import { ChangesPanel } from "./ChangesPanel.tsx";
import { followReference } from "./references.ts";
import { ReferenceChooser } from "./ReferenceChooser.tsx";
import { RelatedRows } from "./RelatedRows.tsx";
import { TableBar } from "./TableBar.tsx";
import type { TableModel } from "./tableModel.ts";
import type { TableState } from "./tableState.ts";
import "./tables.css";

/** The arrow after a name, including some space around it (pixels). */
const arrowWidth = 16;

function Rows({ tab, model }: { tab: string; model: TableModel }): ReactNode {
    useGrid(model);
    const { shape, changes, hasBegun, busy } = model;
    // The engine is undefined if the connection can't be found, and the related rows are then left
    // out.
    const engine = connectionOf(model.place.connection)?.engine;
    // The user may come back from the row that a name belongs to, and may have changed it there.
    useEffect(() => model.tableRows.doubtNames(), [model]);
    return (
        <>
            {model.showsWhere && (
                <OwnCondition
                    word="WHERE"
                    label="Condition in SQL"
                    placeholder="a condition in SQL, such as total > 100 or note is null"
                    value={model.where}
                    set={(where) => model.setWhere(where)}
                />
            )}
            <div
                className="table-rows"
                data-region="content"
                data-focus
                role="region"
                aria-label="Rows"
                onPointerDownCapture={(event) => {
                    // This handler runs in the capture phase, before the handlers of the grid
                    // inside. The arrow has no element of its own here, so the position decides:
                    // if the name ends at 200 pixels, a click to the right of 184 follows the
                    // reference.
                    const name = (event.target as Element).closest(".grid-named");
                    // A click on the name itself selects the cell. Only the arrow follows the reference.
                    if (name && event.button === 0 && event.clientX > name.getBoundingClientRect().right - arrowWidth) {
                        // The grid makes the cell active first.
                        setTimeout(() => void followReference(tab, model));
                    }
                }}
            >
                <GridWithMap model={model} label={`Rows of ${model.place.name}`} />
                {!hasBegun && !busy && (
                    <div className="not-begun nothing">
                        <p>No rows have been read yet. Enter above which ones you want.</p>
                        <button type="button" className="plain-button" onClick={() => void model.showAll([])}>
                            Show the first rows
                        </button>
                    </div>
                )}
            </div>
            {shape.referencedBy.length > 0 && engine && <RelatedRows tab={tab} engine={engine} model={model} />}
            <ReferenceChooser tab={tab} />
            {changes.rows.size > 0 && <ChangesPanel tab={tab} model={model} />}
            <Status tab={tab} model={model} />
        </>
    );
}

/** The button disappears after the click, so the focus returns to the rows. */
function toRows(act: () => Promise<void>): void {
    // Has to come first, while the button still exists. If the focused button vanished, the
    // browser would drop the focus and the keys would no longer reach the grid.
    focusContent();
    void act();
}

function Status({ tab, model }: { tab: string; model: TableModel }): ReactNode {
    const { savedRowCount, isComplete, hasBegun, total, shape, changes } = model;
    // The key holds column indexes, which are turned into names for the status line. A key over
    // two columns reads like "order, line".
    const key = shape.key.map((column) => shape.columns[column]!.name).join(", ");
    const isReadOnly = connectionOf(model.place.connection)?.readOnly;
    const added = changes.added.length;
    // waitingRows covers the whole tab, so this table's own changes are subtracted. With 5 in the
    // tab and 2 here, 3 are waiting elsewhere.
    const waitingElsewhere = waitingRows(tab) - changes.rows.size;
    // Until all rows are read, the number is shown as "The first …", with the total added once it
    // has been counted. At the end, a missing key is explained before a read-only connection is
    // mentioned, and the key is named if neither applies.
    return (
        <footer className="script-status">
            {hasBegun && (
                <span>
                    {isComplete ? counted(savedRowCount) : `The first ${counted(savedRowCount)}`}
                    {total !== undefined && !isComplete && ` of ${total.toLocaleString("en")}`}
                    {added > 0 && ` and ${added} new`}
                </span>
            )}
            {hasBegun && !isComplete && added > 0 && (
                <button type="button" data-hint="The new rows come after them" onClick={() => void model.more()}>
                    Read more
                </button>
            )}
            {hasBegun && !isComplete && total === undefined && (
                <button type="button" onClick={() => toRows(() => model.count())}>
                    Count all
                </button>
            )}
            {hasBegun && model.isFiltered && (
                <button type="button" onClick={() => toRows(() => model.showAll())}>
                    Show all rows
                </button>
            )}
            {waitingElsewhere > 0 && (
                <span className="waiting-elsewhere">{counted(waitingElsewhere)} not saved in other tables of this tab</span>
            )}
            <span>{shape.whyNoKey ?? (isReadOnly ? "This connection is read-only" : `Rows are identified by the key ${key}`)}</span>
            <MapStatus model={model} />
        </footer>
    );
}

export default function TablePage(props: TabProps<TableState>): ReactNode {
    const { id, state } = props;
    // Undefined until opening has begun. After that, "is" tells whether the table is opening, open
    // or failed.
    const table = useOpenTable(id, state.at);
    const content = useRef<HTMLDivElement>(null);
    const isOpen = table?.is === "open";
    // A failed table is still an object, so it isn't opened again by itself. This avoids an
    // endless series of attempts, and "Try again" passes true to ask for a new one.
    useEffect(() => {
        if (!table) {
            void openTable(id, state);
        }
    }, [table, id, state]);
    // A table that waits for a condition has no rows to move through yet, so the filter field is
    // the better place to start.
    const focused = state.waits ? ".grid-filter input" : ".grid";
    useEffect(() => {
        if (!isOpen) {
            return undefined;
        }
        // The grid creates its filter fields once it knows its size.
        const timer = setTimeout(() => {
            // The element may be missing or invisible by now, for instance in a hidden tab. The
            // focus is also left alone if mayTakeKeys refuses it.
            const target = content.current!.querySelector<HTMLElement>(focused);
            if (target?.checkVisibility() && mayTakeKeys(target)) {
                focusArrived(target);
            }
        }, 50);
        // Moving on within the 50 ms stops the timer, so the focus isn't set for a table that has
        // been left.
        return () => clearTimeout(timer);
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- only what has just been opened takes the keys
    }, [isOpen, state.at]);
    // Rows has state.at as its key. Going to another place in the navigation therefore builds it
    // anew, and no component state is carried from one table to the next.
    return (
        <div className="table-page" ref={content}>
            <TableBar {...props} model={isOpen ? table.model : undefined} />
            {isOpen && <Rows key={state.at} tab={id} model={table.model} />}
            {table?.is === "failed" && (
                <FailedNotice why={table.why}>
                    <button type="button" className="push-button" onClick={() => void openTable(id, state, true)}>
                        Try again
                    </button>
                </FailedNotice>
            )}
            {(!table || table.is === "opening") && (
                <p className="opening muted" role="status">
                    <Ring /> Opening the table
                </p>
            )}
        </div>
    );
}
