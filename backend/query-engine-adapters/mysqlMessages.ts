import type { Message, Place } from "../sessions/engineSession.ts";
import { placeAt, placeOfWord, startOfLine } from "./places.ts";

const syntaxError = 1064;
/** The errors that name a column, table, database or routine of the statement first. */
const namingErrors = new Set([1049, 1051, 1052, 1054, 1072, 1109, 1146, 1305]);

/** The server tells a mistake by the text from there on, at most 80 characters of it, and the line. */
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

/** What the server says of a statement's error. */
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

/** A row of `SHOW WARNINGS`. */
export const mysqlWarning = ([level = "", code = "", text = ""]: string[]): Message => ({
    severity: severities[level] ?? "warning",
    text,
    code,
});

/** What else the server tells of a change ("Rows matched: 5  Changed: 3  Warnings: 0"), if it says more than the count of rows. */
export function worthTelling(info: string): boolean {
    const figures = Object.fromEntries([...info.matchAll(/(\w+): (\d+)/g)].map(([, name = "", count]) => [name, Number(count)]));
    return figures.matched !== figures.Changed || figures.Duplicates! > 0 || figures.Skipped! > 0 || figures.Deleted! > 0;
}
