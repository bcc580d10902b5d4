import type { ReactNode } from "react";
import { parsePattern } from "./parsePattern.ts";

/** The children of a node, as far as they are known. */
export type Children = readonly TreeNode[] | "loading" | { failure: string };

export interface TreeNode {
    /** Unique in the whole tree, and the same after a restart. */
    id: string;
    label: string;
    /** Shown before the label. */
    sign?: ReactNode;
    /** Shown after the label. */
    marks?: ReactNode;
    /** Shown at the right end: a count, or a column's type. */
    note?: string;
    /** Undefined for a leaf. Called while the node is open, and during a search. If it returns undefined, the node is shown as closed. */
    children?: () => Children | undefined;
    /** Reads the node and everything below it from the server again. */
    refresh?: () => void;
}

export interface TreeRow<Item extends TreeNode = TreeNode> {
    node: Item;
    /** Counted from 1, like the position among the siblings. */
    level: number;
    position: number;
    siblings: number;
    isOpen: boolean;
    /** Whether the node or one above it matches the filter. Other rows only lead to a match. */
    isFit: boolean;
    /** The number of visible children, if a filter hides others. */
    found?: number;
    /** Shown instead of the children. "unasked" means that the user left the node open, but its children haven't been loaded. */
    state?: "loading" | "unasked" | { failure: string };
}

/** The label must contain every word. After "=", it must equal the text. */
interface Wanted {
    words: string[];
    isWhole: boolean;
}

function wantedBy(filter: string): Wanted {
    const { value = "", comparison, isQuoted = false } = parsePattern(filter) ?? {};
    const isWhole = comparison === "=";
    const text = value.toLowerCase();
    return { words: isWhole || isQuoted ? [text] : text.split(/\s+/).filter((word) => word !== ""), isWhole };
}

const lowerLabels = new WeakMap<TreeNode, string>();

function fits(node: TreeNode, { words, isWhole }: Wanted): boolean {
    let label = lowerLabels.get(node);
    if (label === undefined) {
        label = node.label.toLowerCase();
        lowerLabels.set(node, label);
    }
    return words.every((word) => (isWhole ? label === word : label!.includes(word)));
}

/**
 * Returns the rows from top to bottom. With a filter, these are the matches and the nodes above them, whether or not the nodes are open.
 * `maySeek` returns whether a closed node's children should be searched.
 */
export function treeRows<Item extends TreeNode>(
    roots: readonly Item[],
    isOpen: (id: string) => boolean,
    filter: string,
    maySeek: (node: Item) => boolean = () => true,
): TreeRow<Item>[] {
    const wanted = wantedBy(filter);
    const rows: TreeRow<Item>[] = [];

    function add(nodes: readonly Item[], level: number, isBelowFit: boolean): number {
        const shown: TreeRow<Item>[] = [];
        for (const node of nodes) {
            const isFit = isBelowFit || fits(node, wanted);
            const isMeantOpen = node.children !== undefined && isOpen(node.id);
            const children = isMeantOpen || (!isFit && maySeek(node)) ? node.children?.() : undefined;
            const isNodeOpen = isMeantOpen && children !== undefined;
            const row: TreeRow<Item> = { node, level, position: shown.length + 1, siblings: 0, isOpen: isNodeOpen, isFit };
            const at = rows.push(row);
            let found = 0;
            if (Array.isArray(children)) {
                found = add(children as readonly Item[], level + 1, isFit);
            } else if (isMeantOpen) {
                row.state = (children ?? "unasked") as TreeRow["state"];
            }
            if (isFit || found > 0) {
                // A node that doesn't match itself is expanded if something below it does.
                row.isOpen = isNodeOpen || found > 0;
                if (Array.isArray(children) && found < children.length) {
                    row.found = found;
                }
                shown.push(row);
            } else {
                rows.length = at - 1;
            }
        }
        for (const row of shown) {
            row.siblings = shown.length;
        }
        return shown.length;
    }

    add(roots, 1, wanted.words.length === 0);
    return rows;
}
