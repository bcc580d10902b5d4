import { ParserRuleContext, type Token } from "antlr4ng";
import type { ParsedScript } from "../../../grammars/common/parse.ts";
import type { OffsetRange } from "./records.ts";

/** A text, and the function that converts the parser's positions into offsets. */
export interface Source extends Pick<ParsedScript, "offsetOf"> {
    text: string;
}

type Rule<Node extends ParserRuleContext> = new (parent: ParserRuleContext | null, invokingState: number) => Node;

export const rangeFromOffsets = (startOffset: number, endOffset: number): OffsetRange => ({ startOffset, endOffset });

const tokenRange = ({ offsetOf }: Source, first: Token, last: Token): OffsetRange =>
    rangeFromOffsets(offsetOf(first.start), offsetOf(last.stop + 1));

/** Undefined for a node without tokens, which the parser leaves after an error. */
export function ruleSpan(source: Source, node: ParserRuleContext): OffsetRange | undefined {
    const { start, stop } = node;
    return start && stop && stop.stop >= start.start ? tokenRange(source, start, stop) : undefined;
}

const textOf = ({ text }: Source, { startOffset, endOffset }: OffsetRange): string => text.slice(startOffset, endOffset);

/** The text of a node as written, including spaces and comments. */
export function nodeText(source: Source, node: ParserRuleContext | null | undefined): string {
    const span = node && ruleSpan(source, node);
    return span ? textOf(source, span) : "";
}

/** Empty for a missing token, including one that the parser made up in order to continue. */
export const tokenText = (source: Source, token: Token | null | undefined): string =>
    token && token.tokenIndex >= 0 ? textOf(source, tokenRange(source, token, token)) : "";

/** All nodes of a rule below the given one, in the order of the script. */
export function findAllDescendantRules<Node extends ParserRuleContext>(node: ParserRuleContext, rule: Rule<Node>): Node[] {
    const found: Node[] = [];
    const open = node.children.toReversed();
    for (let next = open.pop(); next; next = open.pop()) {
        if (next instanceof ParserRuleContext) {
            if (next instanceof rule) {
                found.push(next);
            }
            for (let i = next.children.length - 1; i >= 0; i--) {
                open.push(next.children[i]!);
            }
        }
    }
    return found;
}
