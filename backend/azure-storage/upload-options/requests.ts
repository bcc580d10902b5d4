import type { Channels } from "../../../desktop/requests.ts";
import type { Tier } from "../properties/propertiesPort.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { BlobType } from "./blobTypesPort.ts";

/** The choices for new files in a container or a share. */
export interface UploadOffer {
    /** If there are fewer than two, the user has no choice. */
    blobTypes: BlobType[];
    tiers: Tier[];
}

export interface UploadRequests {
    offer: (holder: StorageHolder) => UploadOffer;
}

export const UPLOAD_CHANNELS = { offer: "storage:uploads:offer" } as const satisfies Channels<UploadRequests>;
