/*
 * Finds a program that can show the window and returns its path, or `undefined` if there is none.
 * A browser named in the environment wins, then come the folders of `PATH`, then the usual places
 * of macOS and Windows.
 */
import { accessSync, constants } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { env, platform } from "node:process";

/**
 * In order of preference. The name counts before the folder: "chromium" in the last folder of
 * `PATH` is taken before "google-chrome" in the first.
 */
const onPath = [
    "chromium",
    "chromium-browser",
    "google-chrome",
    "google-chrome-stable",
    "microsoft-edge",
    "microsoft-edge-stable",
    "brave-browser",
];

function elsewhere(): string[] {
    if (platform === "darwin") {
        const folders = ["/Applications", join(homedir(), "Applications")];
        return ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"].flatMap((name) =>
            folders.map((folder) => join(folder, `${name}.app/Contents/MacOS/${name}`)),
        );
    }
    if (platform === "win32") {
        // A variable that isn't set is left out, since `join` throws on `undefined`.
        const programs = [env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA].filter((folder) => folder !== undefined);
        return programs.flatMap((folder) => [
            join(folder, "Google/Chrome/Application/chrome.exe"),
            join(folder, "Microsoft/Edge/Application/msedge.exe"),
            join(folder, "BraveSoftware/Brave-Browser/Application/brave.exe"),
            join(folder, "Chromium/Application/chrome.exe"),
        ]);
    }
    return [];
}

/**
 * On Windows this only tells whether the file exists, as there is no permission to execute.
 */
function canRun(path: string): boolean {
    try {
        accessSync(path, constants.X_OK);
        return true;
    } catch {
        return false;
    }
}

/** The browser that shows the window: the one named by `PELQUIN_BROWSER`, else an installed one of the Chromium family. */
export function findBrowser(): string | undefined {
    // Returned without a check, so a wrong path shows up when the browser is started.
    if (env.PELQUIN_BROWSER) {
        return env.PELQUIN_BROWSER;
    }
    // An empty entry would make `join` return the bare name, which means a file in the current
    // folder.
    const folders = (env.PATH ?? "").split(delimiter).filter((folder) => folder !== "");
    return [...onPath.flatMap((name) => folders.map((folder) => join(folder, name))), ...elsewhere()].find(canRun);
}
