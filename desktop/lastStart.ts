import { readFileSync } from "node:fs";
import { join } from "node:path";

/** What a start leaves for the next one, and for a second start that runs at the same time. */
export interface LastStart {
    port: number;
    /** The browser keeps the page's storage and compiled code by address, so every start takes this port and path if it can. */
    usualPort: number;
    place: string;
    /** With this key a second start asks for the window to come to the front. The key opens nothing. */
    showKey: string;
    /** Proves to a page of this start that the next program at this address is Pelquin. */
    proofKey?: string;
    /** The digest of a secret that only that page has, and that lets it in again. */
    ticketSeal?: string;
    /** The window's colour until the page has loaded. */
    background: string;
    /** The process id. */
    process: number;
    /** Missing while the program runs, and afterwards if it was killed. */
    ended?: "closed" | "for a newer one";
}

export const lastStartFile = (userData: string): string => join(userData, "last-start.json");

export function readLastStart(userData: string): LastStart | undefined {
    try {
        // Older builds had a single key.
        const { key, ...start } = JSON.parse(readFileSync(lastStartFile(userData), "utf8")) as LastStart & { key?: string };
        start.showKey ??= key!;
        return Number.isInteger(start.port) && Number.isInteger(start.usualPort) && start.place && start.showKey && start.background
            ? start
            : undefined;
    } catch {
        return undefined;
    }
}
