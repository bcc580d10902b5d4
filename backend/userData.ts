import { join } from "node:path";

let directory: string | undefined;

/** Told once, by the shell that starts the back end. */
export function setUserDataDirectory(path: string): void {
    directory = path;
}

export function userDataPath(fileName: string): string {
    if (directory === undefined) {
        throw new Error(`The user-data directory is not known yet; ${fileName} was asked for too early.`);
    }
    return join(directory, fileName);
}
