import { extname, join } from "node:path";
import { platform } from "node:process";
import { folderOf, isFolder } from "../storageItems.ts";

/** Systems on which "a" and "A" are one file. */
const isCaseBlind = platform === "win32" || platform === "darwin";

/** What this system's names can have, in bytes. */
const longestName = 255;

/** A name that ends as given, with as much of its start as fits. */
export function joinName(start: string, end: string): string {
    let room = longestName - Buffer.byteLength(end);
    let kept = "";
    for (const letter of start) {
        room -= Buffer.byteLength(letter);
        if (room < 0) {
            break;
        }
        kept += letter;
    }
    return kept + end;
}

interface LocalFolder {
    place: string;
    /** What lies in it by now. */
    taken: Set<string>;
}

/** The folder that all of them lie in. */
export function sharedFolder(paths: readonly string[]): string {
    let shared = folderOf(paths[0] ?? "");
    for (const path of paths) {
        while (!path.startsWith(shared)) {
            shared = folderOf(shared);
        }
    }
    return shared;
}

/**
 * Says where each file of a download goes on this computer: into the folders that it has at the service below `from`. There a
 * folder and a file may share a name, or two names become one here; then the later one gets a number.
 */
export function createLocalPlaces(to: string, from: string, localName: (path: string) => string): (path: string) => string {
    const folders = new Map<string, LocalFolder>([[from, { place: to, taken: new Set() }]]);

    function placeOf(path: string): string {
        const { place, taken } = folderAt(folderOf(path));
        const wanted = localName(path.slice(folderOf(path).length));
        const ending = isFolder(path) ? "" : extname(wanted);
        let name = wanted;
        for (let number = 2; taken.has(isCaseBlind ? name.toLowerCase() : name); number++) {
            name = joinName(wanted.slice(0, wanted.length - ending.length), ` (${number})${ending}`);
        }
        taken.add(isCaseBlind ? name.toLowerCase() : name);
        return join(place, name);
    }

    function folderAt(path: string): LocalFolder {
        const known = folders.get(path) ?? { place: placeOf(path), taken: new Set() };
        folders.set(path, known);
        return known;
    }

    return placeOf;
}
