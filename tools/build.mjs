// Builds the window and the back end into the given folder, which appears only when both have succeeded.
import { cpSync, existsSync, readdirSync, rmSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { build } from "vite";
import { moveFolder, root } from "./setup.mjs";

const buildsKept = 3;

/** Packages with native parts can't be bundled. They are copied into the build, so that an installation can't remove them from a running app. */
const nativePackages = ["@photostructure/sqlite", "node-gyp-build", ...installed("@napi-rs/keyring"), ...installed("@lydell/node-pty")];

/** The package, and the installed packages with its native part for each system. */
function installed(name) {
    const folder = dirname(join(root, "node_modules", name));
    return readdirSync(folder)
        .map((other) => `${dirname(name)}/${other}`)
        .filter((other) => other.startsWith(name));
}

/** Some drivers try to load native parts and work without them. */
const withoutOptionalParts = {
    name: "without-optional-parts",
    enforce: "pre",
    resolveId: (id) => (id.endsWith(".node") ? `\0absent:${id}` : undefined),
    load: (id) => (id.startsWith("\0absent:") ? `throw new Error("This build contains no native parts.");` : undefined),
};

/** SQL Server's driver loads 50 MB for sign-in methods that Pelquin doesn't offer. */
const withoutAzureSignIn = {
    name: "without-azure-sign-in",
    enforce: "pre",
    resolveId: (id, importer = "") => (id.startsWith("@azure/") && /[\\/]tedious[\\/]/.test(importer) ? "\0empty" : undefined),
    load: (id) => (id === "\0empty" ? "export default {};" : undefined),
};

const { platform, arch } = process;
/** Whether this system needs a file of a native package. */
const isNeeded = (path) =>
    !/[\\/](src|deps|docs|scripts|test|vendor)$|\.map$/.test(path)
    && (!/[\\/]prebuilds[\\/][^\\/]+$/.test(path) || path.endsWith(`${platform}-${arch}`));

/** The same as in `vite.config.ts`. */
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
        // Agents start the bridge from a folder of the user's, so it is a single file without dependencies.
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
    // Another process may have built the same in the meantime.
    if (!existsSync(target)) {
        moveFolder(fresh, target);
    }
} finally {
    rmSync(fresh, { recursive: true, force: true });
}

/** Whether a running app uses this build. It loads the code of its tabs when they are first opened. */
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

// A folder chosen by the user has other things next to it.
const builds = readdirSync(dirname(target))
    .filter((name) => /^[\da-f]{16}(?:\.\d+)?$/.test(name))
    .map((name) => join(dirname(target), name));
const newestFirst = builds.map((path) => ({ path, time: statSync(path).mtimeMs })).toSorted((one, other) => other.time - one.time);
for (const { path } of newestFirst.slice(buildsKept)) {
    if (!isInUse(path)) {
        try {
            rmSync(path, { recursive: true, force: true });
        } catch {
            // On Windows, another program may have one of its files open. The next build tries again.
        }
    }
}
