import { createHash, randomBytes } from "node:crypto";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { openAppWindow, type AppWindow } from "./appWindow.ts";
import type { IpcServer } from "./ipc.ts";
import { addressOf, lastStartFile, type LastStart } from "./lastStart.ts";
import type { Ownership } from "./onlyStart.ts";
import { pageFiles } from "./page.ts";
import type { ShowAnswer } from "./runningProgram.ts";
import { createTextFiles } from "./safeFiles.ts";
import { startServer, type RunningServer, type ServerOptions } from "./server.ts";
import { SHELL_CHANNELS, type ShellRequests } from "./shellRequests.ts";

export interface ShellOptions {
    ipc: IpcServer;
    /** The built page. */
    page: string;
    userData: string;
    ownership: Ownership;
    /** False leaves it to the user to open the address in a browser. */
    openWindow: boolean;
}

export interface Shell {
    address: string;
    window: AppWindow | undefined;
    whyNoWindow: string | undefined;
    /** `endAreas` is called when the window can ask for nothing more. Only after it another start may write the user data. */
    end: (endAreas?: () => Promise<void>) => Promise<void>;
}

const newSecret = (): string => randomBytes(32).toString("base64url");

/** Below the ports that systems give to outgoing connections, so that it is free at the next start, too. */
const firstPort = (userData: string): number => 10_000 + (createHash("sha256").update(userData).digest().readUInt16BE() % 20_000);

/** Takes any other port when the usual one stays taken: a killed program may need a moment to give it back. */
async function serve(options: ServerOptions): Promise<RunningServer> {
    for (let tries = 0; tries < 5; tries++) {
        try {
            return await startServer(options);
        } catch (error) {
            // Windows keeps ranges of ports for itself, others after every boot.
            if (!["EADDRINUSE", "EACCES"].includes((error as NodeJS.ErrnoException).code ?? "")) {
                throw error;
            }
        }
        await wait(100);
    }
    return startServer({ ...options, port: 0 });
}

/** How long (ms) the back end waits for its handlers when it ends. */
const patience = 1000;

export async function startShell({ ipc, page, userData, ownership, openWindow }: ShellOptions): Promise<Shell> {
    const { usualPort, place, background } = ownership.last ?? {
        usualPort: firstPort(userData),
        place: newSecret(),
        background: "Canvas",
    };
    const key = newSecret();
    let window: AppWindow | undefined;
    let isEnding = false;

    const onShow = (): ShowAnswer => {
        window?.bringToFront();
        return isEnding ? {} : { shown: window !== undefined };
    };
    const server = await serve({ port: usualPort, key, place, page: pageFiles(page), onWindow: ipc.connect, onShow });
    const start: LastStart = { port: server.port, usualPort, place, key, background, process: process.pid };
    const files = createTextFiles();
    const keepStart = (): Promise<void> => files.write(lastStartFile(userData), JSON.stringify(start));
    // Where the disk is full, the window opens all the same. Only a second start won't find it.
    await keepStart().catch(() => {});
    ipc.handle<ShellRequests>(SHELL_CHANNELS, {
        setBackground(colour) {
            start.background = colour;
            return keepStart();
        },
    });

    const address = addressOf(start);
    let whyNoWindow: string | undefined;
    if (openWindow) {
        try {
            window = await openAppWindow({ profile: join(userData, "window"), address, background });
        } catch (error) {
            whyNoWindow = (error as Error).message;
        }
    }

    return {
        address,
        window,
        whyNoWindow,
        async end(endAreas) {
            isEnding = true;
            // The window goes first: what it still has to save arrives while everything is running.
            await window?.close();
            await ipc.close(patience);
            await endAreas?.();
            start.ended = "closed";
            await keepStart().catch(() => {});
            await server.close();
            ownership.release();
        },
    };
}
