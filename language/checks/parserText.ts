import type { EngineId } from "../engines.ts";
import { consoleParts, type Statement, type Variable } from "../reader/index.ts";

/** A word, a string or a quoted name as long as the variable. */
function standIn({ form, isInString, start, end }: Variable): string {
    const length = end - start;
    const quote = { string: "'", name: '"', plain: "", existence: "" }[form];
    return quote === "" || isInString ? "x".padEnd(length, "_") : ` ${quote}${"x".repeat(length - 3)}${quote}`;
}

/** A statement as a parser can read it: blanks stand for what only the console understands, words for its variables. All else keeps its place. */
export function parserText(script: string, engine: EngineId, statement: Statement): string {
    let text = "";
    let at = statement.start;
    for (const { start, end, variable } of consoleParts(script, engine, statement)) {
        text += script.slice(at, start) + (variable ? standIn(variable) : " ".repeat(end - start));
        at = end;
    }
    return text + script.slice(at, statement.end);
}
