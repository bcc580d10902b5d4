import { createEntityBatchWriter } from "../batchWriter.ts";
import type { FileEntity } from "../entityFile.ts";
import type { TablesIoPort } from "../tablesIoPort.ts";
import type { ImportJobInputs } from "./importJobInputs.ts";

export const SOURCE_CHANGED_MESSAGE =
    "The file has changed since the import began, so it can't continue where it stopped. Import it again: you can keep the entities that already exist.";

/** The number of entities written before the progress is saved. After an interruption, at most this many are written again. */
const stepEntities = 2000;

/**
 * Imports the entities of a file, continuing where an earlier attempt ended. `noteProgress` resolves when the progress has been saved. If
 * the import fails, the next attempt continues from there.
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
