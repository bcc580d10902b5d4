import {
    ErrorNode,
    Parser,
    TerminalNode,
    Token,
    type ATN,
    type DecisionState,
    type DFA,
    type ParserRuleContext,
    type ParseTree,
    type TokenStream,
} from "antlr4ng";
import type { CallStacks } from "./callStacks.ts";
import { ScriptPredictor, type Network } from "./scriptPredictor.ts";
import { ScriptTokens } from "./scriptTokens.ts";

/** Where a dialect's grammar has what every dialect has. */
export interface ScriptGrammar {
    /** The rule for one statement of any kind. */
    readonly statement: string;
    /** Rules that hold a list of declarations, or of statements, with separators. */
    readonly declarationLists?: readonly string[];
    /** Matches the rules of an expression if each kind of operator has its own, from the loosest to the tightest. */
    readonly operators?: RegExp;
    /** The rule for a name. */
    readonly name: string;
    /** Tokens that part statements, also those that may be names too. */
    readonly separators: readonly number[];
    /** Whether one stands between any two statements. */
    readonly needsSeparators?: boolean;
    /** Words that may be names and still tell where a mistake is over. */
    readonly landmarks?: readonly number[];
    /**
     * What messages call the beginning of a rule or a group of tokens, by their names; the widest first. What they better
     * keep quiet about has an empty word.
     */
    readonly words: Readonly<Record<string, string>>;
}

/** A rule that the parser is in. */
interface OpenRule {
    /** The state from which it was called. */
    callSite: number;
    caller: ParserRuleContext | null;
    /** Where its children begin among the loose nodes. */
    firstChild: number;
    /** The call stacks below it, if a prediction asked for all of them. */
    callers: CallStacks | undefined;
}

/**
 * What the parsers of all dialects share. Generated rules call its methods in place of the runtime's (see
 * `tools/tuneParsers.mjs`): these read nothing from contexts, whose many classes make that slow.
 */
export abstract class ScriptParser extends Parser {
    public readonly grammar: ScriptGrammar;
    public readonly tokens: ScriptTokens;
    public predictor!: ScriptPredictor;
    /** From the whole script's to the innermost; those behind `depth` are over. */
    public readonly openRules: OpenRule[] = [];
    public depth = 0;
    /**
     * The children of all open rules, those of the outermost first; what stands behind `looseCount` is over. Each context gets
     * a list of its own when it ends: lists that grow have room for seventeen, and most contexts need one.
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

    /** Tells which alternative of a decision to take, when what doesn't fit there has been passed over. */
    protected choose(decision: number): number {
        return this.predictor.known(decision) || this.think(decision);
    }

    private think(decision: number): number {
        if (!this.predictor.goesOn()) {
            this.errorHandler.sync(this);
        }
        return this.predictor.adaptivePredict(this.tokenStream, decision, this.context!);
    }

    /** Begins a rule and gives its first token. */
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

    /** Ends a rule, whose context joins those of its caller, and gives its children. */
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

    /** The last token of a rule that is over. */
    protected lastToken(): Token | null {
        return this.matchedEOF ? this.tokens.next() : this.tokens.last();
    }

    /** Begins a rule that calls itself first. */
    protected enterRecursion(context: ParserRuleContext, state: number, precedence: number): Token {
        this.precedenceStack.push(precedence);
        return this.enter(context, state);
    }

    /** Puts a new context around that of a rule which calls itself first. */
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

    /** Puts the context of a named alternative in the place of its rule's. Of what that has, it keeps the mistakes. */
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

    /** What an open rule has taken so far, by its level. */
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

    /** Takes the next token, which fits. */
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

    /** Gives the network that predictions follow, where that is not the whole grammar's. */
    protected adapt(network: Network): Network {
        return network;
    }

    /** Whether to leave out what a rule may repeat or take at most once, though it would fit. */
    public skips(_decision: DecisionState): boolean {
        return false;
    }

    /** The alternative that the tokens around tell at once, where reading on by the rules would take long. */
    public chooses(_decision: DecisionState): number | undefined {
        return undefined;
    }

    /** The token to blame where the given one does not fit. */
    public culpritOf(token: Token): Token {
        return token;
    }
}
