import type { TokenStream } from "antlr4ng";
import { ScriptParser, type ScriptGrammar } from "../common/scriptParser.ts";
import { PlSqlLexer } from "./generated/PlSqlLexer.ts";

/** What begins a join, in front of JOIN or of one of the words behind it. */
const joinWords = new Set([
    PlSqlLexer.PARTITION, PlSqlLexer.CROSS, PlSqlLexer.NATURAL, PlSqlLexer.INNER, PlSqlLexer.FULL, PlSqlLexer.LEFT,
    PlSqlLexer.RIGHT, PlSqlLexer.OUTER,
]);
const furtherJoinWords = new Set([...joinWords, PlSqlLexer.JOIN, PlSqlLexer.APPLY, PlSqlLexer.BY]);

const numericFunctions = new Set([
    PlSqlLexer.SUM, PlSqlLexer.COUNT, PlSqlLexer.ROUND, PlSqlLexer.AVG, PlSqlLexer.MIN, PlSqlLexer.MAX, PlSqlLexer.LEAST,
    PlSqlLexer.GREATEST,
]);

const grammar: ScriptGrammar = {
    statement: "statement",
    name: "regular_id",
    separators: [PlSqlLexer.SEMICOLON, PlSqlLexer.SOLIDUS],
    words: {
        statement: "a statement",
        expression: "an expression",
        identifier: "a name",
        regular_id: "a name",
        CHAR_STRING: "a string",
        UNSIGNED_INTEGER: "a number",
    },
};

/** The questions that the PL/SQL grammar asks about the place it has reached. */
export abstract class PlSqlParserSupport extends ScriptParser {
    public constructor(input: TokenStream) {
        super(input, grammar);
    }

    // No server has told its version yet, so the syntax of every version is welcome.

    public isVersion10(): boolean {
        return true;
    }

    public isVersion11(): boolean {
        return true;
    }

    public isVersion12(): boolean {
        return true;
    }

    /** Every word that begins a join could also be the alias of the table before it, and sometimes is. */
    public isNotStartOfJoin(): boolean {
        const next = this.tokenStream.LA(1);
        return next !== PlSqlLexer.JOIN && !(joinWords.has(next) && furtherJoinWords.has(this.tokenStream.LA(2)));
    }

    /** Columns may be named like these functions, so the bracket behind the name counts too. */
    public IsNotNumericFunction(): boolean {
        return !(numericFunctions.has(this.tokenStream.LA(1)) && this.tokenStream.LA(2) === PlSqlLexer.LEFT_PAREN);
    }
}
