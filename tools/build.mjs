// Builds the window and the back end side by side into the given folder, which appears only when both are done.
import { cpSync, existsSync, readdirSync, rmSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { build } from "vite";
import { moveFolder, root } from "./setup.mjs";

const buildsKept = 3;

/** Packages with native parts can't be bundled. They go along with the build, so that no installation takes them from under what runs. */
const nativePackages = ["@photostructure/sqlite", "node-gyp-build", ...installed("@napi-rs/keyring"), ...installed("@lydell/node-pty")];

/** The package and those that hold its native part for each system, as far as they are installed. */
function installed(name) {
    const folder = dirname(join(root, "node_modules", name));
    return readdirSync(folder)
        .map((other) => `${dirname(name)}/${other}`)
        .filter((other) => other.startsWith(name));
}

/** Some drivers try for native parts of their own and do without where there are none. */
const withoutOptionalParts = {
    name: "without-optional-parts",
    enforce: "pre",
    resolveId: (id) => (id.endsWith(".node") ? `\0absent:${id}` : undefined),
    load: (id) => (id.startsWith("\0absent:") ? `throw new Error("This build goes without native parts.");` : undefined),
};

/** SQL Server's driver loads 50 MB for ways of signing in that we don't offer. */
const withoutAzureSignIn = {
    name: "without-azure-sign-in",
    enforce: "pre",
    resolveId: (id, importer = "") => (id.startsWith("@azure/") && /[\\/]tedious[\\/]/.test(importer) ? "\0empty" : undefined),
    load: (id) => (id === "\0empty" ? "export default {};" : undefined),
};

const { platform, arch } = process;
/** What of a native package runs on this system. */
const isNeeded = (path) =>
    !/[\\/](src|deps|docs|scripts|test|vendor)$|\.map$/.test(path)
    && (!/[\\/]prebuilds[\\/][^\\/]+$/.test(path) || path.endsWith(`${platform}-${arch}`));

/** As in `vite.config.ts`. */
const checks = { bundlerTimings: false };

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
            plugins: [withoutOptionalParts, withoutAzureSignIn],
            ssr: { noExternal: true, external: nativePackages },
            build: {
                ssr: true,
                rolldownOptions: { checks, input: { main: "backend/main.ts", process: "backend/processes/process.ts" } },
                outDir: join(fresh, "backend"),
                emptyOutDir: false,
                target: "node20",
            },
        }),
        // Agents start it from a folder of the user's, so it is one file that needs no other.
        build({
            logLevel: "warn",
            root,
            configFile: false,
            ssr: { noExternal: true },
            build: {
                ssr: true,
                rolldownOptions: { checks, input: { bridge: "backend/mcp-bridge/bridge.ts" }, output: { codeSplitting: false } },
                outDir: join(fresh, "bridge"),
                emptyOutDir: false,
                target: "node20",
            },
        }),
    ]);
    for (const name of nativePackages) {
        cpSync(join(root, "node_modules", name), join(fresh, "backend/node_modules", name), { recursive: true, filter: isNeeded });
    }
    // Someone else may have built the same meanwhile.
    if (!existsSync(target)) {
        moveFolder(fresh, target);
    }
} finally {
    rmSync(fresh, { recursive: true, force: true });
}

/** Whether a program runs from this build: it loads the code of its tabs when they are first opened. */
function isInUse(build) {
    const notes = join(build, "running");
    return (
        existsSync(notes)
        && readdirSync(notes).some((id) => {
            try {
                return process.kill(Number(id), 0);
            } catch {
                return false;
            }
        })
    );
}

// Whoever builds into a folder of his own has other things beside it.
const builds = readdirSync(dirname(target))
    .filter((name) => /^[\da-f]{16}(?:\.\d+)?$/.test(name))
    .map((name) => join(dirname(target), name));
const newestFirst = builds.map((path) => ({ path, time: statSync(path).mtimeMs })).toSorted((one, other) => other.time - one.time);
for (const { path } of newestFirst.slice(buildsKept)) {
    if (!isInUse(path)) {
        rmSync(path, { recursive: true, force: true });
    }
}
