/*
 * Applies wanted changes to one file and writes only the parts that differ from what was read.
 * Headers, metadata and tags are written in this order, each under the condition that the etag is
 * still the expected one. Before a refused write counts as a failure, the file is read again to
 * see whether the change is already there.
 */
import { serviceError } from "../serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import type { FileProperties, PropertiesPort } from "./propertiesPort.ts";
import { mostTags, type PropertyChanges } from "./propertyRules.ts";

export interface PropertiesOps {
    /** Returns whether anything had to be changed. */
    change(file: FileProperties, changes: PropertyChanges): Promise<boolean>;
}

/**
 * Returns nothing if no change is needed. With `ignoresCase`, as for metadata, names that differ only in their letter case are the same.
 */
function changed(
    before: Record<string, string>,
    changes: Record<string, string | null> = {},
    ignoresCase = false,
): Record<string, string> | undefined {
    const after = new Map(Object.entries(before));
    // With CustomerId in the file and a change for customerid, this returns CustomerId, so the
    // existing entry is changed instead of a second one being added.
    const nameIn = (name: string): string =>
        ignoresCase ? ([...after.keys()].find((known) => known.toLowerCase() === name.toLowerCase()) ?? name) : name;
    let isOther = false;
    for (const [name, value] of Object.entries(changes)) {
        const known = nameIn(name);
        if (value === null) {
            // The deletion must come first: after an earlier change, the other order would skip
            // it.
            isOther = after.delete(known) || isOther;
        } else if (after.get(known) !== value) {
            after.set(known, value);
            isOther = true;
        }
    }
    return isOther ? Object.fromEntries(after) : undefined;
}

/** Returns what has to be written, and nothing for what already is as wanted. */
const missingIn = (file: FileProperties, { headers, metadata, tags }: PropertyChanges) => ({
    headers: changed(file.headers as Record<string, string>, headers as Record<string, string | null>),
    metadata: changed(file.metadata, metadata, true),
    tags: changed(file.tags ?? {}, tags),
});

export const createPropertiesOps = (port: PropertiesPort): PropertiesOps => ({
    async change(file, changes) {
        const { headers, metadata, tags } = missingIn(file, changes);
        // Removing tags from a file without visible tags needs no change, so it doesn't get here.
        // Only setting one is refused.
        if (tags && !file.tags) {
            throw new StorageRefusal(storageError("unsupported", "This account doesn't support tags, or this sign-in may not see them."));
        }
        // The number is that of the merged tags: 9 existing and 2 new ones make 11. This is
        // checked before the first write, so a refusal leaves the headers and metadata untouched
        // too.
        if (tags && Object.keys(tags).length > mostTags) {
            throw new StorageRefusal(
                storageError(
                    "unsupported",
                    `It would have ${Object.keys(tags).length} tags, but only ${mostTags} are allowed. Remove some first.`,
                ),
            );
        }
        /** Writes a part of the changes and returns the new etag. */
        async function surely(part: PropertyChanges, write: () => Promise<string>): Promise<string> {
            try {
                return await write();
            } catch (error) {
                // A request is repeated if its answer gets lost, and then refused because the file has already changed.
                const isRefused = (serviceError(error) as Partial<StorageError>).code === "ConditionNotMet";
                const now = isRefused ? await port.look(file.path, new AbortController().signal) : undefined;
                // Only the part just written is compared, as later parts are still missing at this
                // point.
                if (!now || Object.values(missingIn(now, part)).some((missing) => missing !== undefined)) {
                    throw error;
                }
                return now.etag;
            }
        }
        const done: string[] = [];
        // Each write changes the etag, so the next one must use the one returned, or it would be
        // refused because of the file's own previous change.
        let { etag } = file;
        try {
            if (headers) {
                etag = await surely({ headers: changes.headers }, () => port.setHeaders(file, headers, etag));
                done.push("headers");
            }
            if (metadata) {
                etag = await surely({ metadata: changes.metadata }, () => port.setMetadata(file.path, metadata, etag));
                done.push("metadata");
            }
            if (tags) {
                // Setting tags returns no etag, so the current one is passed on to satisfy the
                // helper. No later write needs it.
                await surely({ tags: changes.tags }, async () => (await port.setTags(file.path, tags, etag), etag));
            }
        } catch (thrown) {
            const error = serviceError(thrown);
            // If an earlier part was written, the message has to name it, since the file is then
            // partly changed. Errors other than refusals are passed on as they are.
            if (done.length === 0 || !(error instanceof StorageRefusal)) {
                throw error;
            }
            const { category, message, code } = error;
            throw new StorageRefusal(storageError(category, `Its ${done.join(" and ")} changed, the rest didn't. ${message}`, { code }));
        }
        // An empty object counts as a change too, as when the last metadata entry was removed.
        return Boolean(headers ?? metadata ?? tags);
    },
});
