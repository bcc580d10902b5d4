import { Token } from "antlr4ng";
import { ScriptLexer } from "../common/scriptLexer.ts";

/** The conditions of the PL/SQL grammar on the current characters. */
export abstract class PlSqlLexerSupport extends ScriptLexer {
    /** Whether the character at a position is a line end or comes before the start of the text. -1 is the last character taken. */
    public IsNewlineAtPos(position: number): boolean {
        const character = this.inputStream.LA(position);
        return character === Token.EOF || character === 0x0a;
    }
}
