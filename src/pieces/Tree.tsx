import {
    useDeferredValue,
    useEffect,
    useLayoutEffect,
    useMemo,
    useRef,
    useState,
    type KeyboardEvent,
    type MouseEvent,
    type ReactNode,
} from "react";
import { Icon } from "./Icon.tsx";
import { openMenu, type MenuEntries } from "./menus.tsx";
import { Ring } from "./Signs.tsx";
import { treeRows, type TreeNode, type TreeRow } from "./treeRows.ts";
import "./tree.css";

/** In pixels. */
const rowHeight = 24;
/** The number of extra rows that are drawn above and below the visible ones. */
const more = 12;
/** Letters typed within this time form one word. In milliseconds. */
const typingPause = 700;
/** After a key or a click in the tree, it doesn't move by itself for this time. In milliseconds. */
const usePause = 1500;

interface Props<Item extends TreeNode> {
    label: string;
    roots: readonly Item[];
    isOpen: (id: string) => boolean;
    setOpen: (node: Item, open: boolean) => void;
    /** Called for open nodes whose children haven't been loaded yet. */
    need?: (node: Item) => void;
    filter: string;
    maySeek?: (node: Item) => boolean;
    menuOf: (node: Item) => MenuEntries;
    /** Called for a double click and Enter. Must be quick. */
    choose: (node: Item) => void;
    /** Handles other keys for a node. Returns whether it did. */
    press?: (node: Item, event: KeyboardEvent) => boolean;
}

/** The focus stays on the tree, which refers to the selected row, since rows are added and removed during scrolling. */
export function Tree<Item extends TreeNode>({
    label,
    roots,
    isOpen,
    setOpen,
    need,
    filter,
    maySeek,
    menuOf,
    choose,
    press,
}: Props<Item>): ReactNode {
    const [chosenId, setChosenId] = useState(roots[0]?.id);
    const [{ top, height }, setView] = useState({ top: 0, height: 600 });
    const box = useRef<HTMLDivElement>(null);
    const typed = useRef({ text: "", at: 0 });
    /** Whether to select the first match once it is there. Otherwise Enter would open the connection above it. */
    const isSought = useRef(false);
    const wanted = useDeferredValue(filter);
    const rows = useMemo(() => treeRows(roots, isOpen, wanted, maySeek), [roots, isOpen, wanted, maySeek]);
    /** The rows when the selected one was last there, and its place. */
    const lastSeen = useRef({ rows, at: 0 });
    /** If the selected row is gone, for example with the filter, the nearest one that was above it takes its place. */
    const chosen = useMemo(() => {
        const placeOf = (id: string | undefined): number => rows.findIndex(({ node }) => node.id === id);
        const at = placeOf(chosenId);
        if (at >= 0) {
            return at;
        }
        const there = new Set(rows.map(({ node }) => node.id));
        const before = lastSeen.current.rows.slice(0, lastSeen.current.at);
        return Math.max(0, placeOf(before.findLast(({ node }) => there.has(node.id))?.node.id));
    }, [rows, chosenId]);
    useEffect(() => {
        if (rows[chosen]?.node.id === chosenId) {
            lastSeen.current = { rows, at: chosen };
        }
    }, [rows, chosen, chosenId]);

    useLayoutEffect(() => {
        const element = box.current!;
        const observer = new ResizeObserver(
            () => element.clientHeight > 0 && setView({ top: element.scrollTop, height: element.clientHeight }),
        );
        observer.observe(element);
        return () => observer.disconnect();
    }, []);

    useEffect(() => {
        isSought.current = wanted !== "";
        if (!isSought.current) {
            scrollTo(chosen);
        }
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- shows the selected row when the filter is removed
    }, [wanted]);
    useEffect(() => {
        const first = rows.find(({ isFit }) => isFit);
        if (first && isSought.current) {
            isSought.current = false;
            if (!rows[chosen]!.isFit || rows[chosen]!.node.id !== chosenId) {
                setChosenId(first.node.id);
            }
        }
    }, [rows, chosen, chosenId]);

    useEffect(() => rows.forEach(({ node, state }) => typeof state === "string" && need?.(node)), [rows, need]);

    function scrollTo(at: number): void {
        const element = box.current!;
        // The row itself may not be in the page yet.
        element.scrollTop = Math.max((at + 1) * rowHeight - element.clientHeight, Math.min(element.scrollTop, at * rowHeight));
    }

    function select(id: string | undefined): void {
        isSought.current = false;
        setChosenId(id);
    }

    function goTo(index: number): void {
        const at = Math.max(0, Math.min(index, rows.length - 1));
        select(rows[at]?.node.id);
        scrollTo(at);
    }

    /** When the user last pressed a key or a button in the tree. */
    const lastUsed = useRef(-Infinity);
    const known = useRef(roots);
    useEffect(() => {
        const added = roots.find(({ id }) => !known.current.some((root) => root.id === id));
        known.current = roots;
        const at = rows.findIndex(({ node }) => node === added);
        // What the user has just added may be below the visible rows. Saving takes a moment, and the user may already be moving in the tree.
        if (at >= 0 && performance.now() - lastUsed.current > usePause) {
            goTo(at);
        }
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- only new roots matter
    }, [roots]);

    function typeAhead(letter: string, now: number): void {
        const { text, at } = typed.current;
        const word = now - at > typingPause ? letter : text + letter;
        typed.current = { text: word, at: now };
        // Repeating a letter moves on to the next match. A longer word may stay on the current one.
        const isOneLetter = [...word].every((other) => other === word[0]);
        const sought = isOneLetter ? word[0]! : word;
        const start = isOneLetter ? chosen + 1 : chosen;
        const found = rows.findIndex((_, step) => rows[(start + step) % rows.length]!.node.label.toLowerCase().startsWith(sought));
        if (found >= 0) {
            goTo((start + found) % rows.length);
        }
    }

    const toggle = ({ node, isOpen }: TreeRow<Item>): void => setOpen(node, !isOpen);
    const parentOf = (at: number): number => rows.findLastIndex(({ level }, index) => index < at && level < rows[at]!.level);

    /** Refreshes the selected row, or else the nearest one above it that can be refreshed. */
    function refresh(): void {
        let at = chosen;
        while (at >= 0 && !rows[at]!.node.refresh) {
            at = parentOf(at);
        }
        rows[at]?.node.refresh!();
    }

    function onKeyDown(event: KeyboardEvent): void {
        const row = rows[chosen];
        if (!row || (press?.(row.node, event) ?? false)) {
            return;
        }
        // Until the first match is selected, the selected row isn't the one that the user means.
        const isFollowing = filter !== "" && (wanted !== filter || isSought.current);
        const page = Math.max(1, Math.floor(height / rowHeight) - 1);
        const isBranch = row.node.children !== undefined;
        const steps: Record<string, () => void> = {
            ArrowDown: () => goTo(chosen + 1),
            ArrowUp: () => goTo(chosen - 1),
            PageDown: () => goTo(chosen + page),
            PageUp: () => goTo(chosen - page),
            Home: () => goTo(0),
            End: () => goTo(rows.length - 1),
            ArrowRight: () => (isBranch && !row.isOpen ? toggle(row) : (rows[chosen + 1]?.level ?? 0) > row.level && goTo(chosen + 1)),
            ArrowLeft: () => (row.isOpen ? toggle(row) : row.level > 1 && goTo(parentOf(chosen))),
            F5: refresh,
            Enter: () => {
                const { node } = isFollowing ? (treeRows(roots, isOpen, filter, maySeek).find(({ isFit }) => isFit) ?? {}) : row;
                if (node) {
                    choose(node);
                }
            },
        };
        if (event.ctrlKey || event.metaKey || event.altKey) {
            return;
        }
        if (steps[event.key]) {
            event.preventDefault();
            steps[event.key]!();
        } else if (event.key.length === 1 && (event.key !== " " || typed.current.text !== "")) {
            event.preventDefault();
            typeAhead(event.key.toLowerCase(), event.timeStamp);
        }
    }

    function onContextMenu(event: MouseEvent<HTMLElement>): void {
        const row = rows[chosen];
        if (row) {
            openMenu(event, menuOf(row.node));
        }
    }

    const from = Math.max(0, Math.floor(top / rowHeight) - more);
    const to = Math.min(rows.length, Math.ceil((top + height) / rowHeight) + more);
    const shown = Array.from({ length: Math.max(0, to - from) }, (_, index) => from + index);
    // Screen readers must find the selected row, wherever the tree is scrolled.
    if (rows.length > 0 && (chosen < from || chosen >= to)) {
        shown.push(chosen);
    }
    return (
        <div
            ref={box}
            className="tree"
            role="tree"
            tabIndex={0}
            data-focus
            aria-label={label}
            aria-activedescendant={rows[chosen] && `node-${rows[chosen].node.id}`}
            onKeyDownCapture={(event) => (lastUsed.current = event.timeStamp)}
            onPointerDownCapture={(event) => (lastUsed.current = event.timeStamp)}
            onKeyDown={onKeyDown}
            onContextMenu={onContextMenu}
            onScroll={({ currentTarget }) => setView({ top: currentTarget.scrollTop, height: currentTarget.clientHeight })}
        >
            <div role="presentation" style={{ height: rows.length * rowHeight }}>
                {shown.map((index) => {
                    const row = rows[index]!;
                    const { node, level, position, siblings, state } = row;
                    const isBranch = node.children !== undefined;
                    return (
                        <div
                            key={node.id}
                            id={`node-${node.id}`}
                            role="treeitem"
                            aria-level={level}
                            aria-posinset={position}
                            aria-setsize={siblings}
                            aria-expanded={isBranch ? row.isOpen : undefined}
                            aria-selected={index === chosen}
                            aria-busy={state === "loading" || undefined}
                            style={{ top: index * rowHeight, "--level": level } as object}
                            onPointerDown={() => select(node.id)}
                            onDoubleClick={() => choose(node)}
                        >
                            {isBranch ? (
                                <b className="twist" onClick={() => toggle(row)} onDoubleClick={(event) => event.stopPropagation()}>
                                    <Icon name="unfold" />
                                </b>
                            ) : (
                                <b className="twist" />
                            )}
                            {node.sign}
                            <span>{node.label}</span>
                            {node.marks}
                            {state === "loading" ? (
                                <Ring label="Reading" />
                            ) : typeof state === "object" ? (
                                <small className="failed" data-hint={state.failure}>
                                    {state.failure}
                                </small>
                            ) : (
                                node.note !== undefined && <small>{row.found?.toLocaleString("en") ?? node.note}</small>
                            )}
                        </div>
                    );
                })}
            </div>
            {rows.length === 0 && wanted !== "" && (
                <p className="side-hint">Nothing loaded here matches "{wanted}". Open what should be searched first.</p>
            )}
        </div>
    );
}
