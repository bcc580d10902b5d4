import { defineConfig } from "vitest/config";

export default defineConfig({
    test: {
        // The generated parsers are megabytes of code, which take longer to transform than to test.
        experimental: { fsModuleCache: true },
        include: ["{grammars,language,src,backend,desktop}/**/*.test.ts"],
        globalSetup: "tools/databaseServers.ts",
        testTimeout: 30_000,
        hookTimeout: 30_000,
        expect: { poll: { timeout: 10_000 } },
    },
});
