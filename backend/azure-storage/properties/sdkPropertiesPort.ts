import type { BlobItem, ContainerClient, ContainerListBlobFlatSegmentResponse, RestError } from "@azure/storage-blob";
import { checkPath } from "../storageItems.ts";
import type { ArchivePriority, FileProperties, PropertiesPort, Tier } from "./propertiesPort.ts";
import type { AccessPolicy, ResourceAclPort } from "./resourceAclPort.ts";

const kinds = { BlockBlob: "block", PageBlob: "page", AppendBlob: "append" } as const;

const comingTiers: Record<string, Tier> = {
    "rehydrate-pending-to-hot": "Hot",
    "rehydrate-pending-to-cool": "Cool",
    "rehydrate-pending-to-cold": "Cold",
};

/** Lists return etags without quotes, but conditions need them. */
export const quoted = (etag: string): string => (etag.startsWith('"') ? etag : `"${etag}"`);

const withoutGaps = <Value>(given: Record<string, Value | undefined>): Record<string, Value> =>
    Object.fromEntries(Object.entries(given).filter((entry): entry is [string, Value] => entry[1] !== undefined && entry[1] !== ""));

function propertiesOf({ name, properties, metadata = {}, tags }: BlobItem, hasTags: boolean): FileProperties {
    const { contentType, contentEncoding, contentLanguage, contentDisposition, cacheControl } = properties;
    return {
        path: name,
        size: properties.contentLength ?? 0,
        created: properties.createdOn?.getTime(),
        changed: properties.lastModified.getTime(),
        etag: quoted(properties.etag),
        kind: kinds[properties.blobType ?? "BlockBlob"],
        headers: withoutGaps({ contentType, contentEncoding, contentLanguage, contentDisposition, cacheControl }),
        contentHash: properties.contentMD5,
        metadata,
        tags: hasTags ? (tags ?? {}) : undefined,
        tier: properties.accessTier,
        hasUsualTier: properties.accessTierInferred,
        tierChanged: properties.accessTierChangedOn?.getTime(),
        comingTier: comingTiers[properties.archiveStatus ?? ""],
        priority: properties.rehydratePriority as ArchivePriority | undefined,
        isLeased: properties.leaseStatus === "locked",
    };
}

/** Data Lakes, and programs that imitate them, store a folder as an empty file with this mark. */
export const isFolderMark = ({ metadata = {} }: Pick<BlobItem, "metadata">): boolean =>
    Object.entries(metadata).some(([name, value]) => name.toLowerCase() === "hdi_isfolder" && value.toLowerCase() === "true");

type Page = Pick<ContainerListBlobFlatSegmentResponse, "segment">;

/**
 * Reads everything from lists: only they preserve the letter case of metadata names, which would otherwise be lost with the first change.
 */
export function createSdkPropertiesPort(container: ContainerClient): PropertiesPort {
    let hasTags = true;

    async function* pages(list: (includeTags: boolean) => AsyncIterableIterator<Page>): AsyncGenerator<FileProperties[]> {
        // Several lists are read at once, and another one may change `hasTags` in the meantime.
        let withTags = hasTags;
        const filesIn = ({ segment }: Page): FileProperties[] =>
            segment.blobItems.filter((item) => !isFolderMark(item)).map((item) => propertiesOf(item, withTags));
        let iterator = list(withTags);
        let first: IteratorResult<Page>;
        try {
            first = await iterator.next();
        } catch (error) {
            // Data Lakes have no tags, and some sign-ins may see everything except tags.
            if (!withTags || ![400, 403, 409].includes((error as RestError).statusCode ?? 0)) {
                throw error;
            }
            withTags = false;
            iterator = list(withTags);
            first = await iterator.next();
            hasTags = false;
        }
        if (!first.done) {
            yield filesIn(first.value);
            for await (const page of iterator) {
                yield filesIn(page);
            }
        }
    }

    const pageSize = { maxPageSize: 1000 };
    const of = (path: string) => {
        checkPath(path);
        return container.getBlobClient(path);
    };

    return {
        below: (prefix, abortSignal) =>
            pages((includeTags) => container.listBlobsFlat({ prefix, includeMetadata: true, includeTags, abortSignal }).byPage(pageSize)),
        within: (prefix, abortSignal) =>
            pages((includeTags) =>
                container.listBlobsByHierarchy("/", { prefix, includeMetadata: true, includeTags, abortSignal }).byPage(pageSize),
            ),
        async look(path, abortSignal) {
            const { value } = await pages((includeTags) =>
                // A name is listed before all longer ones that begin with it.
                container.listBlobsFlat({ prefix: path, includeMetadata: true, includeTags, abortSignal }).byPage({ maxPageSize: 1 }),
            ).next();
            const [file] = (value ?? []) as FileProperties[];
            return file?.path === path ? file : undefined;
        },
        async setHeaders({ path, contentHash }, headers, etag) {
            const { contentType, contentEncoding, contentLanguage, contentDisposition, cacheControl } = headers;
            const answer = await of(path).setHTTPHeaders(
                {
                    blobContentType: contentType,
                    blobContentEncoding: contentEncoding,
                    blobContentLanguage: contentLanguage,
                    blobContentDisposition: contentDisposition,
                    blobCacheControl: cacheControl,
                    // The service removes any header that isn't given.
                    blobContentMD5: contentHash,
                },
                { conditions: { ifMatch: etag } },
            );
            return answer.etag!;
        },
        setMetadata: async (path, metadata, etag) => (await of(path).setMetadata(metadata, { conditions: { ifMatch: etag } })).etag!,
        async setTags(path, tags, etag) {
            await of(path).setTags(tags, { conditions: { ifMatch: etag } });
        },
        async setTier(path, tier, rehydratePriority) {
            await of(path).setAccessTier(tier, { rehydratePriority });
        },
    };
}

interface ExactPolicy {
    id: string;
    accessPolicy?: Omit<AccessPolicy, "id">;
}

/**
 * The internal part of the vendor's client. The client itself converts the texts to dates, which loses digits below a millisecond and
 * writes back a different text.
 */
interface ExactContainer {
    containerContext: {
        getAccessPolicy(options: {
            abortSignal?: AbortSignal;
        }): Promise<ExactPolicy[] & { blobPublicAccess?: "blob" | "container"; lastModified: Date }>;
        setAccessPolicy(options: {
            access?: "blob" | "container";
            containerAcl: ExactPolicy[];
            modifiedAccessConditions: { ifUnmodifiedSince: Date };
        }): Promise<unknown>;
    };
}

/** Reads and writes the stored access policies of a container and its public access. */
export function accessPolicies(container: ContainerClient): ResourceAclPort {
    const { containerContext } = container as unknown as ExactContainer;
    return {
        async read(abortSignal) {
            const answer = await containerContext.getAccessPolicy({ abortSignal });
            return {
                publicAccess: answer.blobPublicAccess ?? "none",
                policies: [...answer].map(({ id, accessPolicy }) => ({ id, ...withoutGaps({ ...accessPolicy }) })),
                changed: answer.lastModified.getTime(),
            };
        },
        async write({ publicAccess, policies }, unchangedSince) {
            await containerContext.setAccessPolicy({
                access: publicAccess === "none" ? undefined : publicAccess,
                // An empty text means no limit. The service refuses a policy without any elements.
                containerAcl: policies.map(({ id, startsOn = "", expiresOn = "", permissions }) => ({
                    id,
                    accessPolicy: { startsOn, expiresOn, permissions },
                })),
                modifiedAccessConditions: { ifUnmodifiedSince: new Date(unchangedSince) },
            });
        },
    };
}
