import { DefaultErrorStrategy, InputMismatchException, Token, type IntervalSet, type Parser, type RecognitionException } from "antlr4ng";
import type { ScriptParser } from "./scriptParser.ts";
import { syntaxMessage } from "./syntaxMessages.ts";

/** So close behind an error, the next one most likely comes from it. */
const tokensBetweenErrors = 5;

/** Reports a mistake once and goes on at the next place that surely begins or ends something. */
export class ScriptRecovery extends DefaultErrorStrategy {
    private readonly parser: ScriptParser;
    private tokensSinceError = tokensBetweenErrors;

    public constructor(parser: ScriptParser) {
        super();
        this.parser = parser;
    }

    public override sync(parser: Parser): void {
        if (this.parser.predictor.fits()) {
            return;
        }
        if (parser.context?.parent) {
            super.sync(parser);
            return;
        }
        // The runtime would give up the rule of the whole script, and with it the rest of the text.
        const wanted = parser.atn.nextTokens(parser.atn.states[parser.state]!);
        if (!wanted.contains(parser.tokenStream.LA(1))) {
            this.reportError(parser, new InputMismatchException(parser));
            this.consumeUntil(parser, wanted);
        }
    }

    public override recover(parser: Parser, error: RecognitionException): void {
        // At the end of the text nothing can be passed over, but each open block would search all that may follow it.
        if (parser.tokenStream.LA(1) !== Token.EOF) {
            super.recover(parser, error);
        }
    }

    public override consumeUntil(parser: Parser, wanted: IntervalSet): void {
        super.consumeUntil(parser, wanted);
        while (!this.isLandmark(parser.tokenStream.LA(1))) {
            parser.consume();
            super.consumeUntil(parser, wanted);
        }
    }

    /** Nearly every word may be a name, and a bracket or a dot may stand anywhere: these do not tell where one is. */
    private isLandmark(type: number): boolean {
        const { atn, grammar, vocabulary } = this.parser;
        const names = atn.nextTokens(atn.ruleToStartState[this.parser.getRuleIndex(grammar.name)]!);
        return grammar.separators.includes(type) || !(names.contains(type) || /^'[(.]'$/.test(vocabulary.getLiteralName(type) ?? ""));
    }

    public override reportMatch(parser: Parser): void {
        const separates = this.parser.grammar.separators.includes(parser.getCurrentToken().type);
        this.tokensSinceError += separates ? tokensBetweenErrors : 1;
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

    private report(token: Token, error: RecognitionException | null): void {
        const { parser } = this;
        if (this.inErrorRecoveryMode(parser)) {
            return;
        }
        this.beginErrorCondition(parser);
        if (this.tokensSinceError >= tokensBetweenErrors) {
            const culprit = parser.culpritOf(token);
            parser.notifyErrorListeners(syntaxMessage(parser, culprit), culprit, error);
        }
        this.tokensSinceError = 0;
    }
}
