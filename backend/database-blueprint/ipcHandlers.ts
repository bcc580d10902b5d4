/*
 * Connects the blueprint channels of the desktop to jobs in other processes. Writing binds the
 * connection's target to a database, reports progress through send and stops by the caller's
 * signal, with no time limit set here. The other requests share one files job, which is given up
 * after 30 seconds.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { Target } from "../connections/savedConnection.ts";
import { wholePath } from "../files/folders.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import type { BlueprintFilesAnswer, BlueprintFilesOrder } from "./filesTask.ts";
import { DATABASE_BLUEPRINT_CHANNELS, type DatabaseBlueprintRequests } from "./requests.ts";

/** In milliseconds. A disk that hasn't answered by then won't answer. */
const longestLook = 30_000;

export function registerDatabaseBlueprintIpcHandlers(
    ipc: Ipc,
    processes: Processes,
    targetOf: (connection: string) => Promise<Target>,
): void {
    // The path is made whole here, before the order goes to the other process.
    const ask = ({ path, ...order }: BlueprintFilesOrder): Promise<BlueprintFilesAnswer> =>
        doJob(processes, "databaseBlueprintFiles", { ...order, path: wholePath(path) }, AbortSignal.timeout(longestLook));
    ipc.handle<DatabaseBlueprintRequests>(DATABASE_BLUEPRINT_CHANNELS, {
        write: {
            async lasting({ signal, send }, { connection, database }, withRows, path) {
                const source = inDatabase(await targetOf(connection), database);
                const order = { source, withRows, path: wholePath(path) };
                return doJob(processes, "databaseBlueprint", order, signal, (share) => void send(share));
            },
        },
        // The job reads the blueprint after removing the files, so this can still fail when they
        // are already gone, for example if the manifest is unreadable.
        async removeObsolete(path, obsolete) {
            await ask({ path, obsolete });
        },
        look: (path) => ask({ path }),
        script: async (path, script) => (await ask({ path, script })).text!,
    });
}
