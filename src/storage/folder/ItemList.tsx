/*
 * Draws a folder's items as a grid in which just the rows near the visible area exist. Scrolling
 * and resizing go through `look`, which stores position and height, and the next render derives
 * the indexes to draw from them. Clicks and keys change nothing here directly: they go to
 * `chooseItem`, which changes the tab's shared list, and the result comes back in `list`.
 * Positions are computed from the index and a fixed row height, so rows of different heights would
 * break both drawing and scrolling.
 */
import { memo, useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent, type MouseEvent, type ReactNode } from "react";
import { nameOf, type StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import { sizeText } from "../../files/fileFacts.ts";
import { Icon } from "../../pieces/Icon.tsx";
import { focusTabInFront } from "../../workspace/focus.ts";
import { chooseItem, choosingBy } from "./choosing.ts";
import type { FolderList } from "./folderLists.ts";
import { placeOf, comparerOf, type ItemOrder, type SortColumn } from "./folderState.ts";
import { blanksAround } from "./itemWords.ts";
import { shownMoment } from "../moments.ts";

/** In pixels. */
const rowHeight = 24;
/**
 * The head takes this much of the box, so it is subtracted from the box's height to get the room
 * for rows.
 */
const headHeight = 28;
/** How many rows are drawn outside the visible area. */
const more = 12;
/** Letters typed within this time (ms) belong to the same word. */
const typingPause = 700;

/**
 * "lease" isn't a `SortColumn`, so its head is plain text while the others are buttons.
 */
const columns: [SortColumn | "lease", string][] = [
    ["name", "Name"],
    ["size", "Size"],
    ["changed", "Changed"],
    ["tier", "Tier"],
    ["lease", "Lease"],
];

/**
 * A coming tier wins over the note about reading: an archived item that is already on its way
 * shows where it is going, not "hours to read".
 */
function Tier({ item: { tier, comingTier } }: { item: StorageItem }): ReactNode {
    const note = comingTier ? `on its way to ${comingTier}` : tier === "Archive" && "hours to read";
    return (
        <>
            {tier} {note && <small>{note}</small>}
        </>
    );
}

/**
 * `memo` compares these values one by one. An object or function created during the list's render
 * would differ each time, and the rows would be redrawn with every scroll step.
 */
interface RowProps {
    /**
     * Has to match what the list computes for `aria-activedescendant`, which is the tab and the
     * index.
     */
    id: string;
    item: StorageItem;
    /**
     * Counts within the whole list, not within the drawn rows, as the position follows from it.
     * Item 0 is row 2 for screen readers because the head is row 1.
     */
    index: number;
    isChosen: boolean;
    hasCursor: boolean;
    place?: string;
}

/** Memoized, so that scrolling only draws the rows that become visible. */
const Row = memo(function Row({ id, item, index, isChosen, hasCursor, place }: RowProps): ReactNode {
    const blanks = blanksAround(nameOf(item.path));
    return (
        <div
            id={id}
            role="row"
            aria-rowindex={index + 2}
            aria-selected={isChosen}
            data-index={index}
            data-cursor={hasCursor || undefined}
            style={{ top: index * rowHeight }}
        >
            <span role="gridcell" data-column="name">
                <Icon name={item.kind === "folder" ? "folder" : "document"} />
                {item.isDeleted ? <s>{nameOf(item.path)}</s> : <b>{nameOf(item.path)}</b>}
                {blanks && <small>{blanks}</small>}
                {item.isDeleted && <small>deleted</small>}
                {place && <small>{place}</small>}
            </span>
            <span role="gridcell" data-column="size">
                {item.size !== undefined && sizeText(item.size)}
            </span>
            <span role="gridcell" data-column="changed">
                {item.changed !== undefined && shownMoment(item.changed)}
            </span>
            <span role="gridcell" data-column="tier">
                <Tier item={item} />
            </span>
            <span role="gridcell" data-column="lease">
                {item.isLeased && "Leased"}
            </span>
        </div>
    );
});

/** The index of the clicked row, or -1. */
const rowAt = ({ target }: { target: EventTarget }): number =>
    Number((target as Element).closest<HTMLElement>("[data-index]")?.dataset.index ?? -1);

interface Props {
    tab: string;
    list: FolderList;
    label: string;
    /** Returns the folder in which an item was found, which is shown after its name. */
    placeOfItem?: (item: StorageItem) => string;
    /**
     * Gets the complete new order, after the list has gone back to the top.
     */
    sort: (order: ItemOrder) => void;
    open: (item: StorageItem) => void;
    /**
     * Receives every context menu event in the grid, including those on the head or the empty
     * area.
     */
    offer: (event: MouseEvent) => void;
}

/** The focus stays on the list, which refers to the active row by id, since rows are created and removed while scrolling. */
export function ItemList({ tab, list, label, placeOfItem, sort, open, offer }: Props): ReactNode {
    // `cursor` and `chosen` hold paths, not indexes, so they stay right when items are inserted or
    // sorted.
    const { items, order, chosen, cursor } = list;
    const box = useRef<HTMLDivElement>(null);
    // The height is an assumption for the first render, until the box has been measured.
    const [{ top, height }, setView] = useState({ top: 0, height: 600 });
    // A ref, because typed letters alone change nothing that is drawn.
    const typed = useRef({ text: "", at: 0 });
    // Remembers where the cursor was found. As long as the item at this index still has the
    // cursor's path, a render, for example while scrolling, needs no search through the items.
    const cursorAt = useRef(-1);
    if (cursor === undefined || items[cursorAt.current]?.path !== cursor) {
        cursorAt.current = items.findIndex(({ path }) => path === cursor);
    }
    // -1 if there is no cursor or its item isn't in the list.
    const at = cursorAt.current;

    /** The item at the top of the visible area. It stays there when items are inserted above it. */
    const first = useRef<StorageItem>(undefined);
    // Scrolled to 250, the box has item 10 at its top, as 250 / 24 is 10.4. In an empty list, it
    // is undefined.
    const firstNow = (): StorageItem | undefined => items[Math.floor(box.current!.scrollTop / rowHeight)];
    useEffect(focusTabInFront, []);
    // Runs before the browser paints, so the correction isn't visible as a jump.
    useLayoutEffect(() => {
        const element = box.current!;
        // At the very top nothing is held in place, so that items inserted there come into view.
        // `placeOf` depends on the order, so the comparer has to be the one by which `items` are
        // sorted.
        const place = first.current && element.scrollTop > 0 ? placeOf(items, first.current, comparerOf(order)) : -1;
        // The place may belong to another item, for example if the first one is gone. Then the
        // scroll position stays as it is.
        if (place >= 0 && items[place]?.path === first.current!.path) {
            // The remainder keeps a partly hidden row partly hidden. Scrolled to 250, item 10 is
            // cut off by 10 pixels; after three insertions above it, the position becomes 13 * 24
            // + 10 = 322.
            element.scrollTop = place * rowHeight + (element.scrollTop % rowHeight);
        }
        first.current = firstNow();
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- another order comes with other items
    }, [items]);

    // Copies the position and the height into the state, which leads to a render with other rows.
    // For a hidden box, the height would come out as -28, so the last values are kept instead.
    function look(): void {
        const element = box.current!;
        // A hidden tab has a height of 0.
        if (element.clientHeight > 0) {
            first.current = firstNow();
            setView({ top: element.scrollTop, height: element.clientHeight - headHeight });
        }
    }
    // The observer below is created once and would hold on to the first render's `look`, whose
    // `items` are outdated. Through the ref it reaches the current one.
    const lookNow = useRef(look);
    lookNow.current = look;
    // An observer also reports when it starts observing, which replaces the assumed height with
    // the real one.
    useLayoutEffect(() => {
        const observer = new ResizeObserver(() => lookNow.current());
        observer.observe(box.current!);
        return () => observer.disconnect();
    }, []);

    // Scrolls as little as possible, and not at all if the row is already fully visible.
    function bringIntoView(row: number): void {
        const element = box.current!;
        const room = element.clientHeight - headHeight;
        // The inner part scrolls up to a row above the area, the outer one down to a row below it.
        // With room for 240 pixels and a position of 0, row 12 needs 13 * 24 - 240 = 72. From a
        // position of 96, row 2 leads to 48.
        element.scrollTop = Math.max((row + 1) * rowHeight - room, Math.min(element.scrollTop, row * rowHeight));
    }

    // Selects the next item whose name begins with the typed word. Expects `letter` in lower case,
    // since names are compared in lower case.
    function typeAhead(letter: string, now: number): void {
        const { text, at: before } = typed.current;
        // "b" and "a" in quick succession look for "ba", while an "a" after a longer pause starts
        // a new word.
        const word = now - before > typingPause ? letter : text + letter;
        typed.current = { text: word, at: now };
        // Typing the same letter again goes to the next match.
        const isOneLetter = [...word].every((other) => other === word[0]);
        const sought = isOneLetter ? word[0]! : word;
        const fits = ({ path }: StorageItem): boolean => nameOf(path).toLowerCase().startsWith(sought);
        // A single letter searches behind the cursor, or it would find the same item again. A
        // longer word includes the cursor's item: if "b" has led to "bar", "ba" still fits and
        // stays there.
        const start = Math.max(0, isOneLetter ? at + 1 : at);
        const found = items.findIndex((item, place) => place >= start && fits(item));
        // If nothing fits from there to the end, the search starts over at the top.
        const next = found < 0 ? items.findIndex(fits) : found;
        if (next >= 0) {
            chooseItem(tab, next, "only");
            bringIntoView(next);
        }
    }

    function press(event: KeyboardEvent): void {
        // One row less than fits, so that the last row of a page is still visible on the next. A
        // height of 240 gives 9 rows.
        const page = Math.max(1, Math.floor(height / rowHeight) - 1);
        // The targets may lie outside the list and are clamped below. Without a cursor, `at` is
        // -1, so both ArrowDown and ArrowUp lead to the first item.
        const steps: Record<string, number> = {
            ArrowDown: at + 1,
            ArrowUp: at - 1,
            PageDown: at + page,
            PageUp: at - page,
            Home: 0,
            End: items.length - 1,
        };
        const isWithControl = event.ctrlKey || event.metaKey;
        if (items.length === 0 || event.altKey) {
            return;
        }
        if (steps[event.key] !== undefined) {
            event.preventDefault();
            const next = Math.max(0, Math.min(items.length - 1, steps[event.key]!));
            // `choosingBy` would turn Ctrl into "toggle", but with an arrow key it should move the
            // cursor and leave the selection alone. With Shift, it reaches from the anchor.
            chooseItem(tab, next, isWithControl && !event.shiftKey ? "move" : choosingBy(event));
            bringIntoView(next);
        } else if (event.key === " " && (isWithControl || typed.current.text === "" || event.timeStamp - typed.current.at > typingPause)) {
            // A space soon after a letter isn't caught here but becomes part of the typed word, so
            // names with spaces can be typed. Ctrl with the space bar toggles at any time.
            event.preventDefault();
            chooseItem(tab, Math.max(0, at), "toggle");
        } else if (event.key.length === 1 && !isWithControl) {
            // Keys that produce a character have a `key` of length 1. Named ones, such as "Enter"
            // or "Tab", are longer and keep their usual effect.
            event.preventDefault();
            typeAhead(event.key.toLowerCase(), event.timeStamp);
        }
    }

    // Scrolled to 2400 with a height of 600, rows 100 to 124 are visible, and 88 to 136 are drawn;
    // `to` is the index after the last one.
    const from = Math.max(0, Math.floor(top / rowHeight) - more);
    const to = Math.min(items.length, Math.ceil((top + height) / rowHeight) + more);
    // If the list has just become much shorter, `from` can lie beyond `to` until the next scroll
    // event, hence the lower limit of 0.
    const shown = Array.from({ length: Math.max(0, to - from) }, (_, index) => from + index);
    // Screen readers need the active row, so it is rendered even if it isn't visible.
    if (at >= 0 && (at < from || at >= to)) {
        // The condition above also prevents drawing the row twice, which would give two children
        // the same key.
        shown.push(at);
    }
    return (
        <div
            ref={box}
            className="item-list"
            role="grid"
            tabIndex={0}
            data-focus
            aria-label={label}
            aria-multiselectable
            aria-rowcount={items.length + 1}
            aria-activedescendant={at < 0 ? undefined : `${tab}-${at}`}
            onKeyDown={press}
            onScroll={look}
            onPointerDown={(event) => {
                const hit = rowAt(event);
                // A right click on one of several selected items keeps the selection.
                if (hit >= 0 && (event.button === 0 || !chosen.has(items[hit]!.path))) {
                    // Other buttons ignore Ctrl and Shift and select just the item that was hit.
                    chooseItem(tab, hit, event.button === 0 ? choosingBy(event) : "only");
                }
            }}
            onDoubleClick={(event) => {
                const hit = rowAt(event);
                if (hit >= 0) {
                    open(items[hit]!);
                }
            }}
            onContextMenu={offer}
        >
            <div role="row" className="item-head">
                {columns.map(([column, title]) => (
                    <span
                        key={column}
                        role="columnheader"
                        data-column={column}
                        aria-sort={column !== order.by ? undefined : order.isDescending ? "descending" : "ascending"}
                    >
                        {column === "lease" ? (
                            title
                        ) : (
                            <button
                                type="button"
                                tabIndex={-1}
                                onClick={() => {
                                    // Forgets the item that would be held in place, as a new order
                                    // starts at the top.
                                    first.current = undefined;
                                    box.current!.scrollTop = 0;
                                    // The click may have moved the focus to the button, where the
                                    // list's keys would no longer act on the rows.
                                    box.current!.focus();
                                    // A click on the current column reverses it; another column
                                    // starts ascending.
                                    sort({ by: column, isDescending: column === order.by && !order.isDescending });
                                }}
                            >
                                {title}
                                {column === order.by && <Icon name={order.isDescending ? "descending" : "ascending"} />}
                            </button>
                        )}
                    </span>
                ))}
            </div>
            <div role="presentation" style={{ height: items.length * rowHeight }}>
                {shown.map((index) => {
                    const item = items[index]!;
                    return (
                        <Row
                            key={item.path}
                            id={`${tab}-${index}`}
                            item={item}
                            index={index}
                            isChosen={chosen.has(item.path)}
                            hasCursor={index === at}
                            place={placeOfItem?.(item)}
                        />
                    );
                })}
            </div>
        </div>
    );
}
