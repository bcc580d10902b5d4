import { spawn, type ChildProcess } from "node:child_process";
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { env, platform } from "node:process";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { findBrowser } from "./browser.ts";
import { connectDevTools, type DevTools } from "./devTools.ts";
import { replaceFile } from "./safeFiles.ts";

interface TargetInfo {
    targetId: string;
    type: string;
    url: string;
    title: string;
}

export interface AppWindow {
    /** Settles when the user has closed the window or its browser has ended, other than by a crash. */
    closed: Promise<void>;
    bringToFront(): void;
    /** Closes the window and waits until its browser has ended. */
    close(): Promise<void>;
}

export interface AppWindowOptions {
    /** The browser's profile: the window's place on the screen and what the page stores. */
    profile: string;
    /** Given to the page of this window only, through the pipe. No file has it. */
    key: string;
    /** Returns a new address. It contains a key, so the browser gets it through the pipe and not on its command line, which others can read. */
    address: () => string;
    /** A CSS colour for the window until the page is there. */
    background: string;
}

/** How long (ms) the page may take to close, the browser to end, and to open. */
const longestClosing = 2000;
const longestEnd = 1000;
const longestStart = 30_000;
/** A page that crashes again within this time (ms) is left as it is, for the user to reload. A browser that does so isn't started again. */
const crashPause = 10_000;

/** The browser remembers the window's place by this address up to the question mark, but only when it has no dot. */
const emptyPage = (background: string): string =>
    `data:text/html,%3Cmeta name=color-scheme content='light dark'%3E%3Ctitle%3EPelquin%3C/title%3E%3C!--?--%3E%3Cbody style="background:${encodeURIComponent(background)}"%3E`;
/** The browser lists a page without a title until it is there. Led on sooner, the empty page would come after ours. */
const isLoadedEmptyPage = ({ url, title }: TargetInfo): boolean => url.startsWith("data:") && title !== "";

const flags = [
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-sync",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-features=Translate,MediaRouter",
    "--hide-crash-restore-bubble",
    "--class=Pelquin",
    "--remote-debugging-pipe",
];

/** The browser offers to save no password that is typed into the window. */
async function prepareProfile(profile: string): Promise<void> {
    const preferences = join(profile, "Default", "Preferences");
    if (!existsSync(preferences)) {
        mkdirSync(join(profile, "Default"), { recursive: true, mode: 0o700 });
        await replaceFile(
            preferences,
            JSON.stringify({
                credentials_enable_service: false,
                profile: { password_manager_enabled: false },
                autofill: { profile_enabled: false, credit_card_enabled: false },
            }),
        );
    }
}

interface BrowserWindow extends Omit<AppWindow, "closed"> {
    /** Answers whether the browser has crashed. */
    ended: Promise<boolean>;
}

function whenExited(child: ChildProcess, tell: (reason: string, hasCrashed: boolean) => void): Promise<true> {
    let complaint = "";
    child.stderr?.setEncoding("utf8").on("data", (text: string) => {
        complaint = (complaint + text).slice(-2000);
    });
    return new Promise((resolve) => {
        const end = (reason: string, hasCrashed = false): void => {
            tell(reason, hasCrashed);
            resolve(true);
        };
        child.on("error", (error) => end(error.message));
        child.on("exit", (code, signal) => end(`the browser ended with ${signal ?? code}. It said:\n${complaint.trim()}\n`, code !== 0));
    });
}

/** Resolves to false if the promise doesn't settle in time. */
const within = <Value>(ms: number, promise: Promise<Value>): Promise<Value | false> =>
    Promise.race([promise, wait(ms, false as const, { ref: false })]);

function signal<Value = void>(): { given: Promise<Value>; give: (value: Value) => void; refuse: (reason: Error) => void } {
    let give!: (value: Value) => void;
    let refuse!: (reason: Error) => void;
    const given = new Promise<Value>((resolve, reject) => {
        give = resolve;
        refuse = reject;
    });
    return { given, give, refuse };
}

/** Leads the empty page on to ours, which replaces it, so there is nothing to go back to. Our page finds its key each time it loads. */
async function lead(devTools: DevTools, targetId: string, address: string, key: string): Promise<void> {
    // Without this the browser asks before "Paste" in a menu may read the clipboard.
    await devTools.call("Browser.grantPermissions", { origin: new URL(address).origin, permissions: ["clipboardReadWrite"] });
    const { sessionId } = (await devTools.call("Target.attachToTarget", { targetId, flatten: true })) as { sessionId: string };
    // Frames contain pages of strangers. The key lasts as long as this DevTools session, so the session stays open.
    const source = `if (self === top && location.origin === ${JSON.stringify(new URL(address).origin)}) { self.pelquinWindow = ${JSON.stringify(key)}; }`;
    await devTools.call("Page.enable", {}, sessionId);
    await devTools.call("Page.addScriptToEvaluateOnNewDocument", { source }, sessionId);
    await devTools.call("Runtime.evaluate", { expression: `location.replace(${JSON.stringify(address)})` }, sessionId);
}

/** Loads a crashed page again. */
async function reload(devTools: DevTools, targetId: string): Promise<void> {
    const { sessionId } = (await devTools.call("Target.attachToTarget", { targetId, flatten: true })) as { sessionId: string };
    await devTools.call("Page.reload", {}, sessionId);
    await devTools.call("Target.detachFromTarget", { sessionId });
}

async function openBrowserWindow({ profile, address, background, key }: AppWindowOptions): Promise<BrowserWindow> {
    const browser = findBrowser();
    if (browser === undefined) {
        throw new Error("no browser of the Chromium family was found; PELQUIN_BROWSER can name one");
    }
    if (platform === "linux" && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
        throw new Error("there is no display here");
    }
    await prepareProfile(profile);
    // The browser refuses to run its sandbox as root. It shows nothing but our own page.
    const asRoot = process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
    const child = spawn(browser, [...flags, ...asRoot, `--user-data-dir=${profile}`, `--app=${emptyPage(background)}`], {
        stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
        // A Ctrl+C in the terminal is for the back end, which then closes the window cleanly.
        detached: true,
    });
    const opened = signal();
    const ended = signal<boolean>();
    let page: string | undefined;
    let lastCrash = -Infinity;
    let hasCrashed = false;

    const devTools = connectDevTools(child.stdio[3] as Writable, child.stdio[4] as Readable, (method, params, sessionId) => {
        const { targetId, targetInfo } = params as { targetId?: string; targetInfo?: TargetInfo };
        if (page === undefined && targetInfo && isLoadedEmptyPage(targetInfo)) {
            page = targetInfo.targetId;
            lead(devTools, page, address(), key).then(opened.give, opened.refuse);
        } else if (method === "Target.targetDestroyed" && targetId === page) {
            ended.give(false);
        } else if (method === "Target.targetCrashed" && targetId === page && Date.now() - lastCrash > crashPause) {
            lastCrash = Date.now();
            hasCrashed = true;
            reload(devTools, targetId!).catch(() => {});
        } else if (method === "Page.loadEventFired" && hasCrashed) {
            hasCrashed = false;
            // Otherwise the keys would still go to the crashed page's notice.
            devTools.call("Page.bringToFront", {}, sessionId).catch(() => {});
        }
    });
    const exited = whenExited(child, (reason, crashed) => {
        opened.refuse(new Error(reason));
        ended.give(crashed);
    });
    devTools.call("Target.setDiscoverTargets", { discover: true }).catch(() => {});
    const tooLate = setTimeout(
        () => opened.refuse(new Error(`the browser didn't show a window within ${longestStart / 1000} s`)),
        longestStart,
    );
    try {
        await opened.given;
    } catch (error) {
        child.kill("SIGKILL");
        throw error;
    } finally {
        clearTimeout(tooLate);
    }

    return {
        ended: ended.given,
        bringToFront() {
            devTools.call("Target.activateTarget", { targetId: page }).catch(() => {});
        },
        async close() {
            // If the page closed together with its browser, it would have no time to save what it could not send yet.
            devTools.call("Target.closeTarget", { targetId: page }).catch(() => {});
            await within(longestClosing, ended.given);
            devTools.call("Browser.close").catch(() => {});
            if (!(await within(longestEnd, exited))) {
                child.kill("SIGKILL");
                await exited;
            }
        },
    };
}

/**
 * Opens a browser window without tabs and address bar. Rejects with the reason when none can be shown. When the browser crashes, another one
 * takes its place, since the program with all its sessions ends with its window.
 */
export async function openAppWindow(options: AppWindowOptions): Promise<AppWindow> {
    let opening = openBrowserWindow(options);
    const closing = new AbortController();
    let window = await opening;

    async function untilClosed(): Promise<void> {
        for (let lastCrash = -Infinity; (await window.ended) && !closing.signal.aborted && Date.now() - lastCrash > crashPause;) {
            lastCrash = Date.now();
            opening = openBrowserWindow(options);
            window = await opening;
        }
    }
    return {
        closed: untilClosed().catch(console.error),
        bringToFront: () => window.bringToFront(),
        async close() {
            closing.abort();
            await opening.then((last) => last.close()).catch(() => {});
        },
    };
}
