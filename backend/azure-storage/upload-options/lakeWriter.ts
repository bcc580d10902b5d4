import { growingName } from "../growingName.ts";
import type { DataLakePort } from "../hns/dataLakePort.ts";
import type { FileWriter } from "./blobTypesPort.ts";

/**
 * Replaces large files in a Data Lake. The service accepts no blocks for a file that was written with the Data Lake operations. So the new
 * file is written under a temporary name, and then replaces the old one in one step.
 */
export function createLakeWriter(blocks: FileWriter, lake: DataLakePort, fileSystem: string): FileWriter {
    const never = new AbortController().signal;

    /** Copies the access list of the old file to the new one. Not everyone who may write a file may also change its access list. */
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
        // Moving the file is the last step, and removes the temporary one.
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
