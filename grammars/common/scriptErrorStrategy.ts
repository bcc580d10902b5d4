import { DefaultErrorStrategy, InputMismatchException, type Parser } from "antlr4ng";

/**
 * What the runtime does about a mistake, except in the rule of the whole script. There it would give up all the rest
 * of the text; here it skips only what cannot stand between two statements.
 */
export class ScriptErrorStrategy extends DefaultErrorStrategy {
    public override sync(parser: Parser): void {
        if (parser.context?.parent) {
            super.sync(parser);
            return;
        }
        const wanted = parser.atn.nextTokens(parser.atn.states[parser.state]!);
        if (!wanted.contains(parser.tokenStream.LA(1))) {
            // Says nothing while the parser still recovers from an error that was reported.
            this.reportError(parser, new InputMismatchException(parser));
            this.consumeUntil(parser, wanted);
        }
    }
}
