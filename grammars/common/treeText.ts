import { ParserRuleContext, type ParseTree } from "antlr4ng";

interface RuleShape {
    rule: string;
    children: Shape[];
}

/** A parse tree as plain data. A token is represented by its text. */
export type Shape = string | RuleShape;

// A sum of ten thousand terms is a tree ten thousand levels deep, so the functions below use lists instead of recursion.

function shapeOf(tree: ParseTree, ruleNames: readonly string[]): Shape {
    const top: Shape[] = [];
    const waiting: [tree: ParseTree, siblings: Shape[]][] = [[tree, top]];
    for (let next = waiting.pop(); next; next = waiting.pop()) {
        const [node, siblings] = next;
        if (node instanceof ParserRuleContext) {
            const shape: RuleShape = { rule: ruleNames[node.ruleIndex]!, children: [] };
            siblings.push(shape);
            waiting.push(...node.children.toReversed().map((child): [ParseTree, Shape[]] => [child, shape.children]));
        } else {
            // In the written form, white space ends a token.
            siblings.push(node.getText().replace(/\s+/g, "·"));
        }
    }
    return top[0]!;
}

/** Writes a tree as `(rule child child)`. A closing bracket comes directly after the last child, a token after a space. */
export function treeText(tree: ParseTree, ruleNames: readonly string[]): string {
    let text = "";
    const waiting: Shape[] = [shapeOf(tree, ruleNames)];
    for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
        if (typeof next === "string") {
            text += next;
        } else {
            text += `(${next.rule}`;
            waiting.push(")", ...next.children.toReversed().flatMap((child) => [child, " "]));
        }
    }
    return text;
}

/** Reads what `treeText` writes. `...` stands for any number of children. */
export function readShape(text: string): Shape {
    const top: RuleShape = { rule: "", children: [] };
    const open = [top];
    for (const word of text.trim().split(/\s+/)) {
        const opens = /^\(\w/.test(word);
        const [, name = "", closing = ""] = /^(.+?)(\)*)$/s.exec(opens ? word.slice(1) : word)!;
        const shape = opens ? { rule: name, children: [] } : name;
        open.at(-1)!.children.push(shape);
        if (typeof shape !== "string") {
            open.push(shape);
        }
        open.length -= closing.length;
        if (open.length < 1) {
            throw new Error(`A closing bracket too many in the tree ${text}`);
        }
    }
    if (open.length !== 1 || top.children.length !== 1) {
        throw new Error(`Not one closed tree: ${text}`);
    }
    return top.children[0]!;
}

function listMatches(wanted: readonly Shape[], found: readonly Shape[]): boolean {
    const [first, ...rest] = wanted;
    if (first === undefined) {
        return found.length === 0;
    }
    if (first === "...") {
        return listMatches(rest, found) || (found.length > 0 && listMatches(wanted, found.slice(1)));
    }
    return found.length > 0 && matches(first, found[0]!) && listMatches(rest, found.slice(1));
}

function matches(wanted: Shape, found: Shape): boolean {
    if (typeof wanted === "string" || typeof found === "string") {
        return wanted === found;
    }
    return wanted.rule === found.rule && listMatches(wanted.children, found.children);
}

/** Whether the tree, or a part of it, has the expected shape. */
export function holdsShape(tree: ParseTree, ruleNames: readonly string[], wanted: Shape): boolean {
    const waiting = [shapeOf(tree, ruleNames)];
    for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
        if (matches(wanted, next)) {
            return true;
        }
        if (typeof next !== "string") {
            waiting.push(...next.children);
        }
    }
    return false;
}
