// Files as values: the row's own statement contains the first part of a file, and further statements append the rest.
import { nameInSql } from "../../language/sqlNames.ts";
import { binaryBatchPlan } from "../binary-value/binaryBatchPlan.ts";
import { binaryParts } from "../binary-value/binaryParts.ts";
import type { FileProcess } from "../files/fileProcess.ts";
import { fileOf, type ChangedTable } from "./changeGenerator/changeUtils.ts";
import type { ExplorerColumn, RowEdit } from "./requests.ts";

/** In bytes. How much is read from disk at once. */
const readAtOnce = 16 << 20;

export interface FileValue {
    column: ExplorerColumn;
    path: string;
    size: number;
    modified: number;
    beginning: Uint8Array;
}

/** The files that an edit refers to. */
export function filesIn({ engine, columns }: ChangedTable, { values }: RowEdit, files: FileProcess): Promise<FileValue[]> {
    return Promise.all(
        columns.flatMap((column) => {
            const path = fileOf(column, values[column.name] ?? null);
            const read = async (): Promise<FileValue> => {
                const { bytes, ...state } = await files.ask("readPart", path!, 0, binaryParts[engine].size);
                return { column, path: path!, ...state, beginning: bytes };
            };
            return path === undefined ? [] : [read()];
        }),
    );
}

/** Statements that append the rest of a file to its first part. Each takes the condition that identifies the row. */
export async function* restOf(
    { column, path, size, modified, beginning }: FileValue,
    { engine, path: table }: ChangedTable,
    files: FileProcess,
): AsyncGenerator<(where: string) => string, void> {
    const { append, size: partSize } = binaryParts[engine];
    const name = nameInSql(engine, column.name);
    for (let at = beginning.length; at < size; at += readAtOnce) {
        const { bytes, ...now } = await files.ask("readPart", path, at, readAtOnce);
        if (now.size !== size || now.modified !== modified) {
            throw new Error(`${path} was changed while it was being read.`);
        }
        const parts = Array.from({ length: Math.ceil(bytes.length / partSize) }, (_, part) =>
            bytes.subarray(part * partSize, (part + 1) * partSize),
        );
        for (const batch of binaryBatchPlan(engine, parts)) {
            yield (where) => append(table, name, where, batch);
        }
    }
}
