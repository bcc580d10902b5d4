import {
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
    children: ParseTree[];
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
    protected enter(context: ParserRuleContext, children: ParseTree[], state: number): Token {
        if (this.depth > 0) {
            this.openRules[this.depth - 1]!.children.push(context);
        }
        return this.open(context, children, state);
    }

    private open(context: ParserRuleContext, children: ParseTree[], state: number): Token {
        const rule = this.openRules[this.depth];
        if (rule) {
            rule.callSite = this.state;
            rule.caller = this.context;
            rule.children = children;
            rule.callers = undefined;
        } else {
            this.openRules.push({ callSite: this.state, caller: this.context, children, callers: undefined });
        }
        this.depth += 1;
        this.state = state;
        this.context = context;
        return this.tokens.next();
    }

    /** Ends a rule and gives its last token. */
    protected leave(): Token | null {
        this.depth -= 1;
        const { callSite, caller } = this.openRules[this.depth]!;
        this.state = callSite;
        this.context = caller;
        return this.matchedEOF ? this.tokens.next() : this.tokens.last();
    }

    /** Begins a rule that calls itself first. Its context joins the tree when it is over. */
    protected enterRecursion(context: ParserRuleContext, children: ParseTree[], state: number, precedence: number): Token {
        this.precedenceStack.push(precedence);
        return this.open(context, children, state);
    }

    public override pushNewRecursionContext(context: ParserRuleContext, state: number, rule: number): void {
        super.pushNewRecursionContext(context, state, rule);
        this.openRules[this.depth - 1]!.children = context.children;
    }

    protected leaveRecursion(context: ParserRuleContext, caller: ParserRuleContext | null): void {
        this.precedenceStack.pop();
        this.depth -= 1;
        this.context = caller;
        if (this.depth > 0) {
            this.openRules[this.depth - 1]!.children.push(context);
        }
    }

    /** Puts the context of a named alternative in the place of its rule's. */
    protected rename(context: ParserRuleContext, children: ParseTree[]): void {
        const siblings = this.openRules[this.depth - 2]?.children;
        if (siblings?.at(-1) === this.context) {
            siblings![siblings!.length - 1] = context;
        }
        this.openRules[this.depth - 1]!.children = children;
        this.context = context;
    }

    public override match(type: number): Token {
        const token = this.tokens.next();
        if (token.type !== type || type === Token.EOF) {
            return super.match(type);
        }
        this.errorHandler.reportMatch(this);
        this.tokens.pass();
        const node = new TerminalNode(token);
        node.parent = this.context;
        this.openRules[this.depth - 1]!.children.push(node);
        return token;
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
