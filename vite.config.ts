import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin, type Rolldown } from "vite";

/** Nearly every start shows a script, so the browser fetches and compiles the editor while the interface starts; it runs when a script is shown. */
const preloadEditor: Plugin = {
    name: "preload-editor",
    transformIndexHtml: {
        order: "post",
        handler(_html, { bundle = {} }) {
            const chunks = Object.values(bundle).filter((file): file is Rolldown.OutputChunk => file.type === "chunk");
            const script = chunks.find(({ facadeModuleId }) => facadeModuleId?.endsWith("/tabs/script/Script.tsx"));
            const atStart = new Set(chunks.filter(({ isEntry }) => isEntry).flatMap(({ fileName, imports }) => [fileName, ...imports]));
            const files = script ? [script.fileName, ...script.imports].filter((file) => !atStart.has(file)) : [];
            return files.map((file) => ({ tag: "link", attrs: { rel: "modulepreload", crossorigin: true, href: `./${file}` }, injectTo: "head" }));
        },
    },
};

/** The window. It runs from its own files only, whatever address they are served at. */
export default defineConfig({
    root: "src",
    base: "./",
    plugins: [react(), preloadEditor],
    build: { assetsInlineLimit: 0, target: "chrome120", chunkSizeWarningLimit: 5000 },
    worker: { format: "es" },
});
