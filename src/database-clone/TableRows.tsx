/*
 * Draws a sortable grid of tables that stays quick with long lists, because it renders just the
 * rows near the visible part. It keeps the order and the scroll position itself, while the chosen
 * row, the ticks and the outcomes belong to the parent: callbacks report a change, and new props
 * bring it back. Scrolling and resizing update the stored view, from which the rendered slice is
 * calculated. The keyboard chooses a row and moves the scroll position, whose scroll event then
 * updates the view in the same way.
 */
import { useEffect, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import type { SeenTable } from "../../backend/database-clone/requests.ts";
import { sizeText } from "../files/fileFacts.ts";
import { Icon } from "../pieces/Icon.tsx";
import { focusTabInFront } from "../workspace/focus.ts";
import { labelsOf, tableKey } from "./cloneState.ts";

/** In pixels. */
const rowHeight = 24;
/** Rows that are rendered outside the visible area. */
const more = 12;
/** In characters. Longer names are shortened. */
const longestName = 48;

export type Order = "name" | "rows" | "bytes";

/**
 * The least a table needs to be listed. `Props` is generic over it, so callbacks receive the
 * caller's own, richer table type.
 */
type Listed = Pick<SeenTable, "schema" | "name" | "rows" | "bytes">;

interface Props<Table extends Listed> {
    tables: readonly Table[];
    /**
     * The `tableKey` of the chosen row, not its index, so the choice stays on its table when the
     * order changes.
     */
    chosen?: string;
    choose: (key: string) => void;
    /** The heading of the last column. */
    heading?: string;
    /**
     * Called for every rendered row on every render, scrolling included, so it should be cheap.
     */
    outcome: (table: Table) => ReactNode;
    /** For tables that can be ticked. `undefined` shows a partly ticked box. */
    ticks?: {
        /** The label of the box that ticks all tables. */
        allLabel?: string;
        all: boolean | undefined;
        tickAll: (on: boolean) => void;
        isTicked: (table: Table) => boolean;
        tick: (table: Table, on: boolean) => void;
        label: (table: Table) => string;
    };
    /** Tables that always come first, whatever the order. */
    isUrgent?: (table: Table) => boolean;
    /**
     * Gets keys that the list doesn't use itself, and none pressed with Ctrl, Meta or Alt. Return
     * true if the key was handled, which suppresses the browser's default action.
     */
    press?: (table: Table, key: string) => boolean;
}

const byName = (one: Listed, other: Listed): number => one.schema.localeCompare(other.schema) || one.name.localeCompare(other.name);

/**
 * Names ascend, numbers descend. Unknown numbers count as 0: row counts of 5, unknown and 20 are
 * listed as 20, 5, unknown.
 */
const compared: Record<Order, (one: Listed, other: Listed) => number> = {
    name: byName,
    rows: (one, other) => (other.rows ?? 0) - (one.rows ?? 0),
    bytes: (one, other) => (other.bytes ?? 0) - (one.bytes ?? 0),
};

/** Lists the tables of a database with their outcome. Only visible rows are rendered. */
export function TableRows<Table extends Listed>({
    tables,
    chosen,
    choose,
    heading,
    outcome,
    ticks,
    isUrgent,
    press,
}: Props<Table>): ReactNode {
    // A column appears as soon as one table has a value for it. A value of 0 counts as known.
    const hasCounts = tables.some(({ rows }) => rows !== undefined);
    const hasSizes = tables.some(({ bytes }) => bytes !== undefined);
    const [wanted, setOrder] = useState<Order>("bytes");
    // Falls back to rows without changing `wanted`, so the order by size applies by itself once
    // sizes are there. If the counts are missing too, all tables compare as equal and the names
    // decide.
    const order = wanted === "bytes" && !hasSizes ? "rows" : wanted;
    // The height of 600 only serves the first render, giving 600 / 24 + 12 = 37 rows at most,
    // until the observer reports the real one.
    const [{ top, height }, setView] = useState({ top: 0, height: 600 });
    const box = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => {
        const element = box.current!;
        // An observer also reports once when it starts observing, which supplies the first real
        // height. The scroll position is read along with it, since resizing can shift it.
        const observer = new ResizeObserver(() => setView({ top: element.scrollTop, height: element.clientHeight }));
        observer.observe(element);
        return () => observer.disconnect();
    }, []);
    // The tables arrive after their tab was opened.
    useEffect(focusTabInFront, []);
    const urgency = (table: Table): number => (isUrgent?.(table) ? 0 : 1);
    // Sorts a copy, as the tables belong to the parent. Each comparison that gives 0 passes on to
    // the next: urgency, then the chosen order, then the name.
    const rows = tables.toSorted((one, other) => urgency(one) - urgency(other) || compared[order](one, other) || byName(one, other));
    // Without a choice, or when the chosen table is no longer listed, `findIndex` gives -1 and the
    // first row serves as the current one for the keyboard.
    const at = Math.max(
        0,
        rows.findIndex((table) => tableKey(table) === chosen),
    );
    // Labels are worked out from the whole list, so they are kept until the tables change instead
    // of being rebuilt on each scroll event.
    const labelOf = useMemo(() => labelsOf(tables), [tables]);
    // Width of the name column in characters, from 12 to 48: a longest label of 5 gives 12, one of
    // 30 gives 30 and one of 70 gives 48.
    const names = Math.min(longestName, Math.max(12, ...tables.map((table) => labelOf(table).length)));

    // Chooses the row nearest to the index. There must be at least one row, which `onKeyDown`
    // checks before it calls this.
    function goTo(index: number): void {
        const next = Math.max(0, Math.min(index, rows.length - 1));
        const element = box.current!;
        choose(tableKey(rows[next]!));
        // Scrolls no further than needed. In a box 240 high at position 0, row 15 gives 16 * 24 -
        // 240 = 144 and ends up at the bottom edge. Going from there to row 2 gives 48, its top
        // edge. A row in full view leaves the position as it is.
        element.scrollTop = Math.max((next + 1) * rowHeight - element.clientHeight, Math.min(element.scrollTop, next * rowHeight));
    }

    function onKeyDown(event: KeyboardEvent): void {
        const table = rows[at];
        if (!table || event.ctrlKey || event.metaKey || event.altKey) {
            return;
        }
        // One row less than fits, so a row of the previous page stays in view: 600 / 24 - 1 = 24.
        // At least 1, or the keys would do nothing in a very low box.
        const page = Math.max(1, Math.floor(height / rowHeight) - 1);
        const steps: Record<string, () => void> = {
            ArrowDown: () => goTo(at + 1),
            ArrowUp: () => goTo(at - 1),
            PageDown: () => goTo(at + page),
            PageUp: () => goTo(at - page),
            Home: () => goTo(0),
            End: () => goTo(rows.length - 1),
            ...(ticks && { " ": () => ticks.tick(table, !ticks.isTicked(table)) }),
        };
        // The list's own keys win, and `press` isn't asked about them. Space belongs to them only
        // if there are ticks. Suppressing the default keeps the browser from scrolling the box as
        // well.
        if (steps[event.key] || press?.(table, event.key)) {
            event.preventDefault();
            steps[event.key]?.();
        }
    }

    // With a position of 480 and a height of 240, rows 20 to 29 are visible and rows 8 to 41 are
    // rendered. `to` is exclusive.
    const from = Math.max(0, Math.floor(top / rowHeight) - more);
    const to = Math.min(rows.length, Math.ceil((top + height) / rowHeight) + more);
    const heads: [Order, string][] = [["name", "Table"]];
    if (hasCounts) {
        heads.push(["rows", "Rows"]);
    }
    if (hasSizes) {
        heads.push(["bytes", "Size"]);
    }
    // The inner element is as high as all rows together, so the scrollbar fits the full list, and
    // each row is placed by its index in that list. Row ids use the same index, which
    // `aria-activedescendant` relies on. The boxes in the rows are skipped by Tab, as Space on the
    // list already ticks the current row.
    return (
        <div
            className="clone-tables"
            data-ticks={ticks !== undefined}
            data-numbers={heads.length - 1}
            style={{ "--names": `${names}ch` } as object}
        >
            <div className="clone-row clone-head">
                {ticks && (
                    <input
                        type="checkbox"
                        aria-label={ticks.allLabel ?? "All with their rows"}
                        checked={ticks.all === true}
                        ref={(input) => {
                            if (input) {
                                // HTML has no attribute for the partly ticked look, so it is set
                                // on the element. The inline ref is a new function on each render,
                                // so React calls it again and the look stays current.
                                input.indeterminate = ticks.all === undefined;
                            }
                        }}
                        onChange={({ target }) => ticks.tickAll(target.checked)}
                    />
                )}
                {heads.map(([head, label]) => (
                    <button
                        key={head}
                        type="button"
                        data-number={head !== "name"}
                        aria-pressed={order === head}
                        onClick={() => setOrder(head)}
                    >
                        {label}
                        {order === head && <Icon name="descending" size={13} />}
                    </button>
                ))}
                <span>{heading}</span>
            </div>
            <div
                ref={box}
                className="clone-list"
                role="grid"
                aria-label="Tables"
                aria-rowcount={rows.length}
                aria-activedescendant={rows[at] && `clone-${at}`}
                tabIndex={0}
                data-focus
                onKeyDown={onKeyDown}
                onScroll={({ currentTarget }) => setView({ top: currentTarget.scrollTop, height: currentTarget.clientHeight })}
            >
                <div role="presentation" style={{ height: rows.length * rowHeight }}>
                    {rows.slice(from, to).map((table, index) => (
                        <div
                            key={tableKey(table)}
                            id={`clone-${from + index}`}
                            className="clone-row"
                            role="row"
                            aria-rowindex={from + index + 1}
                            aria-selected={tableKey(table) === chosen}
                            style={{ top: (from + index) * rowHeight }}
                            onPointerDown={() => choose(tableKey(table))}
                        >
                            {ticks && (
                                <span role="gridcell">
                                    <input
                                        type="checkbox"
                                        tabIndex={-1}
                                        aria-label={ticks.label(table)}
                                        checked={ticks.isTicked(table)}
                                        onChange={({ target }) => ticks.tick(table, target.checked)}
                                    />
                                </span>
                            )}
                            <span role="gridcell" data-hint={labelOf(table).length > longestName ? labelOf(table) : undefined}>
                                {labelOf(table)}
                            </span>
                            {hasCounts && (
                                <span role="gridcell" data-number="true">
                                    {table.rows?.toLocaleString("en")}
                                </span>
                            )}
                            {hasSizes && (
                                <span role="gridcell" data-number="true">
                                    {table.bytes !== undefined && sizeText(table.bytes)}
                                </span>
                            )}
                            <span role="gridcell" className="clone-outcome">
                                {outcome(table)}
                            </span>
                        </div>
                    ))}
                </div>
            </div>
        </div>
    );
}
