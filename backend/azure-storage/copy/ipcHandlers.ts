/*
 * Connects the copy requests of the windows to a clipboard that they share, to the planning and to
 * the check for tables. A plan request brings only the target, and takes the source from the clip
 * that an earlier copy request has stored.
 */
import type { Handlers } from "../../../desktop/requests.ts";
import { providerOf } from "../providerOf.ts";
import type { StorageTools } from "../storageAreas.ts";
import { isTableThere } from "../tables/copy/copyRun.ts";
import { createSdkTablePort } from "../tables/sdkTablePort.ts";
import { planCopy } from "./copyPlanning.ts";
import type { CopyRequests, StorageClip } from "./requests.ts";

export { COPY_CHANNELS } from "./requests.ts";

/** What was copied last, in any window. Only contains names, so pasting uses the current content. */
export const appStorageClipboard: { clip?: StorageClip } = {};

export const createApCopyHandlers = (tools: Pick<StorageTools, "clients">): Handlers<CopyRequests> => ({
    copy: (clip) => void (appStorageClipboard.clip = clip),
    copied: () => appStorageClipboard.clip,
    plan: {
        // The clip is read when the plan starts, so a later copy doesn't affect a running plan. An
        // empty clipboard or a copied table gives undefined.
        async lasting({ signal, send }, to, folder) {
            const { clip } = appStorageClipboard;
            return clip?.kind === "items"
                ? planCopy({ ...clip, to, folder }, (holder) => providerOf(tools, holder), signal, send)
                : undefined;
        },
    },
    isTableThere: ({ account, table }) => isTableThere(createSdkTablePort(tools.clients, account), table, new AbortController().signal),
});
