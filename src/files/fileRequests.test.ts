/*
 * Checks which names `writeDownload` passes to its writer, using the actual file handlers on a
 * backend opened for the tests. The writer creates no files and just records names, so a second
 * name can only come from the paths reserved in memory.
 */
import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { basename } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createFileProcess } from "../../backend/files/fileProcess.ts";
import { registerFileIpcHandlers } from "../../backend/files/ipcHandlers.ts";
import { createProcesses } from "../../backend/processes/processes.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { backend } from "../backend/index.ts";
import { writeDownload } from "./fileRequests.ts";

const processes = createProcesses(processProgram);
let end: () => Promise<void>;
beforeAll(async () => {
    end = await openBackend(backend, (ipc) => registerFileIpcHandlers(ipc, tmpdir(), createFileProcess(processes)));
});
afterAll(async () => {
    await end();
    await processes.end();
});

test("downloads at the same time get different names, which fit on the disk and are free again afterwards", async () => {
    const id = randomUUID();
    const names: string[] = [];
    // Keeps the first two downloads unfinished until both have a name. Otherwise the first could
    // release its path before the second asks for one. Later calls already find two names and
    // don't wait.
    const write = async (file: string): Promise<void> => {
        names.push(basename(file));
        await vi.waitUntil(() => names.length >= 2);
    };
    await Promise.all([writeDownload(id, "csv", write), writeDownload(id, "csv", write)]);
    await writeDownload(id, "csv", write);
    // The cut to 100 characters leaves the id's 36 and 64 of "表", at three bytes each. Of these
    // 228 bytes, 198 fit into the limit of 200 without splitting a character, and ".csv" makes
    // 202.
    await writeDownload(`${id}${"表".repeat(100)}`, "csv", write);
    expect(names.slice(0, 3)).toEqual([`${id}.csv`, `${id} (2).csv`, `${id}.csv`]);
    expect(Buffer.byteLength(names[3]!)).toBeLessThan(255);
});
