import { replaceFile } from "../../../desktop/safeFiles.ts";
import { explained } from "../../files/problems.ts";

/** How often progress is sent, in milliseconds. */
const tellEvery = 200;
/** The user's umask decides who may read the file, as for any file that a program saves. */
const usualMode = 0o666;

/** Writes the content into a file, completely or not at all. */
export const saveContent = (file: string, content: AsyncIterable<Uint8Array>, send: (written: number) => Promise<void>): Promise<void> =>
    explained(file, () =>
        replaceFile(
            file,
            async (handle) => {
                let written = 0;
                let toldAt = Date.now();
                for await (const part of content) {
                    await handle.appendFile(part);
                    written += part.length;
                    if (Date.now() - toldAt > tellEvery) {
                        toldAt = Date.now();
                        await send(written);
                    }
                }
            },
            usualMode,
        ),
    );
