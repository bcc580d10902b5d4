/*
 * Checks `readSavedConnectionEngine` against a `connections.json` in a temporary folder, which the
 * environment variable makes the data folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { readSavedConnectionEngine } from "./savedConnections.ts";

const directory = mkdtempSync(join(tmpdir(), "pelquin-"));
afterAll(() => rmSync(directory, { recursive: true }));

test("the engine of a saved connection is read, and any problem with the file is ignored", () => {
    vi.stubEnv("PELQUIN_DATA", directory);
    // The file doesn't exist yet.
    expect(readSavedConnectionEngine("a")).toBeUndefined();
    const engineIn = (file: string): string | undefined => {
        writeFileSync(join(directory, "connections.json"), file);
        return readSavedConnectionEngine("a");
    };
    // Entries that aren't objects are passed over, ids are case-sensitive, and the first match
    // wins.
    expect(engineIn('[null, 7, {"id": "A"}, {"id": "a", "engine": "odd"}, {"id": "a", "engine": "mssql"}]')).toBe("odd");
    // Broken JSON, no array, an engine that isn't text, and no entry.
    expect(["[", '{"id": "a", "engine": "mssql"}', '[{"id": "a", "engine": 1}]', "[]"].map(engineIn)).toEqual([
        undefined,
        undefined,
        undefined,
        undefined,
    ]);
});
