import { readFileSync } from "node:fs";
import { join } from "node:path";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";

const script = readFileSync(join(import.meta.dirname, "kustoWorker.ts"), "utf8");

test.each([
    ["https://pelquin.example/editor/kustoWorker.js", "https://pelquin.example/editor/"],
    ["http://127.0.0.1:8123/kustoWorker.js?version=7#kusto", "http://127.0.0.1:8123/"],
])("from %s, the worker loads the editor's main script next to it", (href, baseUrl) => {
    const loaded: string[] = [];
    const self = { location: { href }, MonacoEnvironment: { getWorker: "of somebody else" } };
    runInNewContext(script, { self, importScripts: (...urls: string[]) => loaded.push(...urls) });
    expect(self.MonacoEnvironment).toEqual({ baseUrl });
    expect(loaded).toEqual([`${baseUrl}vs/base/worker/workerMain.js`]);
});
