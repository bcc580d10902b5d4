// Runs in a process of its own: times the first parse that happens there.
import type { Lexer } from "antlr4ng";
import { dialects, type DialectId } from "../../../grammars/dialects.ts";
import { lex, stopwatch, type ParseTimes } from "./timeParse.ts";

process.once("message", async ({ id, text }: { id: DialectId; text: string }) => {
    const { parse } = await dialects[id]();
    const start = performance.now();
    // Sets up the tables of lexer and parser, which belongs to the first parse.
    const lexer = parse("").tokens.tokenSource as Lexer;
    const setUp = performance.now() - start;
    const lexing = stopwatch(() => lex(lexer, text));
    const parsing = stopwatch(() => parse(text));
    const again = stopwatch(() => lex(lexer, text));
    const tokens = lex(lexer, text)
        .getTokens()
        .filter(({ channel }) => channel === 0).length;
    const times: ParseTimes = { tokens, lexing, parsing: setUp + parsing - again };
    process.send!(times);
});
