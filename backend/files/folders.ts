import { readdirSync, statSync, type Dirent, type Stats } from "node:fs";
import { access, mkdir, readdir, stat } from "node:fs/promises";
import { homedir, userInfo } from "node:os";
import { dirname, extname, join, parse, resolve, sep } from "node:path";
import { platform } from "node:process";
import { setTimeout as wait } from "node:timers/promises";
import { ifThere } from "./problems.ts";
import type { Folder, FolderEntry, Place } from "./requests.ts";

/** How long the sizes and times of files are read, and drives are looked for (ms). Slow ones are left out. */
const longestLook = 1000;

const kindOf = (found: { isDirectory(): boolean; isFile(): boolean }): FolderEntry["kind"] =>
    found.isDirectory() ? "folder" : found.isFile() ? "file" : "other";

function entryOf(folder: string, found: Dirent, mayLook: boolean): FolderEntry {
    const { name } = found;
    const entry = { name, kind: kindOf(found), isHidden: name.startsWith(".") };
    // Links are always followed, since they may lead to a folder.
    const seen = mayLook || found.isSymbolicLink() ? lookAt(join(folder, name)) : undefined;
    return seen ? { ...entry, kind: kindOf(seen), size: seen.size, modified: seen.mtimeMs } : entry;
}

/** Returns undefined for a broken link, or if the file has just been removed. */
function lookAt(path: string): Stats | undefined {
    try {
        return statSync(path, { throwIfNoEntry: false });
    } catch {
        return undefined;
    }
}

/** Uses synchronous calls, which are the fastest. This process does nothing else. */
export async function list(path: string): Promise<Folder> {
    const folder = statSync(path).isDirectory() ? path : dirname(path);
    const end = Date.now() + longestLook;
    const { compare } = new Intl.Collator(undefined, { numeric: true });
    const entries = readdirSync(folder, { withFileTypes: true })
        .map((found) => entryOf(folder, found, Date.now() < end))
        .toSorted((one, other) => Number(other.kind === "folder") - Number(one.kind === "folder") || compare(one.name, other.name));
    const { root } = parse(folder);
    return { path: folder, parent: folder === root ? null : dirname(folder), separator: sep, entries };
}

export async function makeFolder(path: string): Promise<void> {
    await mkdir(path);
}

export async function freePath(path: string, taken: readonly string[] = []): Promise<string> {
    const ending = extname(path);
    const start = path.slice(0, path.length - ending.length);
    for (let number = 1; ; number++) {
        const free = number === 1 ? path : `${start} (${number})${ending}`;
        if (!taken.includes(free) && !(await ifThere(stat(free)))) {
            return free;
        }
    }
}

async function mounted(): Promise<string[]> {
    if (platform === "win32") {
        const letters = Array.from({ length: 26 }, (_, at) => `${String.fromCharCode(65 + at)}:\\`);
        // A network drive that can't be reached, as without a VPN, may take half a minute to say so.
        const found = await Promise.all(
            letters.map((drive) =>
                Promise.race([
                    access(drive).then(
                        () => [drive],
                        () => [],
                    ),
                    wait(longestLook, [], { ref: false }),
                ]),
            ),
        );
        return found.flat();
    }
    const user = userInfo().username;
    const homes = platform === "darwin" ? ["/Volumes"] : [`/media/${user}`, `/run/media/${user}`, "/mnt"];
    const found = await Promise.all(homes.map(async (home) => (await readdir(home).catch(() => [])).map((name) => join(home, name))));
    return ["/", ...found.flat()];
}

export const places = async (): Promise<Place[]> => [
    { kind: "home", path: homedir() },
    ...(await mounted()).map((path): Place => ({ kind: "drive", path })),
];

/** Returns the absolute path for a path typed by the user. */
export const wholePath = (path: string): string => resolve(path === "~" || /^~[\\/]/.test(path) ? join(homedir(), path.slice(1)) : path);
