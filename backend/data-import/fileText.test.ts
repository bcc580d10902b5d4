/*
 * Writes the same kind of text to a temporary file in several encodings, reads it back through
 * `textPieces`, and compares the joined pieces with what `TextDecoder` makes of all bytes at once.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { textPieces } from "./fileText.ts";

const folder = await mkdtemp(join(tmpdir(), "import-"));
afterAll(() => rm(folder, { recursive: true }));

/** Lines of every length, some longer than one read. */
const lines = Array.from({ length: 3000 }, (_, at) => `${at % 700 === 699 ? "long ".repeat(300_000) : "Zoë, ".repeat(at % 300)}${at}`);

// The second case has no line feed and the last one only carriage returns, so their pieces are cut
// by size. In UTF-8, such a cut can fall between the two bytes of an "ë".
test.each([
    ["utf-8", Buffer.from(`\uFEFF${lines.join("\n")}`)],
    ["utf-8", Buffer.from(lines.join(""))],
    ["utf-16le", Buffer.from(`\uFEFF${lines.join("\r\n")}`, "utf16le")],
    ["windows-1252", Buffer.from(lines.join("\r"), "latin1")],
])("a text in %s arrives complete, whatever its lines", async (encoding, bytes) => {
    const file = join(folder, "text");
    await writeFile(file, bytes);
    const pieces: string[] = [];
    let read = 0;
    for await (const { text, share } of textPieces(file, encoding)) {
        pieces.push(text);
        expect(share).toBeGreaterThanOrEqual(read);
        read = share;
    }
    expect(read).toBe(1);
    expect(pieces.length).toBeGreaterThan(20);
    // If `toBe` compared the texts themselves, a failure would fill the screen.
    expect(pieces.join("") === new TextDecoder(encoding).decode(bytes)).toBe(true);
});
