import { configDefaults, defineConfig } from "vitest/config";
import { hasProgram } from "./tools/setup.mjs";

/** Tests of the debugger use real Java programs. */
const needJava = ["{backend,src}/oracle-debugger/**", "backend/mcp-debug-tools/**"];
const hasJava = Boolean(process.env.CI) || hasProgram("javac");
if (!hasJava) {
    console.warn("Skipping the tests that need javac, which isn't installed.");
}

export default defineConfig({
    test: {
        // The generated parsers are megabytes of code, and transforming them takes longer than testing them.
        experimental: { fsModuleCache: true },
        include: ["{grammars,language,src,backend,desktop}/**/*.test.ts"],
        exclude: [...configDefaults.exclude, ...(hasJava ? [] : needJava)],
        // Browsers, servers and sessions also run in separate processes.
        maxWorkers: "50%",
        globalSetup: "tools/databaseServers.ts",
        // A window opens in a second or two, but takes fifteen on a slow machine that runs all tests at once.
        testTimeout: 120_000,
        hookTimeout: 120_000,
        expect: { poll: { timeout: 30_000 } },
    },
});
