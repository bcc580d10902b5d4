import type { StorageTools } from "../azure-storage/storageAreas.ts";
import { bytesOf, type Taking } from "../azure-storage/bytesOf.ts";
import { retryOptions, withAgents } from "../azure-storage/storageClients.ts";
import type { DiskPort } from "./diskPort.ts";
import type { AzureDiskReference } from "../diskReference.ts";
import type { DiskPageWriter } from "./upload/diskPageWriter.ts";

/** The content of a disk as one large file: a fixed VHD. */
export interface DiskContent extends DiskPageWriter {
    look(signal: AbortSignal): Promise<{ size: number; etag: string | undefined }>;
    /** Returns the bytes from `from` up to, but not including, `until`. Fails if the content no longer has this etag. */
    read(from: number, until: number, etag: string | undefined, signal: AbortSignal, taking?: Omit<Taking, "signal">): Promise<Uint8Array>;
}

/** Opens the disk at a signed address. */
export type OpenDiskContent = (address: string) => Promise<DiskContent>;

export const openSdkDiskContent =
    ({ proxy }: Pick<StorageTools, "proxy">): OpenDiskContent =>
    async (address) => {
        const { AnonymousCredential, newPipeline, PageBlobClient } = await import("@azure/storage-blob");
        const pipeline = newPipeline(new AnonymousCredential(), { retryOptions });
        const client = new PageBlobClient(address, withAgents(pipeline, await proxy()));
        return {
            async look(abortSignal) {
                const { contentLength = 0, etag } = await client.getProperties({ abortSignal });
                return { size: contentLength, etag };
            },
            async read(from, until, ifMatch, signal, taking) {
                const options = { abortSignal: signal, conditions: { ifMatch } };
                const { readableStreamBody } = await client.download(from, until - from, options);
                return bytesOf(readableStreamBody!, until - from, { signal, ...taking });
            },
            async write(from, bytes, abortSignal) {
                await client.uploadPages(bytes, from, bytes.length, { abortSignal });
            },
        };
    };

/** Grants access to a disk's content, and grants it again if it ends during a long transfer. The caller revokes it. */
export async function openGranted(
    port: DiskPort,
    open: OpenDiskContent,
    ref: AzureDiskReference,
    access: "Read" | "Write",
    signal: AbortSignal,
): Promise<DiskContent> {
    const grant = async (): Promise<DiskContent> => open(await port.grant(ref, access, signal));
    let current = grant();
    await current;

    async function withAccess<Result>(work: (content: DiskContent) => Promise<Result>): Promise<Result> {
        const used = current;
        try {
            return await work(await used);
        } catch (error) {
            if ((error as { statusCode?: number }).statusCode !== 403 || signal.aborted) {
                throw error;
            }
            // Many parts fail at the same time, but only one requests new access.
            if (current === used) {
                current = grant();
                // If that fails, the next part that is refused requests it again.
                current.catch(() => (current = used));
            }
            return work(await current);
        }
    }

    return {
        look: (abort) => withAccess((content) => content.look(abort)),
        read: (...part) => withAccess((content) => content.read(...part)),
        write: (...part) => withAccess((content) => content.write(...part)),
    };
}
