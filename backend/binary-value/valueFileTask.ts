import type { FileHandle } from "node:fs/promises";
import { replaceFile } from "../../desktop/safeFiles.ts";
import type { Target } from "../connections/savedConnection.ts";
import { explained } from "../files/problems.ts";
import { putWhereNothingIs } from "../files/textFiles.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import type { Cell, Sink, Statement } from "../sessions/engineSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";

export interface ValueFileOrder {
    target: Target;
    /** Returns the value's parts in order, one per row. */
    statement: Statement;
    file: string;
}

/** How often progress is reported (ms). */
const tellEvery = 200;
/** Minus the user's umask, as for any file that a program saves. */
const usualMode = 0o666;

/** Writes a binary value to a file, completely or not at all. Returns its length in bytes. */
export default job(
    async ({ target, statement, file }: ValueFileOrder, send: (written: number) => Promise<void>, signal): Promise<number> => {
        watchParent();
        // If the session is lost, the query below reports it.
        const session = await openEngineSession(target, () => {});
        signal.addEventListener("abort", () => session.cancel());
        let written = 0;
        let toldAt = Date.now();
        const write = async (handle: FileHandle): Promise<void> => {
            let failure: Error | undefined;
            let writing: Promise<void> | undefined;
            const take = async ([bytes]: Cell[]): Promise<void> => {
                await handle.appendFile(bytes!);
                written += bytes!.length;
                if (Date.now() - toldAt > tellEvery) {
                    toldAt = Date.now();
                    await send(written);
                }
            };
            const fail = (error: Error): void => {
                failure ??= error;
            };
            const sink: Sink = {
                result: () => ({
                    add(row) {
                        writing = (writing ?? Promise.resolve())
                            .then(() => (failure ? undefined : take(row)))
                            .catch((error: Error) => {
                                fail(error);
                                session.cancel();
                            });
                        return writing;
                    },
                    end() {},
                }),
                message: ({ severity, text }) => severity === "error" && fail(new Error(text)),
                changed() {},
            };
            const succeeded = await session.run(statement, sink);
            await writing;
            signal.throwIfAborted();
            if (failure || !succeeded || !writing) {
                throw failure ?? new Error("This row no longer exists. Refresh the table.");
            }
        };
        const put = async (fresh: string, path: string): Promise<void> => {
            // The user may cancel while the disk is still writing, and another program may create the file in the meantime.
            signal.throwIfAborted();
            if (!(await putWhereNothingIs(fresh, path))) {
                throw new Error(`${path} already exists.`);
            }
        };
        await explained(file, () => replaceFile(file, write, usualMode, put));
        await session.close();
        return written;
    },
);
