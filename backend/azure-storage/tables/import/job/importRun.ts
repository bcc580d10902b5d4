import { createEntityBatchWriter } from "../batchWriter.ts";
import type { FileEntity } from "../entityFile.ts";
import type { TablesIoPort } from "../tablesIoPort.ts";
import type { ImportJobInputs } from "./importJobInputs.ts";

export const SOURCE_CHANGED_MESSAGE =
    "The file has changed since the import began, so it can't continue where it stopped. Import it again: what is already there can stay.";

/** So many entities are written before it's noted that they are: after an interruption no more are written again. */
const stepEntities = 2000;

/**
 * Imports a file's entities from where an earlier attempt ended. `noteProgress` settles when it is safely kept how far it is;
 * what it was told last holds when this fails.
 */
export async function runImportAttempt(
    inputs: ImportJobInputs,
    io: TablesIoPort,
    signal: AbortSignal,
    noteProgress: (progress: Pick<ImportJobInputs, "done" | "kept">) => Promise<void>,
): Promise<void> {
    const { table, file, stamp, existing } = inputs;
    const moment = await io.momentOf(file);
    if ((await io.stampOf(file, signal)) !== stamp) {
        throw new Error(SOURCE_CHANGED_MESSAGE);
    }
    const writer = createEntityBatchWriter(io, table, existing, signal);
    let { done, kept } = inputs;
    let passed = 0;
    let waiting: FileEntity[] = [];
    const write = async (): Promise<void> => {
        if ((await io.momentOf(file)) !== moment) {
            throw new Error(SOURCE_CHANGED_MESSAGE);
        }
        const step = waiting.slice(0, stepEntities);
        const there = await writer.write(step);
        kept = kept === undefined ? undefined : kept + there;
        done += step.length;
        waiting = waiting.slice(stepEntities);
        await noteProgress({ done, kept });
    };
    for await (const { entities } of io.read(file)) {
        signal.throwIfAborted();
        waiting = waiting.concat(entities.slice(Math.max(0, inputs.done - passed)));
        passed += entities.length;
        while (waiting.length >= stepEntities) {
            await write();
        }
    }
    await write();
}
