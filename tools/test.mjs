// Runs all checks: format, types, lint and tests. Further arguments go to the test runner (`npm test -- grammars`).
import { readdirSync, existsSync } from "node:fs";
import { join } from "node:path";
import { buildApp, needPrograms, root, runPackage, setUp } from "./setup.mjs";

/** By the program, or file, that the tests need. */
const debianPackages = {
    openssl: "openssl",
    javac: "default-jdk-headless",
    // Elsewhere, tests of servers that aren't available are skipped.
    ...(process.platform === "linux" && {
        ...(!process.env.PELQUIN_BROWSER && { chromium: "chromium" }),
        ssh: "openssh-client",
        "/usr/sbin/sshd": "openssh-server",
        "/usr/sbin/mariadbd": "mariadb-server-core",
        my_print_defaults: "mariadb-client-core",
        pgrep: "procps",
        "dbus-daemon": "dbus-daemon",
        "gnome-keyring-daemon": "gnome-keyring",
        // Only CI, and anyone who changes them, compiles the grammars of the incremental parsing library.
        ...(process.env.CI && { clang: "clang", "wasm-ld": "lld", "/usr/include/tree_sitter/parser.h": "libtree-sitter-dev" }),
    }),
};

await Promise.all([setUp().then(buildApp), needPrograms(debianPackages)]);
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
