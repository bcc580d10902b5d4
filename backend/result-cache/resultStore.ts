import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { EngineId } from "../../language/engines.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";
import { createStsResultSource, type StsResultSource } from "./stsResultSource.ts";
import { createTempSqliteResultSource } from "./tempSqliteResultSource.ts";

export interface KeptResult {
    engine: EngineId;
    columns: ResultColumn[];
    source: StsResultSource;
    /** Its file. */
    path: string;
}

/** The results that the window can ask for, by their ids. */
export interface ResultStore {
    add(id: string, engine: EngineId, columns: ResultColumn[]): KeptResult;
    /** Throws when it is no longer kept. */
    get(id: string): KeptResult;
    /** Settles when their room on the disk is free. */
    remove(ids: string[]): Promise<void>;
    close(): void;
}

export async function removeDatabaseFile(path: string): Promise<void> {
    await Promise.all(["", "-wal", "-shm"].map((end) => rm(path + end, { force: true })));
}

export function createResultStore(folder: () => string): ResultStore {
    const results = new Map<string, KeptResult>();
    return {
        add(id, engine, columns) {
            const path = join(folder(), id);
            const result = { engine, columns, path, source: createStsResultSource(createTempSqliteResultSource(path)) };
            results.set(id, result);
            return result;
        },
        get(id) {
            const result = results.get(id);
            if (!result) {
                throw new Error("These rows are no longer kept. Run the statement again.");
            }
            return result;
        },
        async remove(ids) {
            const removed = ids.map((id) => results.get(id)).filter((result) => result !== undefined);
            ids.forEach((id) => results.delete(id));
            removed.forEach(({ source }) => source.close());
            await Promise.all(removed.map(({ path }) => removeDatabaseFile(path)));
        },
        close: () => results.forEach(({ source }) => source.close()),
    };
}
