import type { ReactNode } from "react";
import { parsePattern } from "./parsePattern.ts";

/** What stands below a node, as far as it is known. */
export type Children = readonly TreeNode[] | "loading" | { failure: string };

export interface TreeNode {
    /** Unique in the whole tree, and the same after a restart. */
    id: string;
    label: string;
    /** In front of the label. */
    sign?: ReactNode;
    /** Behind it. */
    marks?: ReactNode;
    /** At the right end: a count, a column's type. */
    note?: string;
    /** Missing for a leaf. Asked for while the node is open, and while a filter is sought. A node that answers nothing stands closed. */
    children?: () => Children | undefined;
}

export interface TreeRow<Item extends TreeNode = TreeNode> {
    node: Item;
    /** Counted from 1, as are the positions among the siblings. */
    level: number;
    position: number;
    siblings: number;
    isOpen: boolean;
    /** How many of its children are shown, where a filter hides others. */
    found?: number;
    /** What stands in place of the children; "unasked" where the user has left the node open and nothing is known below it. */
    state?: "loading" | "unasked" | { failure: string };
}

/** Each must be in a label; after "=" the label must be that text and nothing else. */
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
 * The rows from top to bottom. With a filter: what fits, whatever is open below it, and the way to it. `maySeek` tells
 * of a closed node whether its children are worth a look; others keep what they have to themselves.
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
            const row: TreeRow<Item> = { node, level, position: shown.length + 1, siblings: 0, isOpen: isNodeOpen };
            const at = rows.push(row);
            let found = 0;
            if (Array.isArray(children)) {
                found = add(children as readonly Item[], level + 1, isFit);
            } else if (isMeantOpen) {
                row.state = (children ?? "unasked") as TreeRow["state"];
            }
            if (isFit || found > 0) {
                // A node that doesn't fit itself stands open for the sake of what fits below it.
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
