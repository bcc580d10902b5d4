import type { Handlers } from "../../../desktop/requests.ts";
import { accountFacts } from "../properties/containerFacts.ts";
import type { StorageTools } from "../storageAreas.ts";
import type { UploadRequests } from "./requests.ts";

export { UPLOAD_CHANNELS } from "./requests.ts";

/** Returns the choices for an upload when its dialog opens. */
export const createUploadsOpenHandlers = ({ clients }: Pick<StorageTools, "clients">): Handlers<UploadRequests> => ({
    async offer({ account, kind, name }) {
        if (kind === "share") {
            return { blobTypes: [], tiers: [] };
        }
        // Some signatures don't give access to the kind of account. In this case, everything is offered.
        const { kind: accountKind = "StorageV2", isDataLake = false } = (await accountFacts(await clients.blob(account), name)) ?? {};
        const onlyBlocks = accountKind === "BlockBlobStorage";
        return {
            blobTypes: ["block", "append", ...(isDataLake || onlyBlocks ? [] : (["page"] as const))],
            tiers: accountKind === "StorageV2" || accountKind === "BlobStorage" ? ["Hot", "Cool", "Cold", "Archive"] : [],
        };
    },
});
