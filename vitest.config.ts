import { defineConfig } from "vitest/config";

export default defineConfig({
    test: {
        // The generated parsers are megabytes of code, which take longer to transform than to test.
        experimental: { fsModuleCache: true },
        include: ["{grammars,language,src,backend,desktop}/**/*.test.ts"],
        // Browsers, servers and sessions have processes of their own beside them.
        maxWorkers: "40%",
        globalSetup: "tools/databaseServers.ts",
        // A window opens in a second or two, but in fifteen where a slow machine runs all tests at once.
        testTimeout: 120_000,
        hookTimeout: 120_000,
        expect: { poll: { timeout: 30_000 } },
    },
});
