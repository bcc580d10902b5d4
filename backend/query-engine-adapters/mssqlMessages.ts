import type { Message, Place } from "../sessions/engineSession.ts";
import { placeOfLine, placeOfWord, startOfLine } from "./places.ts";

/** A message as the server sends it. */
export interface MssqlNotice {
    number: number;
    /** Its severity: up to 10 it only informs. */
    class: number;
    message: string;
    /** Empty outside of procedures, functions and triggers. */
    procName: string;
    /** From 1, in the batch or in the procedure. */
    lineNumber: number;
}

/** The database or the language has changed: the session tells its database, and nobody asked about the rest. */
const unasked = new Set([5701, 5703]);
/** From here on the numbers are those of the users. */
const firstOwnNumber = 50_000;

/** The word that the message names, if it stands in that line or in the statement that begins there; else the line. */
function placeIn(text: string, line: number, message: string): Place | undefined {
    const from = startOfLine(text, line);
    const to = startOfLine(text, line + 1);
    const named = /["']([^"']+)["']/.exec(message)?.[1]?.split(".").at(-1) ?? "";
    return placeOfWord(text, named, from, to) ?? placeOfWord(text, named, from) ?? placeOfLine(text, line);
}

/** Nothing for what only repeats what the session tells anyway. */
export function mssqlMessage(notice: MssqlNotice, text: string): Message | undefined {
    const { number, message, procName, lineNumber } = notice;
    if (unasked.has(number)) {
        return undefined;
    }
    const code = number > 0 ? { code: String(number) } : {};
    if (notice.class <= 10) {
        return { severity: /^warning\b/i.test(message) && number < firstOwnNumber ? "warning" : "info", text: message, ...code };
    }
    if (procName) {
        return { severity: "error", text: message, ...code, detail: `In ${procName}, line ${lineNumber}` };
    }
    const place = placeIn(text, lineNumber, message);
    return { severity: "error", text: message, ...code, ...(place && { place }) };
}
