import { createReadStream } from "node:fs";
import { isAscii, isUtf8 } from "node:buffer";
import type { Encoding } from "./encodingNames.ts";

/** Returns the encoding that the byte order mark names, if there is one. */
function markedEncoding([first, second, third]: Uint8Array): Encoding | undefined {
    if (first === 0xff && second === 0xfe) {
        return "utf-16le";
    }
    if (first === 0xfe && second === 0xff) {
        return "utf-16be";
    }
    return first === 0xef && second === 0xbb && third === 0xbf ? "utf-8" : undefined;
}

/** In UTF-16, every other byte of most texts is zero. */
function withZeros(start: Uint8Array): Encoding | undefined {
    const zeros = [0, 0] as [number, number];
    start.forEach((byte, at) => {
        zeros[at % 2]! += byte === 0 ? 1 : 0;
    });
    const [most, least] = [Math.max(...zeros), Math.min(...zeros)];
    return most > start.length / 8 && least * 10 <= most ? (zeros[1] > zeros[0] ? "utf-16le" : "utf-16be") : undefined;
}

/** Returns how many bytes at the end belong to an incomplete UTF-8 character. */
function begunAtEnd(bytes: Uint8Array): number {
    for (let back = 1; back <= Math.min(3, bytes.length); back++) {
        const byte = bytes[bytes.length - back]!;
        if (byte >= 0xc0) {
            const length = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : 2;
            return length > back ? back : 0;
        }
        if (byte < 0x80) {
            return 0;
        }
    }
    return 0;
}

export interface FoundEncoding {
    encoding: Encoding;
    /** The bytes of one word, if nothing in the file settles the encoding. The user can see which reading is right. */
    word?: Uint8Array;
}

/** How much text to show around an unusual letter. */
const longestWord = 24;

/** Punctuation and digits end a word, except "-" and "'". */
const isEnd = (byte: number): boolean => byte < 0x41 && byte !== 0x2d && byte !== 0x27;

function wordAround(bytes: Uint8Array): Uint8Array {
    const at = bytes.findIndex((byte) => byte >= 0x80);
    let from = at;
    while (from > 0 && at - from < longestWord && !isEnd(bytes[from - 1]!)) {
        from--;
    }
    let to = at;
    while (to < bytes.length && to - at < longestWord && !isEnd(bytes[to]!)) {
        to++;
    }
    return Uint8Array.from(bytes.subarray(from, to));
}

/** The encodings in which spreadsheets save text files, by the user's language. Everywhere else, it is Windows-1252. */
const usualEncodings: [encoding: Encoding, languages: string][] = [
    ["windows-1250", "cs sk hu pl hr sl bs ro sq"],
    ["windows-1251", "ru uk be bg mk"],
    ["windows-1253", "el"],
    ["windows-1254", "tr az"],
    ["windows-1255", "he"],
    ["windows-1256", "ar fa"],
    ["windows-1257", "et lv lt"],
    ["shift_jis", "ja"],
    ["big5", "zh-TW zh-HK"],
    ["gb18030", "zh"],
    ["euc-kr", "ko"],
];

function usualEncoding(language: string): Encoding | undefined {
    const [short] = language.split("-") as [string];
    return usualEncodings.find(([, languages]) => languages.split(" ").some((own) => own === language || own === short))?.[0];
}

/** What would make no sense in Windows-1252, by the encoding that spreadsheets use where it does. */
const foreign: [Encoding, RegExp][] = [
    // Two characters in a row, which would be quotes, dashes and the like. A line may consist of dashes.
    ["shift_jis", /([\x81-\x9f])(?!\1)[\x40-\x7e\x80-\xfc][\x81-\x9f][\x40-\x7e\x80-\xfc]/],
    // Letters such as "ł" within a word, which would be "³", "¹" or "¿", the currency "zł", and "Ł" and "Ż", which would be "£" and "¯".
    ["windows-1250", /[a-z][\xb3\xb9\xbf][a-z\xc0-\xff]|z\xb3|\xf1s|[a-z\xd3]\xa3[a-z]|\xa3[\xc0-\xff]|\xaf[a-z\xc0-\xff]/i],
];

/** The last character may be incomplete. */
function isValid(bytes: Uint8Array, encoding: Encoding): boolean {
    try {
        new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: true });
        return true;
    } catch {
        return false;
    }
}

/** "SPÓŁKA" and "PODRÓŻE" in Windows-1250 are also valid UTF-8, but with a Tajik letter between Latin ones. */
const polishCapitals = /[A-Z]\xd3[\xa3\xaf]/;

/**
 * Whether a text is UTF-8 but for a few characters, for example because a program has added lines in another encoding. Rare letters don't
 * count, since two letters in another encoding often look like one of them.
 */
function isMostlyUtf8(bytes: Uint8Array): boolean {
    const unusual =
        Buffer.from(bytes)
            .toString()
            .match(/[^\0-\x7f\u0180-\u036f\u0460-\u052f]/gu) ?? [];
    return unusual.filter((sign) => sign === "\uFFFD").length * 2 < unusual.length;
}

const isAllUtf8 = (bytes: Buffer): boolean => isUtf8(bytes) && (!polishCapitals.test(bytes.toString("latin1")) || isMostlyUtf8(bytes));

const forLatinLetters = new Set<Encoding>(["windows-1250", "windows-1254", "windows-1257"]);

/** Whether most unusual letters stand alone next to a Latin one, as in "Müller". In other scripts, they stand together. */
function hasAccents(text: string): boolean {
    const alone = text.match(/[a-z][\xc0-\xff](?![\x80-\xff])|(?<![\x80-\xff])[\xc0-\xff][a-z]/gi) ?? [];
    const all = text.match(/[\x80-\xff]+/g) ?? [];
    return alone.length * 2 > all.length;
}

/** Guesses the encoding of a text that isn't valid UTF-8. */
function localEncoding(bytes: Uint8Array, language: string): Encoding {
    if (isMostlyUtf8(bytes)) {
        return "utf-8";
    }
    const text = Buffer.from(bytes).toString("latin1");
    const usual = usualEncoding(language);
    if (usual && isValid(bytes, usual) && (forLatinLetters.has(usual) || !hasAccents(text))) {
        return usual;
    }
    return foreign.find(([encoding, pattern]) => pattern.test(text) && isValid(bytes, encoding))?.[0] ?? "windows-1252";
}

/** Detects the encoding piece by piece. */
class EncodingSearch {
    private rest: Uint8Array = new Uint8Array();
    private isFirst = true;
    /** Whether there were valid characters of UTF-8 that ASCII doesn't have. */
    private hasUtf8 = false;
    private readonly language: string;

    constructor(language: string) {
        this.language = language;
    }

    /** Returns the encoding as soon as a piece has settled it. */
    add(piece: Uint8Array): FoundEncoding | undefined {
        if (this.isFirst) {
            this.isFirst = false;
            const told = markedEncoding(piece) ?? withZeros(piece.subarray(0, 4096));
            if (told) {
                return { encoding: told };
            }
        }
        const bytes = Buffer.concat([this.rest, piece]);
        const begun = begunAtEnd(bytes);
        this.rest = bytes.subarray(bytes.length - begun);
        const whole = bytes.subarray(0, bytes.length - begun);
        if (isAllUtf8(whole)) {
            this.hasUtf8 ||= !isAscii(whole);
            return undefined;
        }
        return { encoding: this.hasUtf8 ? "utf-8" : localEncoding(bytes, this.language), word: wordAround(bytes) };
    }

    /** If all bytes were valid UTF-8, that is the encoding. */
    end(): FoundEncoding {
        return this.rest.length > 0 && !this.hasUtf8
            ? { encoding: localEncoding(this.rest, this.language), word: wordAround(this.rest) }
            : { encoding: "utf-8" };
    }
}

/** Detects the encoding from the beginning of a file, which may end within a character. `language` is the user's, such as "cs-CZ". */
export const encodingOf = (start: Uint8Array, language = ""): FoundEncoding =>
    new EncodingSearch(language).add(start) ?? { encoding: "utf-8" };

/** Reads the complete file unless its first bytes settle the encoding: the only letter that isn't valid UTF-8 may be the last one. */
export async function findEncoding(file: string, language = ""): Promise<FoundEncoding> {
    const search = new EncodingSearch(language);
    for await (const piece of createReadStream(file, { highWaterMark: 1 << 20 }) as AsyncIterable<Buffer>) {
        const found = search.add(piece);
        if (found) {
            return found;
        }
    }
    return search.end();
}
