// Brings a checkout to the state in which everything else can run: packages as the lock file says,
// parsers as the grammars say. Does nothing when both are up to date. Uses nothing but Node itself.
import { createHash } from "node:crypto";
import { spawn } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));
const state = join(root, ".setup");

/**
 * Runs a command in the project's folder; rejects when it does not end with 0.
 * @returns {Promise<void>}
 */
export function run(command, args, options = {}) {
    return new Promise((resolve, reject) => {
        const child = spawn(command, args, { cwd: root, stdio: "inherit", ...options });
        child.on("error", reject);
        child.on("exit", (code, signal) => {
            if (code === 0) {
                resolve();
            } else {
                reject(new Error(`${command} ${args.slice(0, 3).join(" ")} ended with ${signal ?? code}`));
            }
        });
    });
}

/** The path of a program that an installed package brings. */
export const bin = (name) => join(root, "node_modules", ".bin", name);

function hashOf(files) {
    const hash = createHash("sha256");
    for (const file of files) {
        hash.update(`${file}\0`).update(readFileSync(join(root, file))).update("\0");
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

async function generate(dialect, grammars) {
    const folder = `grammars/${dialect}`;
    const target = join(root, folder, "generated");
    const fresh = `${target}.${process.pid}`;
    try {
        // The lexer goes first: the parser takes its token numbers.
        const roots = grammars.filter((file) => /(Lexer|Parser)\.g4$/.test(file)).map((file) => `${folder}/${file}`);
        await run(bin("antlr-ng"), ["-D", "language=TypeScript", "--exact-output-dir", "true", "-v", "true", "-o", fresh, ...roots]);
        rmSync(target, { recursive: true, force: true });
        renameSync(fresh, target);
    } finally {
        rmSync(fresh, { recursive: true, force: true });
    }
}

export async function setUp() {
    const packages = hashOf(["package-lock.json"]);
    await whenChanged("packages", packages, "node_modules", () => run("npm", ["ci", "--no-audit", "--no-fund"]));
    const dialects = readdirSync(join(root, "grammars"), { withFileTypes: true }).filter((entry) => entry.isDirectory());
    await Promise.all(dialects.map(async ({ name }) => {
        const grammars = readdirSync(join(root, "grammars", name)).filter((file) => file.endsWith(".g4")).toSorted();
        if (grammars.length > 0) {
            const hash = packages + hashOf(grammars.map((file) => `grammars/${name}/${file}`));
            await whenChanged(`grammar-${name}`, hash, `grammars/${name}/generated`, () => generate(name, grammars));
        }
    }));
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
    await setUp();
}
