import { setTimeout as wait } from "node:timers/promises";
import type { Handlers } from "../../../desktop/requests.ts";
import { watchState } from "../../watchState.ts";
import { createDeleteBackend } from "../mutations/deleteBackend.ts";
import { providerOf } from "../providerOf.ts";
import type { StorageTools } from "../storageAreas.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { BlobType, FileWriter } from "../upload-options/blobTypesPort.ts";
import { createBlockWriter } from "../upload-options/sdkBlobWriter.ts";
import { createTypedWriter } from "../upload-options/typedBlobWriter.ts";
import type { TransferRequests } from "./requests.ts";
import { createSdkBackend } from "./sdkBackend.ts";
import type { TransferBackend } from "./transferItemSeams.ts";
import { createTransferManager, type TransferManager } from "./transferManager.ts";
import type { Transfer, TransferOrder } from "./transferManagerTypes.ts";
import { transfersFolder } from "./unfinished.ts";

/** Between two reports to the window (ms). */
const pace = 250;

const accountOf = (order: TransferOrder): string => (order.kind === "upload" ? order.to : order.from).account;

/** The manager with all that it can transfer. */
export function openTransfers(tools: Pick<StorageTools, "clients" | "folder">): Promise<TransferManager> {
    const { clients, folder } = tools;
    async function writerOf({ account, kind, name }: StorageHolder, type: BlobType): Promise<FileWriter> {
        if (kind === "share") {
            throw new StorageRefusal(storageError("unsupported", "Nothing can be uploaded to file shares yet."));
        }
        const client = await clients.blob(account);
        return type === "block" ? createBlockWriter(client, name) : createTypedWriter(client, name, type);
    }
    const portOf = (holder: StorageHolder) => providerOf(tools, holder);
    const { upload, download } = createSdkBackend({ providerOf: portOf, writerOf });
    return createTransferManager({
        folder: transfersFolder(folder),
        backends: { upload, download, delete: createDeleteBackend(portOf) } as unknown as Record<TransferOrder["kind"], TransferBackend>,
        async problemOf({ order }) {
            try {
                await clients.access(accountOf(order));
                return undefined;
            } catch (error) {
                return (error as Error).message;
            }
        },
    });
}

export function createTransferHandlers(tools: Pick<StorageTools, "clients" | "folder">): Handlers<TransferRequests> {
    const opening = openTransfers(tools);
    const manager = <Name extends keyof TransferManager>(name: Name) =>
        (async (...given: never[]) => ((await opening)[name] as (...given: never[]) => unknown)(...given)) as never;
    return {
        watch: {
            async lasting(call) {
                const { list, onChange } = await opening;
                const paced = async (): Promise<Transfer[]> => {
                    await wait(pace, undefined, { signal: call.signal }).catch(() => {});
                    return list();
                };
                await watchState(paced, onChange).lasting(call);
            },
        },
        start: manager("start"),
        pause: manager("pause"),
        goOn: manager("goOn"),
        cancel: manager("cancel"),
        retry: manager("retry"),
        answer: manager("answer"),
        clear: manager("clear"),
        failures: manager("failures"),
    };
}
