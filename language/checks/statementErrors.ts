import type { ParsedScript, ScriptError } from "../../grammars/common/parse.ts";
import type { EngineId } from "../engines.ts";
import { unclosedIn } from "../reader/index.ts";

/** An error and where it stands, in UTF-16 units. */
export type Mistake = Pick<ScriptError, "message" | "start" | "end">;

/**
 * Parses a statement that stands alone. Most grammars want a semicolon behind it, which people leave out, or write as a
 * slash or another mark of their console. An error there would be about something that isn't in the script, so the
 * statement is then read as it stands.
 */
export function parseStatement<Parsed extends ParsedScript>(parse: (text: string) => Parsed, text: string, closing: string): Parsed {
    const isWhole = closing !== "" || text.endsWith(";");
    const parsed = parse(isWhole ? text + closing : `${text}\n;`);
    return isWhole || parsed.errors.every(({ start }) => start < text.length) ? parsed : parse(text);
}

/** The errors of a text. Where a string or a comment in it is never closed, nothing behind its beginning can be told. */
export function mistakesIn(engine: EngineId, text: string, errors: Mistake[], parse: (text: string) => ParsedScript): Mistake[] {
    const mark = errors.length > 0 ? unclosedIn(text, engine) : undefined;
    if (!mark) {
        return errors;
    }
    const before = text.slice(0, mark.start).trimEnd();
    const message = `This ${text.slice(mark.start, mark.end)} is never closed.`;
    return [...parse(before).errors.filter(({ start }) => start < before.length), { message, ...mark }];
}
