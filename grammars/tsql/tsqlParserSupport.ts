import { Token, type TokenStream } from "antlr4ng";
import { ScriptParser, type ScriptGrammar } from "../common/scriptParser.ts";
import { TSqlLexer } from "./generated/TSqlLexer.ts";

const grammar: ScriptGrammar = {
    statement: "sql_clauses",
    name: "id_",
    separators: [TSqlLexer.SEMI, TSqlLexer.GO],
    words: {
        batch: "a statement",
        sql_clauses: "a statement",
        expression: "an expression",
        id_: "a name",
        LOCAL_ID: "a variable",
        STRING: "a string",
        DECIMAL: "a number",
        "BETWEEN IN IS LIKE NOT EQUAL GREATER LESS EXCLAMATION MULT_ASSIGN": "a comparison",
        // These can follow every value, and a colon every word that might be a label.
        "AT_KEYWORD COLLATE DOUBLE_BAR DOT STAR DIVIDE MODULE PLUS MINUS BIT_OR BIT_AND BIT_XOR": "",
        COLON: "",
    },
};

/** The conditions of the T-SQL grammar on the current position. */
export abstract class TSqlParserSupport extends ScriptParser {
    public constructor(input: TokenStream) {
        super(input, grammar);
    }

    /**
     * A procedure can be called without EXECUTE only at the start of a batch. DBCC and THROW may be names, but there they begin their own
     * statements.
     */
    public atBatchStart(): boolean {
        const next = this.tokens.nextType();
        return this.afterGo() && next !== TSqlLexer.DBCC && next !== TSqlLexer.THROW;
    }

    /** A query can begin with FROM only where the statement before it is certain to be over. */
    public fromStartsQuery(): boolean {
        return this.afterGo() || this.previous(1) === TSqlLexer.SEMI;
    }

    /**
     * A word that begins no statement is parsed as a label without its colon, and an unknown DBCC command as a library without its
     * brackets. The word itself is to blame then.
     */
    public override culpritOf(token: Token): Token {
        const { context } = this;
        const word = context && ["goto_statement", "dbcc_dll_free"].includes(this.ruleNames[context.ruleIndex]!) ? context.start : null;
        return word && word.type !== TSqlLexer.GOTO ? word : token;
    }

    private afterGo(): boolean {
        const previous = this.previous(1);
        return previous === Token.EOF || previous === TSqlLexer.GO || (previous === TSqlLexer.DECIMAL && this.previous(2) === TSqlLexer.GO);
    }

    /** The type of the token this many places back; EOF before the first one. */
    private previous(distance: number): number {
        return this.tokenStream.LT(-distance)?.type ?? Token.EOF;
    }
}
