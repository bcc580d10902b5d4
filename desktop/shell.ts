import { createHash, randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { openAppWindow, type AppWindow } from "./appWindow.ts";
import type { IpcServer } from "./ipc.ts";
import { pageFiles } from "./page.ts";
import { createTextFiles } from "./safeFiles.ts";
import { proofOf, startServer, type RunningServer, type ServerOptions } from "./server.ts";
import { SHELL_CHANNELS, type ShellRequests } from "./shellRequests.ts";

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
    place: string;
    background: string;
}

const addressOf = ({ port, key }: LastStart): string => `http://127.0.0.1:${port}/open?key=${key}`;

const newSecret = (): string => randomBytes(32).toString("base64url");

/** Of two first starts at the same moment the later one finds this port taken. */
const firstPort = (userData: string): number => 10_000 + (createHash("sha256").update(userData).digest().readUInt16BE() % 20_000);

/** The page's storage and its compiled code belong to its address, so every start takes the port and the place of the one before. */
function readLastStart(file: string): LastStart | undefined {
    try {
        const { port, key, place, background } = JSON.parse(readFileSync(file, "utf8")) as Partial<LastStart>;
        return Number.isInteger(port) && key && place && background ? { port: port!, key, place, background } : undefined;
    } catch {
        return undefined;
    }
}

async function bringToFront({ port, key }: LastStart): Promise<{ shown: boolean } | undefined> {
    try {
        const answer = await fetch(`http://127.0.0.1:${port}/show?key=${proofOf(key, "secondStart")}`, {
            method: "POST",
            signal: AbortSignal.timeout(3000),
        });
        const { shown, proof } = (await answer.json()) as { shown?: boolean; proof: string };
        return proof === proofOf(key, "runningProgram") && shown !== undefined ? { shown } : undefined;
    } catch {
        return undefined;
    }
}

/** How long a start waits (ms) for one that is about to end, or hasn't written its key yet. */
const patience = 3000;

/** Takes the last start's port. When it is taken, either by a running Pelquin, or by a program that knows nothing of our key. */
async function serve(options: ServerOptions, lastStartFile: string): Promise<RunningServer | { running: LastStart; shown: boolean }> {
    for (const end = Date.now() + patience; Date.now() < end; await wait(100)) {
        try {
            return await startServer(options);
        } catch (error) {
            // Windows keeps ranges of ports for itself, others after every boot.
            if (!["EADDRINUSE", "EACCES"].includes((error as NodeJS.ErrnoException).code ?? "")) {
                throw error;
            }
        }
        const running = readLastStart(lastStartFile);
        const answer = running && (await bringToFront(running));
        if (answer) {
            return { running, shown: answer.shown };
        }
    }
    return startServer({ ...options, port: 0 });
}

export async function startShell({ ipc, page, userData, openWindow }: ShellOptions): Promise<Started> {
    const lastStartFile = join(userData, "last-start.json");
    const { port, place, background } = readLastStart(lastStartFile) ?? {
        port: firstPort(userData),
        place: newSecret(),
        background: "Canvas",
    };
    const key = newSecret();
    let window: AppWindow | undefined;
    let isEnding = false;

    const onShow = (): boolean | undefined => {
        window?.bringToFront();
        return isEnding ? undefined : window !== undefined;
    };
    const server = await serve({ port, key, place, page: pageFiles(page), onWindow: ipc.connect, onShow }, lastStartFile);
    if ("running" in server) {
        return { runsAlready: true, shown: server.shown, address: addressOf(server.running) };
    }
    const start = { port: server.port, key, place, background };
    const address = addressOf(start);
    const files = createTextFiles();
    const keepStart = (): Promise<void> => files.write(lastStartFile, JSON.stringify(start));
    await keepStart();
    ipc.handle<ShellRequests>(SHELL_CHANNELS, {
        setBackground(colour) {
            start.background = colour;
            return keepStart();
        },
    });

    let whyNoWindow: string | undefined;
    if (openWindow) {
        try {
            window = await openAppWindow({ profile: join(userData, "window"), address, background });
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
            isEnding = true;
            // The window goes first: what it still has to save arrives while everything is running.
            await window?.close();
            await ipc.close(patience);
            await server.close();
        },
    };
}
