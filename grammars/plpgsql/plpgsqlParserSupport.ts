import type { RecognitionException, Token, TokenStream } from "antlr4ng";
import { ScriptParser, type ScriptGrammar } from "../common/scriptParser.ts";
import { PlPgSqlLexer } from "./generated/PlPgSqlLexer.ts";

const grammar: ScriptGrammar = {
    statement: "stmt",
    name: "colid",
    separators: [PlPgSqlLexer.SEMI],
    words: {
        stmt: "a statement",
        a_expr: "an expression",
        colLabel: "a name",
        bareColLabel: "a name",
        nonreservedword: "a name",
        typename: "a type",
        colid: "a name",
        type_function_name: "a name",
        sconst: "a string",
        iconst: "a number",
        DollarText: "the closing dollar quote",
        EndDollarStringConstant: "",
    },
};

/** What the PostgreSQL grammar asks about the place it has reached. */
export abstract class PlPgSqlParserSupport extends ScriptParser {
    public constructor(input: TokenStream) {
        super(input, grammar);
    }

    /** Whether the next operator may stand behind its only operand. Up to version 13 the factorial does: `5 !`. */
    public OnlyAcceptableOps(): boolean {
        return this.tokenStream.LT(1)?.text === "!";
    }

    /** What never ends holds all the rest of the script, which is no text for a message. */
    public override notifyErrorListeners(message: string, token: Token | null, error: RecognitionException | null): void {
        const isOpen = /Unterminated/.test(this.vocabulary.getSymbolicName(token?.type ?? 0) ?? "");
        const [opening] = /^(?:[a-z]&?)?['"]|/i.exec(token?.text ?? "")!;
        super.notifyErrorListeners(isOpen ? `This ${opening || "/*"} is never closed.` : message, token, error);
    }

    /** Called behind the options of a routine. Its body is text in a language of its own, and nothing here reads it. */
    public ParseRoutineBody(): void {
        // Nothing to do.
    }
}
