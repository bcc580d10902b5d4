import { readFileSync } from "node:fs";
import { join } from "node:path";
import { userDataFolder } from "../desktop/userData.ts";

/** An entry of `connections.json`, as far as it is read here. */
interface SavedConnection {
    id?: unknown;
    engine?: unknown;
}

/** The engine of a saved connection as the file gives it; nothing when there is no such connection or no readable file. */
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
