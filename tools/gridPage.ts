/*
 * Builds the grid's page into a temporary folder and serves it from there on the local machine
 * until the caller ends it, which stops the server and then deletes the folder.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build, preview } from "vite";

export interface ServedPage {
    address: string;
    end: () => Promise<void>;
}

/** Builds and serves a page with nothing but a grid. */
export async function serveGridPage(): Promise<ServedPage> {
    const outDir = mkdtempSync(join(tmpdir(), "pelquin-grid-"));
    const options = { root: join(import.meta.dirname, "gridPage"), configFile: false, logLevel: "error", base: "./" } as const;
    await build({
        ...options,
        build: { outDir, emptyOutDir: true, assetsInlineLimit: 0, target: "chrome120", chunkSizeWarningLimit: 5000 },
        worker: { format: "es" },
    });
    // Port 0 lets the system pick a free one, so several pages can be served at once; the address
    // is therefore read from the running server.
    const server = await preview({ ...options, build: { outDir }, preview: { port: 0, host: "127.0.0.1" } });
    return {
        address: server.resolvedUrls!.local[0]!,
        async end() {
            await server.close();
            rmSync(outDir, { recursive: true, force: true });
        },
    };
}
