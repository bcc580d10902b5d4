import type { TreeCursor } from "web-tree-sitter";
import type { ScriptTree } from "./scriptTree.ts";

/** Lines from 0. The first line stays visible, the last one is hidden with the others. */
export interface Fold {
    start: number;
    end: number;
    isComment: boolean;
}

/** These are folded to their last line. The others have a closing word or bracket that stays visible. */
const withoutClosing = new Set(["statement", "module"]);

/**
 * The parts that can be folded: statements, blocks, brackets, and comments over several lines. Where several begin on a line, only the
 * widest counts.
 */
export function foldsOf({ text, tree }: ScriptTree): Fold[] {
    const folds: Fold[] = [];
    let comment: Fold | undefined;
    let lastStart = -1;

    function addComment({ startPosition, endPosition, startIndex }: TreeCursor): void {
        const { row: start, column } = startPosition;
        const { row: end } = endPosition;
        if (text.slice(startIndex - column, startIndex).trim() !== "") {
            return;
        }
        // Line comments on successive lines are one comment.
        if (comment?.end === start - 1 && start === end) {
            comment.end = end;
        } else {
            comment = { start, end, isComment: true };
            folds.push(comment);
        }
    }

    /** Returns whether there may be more folds inside. */
    function addPart(cursor: TreeCursor): boolean {
        const { row: start } = cursor.startPosition;
        const { row: end } = cursor.endPosition;
        if (start < end && start > lastStart) {
            lastStart = start;
            folds.push({ start, end: withoutClosing.has(cursor.nodeType) ? end : end - 1, isComment: false });
        }
        return start < end;
    }

    const cursor = tree.walk();
    let isWithin = cursor.gotoFirstChild();
    while (isWithin) {
        // Every property of a cursor takes time to read, and a large script has millions of words.
        if (!cursor.nodeIsNamed) {
            if (cursor.nodeType === "comment") {
                addComment(cursor);
            }
        } else if (addPart(cursor) && cursor.gotoFirstChild()) {
            continue;
        }
        while (isWithin && !cursor.gotoNextSibling()) {
            isWithin = cursor.gotoParent();
        }
    }
    cursor.delete();
    return folds.filter(({ start, end }) => start < end);
}
