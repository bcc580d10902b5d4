import { readFile } from "node:fs/promises";
import { promisify } from "node:util";
import { gunzip, gzip } from "node:zlib";
import { replaceFile } from "../../desktop/safeFiles.ts";
import type { DatabaseSchema } from "./schemaModel.ts";

/** The version of the file format. Files of other versions are ignored. */
const form = 1;

/** A database's structure as saved for the next start. */
export interface KeptStructure {
    form: number;
    /** When the structure was read, in milliseconds since 1970. */
    at: number;
    schema: DatabaseSchema;
}

export async function readStructure(file: string): Promise<KeptStructure | undefined> {
    try {
        const kept = JSON.parse((await promisify(gunzip)(await readFile(file))).toString()) as KeptStructure;
        return kept.form === form ? kept : undefined;
    } catch {
        return undefined;
    }
}

export async function keepStructure(file: string, schema: DatabaseSchema): Promise<void> {
    const kept: KeptStructure = { form, at: Date.now(), schema };
    await replaceFile(file, await promisify(gzip)(JSON.stringify(kept)));
}
