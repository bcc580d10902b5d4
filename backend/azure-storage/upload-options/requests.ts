import type { Channels } from "../../../desktop/requests.ts";
import type { Tier } from "../properties/propertiesPort.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { BlobType } from "./blobTypesPort.ts";

/** What can be chosen for new files of a container or a share. */
export interface UploadOffer {
    /** One or none is no choice. */
    blobTypes: BlobType[];
    tiers: Tier[];
}

export interface UploadRequests {
    offer: (holder: StorageHolder) => UploadOffer;
}

export const UPLOAD_CHANNELS = { offer: "storage:uploads:offer" } as const satisfies Channels<UploadRequests>;
