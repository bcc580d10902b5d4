import { configDefaults, defineConfig } from "vitest/config";
import { hasProgram } from "./tools/setup.mjs";

/** The debugger is tested with real Java programs. */
const needJava = ["{backend,src}/oracle-debugger/**", "backend/mcp-debug-tools/**"];
const hasJava = Boolean(process.env.CI) || hasProgram("javac");
if (!hasJava) {
    console.warn("Tests that need javac are left out: it is not installed.");
}

export default defineConfig({
    test: {
        // The generated parsers are megabytes of code, which take longer to transform than to test.
        experimental: { fsModuleCache: true },
        include: ["{grammars,language,src,backend,desktop}/**/*.test.ts"],
        exclude: [...configDefaults.exclude, ...(hasJava ? [] : needJava)],
        // Browsers, servers and sessions have processes of their own beside them.
        maxWorkers: "40%",
        globalSetup: "tools/databaseServers.ts",
        // A window opens in a second or two, but in fifteen where a slow machine runs all tests at once.
        testTimeout: 120_000,
        hookTimeout: 120_000,
        expect: { poll: { timeout: 30_000 } },
    },
});
