// Prepares a checkout: installs the packages in the lock file and generates the parsers from the grammars. Does nothing if everything is up
// to date. Uses only Node itself.
import { createHash } from "node:crypto";
import { spawn } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { delimiter, dirname, isAbsolute, join, relative } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { tuneLexer, tuneParser } from "./tuneParsers.mjs";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));
const state = join(root, ".setup");

/**
 * Runs a command in the project's folder. Rejects if its exit code isn't 0.
 * @param {string} command
 * @param {string[]} args
 * @param {import("node:child_process").SpawnOptions} [options]
 * @param {(line: string) => boolean} [isNeedless] which lines of its output to hide
 * @returns {Promise<void>}
 */
export function run(command, args, options, isNeedless) {
    return new Promise((resolve, reject) => {
        const child = spawn(command, args, { cwd: root, stdio: ["inherit", isNeedless ? "pipe" : "inherit", "inherit"], ...options });
        if (child.stdout) {
            createInterface({ input: child.stdout }).on("line", (line) => isNeedless?.(line) || console.log(line));
        }
        child.on("error", reject);
        child.on("close", (code, signal) => {
            if (code === 0) {
                resolve();
            } else {
                reject(new Error(`${command} ${args.slice(0, 3).join(" ")} ended with ${signal ?? code}`));
            }
        });
    });
}

/**
 * Runs the program of an installed package. Node starts its file directly, because npm's links in `.bin` need a shell on Windows.
 * @param {string} name
 * @param {string[]} args
 * @param {(line: string) => boolean} [isNeedless]
 */
export function runPackage(name, args, isNeedless) {
    const folder = join(root, "node_modules", name);
    const { bin } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
    const program = typeof bin === "string" ? bin : Object.values(bin)[0];
    return run(process.execPath, [join(folder, program), ...args], {}, isNeedless);
}

/** npm passes the path of its own file to the programs it starts. On Windows it comes with Node, elsewhere it can be started by name. */
function runNpm(args) {
    const told = process.env.npm_execpath;
    const file = told?.endsWith("npm-cli.js") ? told : join(dirname(process.execPath), "node_modules/npm/bin/npm-cli.js");
    return existsSync(file) ? run(process.execPath, [file, ...args]) : run("npm", args);
}

/** Windows can't move a folder while a virus scanner is reading one of its files. */
export function moveFolder(from, to) {
    for (let triesLeft = process.platform === "win32" ? 50 : 0; ; triesLeft--) {
        try {
            renameSync(from, to);
            return;
        } catch (error) {
            if (triesLeft === 0 || !/EACCES|EBUSY|EPERM/.test(String(error))) {
                throw error;
            }
            Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100);
        }
    }
}

function hashOf(files) {
    const hash = createHash("sha256");
    for (const file of files) {
        hash.update(`${file}\0`)
            .update(readFileSync(join(root, file)))
            .update("\0");
    }
    return hash.digest("hex");
}

const stampOf = (name) => {
    const file = join(state, name);
    return existsSync(file) ? readFileSync(file, "utf8") : "";
};

async function whenChanged(name, hash, result, make) {
    if (stampOf(name) === hash && existsSync(join(root, result))) {
        return;
    }
    await make();
    mkdirSync(state, { recursive: true });
    writeFileSync(join(state, name), hash);
}

const generatorOptions = ["-D", "language=TypeScript", "--exact-output-dir", "true", "-v", "true"];

/** The generator warns about rules that can match an empty text. These do so on purpose: they only return to the previous mode. */
const isIntended = (line) => /^warning\(79\).*_NotContinued /.test(line);

async function generate(dialect, grammars) {
    const folder = `grammars/${dialect}`;
    const target = join(root, folder, "generated");
    const fresh = `${target}.${process.pid}`;
    console.log(`Generating the parser in ${folder} ...`);
    try {
        // The lexer comes first, because the parser uses its token numbers.
        const roots = grammars.filter((file) => /(Lexer|Parser)\.g4$/.test(file)).map((file) => `${folder}/${file}`);
        await runPackage("antlr-ng", [...generatorOptions, "-o", fresh, ...roots], isIntended);
        for (const file of readdirSync(fresh)) {
            const tune = file.endsWith("Parser.ts") ? tuneParser : file.endsWith("Lexer.ts") ? tuneLexer : undefined;
            tune?.(join(fresh, file));
        }
        rmSync(target, { recursive: true, force: true, maxRetries: 10 });
        moveFolder(fresh, target);
    } finally {
        rmSync(fresh, { recursive: true, force: true });
    }
}

export async function setUp() {
    const packages = hashOf(["package-lock.json"]);
    // A clean install deletes the folder first, while other programs may be using it.
    const install = existsSync(join(root, "node_modules")) ? ["install", "--no-save"] : ["ci"];
    await whenChanged("packages", packages, "node_modules", () => runNpm([...install, "--no-audit", "--no-fund"]));
    const { dependencies, devDependencies } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
    const generator = `${dependencies.antlr4ng} ${devDependencies["antlr-ng"]} ${generatorOptions.join(" ")} `;
    const dialects = readdirSync(join(root, "grammars"), { withFileTypes: true }).filter((entry) => entry.isDirectory());
    await Promise.all(
        dialects.map(async ({ name }) => {
            const grammars = readdirSync(join(root, "grammars", name))
                .filter((file) => file.endsWith(".g4"))
                .toSorted();
            if (grammars.length > 0) {
                const hash = generator + hashOf(["tools/tuneParsers.mjs", ...grammars.map((file) => `grammars/${name}/${file}`)]);
                await whenChanged(`grammar-${name}`, hash, `grammars/${name}/generated`, () => generate(name, grammars));
            }
        }),
    );
}

const appFolders = ["backend", "desktop", "grammars", "language", "src"];
const isAppSource = (path) => !/\.test\.tsx?$|[\\/](generated|trees|node_modules)[\\/]/.test(path);

/** The folder for a build of the current sources. It exists if they have been built. */
export function builtApp() {
    const files = appFolders.flatMap((folder) =>
        readdirSync(join(root, folder), { recursive: true, withFileTypes: true })
            .filter((entry) => entry.isFile())
            .map((entry) => relative(root, join(entry.parentPath, entry.name)))
            .filter(isAppSource),
    );
    const hash = hashOf(["package-lock.json", "vite.config.ts", "tools/build.mjs", ...files.toSorted()]);
    return join(root, "dist", hash.slice(0, 16));
}

/**
 * Builds the window and the back end, unless the current sources have already been built.
 * @returns {Promise<string>} the folder. Later builds use other folders, so a running app keeps its files
 */
export async function buildApp() {
    const target = builtApp();
    if (!existsSync(target)) {
        await run(process.execPath, ["tools/build.mjs", target], { env: { ...process.env, NODE_ENV: "production" } });
    }
    return target;
}

/** Whether a program is installed, by its name, or a file, by its full path. */
export function hasProgram(program) {
    const file = process.platform === "win32" ? `${program}.exe` : program;
    return isAbsolute(program)
        ? existsSync(program)
        : (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, file)));
}

/**
 * Installs the Debian packages of those programs (or files, by their full paths) that are missing. Without the rights to do so, prints what
 * is missing.
 * @param {Record<string, string>} packages by program
 */
export async function needPrograms(packages) {
    const missing = Object.entries(packages).filter(([program]) => !hasProgram(program));
    if (missing.length === 0) {
        return;
    }
    if (process.getuid?.() !== 0 || !existsSync("/usr/bin/apt-get")) {
        console.error(`Not installed, but needed by the tests: ${missing.map(([program]) => program).join(", ")}`);
        return;
    }
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
    await run("apt-get", ["-q", "update"], { env });
    await run("apt-get", ["-qy", "install", "--no-install-recommends", ...missing.map(([, debianPackage]) => debianPackage)], { env });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
    await setUp();
}
