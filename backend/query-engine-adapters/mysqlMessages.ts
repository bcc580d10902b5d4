import type { Message, Place } from "../sessions/engineSession.ts";
import { placeAt, placeOfWord, startOfLine } from "./places.ts";

const syntaxError = 1064;
/** Errors whose first quoted name is a column, table, database or routine of the statement. */
const namingErrors = new Set([1049, 1051, 1052, 1054, 1072, 1109, 1146, 1305]);

/** Finds a syntax error, for which the server only gives the line and the text from there on (at most 80 characters). */
function placeOfMistake(message: string, text: string): Place | undefined {
    const [, rest, line] = /'([^]*)'\D*(\d+)\D*$/.exec(message) ?? [];
    if (rest === undefined) {
        return undefined;
    }
    if (rest === "") {
        const to = text.trimEnd().length;
        return to > 0 ? { from: to - 1, to } : undefined;
    }
    const from = text.indexOf(rest, startOfLine(text, Number(line)));
    return from < 0 ? undefined : placeAt(text, from);
}

/** Converts the error of a statement. */
export function mysqlError(code: number, message: string, text: string): Message {
    let place: Place | undefined;
    if (code === syntaxError) {
        place = placeOfMistake(message, text);
    } else if (namingErrors.has(code)) {
        place = placeOfWord(text, /'([^']+)'/.exec(message)?.[1]?.split(".").at(-1) ?? "");
    }
    return { severity: "error", text: message, code: String(code), ...(place && { place }) };
}

const severities: Record<string, Message["severity"]> = { Note: "info", Warning: "warning", Error: "error" };

/** Converts a row of `SHOW WARNINGS`. */
export const mysqlWarning = ([level = "", code = "", text = ""]: string[]): Message => ({
    severity: severities[level] ?? "warning",
    text,
    code,
});

/** Whether the server's summary of a change ("Rows matched: 5  Changed: 3  Warnings: 0") says more than the number of changed rows. */
export function worthTelling(info: string): boolean {
    const figures = Object.fromEntries([...info.matchAll(/(\w+): (\d+)/g)].map(([, name = "", count]) => [name, Number(count)]));
    return figures.matched !== figures.Changed || figures.Duplicates! > 0 || figures.Skipped! > 0 || figures.Deleted! > 0;
}
