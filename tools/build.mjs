// Builds the window and the back end side by side into the given folder, which appears only when both are done.
import { existsSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { build } from "vite";
import { root } from "./setup.mjs";

const buildsKept = 3;

const target = process.argv[2] ?? join(root, "dist/app");
const fresh = `${target}.${process.pid}`;
try {
    await Promise.all([
        build({
            logLevel: "warn",
            root: join(root, "src"),
            configFile: join(root, "vite.config.ts"),
            build: { outDir: join(fresh, "window"), emptyOutDir: false },
        }),
        build({
            logLevel: "warn",
            root,
            configFile: false,
            build: { ssr: "backend/main.ts", outDir: join(fresh, "backend"), target: "node20" },
        }),
    ]);
    // Someone else may have built the same meanwhile.
    if (!existsSync(target)) {
        renameSync(fresh, target);
    }
} finally {
    rmSync(fresh, { recursive: true, force: true });
}

const builds = readdirSync(dirname(target)).map((name) => join(dirname(target), name));
const newestFirst = builds.map((path) => ({ path, time: statSync(path).mtimeMs })).toSorted((one, other) => other.time - one.time);
for (const { path } of newestFirst.slice(buildsKept)) {
    rmSync(path, { recursive: true, force: true });
}
