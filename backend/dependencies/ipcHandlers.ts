/*
 * Answers requests for a database's dependencies by handing the stored structure to a separate
 * job.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { MetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import { DEPENDENCY_CHANNELS, type DependencyRequests } from "./requests.ts";

export function registerDependencyIpcHandlers(ipc: Ipc, processes: Processes, metaInfo: Pick<MetaInfoStore, "fileOf">): void {
    ipc.handle<DependencyRequests>(DEPENDENCY_CHANNELS, {
        read: {
            // The signal goes along to the job, and the file is looked up for each request.
            lasting: ({ signal }, connection, database) =>
                doJob(processes, "dependencies", { file: metaInfo.fileOf(connection, database), database }, signal),
        },
    });
}
