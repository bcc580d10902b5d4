import type { Handlers } from "../../../desktop/requests.ts";
import type { StorageTools } from "../storageAreas.ts";
import type { HistoryRequests } from "./requests.ts";
import { createSdkHistoryPort } from "./sdkHistoryPort.ts";

export { AP_HISTORY_CHANNELS } from "./requests.ts";

export function createApHistoryHandlers({ clients }: StorageTools): Handlers<HistoryRequests> {
    const port = createSdkHistoryPort(clients);
    return {
        list: {
            async lasting({ signal, send }, holder, path) {
                for await (const contents of port.list(holder, path, signal)) {
                    await send(contents);
                }
            },
        },
    };
}
