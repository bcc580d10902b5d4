// Runs all checks: format, types, lint and tests. Further arguments go to the test runner (`npm test -- grammars`).
import { readdirSync, existsSync } from "node:fs";
import { join } from "node:path";
import { buildApp, needProgram, root, runPackage, setUp } from "./setup.mjs";

/** One after the other, since only one installation can run at a time. */
async function needPrograms() {
    await needProgram("openssl");
    await needProgram("javac", "default-jdk-headless");
    if (process.platform !== "linux") {
        // Tests of servers that aren't available are skipped.
        return;
    }
    if (!process.env.PELQUIN_BROWSER) {
        await needProgram("chromium");
    }
    await needProgram("ssh", "openssh-client");
    await needProgram("/usr/sbin/sshd", "openssh-server");
    await needProgram("/usr/sbin/mariadbd", "mariadb-server-core");
    await needProgram("my_print_defaults", "mariadb-client-core");
    await needProgram("pgrep", "procps");
    await needProgram("dbus-daemon");
    await needProgram("gnome-keyring-daemon", "gnome-keyring");
    if (process.env.CI) {
        // Only CI, and anyone who changes them, compiles the grammars of the incremental parsing library.
        await needProgram("clang");
        await needProgram("wasm-ld", "lld");
        await needProgram("/usr/include/tree_sitter/parser.h", "libtree-sitter-dev");
    }
}

await setUp();
await Promise.all([buildApp(), needPrograms()]);
const projects = readdirSync(root).filter((folder) => existsSync(join(root, folder, "tsconfig.json")));
const checks = await Promise.allSettled([
    ...[".", ...projects].map((project) => runPackage("typescript", ["-p", project])),
    runPackage("oxlint", ["--deny-warnings"]),
    runPackage("oxfmt", ["--check"]),
]);
// The tests run alone, because tests in a real browser depend on time.
checks.push(...(await Promise.allSettled([runPackage("vitest", ["run", ...process.argv.slice(2)])])));
const failures = checks.filter((check) => check.status === "rejected");
for (const { reason } of failures) {
    console.error(reason.message);
}
process.exitCode = failures.length > 0 ? 1 : 0;
