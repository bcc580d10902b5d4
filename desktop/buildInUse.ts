import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isRunning } from "./processes.ts";

/** Notes in a build's folder that this process runs from it. `tools/build.mjs` then leaves it where it is. */
export function markBuildInUse(build: string): void {
    const notes = join(build, "running");
    try {
        mkdirSync(notes, { recursive: true });
        for (const id of readdirSync(notes)) {
            if (!isRunning(Number(id))) {
                rmSync(join(notes, id));
            }
        }
        writeFileSync(join(notes, String(process.pid)), "");
    } catch {
        // An installed program may not write there, but nobody builds there either.
    }
}
