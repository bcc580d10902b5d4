/*
 * Connects the file requests of the user interface to the code that carries them out. The path
 * argument of each request first goes through `checked`, which throws before anything is asked or
 * stored. Recent folders are read and saved right here, while the work on the disk is passed on to
 * `files`, or to `watcher` for watching.
 */
import { platform } from "node:process";
import type { Ipc } from "../../desktop/ipc.ts";
import type { FileProcess } from "./fileProcess.ts";
import { watchFile } from "./fileWatch.ts";
import { wholePath } from "./folders.ts";
import { createRecentFolders } from "./recentFolders.ts";
import { FILE_CHANNELS, type FileRequests, type Place } from "./requests.ts";

/** Windows reports such a name as a missing folder. */
const notInNames = /[<>"|?*]|(?<!^[a-z]):/i;

function checked(path: string): string {
    if (typeof path !== "string" || path === "" || path.includes("\0")) {
        throw new TypeError("A path has to be the text of a file's or folder's path.");
    }
    // On Windows, a colon passes only as the second character after a letter: "C:\a" is fine,
    // "C:\a:b" is refused with ":". On other systems the list is empty, so `refused` stays
    // undefined.
    const [refused] = (platform === "win32" && notInNames.exec(path)) || [];
    if (refused !== undefined) {
        throw new Error(`The names of files and folders can't contain ${refused} on Windows.`);
    }
    return wholePath(path);
}

/** `watcher` should be a process of its own: files on a network drive that can't be reached may block it again and again. */
export function registerFileIpcHandlers(ipc: Ipc, userData: string, files: FileProcess, watcher = files): void {
    const recent = createRecentFolders(userData);
    ipc.handle<FileRequests>(FILE_CHANNELS, {
        async places() {
            // The answer has to start with the home folder, since the recent folders are inserted
            // right after the first place.
            const [home, ...drives] = await files.ask("places");
            return [home!, ...(await recent.read()).map((path): Place => ({ kind: "recent", path })), ...drives];
        },
        remember: (path) => recent.add(checked(path)),
        list: (path) => files.ask("list", checked(path)),
        makeFolder: (path) => files.ask("makeFolder", checked(path)),
        look: (path) => files.ask("look", checked(path)),
        freePath: (path, taken) => files.ask("freePath", checked(path), taken),
        readText: (path, encoding) => files.ask("readText", checked(path), encoding),
        writeText(path, text, format, known) {
            // Types don't exist at run time, so the message's values are tested here.
            if (typeof text !== "string" || (known !== null && typeof known !== "string")) {
                throw new TypeError("Writing a file needs its text, and the stamp of the known file or null for none.");
            }
            return files.ask("writeText", checked(path), text, format, known);
        },
        watch: {
            // Reports carry the path as the caller wrote it, not the checked one, so that the
            // caller can match them. The request lasts until all watches have ended, or fails with
            // the first that fails.
            async lasting({ signal, send }, paths) {
                await Promise.all(paths.map((path) => watchFile(watcher, checked(path), signal, (state) => send({ path, state }))));
            },
        },
    });
}
