import { readFileSync } from "node:fs";
import { join } from "node:path";
import { userDataFolder } from "../desktop/userData.ts";

/** The properties of an entry in `connections.json` that are needed here. */
interface SavedConnection {
    id?: unknown;
    engine?: unknown;
}

/** Returns the engine of a saved connection, or undefined if there is no such connection or the file can't be read. */
export function readSavedConnectionEngine(connectionId: string): string | undefined {
    let connections: unknown;
    try {
        connections = JSON.parse(readFileSync(join(userDataFolder(), "connections.json"), "utf8"));
    } catch {
        return undefined;
    }
    if (!Array.isArray(connections)) {
        return undefined;
    }
    const engine = (connections as (SavedConnection | null)[]).find((connection) => connection?.id === connectionId)?.engine;
    return typeof engine === "string" ? engine : undefined;
}
