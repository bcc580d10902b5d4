import { ATNSimulator, LexerATNSimulator, type CharStream, type DFAState } from "antlr4ng";
import type { ScriptLexer } from "./scriptLexer.ts";

const lineFeed = 10;

/** Steps that depend on conditions of the grammar: by state, then by character and what the conditions look at. */
const conditionalSteps = new WeakMap<DFAState, Map<string, DFAState>>();

/**
 * Finds the end of the next token. The runtime creates an object for each possible end, a fifth of all memory that a parse takes. Here that
 * happens only for input that no text has had before.
 */
export class ScriptLexerSimulator extends LexerATNSimulator {
    public override match(input: CharStream, mode: number): number {
        const { data } = input as unknown as { data: Uint32Array };
        const start = input.index;
        let { line, column } = this;
        this.startIndex = start;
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
                input.seek(start);
                return super.match(input, mode);
            }
            const character = data[index]!;
            state = state.edges[character] ?? this.conditionalStep(input, index, state, character);
            if (character === lineFeed) {
                line += 1;
                column = 0;
            } else {
                column += 1;
            }
        }
        if (!state || !accepted) {
            input.seek(start);
            return super.match(input, mode);
        }
        this.mode = mode;
        this.line = endLine;
        this.column = endColumn;
        input.seek(end);
        accepted.lexerActionExecutor?.execute(this.recognizer!, input, start);
        return accepted.prediction;
    }

    /**
     * The runtime caches no step with a condition. Here it is cached together with what its conditions look at. Returns undefined if that
     * isn't known.
     */
    private conditionalStep(input: CharStream, index: number, from: DFAState, character: number): DFAState | undefined {
        const view = (this.recognizer as ScriptLexer).viewOfConditions(index);
        if (view === undefined) {
            return undefined;
        }
        const steps = conditionalSteps.get(from) ?? new Map<string, DFAState>();
        const key = `${character} ${view}`;
        let target = steps.get(key);
        if (!target) {
            input.seek(index);
            target = this["computeTargetState"](input, from, character);
            if (target && from.edges[character] !== target) {
                conditionalSteps.set(from, steps.set(key, target));
            }
        }
        return target;
    }
}
