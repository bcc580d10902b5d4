import { accessSync, constants, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { env, platform } from "node:process";

/** Keeps Pelquin from starting. The message is for the user and says what to do. */
export class StartProblem extends Error {}

function settingsFolder(): string {
    switch (platform) {
        case "darwin":
            return join(homedir(), "Library", "Application Support");
        case "win32":
            return env.APPDATA || join(homedir(), "AppData", "Roaming");
        default:
            return env.XDG_CONFIG_HOME || join(homedir(), ".config");
    }
}

const reasons: Record<string, string> = {
    EEXIST: "but that is a file",
    ENOTDIR: "but a part of this path is a file",
    EACCES: "but you may not write there",
    EPERM: "but you may not write there",
    EROFS: "but that disk is read-only",
    ENOSPC: "but that disk is full",
};

/** The user-data directory: the one named by `PELQUIN_DATA`, else the program's own among the user's settings. Nobody else may read it. */
export function userDataFolder(): string {
    const folder = env.PELQUIN_DATA || join(settingsFolder(), "pelquin");
    try {
        mkdirSync(folder, { recursive: true, mode: 0o700 });
        accessSync(folder, constants.W_OK);
        return folder;
    } catch (error) {
        const { code = "", message } = error as NodeJS.ErrnoException;
        throw new StartProblem(
            `Pelquin keeps your scripts and settings in ${folder}, ${reasons[code] ?? `which fails: ${message}`}.\n`
                + "Change that, or name another folder in the environment variable PELQUIN_DATA.",
            { cause: error },
        );
    }
}
