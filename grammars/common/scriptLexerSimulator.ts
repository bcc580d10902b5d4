import { ATNSimulator, LexerATNSimulator, type CharStream, type DFAState } from "antlr4ng";

const lineFeed = 10;

/**
 * Finds the end of the next token. The runtime creates an object for each possible end, a fifth of all memory that a parse takes. Here that
 * happens only for input that no text has had before.
 */
export class ScriptLexerSimulator extends LexerATNSimulator {
    public override match(input: CharStream, mode: number): number {
        const { data } = input as unknown as { data: Uint32Array };
        const start = input.index;
        let { line, column } = this;
        let state: DFAState | undefined = this.decisionToDFA[mode]!.s0;
        let accepted: DFAState | undefined;
        let end = start;
        let endLine = line;
        let endColumn = column;
        for (let index = start; state && state !== ATNSimulator.ERROR; index += 1) {
            if (state.isAcceptState) {
                accepted = state;
                end = index;
                endLine = line;
                endColumn = column;
            }
            if (index === data.length) {
                // Some tokens include the end of the text.
                return super.match(input, mode);
            }
            const character = data[index]!;
            state = state.edges[character];
            if (character === lineFeed) {
                line += 1;
                column = 0;
            } else {
                column += 1;
            }
        }
        if (!state || !accepted) {
            return super.match(input, mode);
        }
        this.startIndex = start;
        this.mode = mode;
        this.line = endLine;
        this.column = endColumn;
        input.seek(end);
        accepted.lexerActionExecutor?.execute(this.recognizer!, input, start);
        return accepted.prediction;
    }
}
