/*
 * Implements both ends of a copy with the Azure SDK: a source that describes and addresses files,
 * and a target that starts, observes, stops and removes copies in a blob container. The etag, tier
 * and tags that the source's look returns go into the target's copyAtOnce or begin, together with
 * the address from addressOf. A copy started by begin is observed through the target's look. On
 * both sides a missing file is undefined, while a missing container or share stays an error.
 */
import type { BlobGetPropertiesResponse, BlobServiceClient } from "@azure/storage-blob";
import { createSdkSasPort } from "../sas/sdkSasPort.ts";
import { isKept } from "../properties/containerFacts.ts";
import { pathInContainer } from "../pathInContainer.ts";
import { plainProperties, tagsOf } from "../sdkBlobPort.ts";
import type { StorageClients } from "../storageClients.ts";
import { checkPath, type StorageHolder } from "../storageItems.ts";
import type { BlobType } from "../upload-options/blobTypesPort.ts";
import type { CopySourcePort, CopyTargetPort } from "./copyPort.ts";

/**
 * How long the service may read from an address, in milliseconds. A sign-in can sign for a day more, but only by the service's clock, which
 * may be behind this computer's.
 */
const signedFor = 6 * 24 * 3600_000;
/**
 * After this time a new signature is made. An address that is handed out therefore stays valid for
 * at least 6 - 1 = 5 more days, which leaves time for long copies.
 */
const signedAgain = 24 * 3600_000;

/**
 * Block blobs aren't listed, since typeOf falls back to "block", even if the type is missing.
 */
const blobTypes: Record<string, BlobType> = { AppendBlob: "append", PageBlob: "page" };
const typeOf = ({ blobType }: BlobGetPropertiesResponse): BlobType => blobTypes[blobType ?? ""] ?? "block";
/**
 * As base64 text, two checksums can be compared with ===, which the raw bytes couldn't.
 */
const sumIn = ({ contentMD5 }: BlobGetPropertiesResponse): { sum?: string } =>
    contentMD5 ? { sum: Buffer.from(contentMD5).toString("base64") } : {};

async function unlessMissing<Found>(work: Promise<Found>): Promise<Found | undefined> {
    try {
        return await work;
    } catch (error) {
        const { statusCode, details } = error as { statusCode?: number; details?: { errorCode?: string } };
        // A code such as "ContainerNotFound" means that the whole container is gone. Returning
        // undefined for it would make the target path look free. A 404 without a code counts as a
        // missing file.
        if (statusCode === 404 && !/^(?:Container|Share)/.test(details?.errorCode ?? "")) {
            return undefined;
        }
        throw error;
    }
}

const headersIn = ({
    contentEncoding,
    contentLanguage,
    contentDisposition,
    cacheControl,
}: Pick<BlobGetPropertiesResponse, "contentEncoding" | "contentLanguage" | "contentDisposition" | "cacheControl">) => ({
    headers: { contentEncoding, contentLanguage, contentDisposition, cacheControl },
});

/** Returns a function that signs the addresses of files, so that the service can read them. */
async function signingOf(clients: StorageClients, { account, kind, name }: StorageHolder): Promise<(url: string) => string> {
    const { access } = (await clients.access(account)).account;
    if (access === "address") {
        return (url) => url;
    }
    // Signs once for the whole container and only for reading. The query of the result then fits
    // each of its files, so many files don't need many signatures.
    const signed = await createSdkSasPort(clients).sign(
        { account, holder: { kind, name } },
        { permissions: "r", expiresOn: Date.now() + signedFor },
    );
    return (url) => `${url}${signed.slice(signed.indexOf("?"))}`;
}

export async function createSdkCopySource(clients: StorageClients, holder: StorageHolder): Promise<CopySourcePort> {
    // This source has no addressOf, which makes runCopyItem send its files through this computer.
    if (holder.kind === "share") {
        const root = (await clients.share(holder.account)).getShareClient(holder.name).rootDirectoryClient;
        return {
            async look(path, abortSignal) {
                checkPath(path);
                const found = await unlessMissing(root.getFileClient(path).getProperties({ abortSignal }));
                // Puts quotes around an etag that has none, so 0x8D becomes "0x8D", and leaves a
                // quoted one as it is. Files in a share have no blob type or archive, so they
                // count as readable block blobs.
                return (
                    found && {
                        size: found.contentLength ?? 0,
                        etag: found.etag!.replace(/^(?!")(.+)$/, '"$1"'),
                        contentType: found.contentType ?? "application/octet-stream",
                        ...headersIn(found),
                        metadata: found.metadata ?? {},
                        blobType: "block",
                        isArchived: false,
                    }
                );
            },
        };
    }
    const container = (await clients.blob(holder.account)).getContainerClient(holder.name);
    // Holds the promise instead of its result, so that simultaneous calls share one signature.
    let signing: { at: number; sign: Promise<(url: string) => string> } | undefined;
    return {
        async look(path, abortSignal) {
            checkPath(path);
            const blob = container.getBlobClient(path);
            const found = await unlessMissing(blob.getProperties({ abortSignal }));
            if (!found) {
                return undefined;
            }
            const { size = 0, etag = "", contentType = "application/octet-stream", tier, comingTier } = plainProperties(found);
            // A blob with a comingTier counts as archived too, since it can't be read until the
            // move has ended. An inferred tier is left out: it is only the account's default, and
            // passing it on would set it explicitly on the copy.
            return {
                size,
                etag,
                contentType,
                ...headersIn(found),
                metadata: found.metadata ?? {},
                blobType: typeOf(found),
                ...sumIn(found),
                isArchived: tier === "Archive" || comingTier !== undefined,
                ...(tier !== undefined && !found.accessTierInferred && { tier }),
                tags: await tagsOf(blob, found, abortSignal),
            };
        },
        async addressOf(path) {
            if (!signing || Date.now() - signing.at > signedAgain) {
                signing = { at: Date.now(), sign: signingOf(clients, holder) };
            }
            try {
                return (await signing.sign)(container.getBlobClient(path).url);
            } catch (error) {
                // Forgets the failed attempt. Otherwise each call would get the same error for a
                // day.
                signing = undefined;
                throw error;
            }
        },
    };
}

/**
 * With "*", the service itself refuses to write if anything exists at the path. This also covers a
 * file that was created after the last look.
 */
const conditionsOf = (mayReplace: boolean): { ifNoneMatch?: string } => (mayReplace ? {} : { ifNoneMatch: "*" });

/** A container whose service copies files by itself. */
export function createSdkCopyTarget(client: BlobServiceClient, name: string): CopyTargetPort {
    const container = client.getContainerClient(name);
    return {
        async look(path, abortSignal) {
            checkPath(path);
            const found = await unlessMissing(container.getBlobClient(path).getProperties({ abortSignal }));
            if (!found) {
                return undefined;
            }
            const {
                contentLength: size = 0,
                copyId: id,
                copyStatus: state,
                copySource = "",
                copyProgress = "",
                copyStatusDescription,
            } = found;
            // The copy is only reported if the service names both its id and its state. Progress
            // arrives as "done/total": parseInt stops at the slash, so "1048576/4194304" gives
            // 1048576, and an empty text gives 0. copyPhase compares the source path in "from"
            // with the temporary name to recognize its own copy.
            return {
                type: typeOf(found),
                size,
                ...sumIn(found),
                ...(id !== undefined
                    && state !== undefined && {
                        copy: {
                            id,
                            state,
                            from: pathInContainer(container.url, copySource),
                            done: Number.parseInt(copyProgress, 10) || 0,
                            why: copyStatusDescription,
                        },
                    }),
            };
        },
        // The etag makes the service refuse if the source has changed since look. Headers and
        // metadata aren't passed, because the service takes them over from the source, unlike tags
        // and tier.
        async copyAtOnce(address, { etag, tier, tags }, to, mayReplace, abortSignal) {
            await container.getBlobClient(to).syncCopyFromURL(address, {
                sourceConditions: { ifMatch: etag },
                conditions: conditionsOf(mayReplace),
                tier,
                tags,
                abortSignal,
            });
        },
        // Resolves once the copy has started, not when it is complete, so callers have to follow
        // it with look. The etag is missing when a temporary file gets its final name, and then no
        // condition is set for the source.
        async begin(address, { etag, tier, tags }, to, mayReplace, abortSignal) {
            checkPath(to);
            await container.getBlobClient(to).beginCopyFromURL(address, {
                ...(etag !== undefined && { sourceConditions: { ifMatch: etag } }),
                conditions: conditionsOf(mayReplace),
                tier,
                tags,
                abortSignal,
            });
        },
        addressOf: (path) => container.getBlobClient(path).url,
        isKept: () => isKept(container),
        // Stopping leaves an empty blob at the path, so it still has to be removed afterwards.
        async stop(path, copy) {
            await container.getBlobClient(path).abortCopyFromURL(copy);
        },
        // Succeeds even if the file is already gone, so cleaning up can be repeated.
        async remove(path) {
            await container.getBlobClient(path).deleteIfExists();
        },
    };
}
