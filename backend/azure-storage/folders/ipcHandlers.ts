/*
 * Answers the requests about folders and their items for any kind of storage. Nearly every handler
 * first gets the provider for the holder and then hands the work to it. Long requests pass on a
 * signal to stop them, and some send pages or progress meanwhile. Containers are created and
 * removed through the blob port instead, since a provider works inside one.
 */
import type { Handlers } from "../../../desktop/requests.ts";
import { untilDone } from "../lostAnswers.ts";
import { providerOf } from "../providerOf.ts";
import { createSdkBlobPort } from "../sdkBlobPort.ts";
import type { StorageTools } from "../storageAreas.ts";
import { isFolder, outermost } from "../storageItems.ts";
import type { StorageAmount, StorageFolderRequests } from "./requests.ts";

export const createStorageFolderHandlers = (tools: StorageTools): Handlers<StorageFolderRequests> => ({
    list: {
        async lasting({ signal, send }, holder, folder, withDeleted) {
            // Waiting for each send keeps the listing from running ahead of the receiver.
            for await (const items of (await providerOf(tools, holder)).list(holder.name, folder, signal, withDeleted)) {
                await send(items);
            }
        },
    },
    look: { lasting: async ({ signal }, holder, path) => (await providerOf(tools, holder)).look(holder.name, path, signal) },
    count: {
        async lasting({ signal, send }, holder, paths, most = Infinity) {
            const provider = await providerOf(tools, holder);
            const amount: StorageAmount = { files: 0, bytes: 0, leased: 0, held: 0 };
            // With "a/" and "a/b.txt" given, the file must count only once.
            for (const { path } of outermost(paths.map((path) => ({ path })))) {
                // A single file becomes one page with one item, which is undefined if nothing is
                // there. The filter below drops that.
                const pages = isFolder(path)
                    ? provider.walk(holder.name, path, signal)
                    : [[await provider.look(holder.name, path, signal)]];
                for await (const page of pages) {
                    const files = page.filter((item) => item?.kind === "file");
                    amount.files += files.length;
                    amount.bytes += files.reduce((sum, file) => sum + (file!.size ?? 0), 0);
                    const leased = files.filter((file) => file!.isLeased);
                    const ids = await Promise.all(leased.map((file) => tools.leases.leaseIdOf(holder, file!.path)));
                    amount.leased += leased.length;
                    amount.held += ids.filter((id) => id !== undefined).length;
                    // A copy is sent, since the amount keeps changing.
                    await send({ ...amount });
                    // Checked after whole pages, so the result can exceed the limit: with a limit
                    // of 100 and pages of 60 files it is 120.
                    if (amount.files >= most) {
                        return amount;
                    }
                }
            }
            return amount;
        },
    },
    makeFolder: async (holder, path) => untilDone((await providerOf(tools, holder)).makeFolder(holder.name, path)),
    isRenameAtomic: async (holder) => (await providerOf(tools, holder)).rename.isAtomic,
    rename: {
        lasting: async ({ signal, send }, holder, from, to) =>
            (await providerOf(tools, holder)).rename.run(holder.name, from, to, signal, (done) => void send(done)),
    },
    readStart: {
        // The etag makes a file that has changed since it was listed fail. An unknown size counts
        // as 0 and reads nothing.
        lasting: async ({ signal }, holder, { path, size = 0, etag }, most) =>
            (await providerOf(tools, holder)).read(holder.name, path, 0, Math.min(size, most), etag, signal),
    },
    createContainer: async (account, name) => untilDone(createSdkBlobPort(await tools.clients.blob(account)).createContainer(name)),
    removeContainer: async (account, name) => untilDone(createSdkBlobPort(await tools.clients.blob(account)).removeContainer(name)),
});
