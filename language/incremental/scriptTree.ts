import { Edit, type Node, type Parser, type Point, type Tree } from "web-tree-sitter";
import { commonEnds } from "../commonEnds.ts";

/** Columns count UTF-16 units, as everywhere in the editor. */
function pointAt(text: string, index: number): Point {
    let row = 0;
    let lineStart = 0;
    for (let lineEnd = text.indexOf("\n"); lineEnd >= 0 && lineEnd < index; lineEnd = text.indexOf("\n", lineStart)) {
        lineStart = lineEnd + 1;
        row++;
    }
    return { row, column: index - lineStart };
}

/** How many comments before a change are passed to find the token before them. Some scripts consist of comments. */
const mostComments = 100;

/** The last character of the last token before the change. The parser may have read that token differently because of what follows it. */
function reachBack(root: Node, text: string, change: number): number {
    let index = text.slice(0, change).trimEnd().length;
    for (let passed = 0; index > 0 && passed < mostComments; passed++) {
        const node = root.descendantForIndex(index - 1);
        if (node?.type !== "comment") {
            break;
        }
        index = text.slice(0, node.startIndex).trimEnd().length;
    }
    return Math.max(index - 1, 0);
}

function editBetween(tree: Tree, before: string, after: string): Edit {
    const { first, last } = commonEnds(before, after);
    const startIndex = reachBack(tree.rootNode, before, first);
    const oldEndIndex = before.length - last;
    const newEndIndex = after.length - last;
    return new Edit({
        startIndex,
        oldEndIndex,
        newEndIndex,
        startPosition: pointAt(before, startIndex),
        oldEndPosition: pointAt(before, oldEndIndex),
        newEndPosition: pointAt(after, newEndIndex),
    });
}

/** The syntax tree of a script. An update takes little more time than the changed part needs. */
export class ScriptTree {
    readonly #parser: Parser;
    #text = "";
    #tree: Tree;

    public constructor(parser: Parser) {
        this.#parser = parser;
        this.#tree = parser.parse("")!;
    }

    public get text(): string {
        return this.#text;
    }

    public get tree(): Tree {
        return this.#tree;
    }

    public update(text: string): void {
        const before = this.#tree;
        before.edit(editBetween(before, this.#text, text));
        this.#tree = this.#parser.parse(text, before)!;
        this.#text = text;
        before.delete();
    }

    public delete(): void {
        this.#tree.delete();
    }
}
