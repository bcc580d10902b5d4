import { CharStream, Token, Transition, type ATNState, type Lexer, type PredicateTransition, type RuleTransition } from "antlr4ng";
import { bottom, type CallStacks } from "../../grammars/common/callStacks.ts";
import type { ScriptParser } from "../../grammars/common/scriptParser.ts";
import { ScriptTokens } from "../../grammars/common/scriptTokens.ts";
import type { Dialect, DialectId } from "../../grammars/dialects.ts";
import { nameKinds, type NameKind, type NameKinds } from "./nameKinds.ts";

export interface ExpectedWord {
    word: string;
    /** The number of rules that must end before this word. With 0, it continues the innermost one. */
    depth: number;
    /** Whether it is only the name of a built-in function. */
    isFunction: boolean;
    /** Whether it would start a new statement after a complete one. */
    beginsStatement: boolean;
}

export interface Expectations {
    words: ExpectedWord[];
    kinds: ReadonlySet<NameKind>;
    /** Whether the grammar doesn't understand the text directly before the position. */
    isLost: boolean;
}

/**
 * Everything that can follow a state, inside its rule and the rules that it calls: kinds of names, and tokens, each with whether it is only
 * a function's name.
 */
interface Reach {
    tokens: Map<number, boolean>;
    kinds: Set<NameKind>;
}

/** After this many mistakes, searching for the best repair is no longer worthwhile. */
const mostRepairs = 20;
/** The number of following tokens that decide which repair is best. */
const mostAhead = 8;

/** In tokens. If another mistake follows sooner, the grammar can't follow the text. */
const mostUnsure = 4;

/** Words and signs that people most often leave out, in addition to a name. */
const oftenMissing = new Set(
    `( ) , . = ; * + AND AS BEGIN BY CASE CREATE DELETE END FROM GROUP IN INSERT INTO IS JOIN NOT NULL ON ORDER SELECT SET TABLE THEN UPDATE
    VALUES WHEN WHERE`.split(/\s+/),
);

/** Finds what may follow a text, using the parser's predictions. */
export class ExpectationFinder {
    private readonly parse: Dialect["parse"];
    private readonly kinds: NameKinds;
    /** By state and the answers of the grammar's predicates. */
    private readonly reaches = new Map<string, Reach>();
    private helpers: readonly number[] | undefined;
    private hooks: readonly (readonly [rule: number, predicate: number])[] | undefined;

    public constructor(dialect: DialectId, { parse }: Dialect) {
        this.parse = parse;
        this.kinds = nameKinds[dialect];
    }

    /** Returns a parser at the start of a text. */
    private open(text: string): { parser: ScriptParser; start: number } {
        const { parser, tree, tokens } = this.parse("");
        const lexer = tokens.tokenSource as Lexer;
        lexer.removeErrorListeners();
        lexer.inputStream = CharStream.fromString(text);
        // A parser caches facts about its tokens, so new tokens need a new parser.
        const Parser = parser.constructor as new (tokens: ScriptTokens) => ScriptParser;
        return { parser: new Parser(new ScriptTokens(lexer)), start: parser.atn.ruleToStartState[tree.ruleIndex]!.stateNumber };
    }

    /** Returns what may follow a text that starts with a statement. */
    public behind(text: string): Expectations {
        const { parser, start } = this.open(text);
        const { stacks, isLost } = this.stacksBehind(parser, start);
        const answers = this.answersAtEnd(parser);
        const { grammar } = parser.predictor.foresight;
        const tokens = new Map<number, Omit<ExpectedWord, "word">>();
        const kinds = new Set<NameKind>();
        const seen = new Set([stacks]);
        let level = [stacks];
        for (let depth = 0; level.length > 0; depth++) {
            const below: CallStacks[] = [];
            const places = level
                .flatMap(({ frames }) => frames)
                .flatMap((frame) => (frame.state <= bottom.anyCaller ? grammar.placesBehind(bottom.anyCaller - frame.state) : [frame]))
                .filter(({ state }) => state >= 0);
            for (const place of places) {
                const beginsStatement = depth > 0 && grammar.awaitsStatement(place.state);
                const reach = this.reachOf(parser, place.state, answers);
                for (const [type, isFunction] of reach.tokens) {
                    const known = tokens.get(type);
                    tokens.set(
                        type,
                        known ? { ...known, isFunction: known.isFunction && isFunction } : { depth, isFunction, beginsStatement },
                    );
                }
                if (!beginsStatement) {
                    reach.kinds.forEach((kind) => kinds.add(kind));
                }
                if (grammar.canEnd(place.state) && !seen.has(place.below)) {
                    seen.add(place.below);
                    below.push(place.below);
                }
            }
            level = below;
        }
        const words = [...tokens].flatMap(([type, expected]) => {
            const word = this.wordOf(parser, type);
            return word ? { word, ...expected } : [];
        });
        return { words, kinds, isLost };
    }

    /** Returns the word of a keyword, or undefined for signs, names and values. */
    private wordOf({ vocabulary }: ScriptParser, type: number): string | undefined {
        const name = vocabulary.getSymbolicName(type) ?? "";
        const literal = vocabulary.getLiteralName(type)?.slice(1, -1);
        const word = literal ?? name.replace(/(?:_SYMBOL|_P|_KEYWORD|_)$/, "");
        // MySQL's parser has a second NOT.
        const isWord =
            type > Token.EOF
            && word !== "NOT2"
            && !this.kinds.tokens.has(name)
            // Signs, and PL/SQL's attributes after a `%`.
            && !/^PERCENT_|_OP$/.test(name)
            && /^[a-z][\w ]*$/i.test(word)
            && (literal || /^[A-Z]/.test(word));
        return isWord ? word.toUpperCase() : undefined;
    }

    /** Returns the rules that are still open after all tokens. Mistakes in between are repaired on the way. */
    private stacksBehind(parser: ScriptParser, start: number): { stacks: CallStacks; isLost: boolean } {
        const { predictor, tokenStream } = parser;
        const { foresight } = predictor;
        const { grammar } = foresight;
        const signals: number[] = [];
        for (let index = 0; index < tokenStream.size; index++) {
            const { channel, type } = tokenStream.get(index);
            if (channel === Token.DEFAULT_CHANNEL && type !== Token.EOF) {
                tokenStream.seek(index);
                signals.push(grammar.signal(parser));
            }
        }
        let stacks = grammar.stacks.of([{ state: start, below: grammar.stacks.nobody }]);
        let repairs = 0;
        let lost = 0;
        for (const [place, signal] of signals.entries()) {
            const next = foresight.after(stacks, signal);
            if (next.frames.length > 0) {
                stacks = next;
                lost = Math.max(0, lost - 1);
            } else {
                lost += mostUnsure;
                if (repairs < mostRepairs) {
                    repairs++;
                    stacks = this.repaired(parser, stacks, signals.slice(place, place + mostAhead + 1));
                }
            }
        }
        return { stacks, isLost: lost > mostUnsure };
    }

    /**
     * Repairs a token that doesn't fit: one is missing before it, it is superfluous, or it is the wrong one. The best repair lets most of
     * the next tokens fit.
     */
    private repaired(parser: ScriptParser, stacks: CallStacks, [token, ...ahead]: readonly number[]): CallStacks {
        const { foresight } = parser.predictor;
        this.helpers ??= this.findHelpers(parser);
        const besides = this.helpers.map((helper) => foresight.after(stacks, helper));
        const ways = [...besides.map((way) => foresight.after(way, token!)), stacks, ...besides];
        let best = stacks;
        let longest = -1;
        for (const way of ways.filter(({ frames }) => frames.length > 0)) {
            let length = 0;
            for (let after = foresight.after(way, ahead[0] ?? 0); length < ahead.length && after.frames.length > 0; length++) {
                after = length + 1 < ahead.length ? foresight.after(after, ahead[length + 1]!) : after;
            }
            if (length > longest) {
                longest = length;
                best = way;
            }
        }
        return best;
    }

    private findHelpers(parser: ScriptParser): number[] {
        const { vocabulary, atn } = parser;
        const types = Array.from({ length: atn.maxTokenType }, (_, index) => index + 1);
        const missing = types.filter((type) =>
            oftenMissing.has(this.wordOf(parser, type) ?? vocabulary.getLiteralName(type)?.slice(1, -1) ?? ""),
        );
        return [parser.getTokenType(this.kinds.plainName), ...missing].map((type) => type - Token.EOF);
    }

    /** Returns the grammar's predicates that hold at the end of the text. */
    private answersAtEnd(parser: ScriptParser): string {
        this.hooks ??= parser.atn.states
            .flatMap((state) => state?.transitions ?? [])
            .filter((transition): transition is PredicateTransition => transition.transitionType === Transition.PREDICATE)
            .map(({ ruleIndex, predIndex }) => [ruleIndex, predIndex] as const)
            .filter(([rule, predicate], index, all) => all.findIndex((other) => other[0] === rule && other[1] === predicate) === index);
        parser.tokenStream.seek(parser.tokenStream.size - 1);
        return this.hooks
            .filter(([rule, predicate]) => parser.sempred(null, rule, predicate))
            .map((hook) => hook.join(" "))
            .join();
    }

    private reachOf(parser: ScriptParser, state: number, answers: string): Reach {
        const key = `${state} ${answers}`;
        const reach = this.reaches.get(key) ?? this.findReach(parser, parser.atn.states[state]!, new Set(answers.split(",")));
        this.reaches.set(key, reach);
        return reach;
    }

    private findReach(parser: ScriptParser, from: ATNState, holding: ReadonlySet<string>): Reach {
        const { atn, ruleNames, vocabulary, predictor } = parser;
        const { names, rules, tokens } = this.kinds;
        const reach: Reach = { tokens: new Map(), kinds: new Set() };
        const seen = new Set<string>();
        const waiting: [state: ATNState, outer: NameKind | undefined][] = [[from, undefined]];
        for (let next = waiting.pop(); next; next = waiting.pop()) {
            const [state, outer] = next;
            const key = `${state.stateNumber} ${outer ?? ""}`;
            if (seen.has(key) || state === atn.ruleToStopState[state.ruleIndex]) {
                continue;
            }
            seen.add(key);
            const own = rules.get(ruleNames[state.ruleIndex]!) ?? outer;
            for (const transition of state.transitions) {
                if (transition.transitionType === Transition.RULE) {
                    const { target, ruleIndex, followState } = transition as RuleTransition;
                    if (names.has(ruleNames[ruleIndex]!)) {
                        reach.kinds.add(own ?? "other");
                    } else {
                        waiting.push([target, own]);
                    }
                    if (predictor.foresight.grammar.canEnd(target.stateNumber)) {
                        waiting.push([followState, outer]);
                    }
                } else if (transition.isEpsilon) {
                    const { ruleIndex, predIndex } = transition as PredicateTransition;
                    if (transition.transitionType !== Transition.PREDICATE || holding.has(`${ruleIndex} ${predIndex}`)) {
                        waiting.push([transition.target, outer]);
                    }
                } else {
                    for (const type of transition.label?.toArray() ?? []) {
                        const kind = tokens.get(vocabulary.getSymbolicName(type) ?? "");
                        if (kind) {
                            reach.kinds.add(kind === "name" ? (own ?? "other") : kind);
                        } else {
                            reach.tokens.set(type, (reach.tokens.get(type) ?? true) && own === "function");
                        }
                    }
                }
            }
        }
        return reach;
    }
}
