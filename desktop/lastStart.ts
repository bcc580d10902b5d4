import { readFileSync } from "node:fs";
import { join } from "node:path";

/** What a start leaves for the next one, and for a second one beside it. */
export interface LastStart {
    port: number;
    /** The page's storage and its compiled code belong to its address, so every start takes this port, if it can, and the same place. */
    usualPort: number;
    place: string;
    /** By which a second start asks for the window to come to the front. It opens nothing. */
    showKey: string;
    /** Shows a page of this start that it's Pelquin which answers, when the next one runs. */
    proofKey?: string;
    /** The digest of what only that page has, and which lets it in again. */
    ticketSeal?: string;
    /** The window's colour until the page is there. */
    background: string;
    /** The id of the process. */
    process: number;
    /** Missing while it runs, and for good when it was killed. */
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
