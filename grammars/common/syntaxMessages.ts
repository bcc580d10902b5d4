import { Token, type IntervalSet } from "antlr4ng";
import type { ScriptGrammar, ScriptParser } from "./scriptParser.ts";

const mostIdeas = 5;
/** The longest part of a string or a comment in a message, in characters. */
const mostShown = 40;

/** The words that messages use for tokens, computed once for each grammar. */
const wordsOf = new WeakMap<ScriptGrammar, [tokens: number[], word: string][]>();

function words(parser: ScriptParser): [tokens: number[], word: string][] {
    const { atn, grammar } = parser;
    let found = wordsOf.get(grammar);
    if (!found) {
        const tokensOf = (name: string): number[] => {
            const rule = atn.ruleToStartState[parser.getRuleIndex(name)];
            return rule ? atn.nextTokens(rule).toArray() : [parser.getTokenType(name)];
        };
        found = Object.entries(grammar.words).map(([names, word]) => [names.split(" ").flatMap(tokensOf), word]);
        wordsOf.set(grammar, found);
    }
    return found;
}

/** The texts for sets of tokens that parsers keep and never change. */
const knownIdeas = new WeakMap<IntervalSet, string[]>();

/** What could come instead of a token; empty if the list would be long. */
function ideas(parser: ScriptParser, token: Token): string[] {
    const tokens = parser.predictor.expectedAt(token.tokenIndex) ?? parser.getExpectedTokens();
    const known = knownIdeas.get(tokens) ?? findIdeas(parser, tokens);
    knownIdeas.set(tokens, known);
    return known;
}

function findIdeas(parser: ScriptParser, wanted: IntervalSet): string[] {
    const expected = new Set(wanted.toArray());
    const found: string[] = [];
    for (const [tokens, word] of words(parser)) {
        if (tokens.every((type) => expected.has(type))) {
            found.push(word);
            tokens.forEach((type) => expected.delete(type));
        }
    }
    if (found.length > 0) {
        expected.delete(Token.EOF);
    }
    for (const type of expected) {
        found.push(type === Token.EOF ? "the end" : (parser.vocabulary.getDisplayName(type) ?? ""));
    }
    const told = found.filter(Boolean);
    return told.length > mostIdeas ? [] : told;
}

/** Describes what is wrong with a character or a token that fits nowhere. */
export function complaintAbout(text: string): string {
    const line = text.replace(/\s+/g, " ");
    const shown = line.length > mostShown ? `${line.slice(0, mostShown)}…` : line;
    return /^['"`[]$/.test(text) ? `This ${text} is never closed.` : `Unexpected '${shown}'.`;
}

/** Describes what is wrong with a token and, briefly, what could come instead. */
export function syntaxMessage(parser: ScriptParser, token: Token): string {
    const isBracket = parser.vocabulary.getLiteralName(token.type) === "'['";
    const complaint =
        token.type === Token.EOF ? "Unexpected end of the script." : isBracket ? "Unexpected '['." : complaintAbout(token.text ?? "");
    const [last, ...others] = ideas(parser, token).toReversed();
    const list = others.length > 0 ? `${others.toReversed().join(", ")} or ${last}` : last;
    return list === undefined || !complaint.startsWith("Unexpected") ? complaint : `${complaint.slice(0, -1)}; expected ${list}.`;
}
