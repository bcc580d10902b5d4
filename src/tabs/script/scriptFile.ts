import type { TextFormat } from "../../../backend/files/requests.ts";

/** The file of a script, as it was when it was last read or written. */
export interface ScriptFile {
    path: string;
    format: TextFormat;
    stamp: string;
    /** A hash of the file's text. */
    print: string;
    /** Whether the script differed from its file after the last pause in typing. */
    isChanged: boolean;
    /** Another program has changed or deleted the file. The script keeps its own changes. */
    isOutdated?: boolean;
}

const isFormat = (value: unknown): value is TextFormat => {
    const { encoding, hasMark, lineEnd } = (value ?? {}) as Partial<TextFormat>;
    return typeof encoding === "string" && typeof hasMark === "boolean" && typeof lineEnd === "string";
};

export function restoreFile(stored: unknown): ScriptFile | undefined {
    const { path, format, stamp, print, isChanged, isOutdated } = (stored ?? {}) as Partial<ScriptFile>;
    return typeof path === "string" && isFormat(format) && typeof stamp === "string" && typeof print === "string"
        ? { path, format, stamp, print, isChanged: isChanged === true, isOutdated: isOutdated === true }
        : undefined;
}

const lengthIn = (print: string): number => Number(print.split(" ")[0]);

/** Returns a hash that ignores line endings. Different texts almost never have the same one. */
export function printOf(text: string): string {
    let [one, other] = [0x9e3779b9, 0x85ebca6b];
    for (let at = 0; at < text.length; at++) {
        const unit = text.charCodeAt(at);
        one = Math.imul(one ^ unit, 0x01000193);
        other = Math.imul(other ^ unit, 0x5bd1e995) + 1;
    }
    return `${text.length} ${(one >>> 0).toString(36)}${(other >>> 0).toString(36)}`;
}

/** Reads the text only if the lengths are equal. */
export const hasPrint = (print: string, length: number, read: () => string): boolean =>
    lengthIn(print) === length && printOf(read()) === print;
