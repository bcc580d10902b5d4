/*
 * Converts between the bytes of a file and its text so that unchanged parts survive a save.
 * `decodeText` finds the encoding, cuts off the mark and notes both in a format along with the
 * usual line ending. After editing, `restoreLineEnds` has to run before `encodeText`, which puts
 * the mark back and refuses characters that the encoding lacks.
 */
import type { TextFormat } from "./requests.ts";

type Encoding = TextFormat["encoding"];

const marks: [Encoding, mark: number[]][] = [
    ["utf-8", [0xef, 0xbb, 0xbf]],
    ["utf-16le", [0xff, 0xfe]],
    ["utf-16be", [0xfe, 0xff]],
];

export class EncodingError extends Error {
    readonly kind = "encoding";
}

export const encodingNames: Record<Encoding, string> = {
    "utf-8": "UTF-8",
    "utf-16le": "UTF-16",
    "utf-16be": "UTF-16",
    "windows-1252": "Windows-1252",
};

/**
 * Without a byte order mark, the text is UTF-8, unless many bytes are zero and all of those are at odd or all at even positions, as in
 * UTF-16 text.
 */
function guessEncoding(bytes: Uint8Array): Encoding {
    // The start is enough for a guess. Plain English in UTF-16 is half zeros: "GO" is 47 00 4f 00,
    // with two zeros at odd positions, more than 4 / 3, so it is "utf-16le". An empty file has no
    // more than 0 zeros and becomes "utf-8".
    const start = bytes.subarray(0, 4096);
    const zerosAt = (odd: number): number => start.filter((byte, at) => byte === 0 && (at & 1) === odd).length;
    const [even, odd] = [zerosAt(0), zerosAt(1)];
    const many = start.length / 3;
    if (odd > many && even === 0) {
        return "utf-16le";
    }
    return even > many && odd === 0 ? "utf-16be" : "utf-8";
}

function usualLineEnd(text: string): TextFormat["lineEnd"] {
    const counts = { "\n": 0, "\r\n": 0, "\r": 0 };
    // "\r\n" comes first in the pattern, or else it would count as two endings.
    for (const [end] of text.matchAll(/\r\n|\n|\r/g)) {
        counts[end as keyof typeof counts]++;
    }
    const most = Math.max(...Object.values(counts));
    // In a tie the earlier one wins, so a text without line endings gets "\n".
    return (["\n", "\r\n", "\r"] as const).find((end) => counts[end] === most)!;
}

/** Returns the text with its own line endings, or undefined if the bytes aren't text. */
export function decodeText(bytes: Uint8Array, chosen?: Encoding): { text: string; format: TextFormat } | undefined {
    // Without a chosen encoding any mark counts, otherwise only the mark of that encoding.
    const [marked, mark] =
        marks.find(([encoding, mark]) => encoding === (chosen ?? encoding) && mark.every((byte, at) => bytes[at] === byte)) ?? [];
    const encoding = chosen ?? marked ?? guessEncoding(bytes);
    const content = bytes.subarray(mark?.length ?? 0);
    try {
        // `fatal` makes invalid bytes throw instead of turning into replacement characters. The
        // mark is already cut off, so `ignoreBOM` keeps a second one as part of the text.
        const text =
            encoding === "windows-1252"
                ? decodeWindows1252(content)
                : new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(content);
        return text.includes("\0") ? undefined : { text, format: { encoding, hasMark: mark !== undefined, lineEnd: usualLineEnd(text) } };
    } catch {
        return undefined;
    }
}

/** The characters of Windows-1252 for the bytes 128 to 159, which Latin-1 leaves empty. Node 20 confuses the two encodings. */
const windowsOnly = "€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ";

const decodeWindows1252 = (bytes: Uint8Array): string =>
    Buffer.from(bytes)
        .toString("latin1")
        .replaceAll(/[\x80-\x9f]/g, (character) => windowsOnly[character.charCodeAt(0) - 128]!);

function encodeWindows1252(text: string): Uint8Array | undefined {
    // The `u` flag treats a surrogate pair as one character. "€" is at 0 and becomes byte 128;
    // what isn't in the list becomes "\0", which marks the whole text as impossible to encode.
    const latin1 = text.replaceAll(/[^\0-\x7f\xa0-\xff]/gu, (character) => {
        const at = windowsOnly.indexOf(character);
        return at < 0 ? "\0" : String.fromCharCode(at + 128);
    });
    return latin1.includes("\0") ? undefined : Buffer.from(latin1, "latin1");
}

function encodeContent(text: string, encoding: Encoding): Uint8Array | undefined {
    switch (encoding) {
        case "utf-8":
            // With the `u` flag, only unpaired surrogates match. `Buffer.from` would silently
            // replace them.
            return /\p{Surrogate}/u.test(text) ? undefined : Buffer.from(text);
        case "utf-16le":
            return Buffer.from(text, "utf16le");
        case "utf-16be":
            return Buffer.from(text, "utf16le").swap16();
        case "windows-1252":
            return encodeWindows1252(text);
    }
}

export function encodeText(text: string, { encoding, hasMark }: TextFormat): Uint8Array {
    const mark = hasMark ? (marks.find(([marked]) => marked === encoding)?.[1] ?? []) : [];
    const content = encodeContent(text, encoding);
    if (!content) {
        // Encodes line by line just to find the first that fails, counted from 1.
        const line = text.split("\n").findIndex((line) => !encodeContent(line, encoding)) + 1;
        throw new EncodingError(
            `Line ${line} has a character that ${encodingNames[encoding]} doesn't support. Remove it, or save the file in another encoding.`,
        );
    }
    return Buffer.concat([Uint8Array.from(mark), content]);
}

const lineEnds = /\r\n|\n|\r/g;
/**
 * Matches each line with its ending, and a last line without one, so that joining the matches
 * gives the text again.
 */
const linesWithEnds = /[^\r\n]*(?:\r\n|\n|\r)|[^\r\n]+$/g;

/** Restores the file's line endings. If they are mixed, the lines before and after all changes keep theirs. */
export function restoreLineEnds(text: string, before: string, lineEnd: TextFormat["lineEnd"]): string {
    const changed = text.replaceAll("\n", lineEnd);
    // With one kind of ending or none, there is nothing to restore line by line.
    if (new Set(before.match(lineEnds)).size < 2) {
        return changed;
    }
    const old = before.match(linesWithEnds) ?? [];
    const lines = changed.match(linesWithEnds) ?? [];
    const most = Math.min(lines.length, old.length);
    // Compares lines regardless of the kind of ending. Negative positions count from the end.
    const isSame = (at: number): boolean => old.at(at)!.replace(lineEnds, "\n") === lines.at(at)!.replace(lineEnds, "\n");
    let above = 0;
    while (above < most && isSame(above)) {
        above++;
    }
    let below = 0;
    // Subtracting `above` keeps a line from being counted from both sides. From "a, b, c" to "a,
    // X, b, c", `above` is 1 and `below` is 2, so only X is taken from the new text.
    while (below < most - above && isSame(-below - 1)) {
        below++;
    }
    return [...old.slice(0, above), ...lines.slice(above, lines.length - below), ...old.slice(old.length - below)].join("");
}
