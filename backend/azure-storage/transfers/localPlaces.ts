import { extname, join } from "node:path";
import { platform } from "node:process";
import { folderOf, isFolder } from "../storageItems.ts";

/** Whether "a" and "A" are the same file on this system. */
const isCaseBlind = platform === "win32" || platform === "darwin";

/** The longest name that this system allows, in bytes. */
const longestName = 255;

/** Joins the start and the end of a name. If it is too long, the start is shortened. */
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
    /** The names that are already used in it. */
    taken: Set<string>;
}

/** Returns the innermost folder that contains all paths. */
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
 * Returns a function with the local path of each file and empty folder of a download. The folders are the same as on the service below
 * `from`. If two names would be the same here, the later one gets a number: a folder and a file can have the same name on the service, and
 * local names may differ.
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

    return (path) => (isFolder(path) ? folderAt(path).place : placeOf(path));
}
