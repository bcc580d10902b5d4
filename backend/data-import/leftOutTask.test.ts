/*
 * Checks that rows left out of an import are read again from the original file and saved as CSV
 * with their reason in front, and that a changed original is refused while the earlier result
 * stays as it was.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { saveLeftOut } from "./leftOutTask.ts";

const folder = await mkdtemp(join(tmpdir(), "left-out-"));
afterAll(() => rm(folder, { recursive: true }));

test("left-out rows are saved only from the file that was imported", async () => {
    const source = join(folder, "stock.csv");
    await writeFile(source, "sep=;\nshelf;price\nA;1\nB;free\n");
    const { size, mtimeMs: modified } = await stat(source);
    const plan = {
        file: source,
        size,
        modified,
        form: { kind: "delimited", encoding: "utf-8", delimiter: ";", hasNames: true, width: 2 },
        decimalComma: false,
        columns: [],
    } as const;
    const file = join(folder, "left out.csv");
    const save = (): Promise<void> =>
        saveLeftOut({ plan: { ...plan, columns: [] }, reasons: new Map([[4, "Not a number"]]), file }, new AbortController().signal);
    await save();
    const saved = "left out because,shelf,price\r\nNot a number,B,free\r\n";
    expect(await readFile(file, "utf8")).toBe(saved);
    // These are 24 bytes instead of 29, so the size differs from the plan even if the file's time
    // doesn't.
    await writeFile(source, "shelf;price\nC;1\nD;2\nE;3\n");
    await expect(save()).rejects.toThrow("has changed since it was imported");
    expect(await readFile(file, "utf8")).toBe(saved);
});
