import { readFileSync } from "node:fs";
import { join } from "node:path";

/** What a start leaves for the next one, and for a second one beside it. */
export interface LastStart {
    port: number;
    /** The page's storage and its compiled code belong to its address, so every start takes this port, if it can, and the same place. */
    usualPort: number;
    place: string;
    key: string;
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
        const start = JSON.parse(readFileSync(lastStartFile(userData), "utf8")) as LastStart;
        return Number.isInteger(start.port) && Number.isInteger(start.usualPort) && start.place && start.key && start.background
            ? start
            : undefined;
    } catch {
        return undefined;
    }
}

export const addressOf = ({ port, key }: Pick<LastStart, "port" | "key">): string => `http://127.0.0.1:${port}/open?key=${key}`;
