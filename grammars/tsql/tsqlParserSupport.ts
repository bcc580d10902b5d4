import { Parser, Token } from "antlr4ng";
import { TSqlLexer } from "./generated/TSqlLexer.ts";

/** The questions that the T-SQL grammar asks about the place it has reached. */
export abstract class TSqlParserSupport extends Parser {
    /** A procedure may be called without EXECUTE only at the start of a batch. */
    public atBatchStart(): boolean {
        const previous = this.tokenStream.LT(-1);
        if (previous === null || previous.type === TSqlLexer.GO) {
            return true;
        }
        return previous.type === TSqlLexer.DECIMAL && this.tokenStream.LT(-2)?.type === TSqlLexer.GO;
    }

    public fromStartsQuery(): boolean {
        const previous = this.tokenStream.LT(-1);
        return previous?.type === TSqlLexer.SEMI || previous?.type === Token.EOF || this.atBatchStart();
    }
}
