import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { openAppWindow, type AppWindow } from "./appWindow.ts";
import type { IpcServer } from "./ipc.ts";
import { pageFiles } from "./page.ts";
import { startServer, type RunningServer, type ServerOptions } from "./server.ts";
import { writePrivateFile } from "./userData.ts";

export interface ShellOptions {
    ipc: IpcServer;
    /** The built page. */
    page: string;
    userData: string;
    /** False leaves it to the user to open the address in a browser. */
    openWindow: boolean;
}

export type Started =
    /** Another start with the same user data runs already; `shown` when its window has been brought to the front. */
    | { runsAlready: true; shown: boolean; address: string }
    | { runsAlready: false; address: string; window: AppWindow | undefined; whyNoWindow: string | undefined; end: () => Promise<void> };

interface LastStart {
    port: number;
    key: string;
}

const addressOf = ({ port, key }: LastStart): string => `http://127.0.0.1:${port}/open?key=${key}`;

/** The page's storage belongs to its address, so every start takes the port of the one before. */
function readLastStart(file: string): LastStart | undefined {
    try {
        const { port, key } = JSON.parse(readFileSync(file, "utf8")) as Partial<LastStart>;
        return Number.isInteger(port) && typeof key === "string" ? { port: port!, key } : undefined;
    } catch {
        return undefined;
    }
}

async function bringToFront({ port, key }: LastStart): Promise<{ shown: boolean } | undefined> {
    try {
        const answer = await fetch(`http://127.0.0.1:${port}/show?key=${key}`, { method: "POST", signal: AbortSignal.timeout(3000) });
        return answer.ok ? await answer.json() as { shown: boolean } : undefined;
    } catch {
        return undefined;
    }
}

/** Takes the last start's port. When it is taken, either by a running Pelquin, or by a program that knows nothing of our key. */
async function serve(options: Omit<ServerOptions, "port">, lastStartFile: string): Promise<RunningServer | { running: LastStart; shown: boolean }> {
    const port = readLastStart(lastStartFile)?.port ?? 0;
    try {
        return await startServer({ ...options, port });
    } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") {
            throw error;
        }
    }
    // One that has only just started may not have written its key yet.
    for (let attempt = 0; attempt < 5; attempt++) {
        const running = readLastStart(lastStartFile);
        const answer = running && await bringToFront(running);
        if (answer) {
            return { running, shown: answer.shown };
        }
        await wait(100);
    }
    return startServer({ ...options, port: 0 });
}

export async function startShell({ ipc, page, userData, openWindow }: ShellOptions): Promise<Started> {
    const lastStartFile = join(userData, "last-start.json");
    const key = randomBytes(32).toString("base64url");
    let window: AppWindow | undefined;

    const onShow = (): boolean => {
        window?.bringToFront();
        return window !== undefined;
    };
    const server = await serve({ key, page: pageFiles(page), onWindow: ipc.connect, onShow }, lastStartFile);
    if ("running" in server) {
        return { runsAlready: true, shown: server.shown, address: addressOf(server.running) };
    }
    const start = { port: server.port, key };
    const address = addressOf(start);
    writePrivateFile(lastStartFile, JSON.stringify(start));

    let whyNoWindow: string | undefined;
    if (openWindow) {
        try {
            window = await openAppWindow({ profile: join(userData, "window"), address });
        } catch (error) {
            whyNoWindow = (error as Error).message;
        }
    }

    return {
        runsAlready: false,
        address,
        window,
        whyNoWindow,
        async end() {
            // The window goes first: what it still has to save arrives while everything is running.
            await window?.close();
            await ipc.close();
            await server.close();
        },
    };
}
