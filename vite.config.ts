import { readFileSync } from "node:fs";
import react from "@vitejs/plugin-react";
import { build, defineConfig, type Plugin, type Rolldown } from "vite";

/** On a slow machine, the bundler would otherwise print its timings when Pelquin is started for the first time. */
const checks = { bundlerTimings: false };

/** Nearly every start shows a script, so the browser loads and compiles the editor while the interface starts. It runs when a script is shown. */
const preloadEditor: Plugin = {
    name: "preload-editor",
    transformIndexHtml: {
        order: "post",
        handler(_html, { bundle = {} }) {
            const chunks = Object.values(bundle).filter((file): file is Rolldown.OutputChunk => file.type === "chunk");
            const script = chunks.find(({ facadeModuleId }) => facadeModuleId?.endsWith("/tabs/script/Script.tsx"));
            const atStart = new Set(chunks.filter(({ isEntry }) => isEntry).flatMap(({ fileName, imports }) => [fileName, ...imports]));
            const files = script ? [script.fileName, ...script.imports].filter((file) => !atStart.has(file)) : [];
            return files.map((file) => ({
                tag: "link",
                attrs: { rel: "modulepreload", crossorigin: true, href: `./${file}` },
                injectTo: "head",
            }));
        },
    },
};

/** The code editor's own directory, with workers that load classic scripts, and those scripts. */
const editorDirectory: Plugin = {
    name: "editor-directory",
    async generateBundle() {
        const workers = {
            "kustoWorker.js": "language/kusto/kustoWorker.ts",
            "vs/base/worker/workerMain.js": "language/kusto/workerMain.ts",
        };
        for (const [file, input] of Object.entries(workers)) {
            const built = (await build({
                configFile: false,
                logLevel: "warn",
                build: { write: false, rolldownOptions: { input, output: { format: "iife" }, checks } },
            })) as Rolldown.RolldownOutput;
            this.emitFile({ type: "asset", fileName: `editor/${file}`, source: built.output[0].code });
        }
        for (const file of ["bridge.min.js", "Kusto.Language.Bridge.min.js"]) {
            this.emitFile({
                type: "asset",
                fileName: `editor/vs/language/kusto/${file}`,
                source: readFileSync(`node_modules/@kusto/language-service-next/${file}`),
            });
        }
    },
};

/** The names of the incremental parsing library's grammars already contain a hash. */
const hasHash = /-[\da-f]{8}\.wasm$/;

/** The window. It uses only its own files, and works at any address. */
export default defineConfig({
    root: "src",
    base: "./",
    plugins: [react(), preloadEditor, editorDirectory],
    build: {
        assetsInlineLimit: 0,
        target: "chrome120",
        chunkSizeWarningLimit: 5000,
        // Everything that each start needs is in one file, because a browser takes longer to fetch fifty files than to run them.
        rolldownOptions: { checks, output: { codeSplitting: { groups: [{ name: "start", tags: ["$initial"] }] } } },
    },
    worker: {
        format: "es",
        rolldownOptions: {
            output: {
                assetFileNames: ({ names: [name = ""] }) =>
                    hasHash.test(name) ? "assets/[name][extname]" : "assets/[name]-[hash][extname]",
            },
            // The incremental parsing library contains an eval that these grammars never use.
            checks: { ...checks, eval: false },
        },
    },
});
