/*
 * Answers the history requests of the desktop app by passing them on to ports. The blob port, the
 * policy port and the promote handler are created once from the given clients, while the port for
 * a file is chosen with each request by the kind of its holder. Requests that take long are
 * written as "lasting" functions, which receive a signal to stop and a function that sends parts
 * of the result.
 */
import { buffer } from "node:stream/consumers";
import type { Handlers } from "../../../desktop/requests.ts";
import { dataLakeOf, isDataLake } from "../hns/dataLakes.ts";
import { untilDone } from "../lostAnswers.ts";
import { providerOf } from "../providerOf.ts";
import { createSdkBlobPort } from "../sdkBlobPort.ts";
import type { StorageTools } from "../storageAreas.ts";
import type { StorageHolder } from "../storageItems.ts";
import { bringBack } from "./bringBack.ts";
import type { HistoryPort } from "./historyPort.ts";
import { writeSoftDeletePolicy } from "./policy/policyWrite.ts";
import { createSdkPolicyPort } from "./policy/sdkPolicyPort.ts";
import { createPromoteHandler } from "./promote/promoteStart.ts";
import type { HistoryRequests } from "./requests.ts";
import { saveContent } from "./saveContent.ts";
import { createSdkHistoryPort } from "./sdkHistoryPort.ts";
import { createShareHistoryPort } from "./shareHistoryPort.ts";

export { AP_HISTORY_CHANNELS } from "./requests.ts";

export function createApHistoryHandlers(tools: Pick<StorageTools, "clients">): Handlers<HistoryRequests> {
    const blobs = createSdkHistoryPort(tools.clients);
    const policies = createSdkPolicyPort(tools.clients);
    // Tied to the blob port without looking at the holder, because the handler refuses requests
    // for shares before it uses the port.
    const promote = createPromoteHandler(blobs);
    // A share needs the provider of its own account, so its port is made anew for each request.
    const portOf = async (holder: StorageHolder): Promise<HistoryPort> =>
        holder.kind === "share" ? createShareHistoryPort(await providerOf(tools, holder)) : blobs;
    return {
        list: {
            async lasting({ signal, send }, holder, path) {
                for await (const contents of (await portOf(holder)).list(holder, path, signal)) {
                    // Waiting here means that the next page isn't requested before this one has
                    // been sent.
                    await send(contents);
                }
            },
        },
        promote: { lasting: promote },
        undelete: async (holder, path) => (await portOf(holder)).undelete(holder, path),
        deletedIn: {
            async lasting({ signal, send }, { account, name }, folder) {
                const port = createSdkBlobPort(await tools.clients.blob(account));
                for await (const found of port.all(name, folder, signal, "deleted")) {
                    // A deleted snapshot is left out, because its file may still exist: replacing
                    // a file can leave one behind. A page without deleted files is sent as an
                    // empty list.
                    await send(found.filter(({ isDeleted, isSnapshot }) => isDeleted && !isSnapshot).map((file) => file.name));
                }
            },
        },
        bringBack: {
            async lasting(call, holder, path) {
                // A Data Lake restores by its own means and sends no progress. Shares are sorted
                // out first, so the question is asked only for containers.
                if (holder.kind === "container" && (await isDataLake(tools.clients, holder))) {
                    await (await dataLakeOf(tools.clients, holder.account)).bringBack(holder.name, path);
                } else {
                    await bringBack(await portOf(holder), promote, call, holder, path);
                }
            },
        },
        async makeSnapshot(holder, path) {
            // The name of the snapshot is dropped, since the request promises no result.
            await (await portOf(holder)).makeSnapshot(holder, path);
        },
        remove: async (holder, path, content) => untilDone((await portOf(holder)).remove(holder, path, content)),
        read: {
            // The whole stream is collected in memory, so `most` also limits how much memory this
            // takes.
            lasting: async ({ signal }, holder, path, content, most) =>
                buffer(await (await portOf(holder)).read(holder, path, content, signal, most)),
        },
        save: {
            async lasting({ signal, send }, holder, path, content, file) {
                // The content is opened before saving begins. If that fails, the local file isn't
                // touched.
                await saveContent(file, await (await portOf(holder)).read(holder, path, content, signal), send);
            },
        },
        policy: policies.read,
        setPolicy: (account, known, policy) => writeSoftDeletePolicy(policies, account, known, policy),
    };
}
