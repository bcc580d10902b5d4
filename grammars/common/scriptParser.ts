import {
    ErrorNode,
    Parser,
    TerminalNode,
    Token,
    type ATN,
    type DecisionState,
    type DFA,
    type IntervalSet,
    type ParserRuleContext,
    type ParseTree,
    type TokenStream,
} from "antlr4ng";
import type { CallStacks } from "./callStacks.ts";
import { ScriptPredictor, type Network } from "./scriptPredictor.ts";
import { ScriptTokens } from "./scriptTokens.ts";

/** The names in a dialect's grammar for what every dialect has. */
export interface ScriptGrammar {
    /** The rule for one statement of any kind. */
    readonly statement: string;
    /** Rules that contain a list of declarations or statements with separators. */
    readonly declarationLists?: readonly string[];
    /**
     * Matches the names of the rules of an expression, from the loosest to the tightest operators, if each kind of operator has its own
     * rule.
     */
    readonly operators?: RegExp;
    /** The rule for a name. */
    readonly name: string;
    /** Tokens that separate statements, including those that may also be names. */
    readonly separators: readonly number[];
    /** Whether there has to be a separator between any two statements. */
    readonly needsSeparators?: boolean;
    /** Words that may be names but still show where a mistake is over. */
    readonly landmarks?: readonly number[];
    /**
     * What messages call the beginning of a rule or a group of tokens, by their names, the widest first. An empty text keeps it out of the
     * messages.
     */
    readonly words: Readonly<Record<string, string>>;
}

/** A rule that is being parsed. */
interface OpenRule {
    /** The state that called the rule. */
    callSite: number;
    caller: ParserRuleContext | null;
    /** Where the rule's children begin among the loose nodes. */
    firstChild: number;
    /** The call stacks below the rule, if a prediction asked for all of them. */
    callers: CallStacks | undefined;
}

/** The tokens that can follow, by state and the calls of the open rules. All parsers of a grammar share them. */
const expectedTokens = new WeakMap<ATN, Map<string, IntervalSet>>();

/** Each takes up to 10 kB. */
const mostExpected = 1000;

/**
 * The base class of all dialects' parsers. Generated rules call its methods instead of the runtime's (see `tools/tuneParsers.mjs`). These
 * methods read nothing from contexts, because contexts have so many classes that reading from them is slow.
 */
export abstract class ScriptParser extends Parser {
    public readonly grammar: ScriptGrammar;
    public readonly tokens: ScriptTokens;
    public predictor!: ScriptPredictor;
    /** From the script's own rule to the innermost; entries from `depth` on are over. */
    public readonly openRules: OpenRule[] = [];
    public depth = 0;
    /**
     * The children of all open rules, the outermost rule's first; entries from `looseCount` on are unused. Each context gets a list of its
     * own when it ends: a growing list reserves room for seventeen, and most contexts need one.
     */
    private readonly looseNodes: ParseTree[] = [];
    private looseCount = 0;

    public constructor(input: TokenStream, grammar: ScriptGrammar) {
        const tokens = ScriptTokens.of(input);
        super(tokens);
        this.tokens = tokens;
        this.grammar = grammar;
    }

    protected foresee(atn: ATN, decisionToDFA: DFA[]): ScriptPredictor {
        this.predictor = new ScriptPredictor(this, this.adapt({ atn, decisionToDFA }));
        return this.predictor;
    }

    /** Returns the alternative to take in a decision, after skipping any tokens that don't fit there. */
    protected choose(decision: number): number {
        return this.predictor.known(decision) || this.think(decision);
    }

    private think(decision: number): number {
        if (!this.predictor.goesOn()) {
            this.errorHandler.sync(this);
        }
        return this.predictor.adaptivePredict(this.tokenStream, decision, this.context!);
    }

    /** Begins a rule and returns its first token. */
    protected enter(context: ParserRuleContext, state: number): Token {
        const rule = this.openRules[this.depth];
        if (rule) {
            rule.callSite = this.state;
            rule.caller = this.context;
            rule.firstChild = this.looseCount;
            rule.callers = undefined;
        } else {
            this.openRules.push({ callSite: this.state, caller: this.context, firstChild: this.looseCount, callers: undefined });
        }
        this.depth += 1;
        this.state = state;
        this.context = context;
        return this.tokens.next();
    }

    /** Ends a rule, adds its context to the caller's children, and returns its own children. */
    protected leave(context: ParserRuleContext): ParseTree[] {
        const { callSite, caller } = this.openRules[this.depth - 1]!;
        this.state = callSite;
        return this.close(context, caller);
    }

    private close(context: ParserRuleContext, caller: ParserRuleContext | null): ParseTree[] {
        const children = this.takeChildren();
        this.depth -= 1;
        this.context = caller;
        if (this.depth > 0) {
            this.add(context);
        }
        return children;
    }

    /** The last token of a rule that has ended. */
    protected lastToken(): Token | null {
        return this.matchedEOF ? this.tokens.next() : this.tokens.last();
    }

    /** Begins a left-recursive rule. */
    protected enterRecursion(context: ParserRuleContext, state: number, precedence: number): Token {
        this.precedenceStack.push(precedence);
        return this.enter(context, state);
    }

    /** Wraps the context of a left-recursive rule in a new one. */
    protected nest(context: ParserRuleContext, inner: ParserRuleContext): ParseTree[] {
        const children = this.takeChildren();
        this.context = context;
        this.add(inner);
        return children;
    }

    protected leaveRecursion(context: ParserRuleContext, caller: ParserRuleContext | null): ParseTree[] {
        this.precedenceStack.pop();
        return this.close(context, caller);
    }

    /** Replaces the rule's context by that of a named alternative, which keeps only the errors of the old one. */
    protected rename(context: ParserRuleContext): void {
        this.context = context;
        if (this.looseCount > this.openRules[this.depth - 1]!.firstChild) {
            for (const node of this.takeChildren()) {
                if (node instanceof ErrorNode) {
                    this.addNode(node);
                }
            }
        }
    }

    private add(node: ParseTree): void {
        this.looseNodes[this.looseCount] = node;
        this.looseCount += 1;
    }

    private takeChildren(): ParseTree[] {
        const { looseNodes, looseCount } = this;
        const { firstChild } = this.openRules[this.depth - 1]!;
        this.looseCount = firstChild;
        return looseCount === firstChild + 1 ? [looseNodes[firstChild]!] : looseNodes.slice(firstChild, looseCount);
    }

    /** What an open rule has taken so far, by its depth. */
    protected childrenSoFar(level: number): ParseTree[] {
        const end = level + 1 < this.depth ? this.openRules[level + 1]!.firstChild : this.looseCount;
        return this.looseNodes.slice(this.openRules[level]!.firstChild, end);
    }

    public override match(type: number): Token {
        if (this.tokens.nextType() === type) {
            this.matchedEOF ||= type === Token.EOF;
            return this.take();
        }
        const token = this.errorHandler.recoverInline(this);
        if (token.tokenIndex < 0) {
            this.addNode(new ErrorNode(token));
        }
        return token;
    }

    /** Takes the next token, which is known to fit. */
    protected take(): Token {
        this.errorHandler.reportMatch(this);
        return this.consume();
    }

    public override consume(): Token {
        const token = this.tokens.next();
        if (token.type !== Token.EOF) {
            this.tokens.pass();
        }
        this.addNode(this.errorHandler.inErrorRecoveryMode(this) ? new ErrorNode(token) : new TerminalNode(token));
        return token;
    }

    private addNode(node: TerminalNode): void {
        node.parent = this.context;
        this.add(node);
    }

    /** Cached, since a text with many mistakes asks again and again at the same places. Callers don't change the set. */
    public override getExpectedTokens(): IntervalSet {
        const next = this.atn.nextTokens(this.atn.states[this.state]!);
        if (!next.contains(Token.EPSILON)) {
            return next;
        }
        const known = expectedTokens.get(this.atn) ?? new Map<string, IntervalSet>();
        expectedTokens.set(this.atn, known);
        let key = String(this.state);
        for (let rule = this.context; rule && rule.invokingState >= 0; rule = rule.parent) {
            key += ` ${rule.invokingState}`;
        }
        const tokens = known.get(key) ?? super.getExpectedTokens();
        if (known.size === mostExpected) {
            known.clear();
        }
        known.set(key, tokens);
        return tokens;
    }

    /** Returns the network for predictions. Overridden where it isn't that of the complete grammar. */
    protected adapt(network: Network): Network {
        return network;
    }

    /** Whether to skip an optional or repeated part of a rule even though it would fit. */
    public skips(_decision: DecisionState): boolean {
        return false;
    }

    /** The alternative that the nearby tokens determine at once, where following the rules would take long. */
    public chooses(_decision: DecisionState): number | undefined {
        return undefined;
    }

    /** The token to blame when the given one doesn't fit. */
    public culpritOf(token: Token): Token {
        return token;
    }
}
