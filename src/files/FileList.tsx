/*
 * Draws the entries of a folder as rows of equal height, and only those near the visible part. The
 * scroll position and the measured height decide which rows these are, and an inner element as
 * tall as all rows together keeps the scroll bar right. When the active entry changes, the list
 * scrolls to it, which in turn draws the rows around it.
 */
import { useLayoutEffect, useRef, useState, type MouseEvent, type ReactNode } from "react";
import type { FolderEntry } from "../../backend/files/requests.ts";
import { Icon } from "../pieces/Icon.tsx";
import type { Found } from "../pieces/search.ts";
import { changeText, sizeText } from "./fileFacts.ts";

/**
 * The `label` is the text that the search goes through; here it equals the name.
 */
export type ListedEntry = FolderEntry & { label: string };

interface Props {
    id: string;
    found: Found<ListedEntry>[];
    /** Counted from 0, or -1 for none. */
    active: number;
    /** The names of other selected entries. */
    marked: ReadonlySet<string>;
    click: (at: number, event: MouseEvent) => void;
    choose: (entry: FolderEntry) => void;
}

/**
 * In pixels. Positions are computed from it, so a row that is drawn taller would cover the next
 * one.
 */
const rowHeight = 24;
/** The number of extra rows above and below the visible ones, so that scrolling shows no gaps. */
const spareRows = 10;

/** The entries of a folder. Only the visible ones are drawn. The focus stays in the text field, which refers to the active entry. */
export function FileList({ id, found, active, marked, click, choose }: Props): ReactNode {
    const list = useRef<HTMLDivElement>(null);
    const [top, setTop] = useState(0);
    // Stays 0 until the observer below first reports, which it does soon after `observe`.
    const [height, setHeight] = useState(0);

    useLayoutEffect(() => {
        const element = list.current!;
        const measuring = new ResizeObserver(() => setHeight(element.clientHeight));
        measuring.observe(element);
        return () => measuring.disconnect();
    }, []);
    // Scrolls just far enough to show the active row. In a list 240 pixels high at the top, entry
    // 12 ends at 312, so the list scrolls to 72. Without an active entry it goes back to the first
    // row.
    useLayoutEffect(() => {
        const element = list.current!;
        const at = Math.max(active, 0) * rowHeight;
        if (at < element.scrollTop) {
            element.scrollTop = at;
        } else if (at + rowHeight > element.scrollTop + element.clientHeight) {
            element.scrollTop = at + rowHeight - element.clientHeight;
        }
    }, [active, found, height]);

    // Scrolled to 480 with a height of 240, rows 20 to 29 are visible and rows 10 to 39 are drawn.
    // `last` may lie beyond the end, which `slice` allows.
    const first = Math.max(0, Math.floor(top / rowHeight) - spareRows);
    const last = Math.ceil((top + height) / rowHeight) + spareRows;
    return (
        <div className="file-list" role="listbox" aria-label="Folder" id={id} ref={list} onScroll={() => setTop(list.current!.scrollTop)}>
            <div style={{ height: found.length * rowHeight }}>
                {found.slice(first, last).map(({ item, marks }, index) => {
                    // The place in the whole list and not in the drawn part, as clicks, ids and
                    // positions all count from the first entry.
                    const at = first + index;
                    return (
                        <div
                            key={item.name}
                            id={`${id}-${at}`}
                            role="option"
                            aria-selected={at === active || marked.has(item.name)}
                            aria-setsize={found.length}
                            aria-posinset={at + 1}
                            style={{ top: at * rowHeight }}
                            onClick={(event) => click(at, event)}
                            onDoubleClick={() => choose(item)}
                        >
                            <Icon name={item.kind === "folder" ? "folder" : "file"} />
                            <span>
                                {marks.length === 0
                                    ? item.name
                                    : [...item.name].map((letter, at) => (marks.includes(at) ? <b key={at}>{letter}</b> : letter))}
                            </span>
                            <small>{item.kind === "file" && item.size !== undefined && sizeText(item.size)}</small>
                            <small>{item.modified !== undefined && changeText(item.modified)}</small>
                        </div>
                    );
                })}
            </div>
        </div>
    );
}
