// The whole gate: types, lint and tests. Further words go to the test runner (`npm test -- grammars`).
import { readdirSync, existsSync } from "node:fs";
import { join } from "node:path";
import { bin, buildApp, needProgram, root, run, setUp } from "./setup.mjs";

await setUp();
await Promise.all([buildApp(), process.env.PELQUIN_BROWSER || needProgram("chromium")]);
const projects = readdirSync(root).filter((folder) => existsSync(join(root, folder, "tsconfig.json")));
const checks = await Promise.allSettled([
    ...[".", ...projects].map((project) => run(bin("tsc"), ["-p", project])),
    run(bin("oxlint"), ["--deny-warnings"]),
    run(bin("vitest"), ["run", ...process.argv.slice(2)]),
]);
const failures = checks.filter((check) => check.status === "rejected");
for (const { reason } of failures) {
    console.error(reason.message);
}
process.exitCode = failures.length > 0 ? 1 : 0;
