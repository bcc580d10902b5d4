/*
 * Starts real shells without a window in a temporary folder and talks to them over HTTP, as a page
 * would. `start` first competes for the folder and serves only if it wins; what the other starts
 * are told collects in `told`, and the addresses issued for them in `addresses`. The file of the
 * last start carries port and keys on, so each test ends a shell before it expects another to own
 * the folder.
 */
import { createHmac } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { connectToApp } from "../tools/backendTest.ts";
import { createIpc } from "./ipc.ts";
import { lastStartFile, readLastStart } from "./lastStart.ts";
import { becomeOnlyStart } from "./onlyStart.ts";
import { startShell, type Shell } from "./shell.ts";
import { SHELL_CHANNELS, type ShellRequests } from "./shellRequests.ts";

let userData: string;
let told: string[];
let addresses: string[];
beforeEach(() => {
    // The same folder also serves as the built page, hence the empty index.html.
    userData = mkdtempSync(join(tmpdir(), "pelquin-"));
    writeFileSync(join(userData, "index.html"), "");
    told = [];
    addresses = [];
});
afterEach(() => rmSync(userData, { recursive: true }));

async function start(build = "one"): Promise<Shell | undefined> {
    const ownership = await becomeOnlyStart(userData, build, (message) => told.push(message));
    return (
        ownership
        && startShell({
            build,
            ipc: createIpc(),
            page: userData,
            userData,
            ownership,
            openWindow: false,
            tellAddress: (address) => addresses.push(address),
        })
    );
}

test("only one of several starts runs, the others find it, and a program on its port can't impersonate it", async () => {
    const starts = await Promise.all([start(), start(), start()]);
    const [first, ...others] = starts.filter((shell) => shell !== undefined);
    expect(others).toEqual([]);
    // Both losing starts have the winner's build, so `onShow` tells a new address for each instead
    // of announcing a newer build.
    expect(told).toEqual(Array(2).fill("Pelquin is running already; it has just told a new address where it was started."));
    // Neither the contents of the file nor an address that has been used opens anything.
    const { origin } = new URL(first!.address);
    const { showKey, proofKey, ticketSeal } = readLastStart(userData)!;
    for (const known of [showKey, proofKey!, ticketSeal!]) {
        expect((await fetch(`${origin}/open?key=${known}`)).status).toBe(403);
    }
    // Following the redirect would hide the header. The first use of an address sets the cookie,
    // the second gets none.
    expect((await fetch(addresses[0]!, { redirect: "manual" })).headers.get("set-cookie")).toContain("HttpOnly");
    expect((await fetch(addresses[0]!, { redirect: "manual" })).headers.get("set-cookie")).toBeNull();
    await first!.end();

    const { port } = readLastStart(userData)!;
    const asked: string[] = [];
    const pretender = createServer(({ url }, response) => {
        asked.push(url!);
        response.end('{"shown":true}');
    }).listen(port, "127.0.0.1");
    // The usual port is taken, so this start gives up on it after five tries and runs on another.
    const other = await start();
    pretender.close();
    expect(asked.some((url) => url.includes(showKey))).toBe(false);
    await other!.end();

    // The page finds its storage again.
    const last = await start();
    // `usualPort` stayed in the file while `other` ran elsewhere. Browsers keep storage by origin,
    // which includes the port.
    expect(new URL(last!.address).port).toBe(String(port));
    await last!.end();
});

test("a newer build waits until the running one restarts or is closed", async () => {
    const running = (await start())!;
    const changes: boolean[] = [];
    running.newerStarts.onChange((isOneWaiting) => changes.push(isOneWaiting));
    const window = await connectToApp(running.address);
    const shell = window.client<ShellRequests>(SHELL_CHANNELS);
    await expect(shell.restart()).rejects.toThrow("has been closed");

    // Not awaited yet: it settles only once `running` has released the folder.
    const newer = start("two");
    await expect.poll(() => changes).toEqual([true]);
    // This only settles `finished` and records the reason; `end` is what lets the newer start in.
    await shell.restart();
    await running.finished;
    await running.end();
    const second = (await newer)!;
    expect(told).toEqual(["An older Pelquin is running. Its window offers to restart as this new one."]);

    const third = start("three");
    await expect.poll(() => told).toHaveLength(2);
    await second.end();
    // Nobody asked `second` to restart, so its `end` records "closed" and the waiting start gives
    // up instead of opening.
    expect(await third).toBeUndefined();
    expect(told.at(-1)).toBe("The older Pelquin was closed.");
});

test("a page reconnects to the next start, and is told only if the last one was killed", async () => {
    const first = (await start())!;
    const window = await connectToApp(first.address);
    const { ticket, proofKey } = await window.client<ShellRequests>(SHELL_CHANNELS).returnTicket();
    const { origin, host } = new URL(first.address);
    await first.end();

    // As if it had been killed.
    const { ended: _, ...last } = readLastStart(userData)!;
    // `end` has written `ended`; a start that finds the file without it prepares the notice.
    writeFileSync(lastStartFile(userData), JSON.stringify(last));
    const next = (await start())!;
    const proofs: unknown = await (await fetch(`${origin}/back?asked=7`, { method: "POST" })).json();
    // The proof covers the host followed by the number asked, under the key that the page got from
    // the first start.
    expect(proofs).toContain(createHmac("sha256", proofKey).update(`${host}7`).digest("base64url"));

    const back = await connectToApp(`${origin}/open?key=${ticket}`);
    const shell = back.client<ShellRequests>(SHELL_CHANNELS);
    expect([await shell.takeNotice(), await shell.takeNotice()]).toEqual([expect.stringContaining("closed unexpectedly"), null]);
    // An open window isn't pushed aside.
    expect((await fetch(`${origin}/open?key=${ticket}`)).status).toBe(403);
    // The areas are still ending; a page that came back now would be lost a moment later.
    await next.end(async () => {
        // `end` calls this after setting `isEnding` but before closing the server, so an answer
        // still comes, and it is empty.
        expect(await (await fetch(`${origin}/back?asked=7`, { method: "POST" })).json()).toEqual([]);
    });
});
