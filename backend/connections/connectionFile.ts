import { join } from "node:path";
import { createTextFiles, moveFile } from "../../desktop/safeFiles.ts";
import { createTurns } from "../../desktop/turns.ts";
import { isEngineId } from "../../language/engines.ts";
import type { SavedConnection } from "./savedConnection.ts";

/** `connections.json`. People may edit it by hand, so it is read anew each time, and what isn't understood stays in it. */
export interface ConnectionFile {
    /** Undefined when there is no file yet. */
    read(): Promise<SavedConnection[] | undefined>;
    change(change: (connections: unknown[]) => unknown[]): Promise<void>;
}

export const hasId = (entry: unknown, id: string): boolean => (entry as SavedConnection | null)?.id === id;

function isConnection(entry: unknown): entry is SavedConnection {
    const { id, engine, name } = (entry ?? {}) as Partial<SavedConnection>;
    return typeof id === "string" && typeof name === "string" && isEngineId(engine);
}

function parse(json: string): unknown[] | undefined {
    try {
        const entries = JSON.parse(json) as unknown;
        return Array.isArray(entries) ? entries : undefined;
    } catch {
        return undefined;
    }
}

export function createConnectionFile(folder: string): ConnectionFile {
    const path = join(folder, "connections.json");
    const files = createTextFiles();
    const turns = createTurns();
    return {
        async read() {
            const json = await files.read(path);
            return json === undefined ? undefined : (parse(json) ?? []).filter(isConnection);
        },
        change: (change) =>
            turns.take("", async () => {
                const json = await files.read(path);
                const entries = json === undefined ? [] : parse(json);
                if (!entries) {
                    await moveFile(path, `${path}.unreadable`);
                }
                await files.write(path, `${JSON.stringify(change(entries ?? []), undefined, 4)}\n`);
            }),
    };
}
