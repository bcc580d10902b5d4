import { ParserRuleContext, type Token } from "antlr4ng";
import type { ParsedScript } from "../../../grammars/common/parse.ts";
import type { OffsetRange } from "./records.ts";

/** A text and what turns the parser's positions into offsets of it. */
export interface Source extends Pick<ParsedScript, "offsetOf"> {
    text: string;
}

type Rule<Node extends ParserRuleContext> = new (parent: ParserRuleContext | null, invokingState: number) => Node;

export const rangeFromOffsets = (startOffset: number, endOffset: number): OffsetRange => ({ startOffset, endOffset });

const tokenRange = ({ offsetOf }: Source, first: Token, last: Token): OffsetRange =>
    rangeFromOffsets(offsetOf(first.start), offsetOf(last.stop + 1));

/** Nothing for a node without tokens, which the parser leaves where it met an error. */
export function ruleSpan(source: Source, node: ParserRuleContext): OffsetRange | undefined {
    const { start, stop } = node;
    return start && stop && stop.stop >= start.start ? tokenRange(source, start, stop) : undefined;
}

const textOf = ({ text }: Source, { startOffset, endOffset }: OffsetRange): string => text.slice(startOffset, endOffset);

/** What stands in the script, blanks and comments included. */
export function nodeText(source: Source, node: ParserRuleContext | null | undefined): string {
    const span = node && ruleSpan(source, node);
    return span ? textOf(source, span) : "";
}

/** Empty for a missing token, also for one that the parser made up to go on. */
export const tokenText = (source: Source, token: Token | null | undefined): string =>
    token && token.tokenIndex >= 0 ? textOf(source, tokenRange(source, token, token)) : "";

/** Every node of a rule below this one, in the order of the script. */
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
