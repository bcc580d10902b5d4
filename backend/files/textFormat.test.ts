/*
 * Checks that opening and saving a text gives back the same bytes. The cases run through the same
 * chain: decode the bytes, reduce line endings to "\n" and edit, restore the endings, then encode
 * in the format found at the start. Others cover bytes that have to be refused and characters that
 * an encoding lacks.
 */
import { expect, test } from "vitest";
import type { TextFormat } from "./requests.ts";
import { decodeText, encodeText, restoreLineEnds } from "./textFormat.ts";

const utf16 = (text: string): Buffer => Buffer.from(text, "utf16le");
const mark = "\uFEFF";

/** Saves a text like an editor that only uses "\n". */
function save(bytes: Uint8Array, change: (text: string) => string, chosen?: "windows-1252"): Uint8Array {
    // `text` keeps the file's own endings, because `restoreLineEnds` compares the edited text with
    // them.
    const { text, format } = decodeText(bytes, chosen)!;
    return encodeText(restoreLineEnds(change(text.replaceAll(/\r\n?/g, "\n")), text, format.lineEnd), format);
}

/**
 * The umlaut takes two bytes in UTF-8, and the elephant is a surrogate pair in UTF-16.
 */
const script = "SELECT 'Grüße 🐘';\nGO\n";
const windows = script.replaceAll("\n", "\r\n");

test.each<[string, Buffer, encoding: TextFormat["encoding"]]>([
    ["nothing", Buffer.from(""), "utf-8"],
    ["UTF-8", Buffer.from(script), "utf-8"],
    ["UTF-8 with a mark", Buffer.from(mark + windows), "utf-8"],
    ["UTF-16 as Windows has it", utf16(mark + windows), "utf-16le"],
    ["UTF-16 the other way", utf16(mark + script).swap16(), "utf-16be"],
    ["UTF-16 without a mark", utf16(windows), "utf-16le"],
    ["UTF-16 the other way without a mark", utf16(script).swap16(), "utf-16be"],
    ["old line ends", Buffer.from("a\rb\r"), "utf-8"],
    ["mixed line ends", Buffer.from("a\r\nb\nc\rd\n\n\r\ne"), "utf-8"],
])("%s is preserved byte by byte, and a change doesn't affect other lines", (_, bytes, encoding) => {
    expect(decodeText(bytes)!.format.encoding).toBe(encoding);
    // Naming the encoding must give the same result as guessing it, including whether there is a
    // mark.
    expect(decodeText(bytes, encoding)).toEqual(decodeText(bytes));
    expect(Buffer.from(save(bytes, (text) => text))).toEqual(bytes);
    const changed = decodeText(save(bytes, (text) => `${text}--`))!;
    expect(changed.text).toBe(`${decodeText(bytes)!.text}--`);
});

test.each([
    ["a\r\nb\nc\r\n", "a\nX\nb\nc\n", "a\r\nX\r\nb\nc\r\n"],
    ["a\r\nb\nc\r\n", "c\n", "c\r\n"],
    ["a\nb\r\nc", "a\nb\nc\nd", "a\nb\r\nc\nd"],
    ["a\nb\r\n", "", ""],
])("the lines of %j that stay in %j keep their endings", (before, text, after) => {
    // In the first case "\r\n" leads by 2 to 1, so the new line X gets it. In the third it is a
    // tie, which "\n" wins.
    const { lineEnd } = decodeText(Buffer.from(before))!.format;
    expect(restoreLineEnds(text, before, lineEnd)).toBe(after);
});

test("bytes that aren't text are detected", () => {
    // In order: a byte that UTF-8 doesn't allow, zeros too rare for UTF-16, half a UTF-16 unit
    // after a mark, and one zero in three bytes, which isn't more than a third.
    for (const bytes of [
        [0x53, 0xfc, 0x64],
        [0, 1, 2, 3],
        [0xff, 0xfe, 0x41],
        [0x41, 0, 0x42],
    ]) {
        expect(decodeText(Uint8Array.from(bytes))).toBeUndefined();
    }
});

test("an old script is read and written in its own encoding, as far as possible", () => {
    const old = Buffer.from([0x53, 0xfc, 0x64, 0x80, 0x0d, 0x0a]);
    expect(decodeText(old, "windows-1252")!.text).toBe("Süd€\r\n");
    expect(Buffer.from(save(old, (text) => text, "windows-1252"))).toEqual(old);
    expect(() => save(old, (text) => `${text}🐘`, "windows-1252")).toThrow("Line 2 has a character that Windows-1252 doesn't support.");
    // Half of a surrogate pair has no form in UTF-8.
    expect(() => save(Buffer.from(""), () => "a\n\uD83D")).toThrow("Line 2 has a character that UTF-8 doesn't support.");
});
