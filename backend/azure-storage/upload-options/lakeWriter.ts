import { growingName } from "../growingName.ts";
import type { DataLakePort } from "../hns/dataLakePort.ts";
import type { FileWriter } from "./blobTypesPort.ts";

/**
 * Replaces large files of a Data Lake. The service takes no blocks for a file that another program has written in the way of Data
 * Lakes. So the new one grows beside it, and takes its place at once.
 */
export function createLakeWriter(blocks: FileWriter, lake: DataLakePort, fileSystem: string): FileWriter {
    const never = new AbortController().signal;

    /** The new file lets in those whom the old one did. Not everybody who may write may see to that. */
    async function keepAccess(from: string, to: string): Promise<void> {
        try {
            const { entries } = await lake.readAccess(fileSystem, from);
            await lake.writeAccess(fileSystem, to, { entries });
        } catch (error) {
            if ((error as { statusCode?: number }).statusCode !== 403) {
                throw error;
            }
        }
    }

    return {
        ...blocks,
        arrived: (path, job, size, signal) => blocks.arrived(growingName(path, job), job, size, signal),
        writePart: (path, job, ...part) => blocks.writePart(growingName(path, job), job, ...part),
        async finish(path, job, size, properties, known, signal) {
            const growing = growingName(path, job);
            await blocks.finish(growing, job, size, properties, undefined, signal);
            if (known) {
                await keepAccess(path, growing);
                await lake.replace(fileSystem, growing, path, known, signal);
            } else {
                await lake.move(fileSystem, growing, path, signal);
            }
        },
        // The move is the last thing, and the growing one goes with it.
        async isFinished(path, job, size, known, signal) {
            const [own, growing] = await Promise.all([path, growingName(path, job)].map((one) => lake.look(fileSystem, one, signal)));
            return own?.size === size && own.etag !== known && growing === undefined;
        },
        async discard(path, job) {
            const growing = growingName(path, job);
            if (await lake.look(fileSystem, growing, never)) {
                await lake.remove(fileSystem, growing);
            }
        },
    };
}
