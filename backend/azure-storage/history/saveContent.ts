import { replaceFile } from "../../../desktop/safeFiles.ts";
import { explained } from "../../files/problems.ts";

/** How often the user is told (ms). */
const tellEvery = 200;
/** Others may read it as the user's settings say, like any file that a program saves for them. */
const usualMode = 0o666;

/** Writes what comes into a file, whole or not at all. */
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
