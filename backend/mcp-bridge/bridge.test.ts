import { mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import { afterAll, afterEach, expect, test } from "vitest";
import { startApp, type RunningApp } from "../../tools/runningApp.ts";
import { onWindows } from "../../tools/systems.ts";

const userData = mkdtempSync(join(tmpdir(), "pelquin-"));
const file = join(userData, "assistant", "bridge.json");
let app: RunningApp | undefined;

async function start(): Promise<void> {
    app = await startApp(userData);
    await expect.poll(() => statSync(file, { throwIfNoEntry: false })?.mode).toBe(0o100600);
}

writeFileSync(join(userData, "connections.json"), JSON.stringify([{ id: "a", engine: "sqlite", name: "Shop", assistant: "read" }]));
writeFileSync(join(userData, "assistant.json"), JSON.stringify({ isOn: true, port: 0 }));
afterEach(() => app?.end());
afterAll(() => rmSync(userData, { recursive: true }));

test.for(["legacy", "auto"] as const)(
    "an agent of the generation %s continues after Pelquin has been restarted",
    async (mode, { skip }) => {
        skip(onWindows, "a test can't tell a program to end in good order there");
        await start();
        const client = new Client({ name: "Tester", version: "1" }, { versionNegotiation: { mode } });
        await client.connect(new StdioClientTransport({ command: process.execPath, args: [join(userData, "assistant", "bridge.mjs")] }));
        const ask = () => client.callTool({ name: "list_connections", arguments: {} });
        const found = { structuredContent: { connections: [{ name: "Shop" }] } };
        expect(await ask()).toMatchObject(found);
        await app!.end();
        expect(statSync(file, { throwIfNoEntry: false })).toBeUndefined();
        await expect(ask()).rejects.toThrow("Pelquin isn't running, or its server for agents is switched off.");
        await start();
        expect(await ask()).toMatchObject(found);
        await client.close();
    },
);
