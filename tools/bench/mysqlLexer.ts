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

/** Reads a dump, with what was learnt under the server's settings, and as the runtime would by itself. */
export async function bench(): Promise<Measure[]> {
    const text = Array.from({ length: rowCount / rowsOfStatement }, (_, index) => statement(index * rowsOfStatement)).join("");
    const median = (settled: boolean): number => {
        const times = Array.from({ length: rounds }, () => {
            const lexer = new MySQLLexer(CharStream.fromString(text));
            const { interpreter } = lexer;
            const start = performance.now();
            // The first token settles what the conditions of the grammar answer.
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
        { name: "the same, each condition asked every time", value: median(false), unit: "ms" },
    ];
}
