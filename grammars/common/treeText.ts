import { ParserRuleContext, type ParseTree } from "antlr4ng";

interface RuleShape {
    rule: string;
    children: Shape[];
}

/** A parse tree as plain data: a token is its text. */
export type Shape = string | RuleShape;

function shapeOf(tree: ParseTree, ruleNames: readonly string[]): Shape {
    if (tree instanceof ParserRuleContext) {
        return { rule: ruleNames[tree.ruleIndex]!, children: tree.children.map((child) => shapeOf(child, ruleNames)) };
    }
    // White space inside a token would end it in the written form.
    return tree.getText().replace(/\s+/g, "·");
}

function write(shape: Shape): string {
    return typeof shape === "string" ? shape : `(${[shape.rule, ...shape.children.map(write)].join(" ")})`;
}

/** Writes a tree as `(rule child child)`. A closing bracket stands right behind its last child, a token after a space. */
export const treeText = (tree: ParseTree, ruleNames: readonly string[]): string => write(shapeOf(tree, ruleNames));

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

/** Whether the tree, or a part of it, has the wanted shape. */
export function holdsShape(tree: ParseTree, ruleNames: readonly string[], wanted: Shape): boolean {
    const search = (shape: Shape): boolean => matches(wanted, shape) || (typeof shape !== "string" && shape.children.some(search));
    return search(shapeOf(tree, ruleNames));
}
