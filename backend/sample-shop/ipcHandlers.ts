import { join } from "node:path";
import type { Ipc } from "../../desktop/ipc.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import { SAMPLE_SHOP_CHANNELS, sampleShopId, type SampleShopRequests } from "./requests.ts";

/**
 * Creates the sample on the program's first start, so that there is something to query before any connection exists. Settles once the
 * sample exists or has failed.
 */
export async function registerSampleShopIpcHandlers(
    ipc: Ipc,
    connections: ConnectionStore,
    processes: Processes,
    userData: string,
): Promise<void> {
    const file = join(userData, "sample-shop.db");
    const isFirstStart = connections.isUntouched();

    async function make(signal: AbortSignal): Promise<void> {
        await doJob(processes, "sampleShop", { path: file, now: Date.now() }, signal);
        // Keep the name and the settings that the user has given the connection.
        if (!(await connections.state()).connections.some(({ id }) => id === sampleShopId)) {
            await connections.save({ id: sampleShopId, engine: "sqlite", name: "Sample shop", file }, {});
        }
    }
    ipc.handle<SampleShopRequests>(SAMPLE_SHOP_CHANNELS, {
        isFirstStart: () => isFirstStart,
        renew: { lasting: ({ signal }) => make(signal) },
    });
    if (await isFirstStart) {
        await make(new AbortController().signal).catch((error: Error) =>
            console.error(`The sample database couldn't be created: ${error.message}`),
        );
    }
}
