import { createHash } from "node:crypto";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { openAppWindow, type AppWindow } from "./appWindow.ts";
import { createDock, type Dock } from "./dock.ts";
import type { IpcServer } from "./ipc.ts";
import { lastStartFile, type LastStart } from "./lastStart.ts";
import { createNewerStarts, type NewerStarts } from "./newerStarts.ts";
import type { Ownership } from "./onlyStart.ts";
import { pageFiles } from "./page.ts";
import type { ShowAnswer } from "./runningProgram.ts";
import { createTextFiles } from "./safeFiles.ts";
import { newSecret, sealOf, startServer, type RunningServer, type ServerOptions } from "./server.ts";
import { SHELL_CHANNELS, type ShellRequests } from "./shellRequests.ts";

export interface ShellOptions {
    /** Identifies the state of the sources that this program was built from. */
    build: string;
    ipc: IpcServer;
    /** The built page. */
    page: string;
    /** Complete pages that the window shows in frames, by their addresses. */
    framed?: Record<string, string>;
    userData: string;
    ownership: Ownership;
    /** If false, the user opens the address in a browser. */
    openWindow: boolean;
    /** Receives a new address when a second start asks for the window and there is none of our own. */
    tellAddress: (address: string) => void;
}

export interface Shell {
    address: string;
    window: AppWindow | undefined;
    whyNoWindow: string | undefined;
    /** Settles when the user has closed the window or has asked for the newer Pelquin that is waiting. */
    finished: Promise<void>;
    dock: Dock;
    newerStarts: NewerStarts;
    /** `endAreas` is called when the window can't send any more requests. Another start may write the user data only after that. */
    end: (endAreas?: () => Promise<void>) => Promise<void>;
}

/**
 * Below the ports that systems use for outgoing connections, so that it is free at the next start, too, and above 10080, the last one that
 * browsers refuse to open.
 */
const firstPort = (userData: string): number => 10_100 + (createHash("sha256").update(userData).digest().readUInt16BE() % 19_900);

/** Takes any other port if the usual one stays in use: the system may need a moment to free the port of a killed program. */
async function serve(options: ServerOptions): Promise<RunningServer> {
    for (let tries = 0; tries < 5; tries++) {
        try {
            return await startServer(options);
        } catch (error) {
            // Windows reserves ranges of ports, different ones after each boot.
            if (!["EADDRINUSE", "EACCES"].includes((error as NodeJS.ErrnoException).code ?? "")) {
                throw error;
            }
        }
        await wait(100);
    }
    return startServer({ ...options, port: 0 });
}

/** How long (ms) the window and the handlers may take to end. A large text that is being saved needs a moment. */
const patience = 3500;

const noticeOfKilled = "Pelquin closed unexpectedly last time. Your tabs and texts are as they were last saved.";

export async function startShell({ build, ipc, page, framed, userData, ownership, openWindow, tellAddress }: ShellOptions): Promise<Shell> {
    const { last } = ownership;
    const { usualPort, place, background } = last ?? { usualPort: firstPort(userData), place: newSecret(), background: "Canvas" };
    const secrets = { key: newSecret(), showKey: newSecret(), proofKey: newSecret(), ticket: newSecret() };
    let windowKey = openWindow ? newSecret() : undefined;
    const dock = createDock();
    const newerStarts = createNewerStarts();
    let window: AppWindow | undefined;
    let isEnding = false;

    function onShow(otherBuild: string, gone: Promise<unknown>): ShowAnswer {
        window?.bringToFront();
        if (isEnding) {
            return {};
        }
        const mayMakeWay = otherBuild !== build;
        if (mayMakeWay) {
            newerStarts.add(gone);
        } else if (!window) {
            tellAddress(server.address());
        }
        return { shown: window !== undefined, mayMakeWay };
    }
    const server = await serve({
        port: usualPort,
        secrets,
        last,
        windowKey: () => windowKey,
        place,
        page: pageFiles(page, framed),
        isEnding: () => isEnding,
        onWindow: ipc.connect,
        onShow,
    });
    const { showKey, proofKey, ticket } = secrets;
    // Nothing in it can open a window, since other programs of this user can read the file, too.
    const start: LastStart = {
        port: server.port,
        usualPort,
        place,
        showKey,
        proofKey,
        ticketSeal: sealOf(ticket),
        background,
        process: process.pid,
    };
    const files = createTextFiles();
    const keepStart = (): Promise<void> => files.write(lastStartFile(userData), JSON.stringify(start));
    // On a full disk the window still opens. Only a second start won't find it.
    await keepStart().catch(() => {});

    let notice = last && !last.ended ? noticeOfKilled : null;
    const askedToRestart = new Promise<void>((resolve) => {
        ipc.handle<ShellRequests>(SHELL_CHANNELS, {
            setBackground(colour) {
                start.background = colour;
                return keepStart();
            },
            watchBadge: { lasting: dock.watchBadge },
            restart() {
                if (!newerStarts.isOneWaiting()) {
                    throw new Error("The newer Pelquin that was waiting has been closed. Start it again.");
                }
                start.ended = "for a newer one";
                resolve();
            },
            takeNotice() {
                const taken = notice;
                notice = null;
                return taken;
            },
            returnTicket: () => ({ ticket, proofKey }),
        });
    });

    const address = server.address();
    let whyNoWindow: string | undefined;
    if (openWindow) {
        try {
            window = await openAppWindow({ profile: join(userData, "window"), address: server.address, background, key: windowKey! });
        } catch (error) {
            whyNoWindow = (error as Error).message;
            // In that case any browser will do.
            windowKey = undefined;
        }
    }

    return {
        address,
        window,
        whyNoWindow,
        dock,
        newerStarts,
        finished: Promise.race([askedToRestart, ...(window ? [window.closed] : [])]),
        async end(endAreas) {
            isEnding = true;
            const told = Date.now();
            // The window closes first: what it still has to save arrives while everything is running.
            await window?.close();
            await ipc.close(patience - (Date.now() - told));
            try {
                await endAreas?.();
            } finally {
                start.ended ??= "closed";
                await keepStart().catch(() => {});
                await server.close();
                ownership.release();
            }
        },
    };
}
