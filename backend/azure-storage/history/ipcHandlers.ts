import { buffer } from "node:stream/consumers";
import type { Handlers } from "../../../desktop/requests.ts";
import type { StorageTools } from "../storageAreas.ts";
import { bringBack } from "./bringBack.ts";
import { writeSoftDeletePolicy } from "./policy/policyWrite.ts";
import { createSdkPolicyPort } from "./policy/sdkPolicyPort.ts";
import { createPromoteHandler } from "./promote/promoteStart.ts";
import type { HistoryRequests } from "./requests.ts";
import { saveContent } from "./saveContent.ts";
import { createSdkHistoryPort } from "./sdkHistoryPort.ts";

export { AP_HISTORY_CHANNELS } from "./requests.ts";

export function createApHistoryHandlers({ clients }: Pick<StorageTools, "clients">): Handlers<HistoryRequests> {
    const port = createSdkHistoryPort(clients);
    const policies = createSdkPolicyPort(clients);
    const promote = createPromoteHandler(port);
    return {
        list: {
            async lasting({ signal, send }, holder, path) {
                for await (const contents of port.list(holder, path, signal)) {
                    await send(contents);
                }
            },
        },
        promote: { lasting: promote },
        undelete: port.undelete,
        bringBack: { lasting: (call, holder, path) => bringBack(port, promote, call, holder, path) },
        async makeSnapshot(holder, path) {
            await port.makeSnapshot(holder, path);
        },
        remove: port.remove,
        read: {
            lasting: async ({ signal }, holder, path, content, most) => buffer(await port.read(holder, path, content, signal, most)),
        },
        save: {
            async lasting({ signal, send }, holder, path, content, file) {
                await saveContent(file, await port.read(holder, path, content, signal), send);
            },
        },
        policy: policies.read,
        setPolicy: (account, known, policy) => writeSoftDeletePolicy(policies, account, known, policy),
    };
}
