import { Token } from "antlr4ng";
import { ScriptLexer } from "../common/scriptLexer.ts";

/** What the PL/SQL grammar asks about the characters it has reached. */
export abstract class PlSqlLexerSupport extends ScriptLexer {
    /** Whether a line ends there, or the text begins behind it; -1 is the character last taken. */
    public IsNewlineAtPos(position: number): boolean {
        const character = this.inputStream.LA(position);
        return character === Token.EOF || character === 0x0a;
    }
}
