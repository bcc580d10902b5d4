import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createIpc } from "./ipc.ts";
import { startShell, type Started } from "./shell.ts";

const end = (started: Started): unknown => !started.runsAlready && started.end();

test("a second start finds the running one, and is not taken in by a program that holds its port", async () => {
    const userData = mkdtempSync(join(tmpdir(), "pelquin-"));
    writeFileSync(join(userData, "index.html"), "");
    const start = (): Promise<Started> => startShell({ ipc: createIpc(), page: userData, userData, openWindow: false });

    const first = await start();
    expect(await start()).toEqual({ runsAlready: true, shown: false, address: first.address });
    await end(first);

    const { port } = JSON.parse(readFileSync(join(userData, "last-start.json"), "utf8")) as { port: number };
    const asked: string[] = [];
    const pretender = createServer(({ url }, response) => {
        asked.push(url!);
        response.end('{"shown":true}');
    }).listen(port, "127.0.0.1");
    const other = await start();
    pretender.close();
    expect(other).toMatchObject({ runsAlready: false });
    expect(asked.some((url) => url.includes(new URL(first.address).searchParams.get("key")!))).toBe(false);
    await end(other);
    rmSync(userData, { recursive: true });
});
