/*
 * Runs the text store and the replacement of whole files against real folders, and judges them by
 * what the disk holds afterwards. Listing the folder matters as much as reading the file: an
 * unfinished file lies beside its target under a name of its own, so a stray name means that
 * cleaning up failed. One test adds child processes that stop halfway, another a tiny mounted disk
 * that fills up.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ownersOnly } from "../tools/systems.ts";
import { lockFolder } from "./folderLock.ts";
import { createTextFiles, replaceFile } from "./safeFiles.ts";

let folder: string;
// Leftovers are removed once per folder and process, before the first write there. A folder shared
// between tests would already count as clean, and the killed writer's file would stay.
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "pelquin-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

test("the newest of several texts can be read immediately and ends up on the disk", async () => {
    const files = createTextFiles();
    const path = join(folder, "a.txt");
    const writes = ["S", "SE", "SEL"].map((text) => files.write(path, text));
    // Answered from memory: each write records its text before it waits for its turn, so the third
    // has replaced the other two by now.
    expect(await files.read(path)).toBe("SEL");
    await Promise.all(writes);
    expect(readdirSync(folder)).toEqual(["a.txt"]);
    expect(readFileSync(path, "utf8")).toBe("SEL");
    expect(statSync(path).mode & 0o777).toBe(ownersOnly);

    await Promise.all([files.write(path, "gone"), files.remove(path)]);
    expect(await files.read(path)).toBeUndefined();
    expect(() => files.write(path, undefined as unknown as string)).toThrow("Only a text can be written");
});

test("a text that can't be written is discarded, unless failed texts are kept", async () => {
    // The folder `away` doesn't exist, so opening the unfinished file fails.
    const path = join(folder, "away", "a.txt");
    for (const keepsFailed of [false, true]) {
        const files = createTextFiles({ keepsFailed });
        const writes = ["S", "SE", "SEL"].map((text) => files.write(path, text));
        // A failed text stays the newest while other writes of its file wait, so each turn tries
        // "SEL" again and fails. Only the last turn may drop it.
        expect((await Promise.allSettled(writes)).map(({ status }) => status)).toEqual(["rejected", "rejected", "rejected"]);
        expect(await files.read(path)).toBe(keepsFailed ? "SEL" : undefined);
    }
});

test("if writing fails halfway, only the old file remains", async () => {
    const path = join(folder, "export.csv");
    await replaceFile(path, new Uint8Array([65]));
    const failed = replaceFile(path, async (file) => {
        await file.write("half");
        throw new Error("The server has gone.");
    });
    await expect(failed).rejects.toThrow("The server has gone.");
    expect(readFileSync(path, "utf8")).toBe("A");
    expect(readdirSync(folder)).toEqual(["export.csv"]);
});

test("unfinished files of a killed process are removed, those of a running one aren't", async () => {
    const writers = [0, 1].map((number) => {
        const script = `import { replaceFile } from ${JSON.stringify(new URL("safeFiles.ts", import.meta.url).href)};
            await replaceFile(${JSON.stringify(join(folder, `${number}.txt`))}, async (file) => {
                await file.write("half");
                console.log("writing");
                await new Promise((resolve) => process.stdin.once("data", resolve));
                process.stdin.unref();
            });`;
        return spawn(process.execPath, ["--import", "tsx", "--input-type=module", "-e", script], { stdio: ["pipe", "pipe", "inherit"] });
    });
    // A writer prints once its unfinished file exists, so neither is killed too early.
    await Promise.all(writers.map(({ stdout }) => once(stdout, "data")));
    expect(readdirSync(folder)).toHaveLength(2);
    const [killed, living] = writers;
    killed!.kill("SIGKILL");
    // Until it has exited, its process id may still count as running, and its file would be
    // spared.
    await once(killed!, "exit");

    await replaceFile(join(folder, "mine.txt"), "mine");
    // These are the living writer's unfinished file and mine.txt.
    expect(readdirSync(folder)).toHaveLength(2);
    living!.stdin.write("go on");
    await once(living!, "exit");
    expect(readdirSync(folder).toSorted()).toEqual(["1.txt", "mine.txt"]);
});

test("on a full disk, only the text that doesn't fit is lost", async ({ skip }) => {
    const disk = join(folder, "disk");
    mkdirSync(disk);
    try {
        execFileSync("mount", ["-t", "tmpfs", "-o", "size=1m", "tmpfs", disk], { stdio: "ignore" });
    } catch {
        skip("Only an administrator on Linux can mount a small disk.");
    }
    try {
        const files = createTextFiles();
        const large = join(disk, "large.txt");
        writeFileSync(large, "old");
        const tooLarge = expect(files.write(large, "x".repeat(16 << 20))).rejects.toThrow("ENOSPC");
        const small: Promise<void>[] = [];
        // Small texts keep coming while the large one uses up the disk. They share 50 names, so
        // the 51st goes to 0.txt again and they don't fill the disk themselves.
        while (!(await Promise.race([tooLarge.then(() => true), wait(5, false)]))) {
            small.push(files.write(join(disk, `${small.length % 50}.txt`), "small"));
        }
        await Promise.all([tooLarge, ...small]);
        expect(readFileSync(large, "utf8")).toBe("old");
        expect(readdirSync(disk).filter((name) => !name.endsWith(".txt"))).toEqual([]);

        // Even with no byte left, a start still gets its lock.
        expect(() => writeFileSync(join(disk, "rest"), new Uint8Array(1 << 20))).toThrow("ENOSPC");
        lockFolder(disk)!.release();
    } finally {
        // This must come before `afterEach`, which can't remove a folder that is still a mount
        // point.
        execFileSync("umount", [disk]);
    }
});
