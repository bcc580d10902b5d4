/*
 * Works out how a value can be shown from its content. Leading bytes reveal pictures, strict UTF-8
 * decoding separates text from other data, and the first and last visible characters suggest JSON
 * or XML. Nothing is parsed, so a listed form doesn't prove that the value is well formed.
 */
import type { ValueKind } from "../../../backend/sessions/engineSession.ts";

export type ValueForm = "picture" | "json" | "xml" | "text" | "hex";

/**
 * These functions use startsWith, which is declared below them. That works because none of them is
 * called while the module loads.
 */
const starts: Record<string, (bytes: Uint8Array) => boolean> = {
    "image/png": (bytes) => startsWith(bytes, "\x89PNG"),
    "image/jpeg": (bytes) => startsWith(bytes, "\xFF\xD8\xFF"),
    "image/gif": (bytes) => startsWith(bytes, "GIF8"),
    "image/webp": (bytes) => startsWith(bytes, "RIFF") && startsWith(bytes.subarray(8), "WEBP"),
    "image/bmp": (bytes) => startsWith(bytes, "BM") && bytes.length > 26 && bytes[5] === 0,
    "image/avif": (bytes) => startsWith(bytes.subarray(4), "ftypavif"),
};

/**
 * Compares each byte with a character code, so start may only hold characters up to \xFF. Bytes
 * that end too early don't match, as a missing byte is undefined.
 */
const startsWith = (bytes: Uint8Array, start: string): boolean => [...start].every((letter, at) => bytes[at] === letter.codePointAt(0));

/** The MIME type of a picture. */
export const pictureType = (bytes: Uint8Array): string | undefined => Object.keys(starts).find((type) => starts[type]!(bytes));

/** Decodes the bytes as text, if they are text. */
export function textIn(bytes: Uint8Array): string | undefined {
    // Because of fatal, malformed UTF-8 throws instead of yielding replacement characters, and the
    // catch turns that into undefined. Tabs, line feeds and carriage returns pass the test for
    // control characters.
    try {
        const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
        // oxlint-disable-next-line no-control-regex -- texts have none of these
        return /[\x00-\x08\x0E-\x1F]/.test(text) ? undefined : text;
    } catch {
        return undefined;
    }
}

/**
 * A known kind adds its form even if the characters don't fit. Without one, " [1] " gives json and
 * text, while "[1" gives only text.
 */
function formsOfText(text: string, kind?: ValueKind): ValueForm[] {
    const start = /\S/.exec(text)?.[0];
    const end = text.trimEnd().at(-1);
    const isJson = kind === "json" || (start === "{" && end === "}") || (start === "[" && end === "]");
    const isXml = kind === "xml" || (start === "<" && end === ">");
    return [...(isJson ? ["json" as const] : []), ...(isXml ? ["xml" as const] : []), "text"];
}

/** The forms in which a value can be shown, best first. */
export function formsOf(value: string | Uint8Array, kind: ValueKind): ValueForm[] {
    // The kind counts only for strings. Bytes are judged by content alone: those of "<a/>" give
    // xml, text and hex, and an empty array gives only hex.
    if (typeof value === "string") {
        return formsOfText(value, kind);
    }
    const text = textIn(value);
    return [
        ...(pictureType(value) ? ["picture" as const] : []),
        ...(text === undefined || value.length === 0 ? ["hex" as const] : [...formsOfText(text), "hex" as const]),
    ];
}
