/*
 * Keeps the relations that users add to their databases in one JSON file, with an entry for each
 * pair of connection and database. Nothing is cached: a read parses the whole file, and a change
 * reads it again, replaces one entry and writes everything back.
 */
import { join } from "node:path";
import { createTextFiles } from "../../desktop/safeFiles.ts";
import { createTurns } from "../../desktop/turns.ts";
import type { SchemaAnnotations } from "./schemaAnnotationTypes.ts";

export interface SchemaAnnotationStore {
    read(connection: string, database: string | undefined): Promise<SchemaAnnotations>;
    /** Changes are made one after another, so that none is lost. */
    change(connection: string, database: string | undefined, change: (before: SchemaAnnotations) => SchemaAnnotations): Promise<void>;
}

/**
 * A missing database and an empty name give the same key, such as `["main",""]`.
 */
const keyOf = (connection: string, database = ""): string => JSON.stringify([connection, database]);

/** Stores the users' additions to the structures of their databases, in one file of the user data. */
export function createSchemaAnnotationStore(userData: string): SchemaAnnotationStore {
    const path = join(userData, "schemaAnnotations.json");
    const files = createTextFiles();
    const turns = createTurns();

    async function readAll(): Promise<Record<string, SchemaAnnotations>> {
        const json = await files.read(path);
        try {
            return json === undefined ? {} : (JSON.parse(json) as Record<string, SchemaAnnotations>);
        } catch {
            // The error also stops a change before it writes, so a damaged file isn't replaced by
            // an almost empty one.
            throw new Error(`The relations in ${path} can't be read. Repair or remove that file.`);
        }
    }

    const read = async (connection: string, database: string | undefined): Promise<SchemaAnnotations> =>
        (await readAll())[keyOf(connection, database)] ?? { looseRelations: [] };

    return {
        read,
        // All changes share one queue, whatever their connection, because each rewrites the same
        // file.
        change: (connection, database, change) =>
            turns.take("", async () => {
                const changed = change(await read(connection, database));
                await files.write(path, JSON.stringify({ ...(await readAll()), [keyOf(connection, database)]: changed }, undefined, 4));
            }),
    };
}
