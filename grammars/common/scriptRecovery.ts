import {
    DefaultErrorStrategy,
    InputMismatchException,
    IntervalSet,
    PlusLoopbackState,
    StarLoopbackState,
    StarLoopEntryState,
    Token,
    type ATN,
    type ATNState,
    type Parser,
    type RecognitionException,
    type RuleTransition,
} from "antlr4ng";
import type { ScriptParser } from "./scriptParser.ts";
import { syntaxMessage } from "./syntaxMessages.ts";

/** An error this soon after another is most likely caused by it. The distance doubles with each further error in a statement. */
const tokensBetweenErrors = 5;

/** Takes a few tenths of a second. Only 10,000 mistakes reach it, or thousands of nested ones. */
const mostPassed = 5_000_000;
/** What each mistake costs besides, measured in open rules. */
const perMistake = 500;

/** Thrown when a text has more errors than anyone would read. */
export class TooManyErrors extends Error {}

/** Where the caller of a rule continues after it. */
const followOf = (atn: ATN, call: number): ATNState => (atn.states[call]!.transitions[0] as RuleTransition).followState;

/** What all parsers of a grammar have found out about places to continue. */
interface Recoveries {
    /** Whether a state is part of a list, as far as this has been needed. */
    readonly lists: boolean[];
    /** The tokens at which to continue after a mistake, by the calls of the open rules. */
    readonly sets: Map<string, IntervalSet>;
}

const recoveries = new WeakMap<ATN, Recoveries>();

/** Each takes up to 10 kB. */
const mostSets = 1000;

/** Reports a mistake once and continues at the next place that is certain to begin or end something. */
export class ScriptRecovery extends DefaultErrorStrategy {
    private readonly parser: ScriptParser;
    private tokensSinceError = tokensBetweenErrors;
    private tokensNeeded = tokensBetweenErrors;
    /** False from a mistake to the end of its statement. Matched tokens are counted only then. */
    private isCalm = true;
    /** How many open rules all searches for a place to continue have visited. */
    private passed = 0;
    private readonly known: Recoveries;

    public constructor(parser: ScriptParser) {
        super();
        this.parser = parser;
        this.known = recoveries.get(parser.atn) ?? { lists: [], sets: new Map() };
        recoveries.set(parser.atn, this.known);
    }

    public override sync(parser: Parser): void {
        const { predictor } = this.parser;
        if (predictor.takesNext()) {
            predictor.rememberGoingOn();
            return;
        }
        const inList = parser.context?.parent && this.isInList();
        if (!inList && predictor.canEnd()) {
            // The end of the complete text accepts more than other places.
            if (parser.context?.parent) {
                predictor.rememberGoingOn();
            }
            return;
        }
        if (!inList && parser.context?.parent) {
            super.sync(parser);
            return;
        }
        // The runtime would give up the complete list of statements, and with it the rest of the block or the text.
        const wants = () => parser.isExpectedToken(parser.tokenStream.LA(1));
        while (!wants() && !this.isAwaited(parser)) {
            this.reportError(parser, new InputMismatchException(parser));
            this.skipStatement(parser, this.parser.grammar.needsSeparators ? new IntervalSet() : parser.getExpectedTokens());
            if (wants() || !this.isAtSeparator(parser)) {
                return;
            }
            this.reportMatch(parser);
            parser.consume();
        }
    }

    /** Whether the next token is a word that is certain to continue something around the list of statements. */
    private isAwaited(parser: Parser): boolean {
        const next = parser.tokenStream.LA(1);
        return !this.isAtSeparator(parser) && this.isLandmark(next) && this.mayFollow(parser, next);
    }

    /** Whether any rule around the current one can continue with a token. Building the set of all such tokens would be slow. */
    private mayFollow(parser: Parser, type: number): boolean {
        const { atn } = parser;
        for (let rule = parser.context; rule?.parent; rule = rule.parent) {
            if (atn.nextTokens(followOf(atn, rule.invokingState)).contains(type)) {
                return true;
            }
        }
        return false;
    }

    /** Whether a token fits in a state, or after the open rules that can end there. Building the set of all such tokens would be slow. */
    private fits(parser: Parser, state: ATNState, type: number): boolean {
        const { atn } = parser;
        let tokens = atn.nextTokens(state);
        for (let rule = parser.context; !tokens.contains(type); rule = rule.parent) {
            if (!tokens.contains(Token.EPSILON)) {
                return false;
            }
            if (!rule || rule.invokingState < 0) {
                return type === Token.EOF;
            }
            tokens = atn.nextTokens(followOf(atn, rule.invokingState));
        }
        return true;
    }

    /** Cached, since even thousands of open rules continue in only a few different states. */
    public override getErrorRecoverySet(parser: Parser): IntervalSet {
        const calls = new Set<number>();
        this.passed += perMistake;
        for (let rule = parser.context; rule && rule.invokingState >= 0; rule = rule.parent) {
            calls.add(rule.invokingState);
            this.passed += 1;
        }
        if (this.passed > mostPassed) {
            throw new TooManyErrors();
        }
        const key = [...calls].join();
        const { sets } = this.known;
        let tokens = sets.get(key);
        if (!tokens) {
            tokens = new IntervalSet();
            for (const call of calls) {
                tokens.addSet(parser.atn.nextTokens(followOf(parser.atn, call)));
            }
            tokens.removeOne(Token.EPSILON);
            if (sets.size === mostSets) {
                sets.clear();
            }
            sets.set(key, tokens);
        }
        return tokens;
    }

    private isAtSeparator(parser: Parser): boolean {
        return this.parser.grammar.separators.includes(parser.tokenStream.LA(1));
    }

    /** Whether the parser is in a list of statements or declarations. */
    private isInList(): boolean {
        return (this.known.lists[this.parser.state] ??= this.isList(this.parser.atn.states[this.parser.state]!));
    }

    private isList(state: ATNState): boolean {
        const { atn, grammar, ruleNames } = this.parser;
        if ([StarLoopEntryState, StarLoopbackState, PlusLoopbackState].some((loop) => state instanceof loop)) {
            if (grammar.declarationLists?.includes(ruleNames[state.ruleIndex]!)) {
                return true;
            }
        }
        const wanted = atn.nextTokens(state);
        const statement = atn.nextTokens(atn.ruleToStartState[this.parser.getRuleIndex(grammar.statement)]!);
        return statement.toArray().every((type) => wanted.contains(type));
    }

    /** Skips the rest of a statement: up to its separator, or to a word that is certain to begin or end something. */
    private skipStatement(parser: Parser, wanted: IntervalSet): void {
        const landmarks = new IntervalSet(wanted);
        this.parser.grammar.separators.forEach((type) => landmarks.addOne(type));
        this.consumeUntil(parser, landmarks);
        while (
            !this.isAtSeparator(parser)
            && parser.tokenStream.LA(1) !== Token.EOF
            && !/^[a-z]/i.test(parser.getCurrentToken().text ?? "")
        ) {
            parser.consume();
            this.consumeUntil(parser, landmarks);
        }
    }

    public override recover(parser: Parser, error: RecognitionException): void {
        // At the end of the text there is nothing to skip, but each open block would search everything that may follow it.
        const isOver = parser.tokenStream.LA(1) === Token.EOF || (this.parser.grammar.needsSeparators && this.isAtSeparator(parser));
        if (!isOver) {
            super.recover(parser, error);
        }
    }

    public override recoverInline(parser: Parser): Token {
        const { separators } = this.parser.grammar;
        const state = parser.atn.states[parser.state]!;
        if (!separators.some((type) => this.fits(parser, state, type))) {
            return super.recoverInline(parser);
        }
        // Where a separator is missing, the runtime would first try to skip the next token, and so remove an END.
        if (!this.singleTokenInsertion(parser)) {
            this.reportError(parser, new InputMismatchException(parser));
            const behind = state.transitions[0]!.target;
            this.skipStatement(parser, parser.atn.getExpectedTokens(behind.stateNumber, parser.context));
            if (this.isAtSeparator(parser)) {
                this.reportMatch(parser);
                return parser.consume();
            }
        }
        return this.getMissingSymbol(parser);
    }

    /** A separator is never unwanted: after `FROM dbo.;` the next statement would otherwise continue the name. */
    public override singleTokenDeletion(parser: Parser): Token | null {
        const state = parser.atn.states[parser.state]!;
        const isTooMuch = !this.isAtSeparator(parser) && this.fits(parser, state, parser.tokenStream.LA(2));
        return isTooMuch ? super.singleTokenDeletion(parser) : null;
    }

    public override singleTokenInsertion(parser: Parser): boolean {
        const behind = parser.atn.states[parser.state]!.transitions[0]!.target;
        const isMissing = this.fits(parser, behind, parser.tokenStream.LA(1));
        if (isMissing) {
            this.reportMissingToken(parser);
        }
        return isMissing;
    }

    public override consumeUntil(parser: Parser, wanted: IntervalSet): void {
        super.consumeUntil(parser, wanted);
        while (!this.isLandmark(parser.tokenStream.LA(1))) {
            parser.consume();
            super.consumeUntil(parser, wanted);
        }
    }

    /** Nearly every word may be a name, and a bracket or a dot may come anywhere, so these don't show where the parser is. */
    private isLandmark(type: number): boolean {
        const { atn, grammar, vocabulary } = this.parser;
        const names = atn.nextTokens(atn.ruleToStartState[this.parser.getRuleIndex(grammar.name)]!);
        const isUsual = names.contains(type) || /^'[(.]'$/.test(vocabulary.getLiteralName(type) ?? "");
        return !isUsual || [...grammar.separators, ...(grammar.landmarks ?? [])].includes(type);
    }

    public override reportMatch(parser: Parser): void {
        if (this.isCalm) {
            return;
        }
        this.tokensSinceError += 1;
        if (this.isAtSeparator(parser)) {
            this.tokensSinceError += tokensBetweenErrors;
            this.tokensNeeded = tokensBetweenErrors;
            this.isCalm = true;
        }
        super.reportMatch(parser);
    }

    public override reportError(parser: Parser, error: RecognitionException): void {
        this.report(error.offendingToken ?? parser.getCurrentToken(), error);
    }

    public override reportUnwantedToken(parser: Parser): void {
        this.report(parser.getCurrentToken(), null);
    }

    public override reportMissingToken(parser: Parser): void {
        this.report(parser.getCurrentToken(), null);
    }

    /** Reports a problem with the first token of a statement that no rule detects. */
    public complain(message: string): void {
        this.tokensNeeded = tokensBetweenErrors;
        this.report(this.parser.getCurrentToken(), null, message);
    }

    private report(token: Token, error: RecognitionException | null, message?: string): void {
        const { parser } = this;
        if (this.inErrorRecoveryMode(parser)) {
            return;
        }
        this.beginErrorCondition(parser);
        this.isCalm = false;
        // A mistake in brackets may leave the closing bracket over, or the statement's separator.
        const isLeftOver = this.tokensNeeded > tokensBetweenErrors && (token.text === ")" || this.isAtSeparator(parser));
        if (this.tokensSinceError >= this.tokensNeeded && !isLeftOver) {
            this.tokensNeeded *= 2;
            const culprit = parser.culpritOf(token);
            parser.notifyErrorListeners(message ?? syntaxMessage(parser, culprit), culprit, error);
        }
        this.tokensSinceError = 0;
    }
}
