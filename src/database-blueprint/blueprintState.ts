import type { ClonePlace } from "../../backend/database-clone/requests.ts";

/** A database to write as a blueprint. */
export interface BlueprintState {
    source?: ClonePlace;
    /** The path of an archive, or of the manifest in a folder. */
    path?: string;
    /** The tables whose rows are included, by `tableKey`. */
    withRows: string[];
}

/** A database to create from a blueprint. */
export interface BuildState {
    path: string;
    /** The connection to the server of the new database. */
    server?: string;
    name?: string;
}

const textIn = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);
const objectIn = (value: unknown): Record<string, unknown> =>
    typeof value === "object" && value !== null ? (value as Record<string, unknown>) : {};

export function restoreBlueprint(stored: unknown): BlueprintState {
    const { source, path, withRows } = objectIn(stored);
    const { connection, database } = objectIn(source);
    return {
        ...(typeof connection === "string" && { source: { connection, ...(typeof database === "string" && { database }) } }),
        path: textIn(path),
        withRows: Array.isArray(withRows) ? withRows.filter((key) => typeof key === "string") : [],
    };
}

export function restoreBuild(stored: unknown): BuildState {
    const { path, server, name } = objectIn(stored);
    return { path: textIn(path) ?? "", server: textIn(server), name: textIn(name) };
}

/** "shop" for /data/shop/blueprint.json, "shop.zip" for an archive. */
export function blueprintName(path: string): string {
    const parts = path.split(/[\\/]/).filter((part) => part !== "");
    return (/\.zip$/i.test(path) ? parts.at(-1) : parts.at(-2)) ?? path;
}
