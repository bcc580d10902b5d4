/*
 * Connects the transfer manager with the storage and disk services and with the requests of the
 * window. Opening the manager first makes clients of its own, then the writers, copiers and slots
 * that several backends share, and finally a table with one backend for each kind of order. Before
 * an order runs, its accounts are checked, and most errors there become refusals that a transfer
 * waits out. The request handlers share a single manager, which starts to open as soon as they are
 * created, and each of its handlers waits for that. Planning a download needs no manager and uses
 * the given tools directly.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { Handlers } from "../../../desktop/requests.ts";
import { openDisks } from "../../azure-disks/ipcHandlers.ts";
import { openSdkDiskContent } from "../../azure-disks/sdkDiskContent.ts";
import { createDiskCopyBackend } from "../../azure-disks/transfers/diskCopyBackend.ts";
import { createDiskDownloadBackend } from "../../azure-disks/transfers/diskDownloadBackend.ts";
import { createDiskUploadBackend } from "../../azure-disks/upload/diskUploadBackend.ts";
import { watchState } from "../../watchState.ts";
import { createCopyBackend } from "../copy/copyBackend.ts";
import { createSdkCopySource, createSdkCopyTarget } from "../copy/sdkCopyPort.ts";
import { planFileDownload } from "../files/fileDownloadPlanning.ts";
import { dataLakeOf, isDataLake } from "../hns/dataLakes.ts";
import { createDeleteBackend } from "../mutations/deleteBackend.ts";
import { providerOf } from "../providerOf.ts";
import type { StorageTools } from "../storageAreas.ts";
import { keepClients } from "../storageClients.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import type { StorageHolder } from "../storageItems.ts";
import { createTableCopyBackend } from "../tables/copy/tableCopyBackend.ts";
import { createSdkTablePort } from "../tables/sdkTablePort.ts";
import type { BlobType, FileWriter } from "../upload-options/blobTypesPort.ts";
import { createLakeWriter } from "../upload-options/lakeWriter.ts";
import { createBlockWriter } from "../upload-options/sdkBlobWriter.ts";
import { createShareWriter } from "../upload-options/sdkShareWriter.ts";
import { createTypedWriter } from "../upload-options/typedBlobWriter.ts";
import type { Pauses } from "./patience.ts";
import type { TransferRequests } from "./requests.ts";
import { createSdkBackend } from "./sdkBackend.ts";
import { createSendFile } from "./sendFile.ts";
import { createSlots } from "./slots.ts";
import type { TransferBackend } from "./transferItemSeams.ts";
import { createTransferManager, type TransferManager } from "./transferManager.ts";
import type { Transfer, TransferOrder } from "./transferManagerTypes.ts";
import { transfersFolder } from "./unfinished.ts";

/** Between two reports to the window, in milliseconds. */
const pace = 250;

/** The tools that transfers need. */
type TransferTools = Pick<StorageTools, "clients" | "credentials" | "folder" | "httpClient" | "leases" | "proxy">;

/** Returns the ids of the storage accounts that a transfer uses. */
const accountsOf = (order: Exclude<TransferOrder, { signIn: string }>): string[] =>
    [...("account" in order.from ? [order.from] : []), ...("to" in order && typeof order.to !== "string" ? [order.to] : [])].map(
        ({ account }) => account,
    );

/** Converts an error to a refusal for which a transfer waits until the user has solved the problem. */
const waitFor = ({ message }: Error): StorageRefusal => new StorageRefusal(storageError("unreachable", message));

/** For tests, which can't wait as long as users do. */
interface Waits {
    pauses?: Pauses;
    /** How long a connection may be silent, in milliseconds. */
    silence?: number;
}

/** Creates the manager with the backends for all kinds of transfers. */
export function openTransfers(given: TransferTools, { pauses, silence }: Waits = {}): Promise<TransferManager> {
    const { access } = given.clients;
    // The transfers get their own clients with the same access and leases. Everything below has to
    // take `tools` and not `given`, or its requests would go without these options.
    const tools = { ...given, clients: keepClients(access, given.leases, { changesOnce: true, silence }) };
    const { clients, folder } = tools;
    // Chooses by holder first, then by blob type, and asks whether the account is a data lake only
    // for block blobs. A share ignores `type` and `replaces`.
    async function writerOf(holder: StorageHolder, type: BlobType, replaces: boolean): Promise<FileWriter> {
        const { account, kind, name } = holder;
        if (kind === "share") {
            return createShareWriter(await clients.share(account), name);
        }
        const client = await clients.blob(account);
        if (type !== "block") {
            return createTypedWriter(client, name, type);
        }
        const blocks = createBlockWriter(client, name);
        if (!(await isDataLake(clients, holder))) {
            return blocks;
        }
        const replacing = createLakeWriter(blocks, await dataLakeOf(clients, account), name);
        // Without replacing, the file is written by the plain block writer, and only `discard`
        // comes from the lake writer.
        return replaces ? replacing : { ...blocks, discard: replacing.discard };
    }
    const portOf = (holder: StorageHolder) => providerOf(tools, holder);
    const deps = { providerOf: portOf, writerOf };
    /** Shared by the parts of all files, which limits the memory. Parts of downloads are twice as large. */
    const [sending, fetching] = [createSlots(8), createSlots(4)];
    // Uploads and copies get this same function, so together they share eight slots instead of
    // having eight each. Eight parts of one size need as much memory as the four download parts of
    // twice that size.
    const sendFile = createSendFile(deps, sending);
    const copy = createCopyBackend({
        ...deps,
        sendFile,
        sourceOf: (holder) => createSdkCopySource(clients, holder),
        // The order of the conditions matters: a share is ruled out before the data lake check,
        // which is meant for blob accounts.
        hasTags: async (holder) => holder.kind === "container" && !(await isDataLake(clients, holder)),
        // A share has no target here, so the result is undefined instead of an error.
        targetOf: async ({ account, kind, name }) =>
            kind === "share" ? undefined : createSdkCopyTarget(await clients.blob(account), name),
    });
    const copyTable = createTableCopyBackend((account) => createSdkTablePort(clients, account));
    const disks = {
        // Any failure to open the disks becomes an "unreachable" refusal, which `passes` in
        // patience.ts accepts as a reason to wait, so the transfer isn't reported as failed.
        portOf: (signIn: string) => openDisks(tools, signIn).catch((error: Error) => Promise.reject(waitFor(error))),
        open: openSdkDiskContent(tools),
    };
    // `satisfies` makes the compiler reject this table if an order kind has no backend. The
    // entries after the spread replace entries of the same name from it, so their order matters.
    const backends = {
        ...createSdkBackend(deps, sendFile, fetching),
        copy,
        copyTable,
        delete: createDeleteBackend(portOf),
        diskCopy: createDiskCopyBackend(disks),
        diskDownload: createDiskDownloadBackend(disks),
        diskUpload: createDiskUploadBackend(disks),
    } satisfies Record<TransferOrder["kind"], unknown>;
    return createTransferManager({
        folder: transfersFolder(folder),
        backends: backends as unknown as Record<TransferOrder["kind"], TransferBackend>,
        pauses,
        // Orders with a sign-in name no storage accounts, so nothing is checked for them. A copy
        // from account "a" to account "b" checks both, while a download to a local path checks
        // only its source. The first error decides: "missing" is passed on unchanged, and all
        // others become a reason to wait.
        async ready(order) {
            try {
                await Promise.all("signIn" in order ? [] : accountsOf(order).map(clients.access));
            } catch (error) {
                // A missing key can still be entered. A removed account won't return.
                throw (error as Partial<StorageError>).category === "missing" ? error : waitFor(error as Error);
            }
        },
    });
}

export function createTransferHandlers(tools: TransferTools): Handlers<TransferRequests> {
    const opening = openTransfers(tools);
    // Makes a handler that waits for the manager and passes its arguments on. The casts switch off
    // type checks here, so only the name is checked against the manager. If opening fails, each of
    // these handlers fails with the same error.
    const manager = <Name extends keyof TransferManager>(name: Name) =>
        (async (...given: never[]) => ((await opening)[name] as (...given: never[]) => unknown)(...given)) as never;
    return {
        watch: {
            async lasting(call) {
                const { list, onChange } = await opening;
                // The list is read after the pause, so it includes the changes made during those
                // 250 milliseconds. When the call is aborted, the pause ends early and its error
                // is dropped, so the list is still returned.
                const paced = async (): Promise<Transfer[]> => {
                    await wait(pace, undefined, { signal: call.signal }).catch(() => {});
                    return list();
                };
                await watchState(paced, onChange).lasting(call);
            },
        },
        planDownload: {
            lasting: async ({ signal, send }, order) => planFileDownload(order, await providerOf(tools, order.from), signal, send),
        },
        start: manager("start"),
        pause: manager("pause"),
        goOn: manager("goOn"),
        cancel: manager("cancel"),
        retry: manager("retry"),
        answer: manager("answer"),
        clear: manager("clear"),
        failures: manager("failures"),
        taken: manager("taken"),
    };
}
