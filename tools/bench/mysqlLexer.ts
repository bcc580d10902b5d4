/*
 * Builds a MySQL dump of INSERT statements in memory and measures how long the lexer takes to
 * split it into tokens. Each round reads the same text with a new lexer, and the two measures
 * differ only in which interpreter reads everything after the first token.
 */
import { CharStream } from "antlr4ng";
import { MySQLLexer } from "../../grammars/mysql/generated/MySQLLexer.ts";
import type { Measure } from "../bench.ts";

const rowCount = 10_000;
const rowsOfStatement = 100;
const rounds = 7;

const row = (id: number): string =>
    `(${id},'customer ${id}','it\\'s a note, as dumps have them',${id * 1.5},NULL,'2024-02-29 12:00:00',0x1F)`;

const statement = (first: number): string =>
    `INSERT INTO \`customers\` VALUES ${Array.from({ length: rowsOfStatement }, (_, index) => row(first + index)).join()};\n`;

/** Reads a dump, first with the network that the server's settings have simplified, then as the runtime does by itself. */
export async function bench(): Promise<Measure[]> {
    // 10,000 / 100 gives 100 statements that start at 0, 100, 200 and so on, so the ids run to
    // 9999 without gaps.
    const text = Array.from({ length: rowCount / rowsOfStatement }, (_, index) => statement(index * rowsOfStatement)).join("");
    const median = (settled: boolean): number => {
        const times = Array.from({ length: rounds }, () => {
            const lexer = new MySQLLexer(CharStream.fromString(text));
            // Taken before the first token, since reading that one may replace the lexer's
            // interpreter.
            const { interpreter } = lexer;
            const start = performance.now();
            // The first token settles the answers to the grammar's conditions.
            lexer.nextToken();
            if (!settled) {
                lexer.interpreter = interpreter;
            }
            lexer.getAllTokens();
            return performance.now() - start;
        });
        return times.toSorted((one, other) => one - other)[Math.floor(rounds / 2)]!;
    };
    return [
        { name: `tokens of a dump with ${rowCount} rows`, value: median(true), unit: "ms" },
        { name: "the same, with each condition evaluated every time", value: median(false), unit: "ms" },
    ];
}
