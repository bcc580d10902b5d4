/*
 * Tests file requests from the window's side down to the disk: a client sends them over a
 * connection to handlers that can use a separate process for the work. The backend and its
 * processes start once and serve all tests, while each test gets a new folder and the path of a
 * file that doesn't exist yet. Answers are checked together with what node:fs finds on the disk.
 */
import { execFileSync } from "node:child_process";
import {
    chmodSync,
    chownSync,
    linkSync,
    lstatSync,
    mkdirSync,
    mkdtempSync,
    readFileSync,
    readdirSync,
    rmSync,
    statSync,
    symlinkSync,
    writeFileSync,
} from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join, parse } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { Client } from "../../desktop/requests.ts";
import { createConnection } from "../../src/backend/connection.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { onWindows } from "../../tools/systems.ts";
import { createProcesses, type Processes } from "../processes/processes.ts";
import { createFileProcess } from "./fileProcess.ts";
import { registerFileIpcHandlers } from "./ipcHandlers.ts";
import { FILE_CHANNELS, type FileRequests, type FileState, type TextFormat } from "./requests.ts";
import { putInPlaceOf, stampOf } from "./textFiles.ts";

let processes: Processes;
let userData: string;
let files: Client<FileRequests>;
let endBackend: () => Promise<void>;
beforeAll(async () => {
    processes = createProcesses(processProgram);
    userData = mkdtempSync(join(tmpdir(), "pelquin-"));
    const window = createConnection();
    endBackend = await openBackend(window, (ipc) => registerFileIpcHandlers(ipc, userData, createFileProcess(processes)));
    files = window.client<FileRequests>(FILE_CHANNELS);
});
afterAll(async () => {
    // The folder goes last, because the backend was given it and may use it until it has ended.
    await endBackend();
    await processes.end();
    rmSync(userData, { recursive: true });
});

let folder: string;
let path: string;
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "pelquin-files-"));
    path = join(folder, "orders.sql");
});
// Without `force`, this fails if a test has removed the folder itself.
afterEach(() => rmSync(folder, { recursive: true }));

const plain: TextFormat = { encoding: "utf-8", hasMark: false, lineEnd: "\n" };
const content = (): string => readFileSync(path, "utf8");

test("a file is only overwritten if it is the one that the user has seen", async () => {
    // A stamp of null means that no file is expected at this path.
    const saved = await files.writeText(path, "one\n", plain, null);
    expect(saved).toMatchObject({ state: { kind: "file", size: 4, isReadOnly: false } });
    const { text, format, state } = await files.readText(path);
    expect([text, format, { state }]).toEqual(["one\n", plain, saved]);

    writeFileSync(path, "theirs");
    const refused = await files.writeText(path, "mine", plain, state.stamp);
    expect(refused).toMatchObject({ found: { size: 6 } });
    // Now that a file exists, null is refused too. The answer contains the state of that file,
    // whose stamp then permits the overwrite below.
    expect(await files.writeText(path, "mine", plain, null)).toEqual(refused);
    expect(content()).toBe("theirs");

    const { found } = refused as { found: FileState };
    expect(await files.writeText(path, "mine", plain, found.stamp)).toMatchObject({ state: { size: 4 } });
    rmSync(path);
    // A removed file isn't silently created again, and the empty folder shows that no temporary
    // file stays behind.
    expect(await files.writeText(path, "mine", plain, found.stamp)).toEqual({ found: null });
    expect(readdirSync(folder)).toEqual([]);
});

test("a change between the last check and the write is noticed", async () => {
    const fresh = join(folder, "fresh");
    writeFileSync(path, "theirs");
    writeFileSync(fresh, "mine");
    // Called directly, since a request can't be timed to hit this moment. The content doesn't
    // match the stamp of "known", so the new file is discarded and the old one stays.
    expect(await putInPlaceOf(stampOf(Buffer.from("known")), fresh, path)).toBe(false);
    expect([readdirSync(folder), content()]).toEqual([["orders.sql"], "theirs"]);
});

test("a file's links and permissions stay, and write protection is respected", async ({ skip }) => {
    skip(onWindows, "Windows has other rights, and not everybody may make links there");
    writeFileSync(path, "1");
    const [soft, hard] = [join(folder, "soft.sql"), join(folder, "hard.sql")];
    symlinkSync("orders.sql", soft);
    // Asked anew before each write, because the write before it has changed the content and so the
    // stamp.
    const stamp = async (): Promise<string> => (await files.look(path))!.stamp;
    // Several users may share a file through its group.
    const group = process.getuid?.() === 0 ? 50 : (process.getgroups?.().find((id) => id !== process.getgid!()) ?? statSync(path).gid);
    // Root may choose any group, other users only one of their own. If a user has no second group,
    // the file keeps the one it has.
    chownSync(path, statSync(path).uid, group);
    // New files don't get execute rights by default, so 0o755 shows that the old mode was carried
    // over.
    chmodSync(path, 0o755);
    await files.writeText(soft, "2", plain, await stamp());
    const { gid, mode } = statSync(path);
    expect([lstatSync(soft).isSymbolicLink(), gid, mode & 0o777, content()]).toEqual([true, group, 0o755, "2"]);
    linkSync(path, hard);
    await files.writeText(hard, "3", plain, await stamp());
    // Read by the other name: if the hard link had been replaced by a new file, this would still
    // be "2".
    expect(content()).toBe("3");
    chmodSync(path, 0o444);
    await expect(files.writeText(path, "4", plain, await stamp())).rejects.toThrow(
        `${path} is write-protected. Save it under another name.`,
    );
    expect(content()).toBe("3");
});

test("errors are sentences and keep the system's code", async () => {
    // 0xFC never occurs in UTF-8, but is ü in Windows-1252.
    writeFileSync(path, Uint8Array.of(0x53, 0xfc));
    await expect(files.readText(path)).rejects.toMatchObject({ message: `${path} isn't text in UTF-8 or UTF-16.`, kind: "encoding" });
    expect(await files.readText(path, "windows-1252")).toMatchObject({ text: "Sü" });
    await expect(files.readText(folder)).rejects.toThrow(`${folder} is a folder.`);
    const missing = join(folder, "missing");
    await expect(files.list(missing)).rejects.toMatchObject({ message: `${missing} doesn't exist.`, code: "ENOENT" });
    await expect(files.writeText(join(missing, "a.sql"), "", plain, null)).rejects.toThrow(`${missing} doesn't exist.`);
    await expect(files.list(undefined as never)).rejects.toThrow("A path has to be");
});

test("a folder's content is listed with folders first, even with 10,000 files", async () => {
    mkdirSync(join(folder, "Zoo"));
    // On Windows, only some users may create links.
    const links = onWindows
        ? []
        : [
              { name: "link", to: "Zoo", kind: "folder" },
              { name: "broken", to: "nowhere", kind: "other" },
          ];
    links.forEach(({ name, to }) => symlinkSync(to, join(folder, name)));
    // Without links, as on Windows, both lists stay empty and add no rows below.
    const [link = [], broken = []] = links.map(({ name, kind }) => [[name, kind, false, 0]]);
    for (const name of ["b10", "b9", ".hidden"]) {
        writeFileSync(join(folder, name), name);
    }
    const { path: listed, parent, entries } = await files.list(join(folder, "b9"));
    expect([listed, parent]).toEqual([folder, tmpdir()]);
    // Numbers in names are compared by value and case hardly counts, so b9 precedes b10 and link
    // precedes Zoo. Sizes of other kinds are replaced by 0, as a folder's size depends on the file
    // system.
    expect(entries.map(({ name, kind, isHidden, size }) => [name, kind, isHidden, kind === "file" ? size : 0])).toEqual([
        ...link,
        ["Zoo", "folder", false, 0],
        [".hidden", "file", true, 7],
        ["b9", "file", false, 2],
        ["b10", "file", false, 3],
        ...broken,
    ]);

    const many = join(folder, "Zoo");
    // Sizes are only read for about a second, so entries may lack them, but no entry may be
    // missing.
    for (let number = 0; number < 10_000; number++) {
        writeFileSync(join(many, `${number}.sql`), "");
    }
    expect((await files.list(many)).entries).toHaveLength(10_000);
});

test("places are the home folder, recent folders and disks; free names are found", async () => {
    await files.makeFolder(join(folder, "new"));
    await files.remember(path);
    await files.remember(join(folder, "new/a.db"));
    await files.remember("~/b.sql");
    // Remembering the folder again moves it to the front instead of listing it twice.
    await files.remember(path);
    const places = await files.places();
    expect(places.slice(0, 5)).toEqual([
        { kind: "home", path: homedir() },
        { kind: "recent", path: folder },
        { kind: "recent", path: homedir() },
        { kind: "recent", path: join(folder, "new") },
        { kind: "drive", path: parse(homedir()).root },
    ]);
    expect(await files.freePath(path)).toBe(path);
    writeFileSync(path, "");
    writeFileSync(join(folder, "orders (2).sql"), "");
    expect(await files.freePath(path)).toBe(join(folder, "orders (3).sql"));
    // The second argument contains names that count as taken although no such file exists, so 3 is
    // skipped too.
    expect(await files.freePath(path, [join(folder, "orders (3).sql")])).toBe(join(folder, "orders (4).sql"));
});

test("changes and removal of a watched file are reported", async () => {
    writeFileSync(path, "1");
    const told: (number | undefined)[] = [];
    const watching = files.watch([path]).onPart(({ state }) => told.push(state?.size));
    // The first state is reported without a change. The test has to wait for it, or the next write
    // could come before the watch has seen size 1.
    await expect.poll(() => told).toEqual([1]);
    writeFileSync(path, "22");
    await expect.poll(() => told).toEqual([1, 2]);
    rmSync(path);
    await expect.poll(() => told).toEqual([1, 2, undefined]);
    watching.cancel();
    // The watch has to be over before the folder is removed.
    await watching;
});

test("a disk that doesn't answer only blocks requests for it", async ({ skip }) => {
    skip(onWindows, "Windows stops no process in its tracks");
    await files.look(path);
    const running = execFileSync("pgrep", ["-P", String(process.pid), "-f", processProgram], { encoding: "utf8" });
    // Only the timers of this process are replaced, so the 10 s can pass at once.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    try {
        for (const id of running.trim().split("\n")) {
            // SIGSTOP suspends a process without ending it, much like a call that waits for a
            // disk.
            process.kill(Number(id), "SIGSTOP");
        }
        const silent = expect(files.look(path)).rejects.toThrow(`${path} has not answered for 10 s.`);
        // The request has to set its timer first. Advancing the clock earlier would have no effect
        // on it.
        await expect.poll(() => vi.getTimerCount()).toBe(1);
        vi.advanceTimersByTime(10_000);
        await silent;
    } finally {
        vi.useRealTimers();
    }
    // The suspended processes can't answer, so this comes from a new one. The result is null
    // because this test writes no file.
    expect(await files.look(path)).toBeNull();
});
