/*
 * Measures how long a dialect takes to lex and to parse a text. It borrows the dialect's own
 * lexer, counts the tokens to choose a number of rounds, then times the lexer alone and the whole
 * parse. The parsing time is the difference between the two best times.
 */
import { CharStream, CommonTokenStream, type Lexer } from "antlr4ng";
import type { Dialect } from "../../../grammars/dialects.ts";

export interface ParseTimes {
    tokens: number;
    /** In milliseconds. */
    lexing: number;
    /** In milliseconds, without lexing. */
    parsing: number;
}

export function stopwatch(work: () => unknown): number {
    const start = performance.now();
    work();
    return performance.now() - start;
}

export function lex(lexer: Lexer, text: string): CommonTokenStream {
    lexer.inputStream = CharStream.fromString(text);
    const tokens = new CommonTokenStream(lexer);
    tokens.fill();
    return tokens;
}

/** The best of some rounds, after the first ones have taught the caches and the compiler. */
export function timeParse({ parse }: Dialect, text: string): ParseTimes {
    const lexer = parse("").tokens.tokenSource as Lexer;
    const tokens = lex(lexer, text)
        .getTokens()
        .filter(({ channel }) => channel === 0).length;
    // Long texts get fewer rounds: 20,000 tokens give 10, while 100,000 would give 2 and are
    // raised to 3.
    const rounds = Math.max(3, Math.min(30, Math.ceil(200_000 / tokens)));
    const best = (work: () => unknown) => Math.min(...Array.from({ length: rounds }, () => stopwatch(work)));
    const lexing = best(() => lex(lexer, text));
    return { tokens, lexing, parsing: best(() => parse(text)) - lexing };
}
