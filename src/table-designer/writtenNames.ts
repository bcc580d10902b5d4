// Lists of names as users type them into one cell: `Name, "First, last", lower(City)`.

import type { EngineId } from "../../language/engines.ts";

const plainName = /^[\p{L}_][\p{L}\p{N}_$#@]*$/u;
const closing: Readonly<Record<string, string>> = { '"': '"', "'": "'", "`": "`", "[": "]", "(": ")" };

/** Splits a text at a character, but not inside quotes and brackets. */
export function splitOutside(text: string, sign: "," | "."): string[] {
    const pieces: string[] = [];
    const open: string[] = [];
    let from = 0;
    for (let at = 0; at < text.length; at++) {
        const letter = text[at]!;
        if (letter === open.at(-1)) {
            open.pop();
        } else if (closing[letter] !== undefined && (open.length === 0 || open.at(-1) === ")")) {
            open.push(closing[letter]);
        } else if (letter === sign && open.length === 0) {
            pieces.push(text.slice(from, at).trim());
            from = at + 1;
        }
    }
    const last = text.slice(from).trim();
    return pieces.length === 0 && last === "" ? [] : [...pieces, last];
}

/** Adds quotes if the name contains a comma, a space or a dot, which would otherwise have another meaning. */
export const writtenName = (name: string): string => (plainName.test(name) ? name : `"${name.replaceAll('"', '""')}"`);

export function readName(written: string): string {
    const [first = ""] = written;
    const last = closing[first];
    const isQuoted = first !== "'" && first !== "(" && last !== undefined && written.length > 1 && written.endsWith(last);
    return isQuoted ? written.slice(1, -1).replaceAll(last + last, last) : written;
}

/**
 * Returns a typed name as the server stores it. Oracle stores names in upper case unless they are written in quotes. A lower-case name would
 * need quotes in every script.
 */
export const storedName = (engine: EngineId, typed: string): string =>
    engine !== "oracle" ? typed : /^\p{L}[\p{L}\p{N}_$#]*$/u.test(typed) ? typed.toUpperCase() : readName(typed);

/** Finds the name that the user means. Case matters only if several names differ in nothing else. */
export const nameAmong = (names: readonly string[], typed: string): string | undefined =>
    names.find((name) => name === typed) ?? names.find((name) => name.toLowerCase() === typed.toLowerCase());
