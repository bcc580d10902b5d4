import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { FileContent } from "./historyPort.ts";

export interface HistoryRequests {
    /** All contents that the service has of a file, as they come. None means that there is no such file. */
    list: (holder: StorageHolder, path: string) => Lasting<FileContent[]>;
}

export const AP_HISTORY_CHANNELS = { list: "storage:history:list" } as const satisfies Channels<HistoryRequests>;
