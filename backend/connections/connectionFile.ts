import { join } from "node:path";
import { createTextFiles, moveFile, moveToFreeName } from "../../desktop/safeFiles.ts";
import { createTurns } from "../../desktop/turns.ts";
import { isEngineId } from "../../language/engines.ts";
import type { SavedConnection } from "./savedConnection.ts";

/** `connections.json`. Users may edit it by hand, so it is read again each time, and entries that Pelquin doesn't understand are kept. */
export interface ConnectionFile {
    /** Returns undefined if there is no file yet. */
    read(): Promise<SavedConnection[] | undefined>;
    /** Returns why the file can't be read. */
    problem(): string | undefined;
    change(change: (connections: unknown[]) => unknown[]): Promise<void>;
}

export const hasId = (entry: unknown, id: string): boolean => (entry as SavedConnection | null)?.id === id;

function isConnection(entry: unknown): entry is SavedConnection {
    const { id, engine, name } = (entry ?? {}) as Partial<SavedConnection>;
    return typeof id === "string" && typeof name === "string" && isEngineId(engine);
}

/** Throws if the file doesn't contain a list. */
function parse(json: string): unknown[] {
    const entries = JSON.parse(json) as unknown;
    if (!Array.isArray(entries)) {
        throw new TypeError("it doesn't contain a list");
    }
    return entries;
}

export function createConnectionFile(folder: string): ConnectionFile {
    const path = join(folder, "connections.json");
    const files = createTextFiles();
    const turns = createTurns();
    let problem: string | undefined;

    /** Returns undefined if the file has a syntax error. */
    function entriesOf(json: string): unknown[] | undefined {
        try {
            const entries = parse(json);
            problem = undefined;
            return entries;
        } catch (error) {
            const { message } = error as Error;
            problem = `The connections in ${path} can't be read: ${message}. Correct that file. Otherwise, the next change in Pelquin creates a new file and renames yours to connections.json.unreadable.`;
            return undefined;
        }
    }

    return {
        problem: () => problem,
        async read() {
            const json = await files.read(path);
            return json === undefined ? undefined : (entriesOf(json) ?? []).filter(isConnection);
        },
        change: (change) =>
            turns.take("", async () => {
                const json = await files.read(path);
                const entries = json === undefined ? [] : entriesOf(json);
                if (!entries && !(await moveToFreeName(path, `${path}.unreadable`))) {
                    // An earlier unreadable file may not have been corrected yet.
                    await moveFile(path, `${path}.${Date.now()}.unreadable`);
                }
                await files.write(path, `${JSON.stringify(change(entries ?? []), undefined, 4)}\n`);
            }),
    };
}
