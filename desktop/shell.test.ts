import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createIpc } from "./ipc.ts";
import { readLastStart } from "./lastStart.ts";
import { becomeOnlyStart } from "./onlyStart.ts";
import { startShell, type Shell } from "./shell.ts";

test("of many starts one runs, the others find it, and none is taken in by a program that holds its port", async () => {
    const userData = mkdtempSync(join(tmpdir(), "pelquin-"));
    writeFileSync(join(userData, "index.html"), "");
    const told: string[] = [];
    const start = async (): Promise<Shell | undefined> => {
        const ownership = await becomeOnlyStart(userData, "build", (message) => told.push(message));
        return ownership && startShell({ ipc: createIpc(), page: userData, userData, ownership, openWindow: false });
    };

    const starts = await Promise.all([start(), start(), start()]);
    const [first, ...others] = starts.filter((shell) => shell !== undefined);
    expect(others).toEqual([]);
    expect(told).toEqual(Array(2).fill(`Pelquin is running already at ${first!.address}`));
    await first!.end();

    const { port, key } = readLastStart(userData)!;
    const asked: string[] = [];
    const pretender = createServer(({ url }, response) => {
        asked.push(url!);
        response.end('{"shown":true}');
    }).listen(port, "127.0.0.1");
    const other = await start();
    pretender.close();
    expect(asked.some((url) => url.includes(key))).toBe(false);
    await other!.end();

    // The page finds its storage again.
    const last = await start();
    expect(new URL(last!.address).port).toBe(String(port));
    await last!.end();
    rmSync(userData, { recursive: true });
});
