import { mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { env, platform } from "node:process";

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

/** The user-data directory: where `PELQUIN_DATA` says, else the program's own among the user's settings. Nobody else may read it. */
export function userDataFolder(): string {
    const folder = env.PELQUIN_DATA || join(settingsFolder(), "pelquin");
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return folder;
}
