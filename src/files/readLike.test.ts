/*
 * Writes a small script in a known encoding and checks which encoding `readLike` reports for it.
 * The reads go through the file handlers of a backend that is opened once for all cases.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createFileProcess } from "../../backend/files/fileProcess.ts";
import { registerFileIpcHandlers } from "../../backend/files/ipcHandlers.ts";
import { createProcesses } from "../../backend/processes/processes.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { backend } from "../backend/index.ts";
import { readLike } from "./readLike.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const processes = createProcesses(processProgram);
let end: () => Promise<void>;
beforeAll(async () => {
    end = await openBackend(backend, (ipc) => registerFileIpcHandlers(ipc, folder, createFileProcess(processes)));
});
// The handlers use both the processes and the folder, so the backend ends first and the folder is
// deleted last.
afterAll(async () => {
    await end();
    await processes.end();
    rmSync(folder, { recursive: true });
});

// In Latin-1, "é" is the single byte E9, which is incomplete as UTF-8 but valid in Windows-1252.
// In UTF-8 it takes two bytes. "e" is the same byte in both, so the script keeps its earlier
// encoding.
test.each([
    ["é", "latin1", "windows-1252"],
    ["é", "utf8", "utf-8"],
    ["e", "utf8", "windows-1252"],
] as const)("a Windows-1252 script that another program has saved as %s in %s is read as %s", async (text, written, encoding) => {
    const path = join(folder, "a.sql");
    writeFileSync(path, text, written);
    const found = await readLike(path, { encoding: "windows-1252", hasMark: false, lineEnd: "\n" });
    expect([found.text, found.format.encoding]).toEqual([text, encoding]);
});
