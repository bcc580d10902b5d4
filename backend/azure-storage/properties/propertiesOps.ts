import { serviceError } from "../serviceErrors.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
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
    const nameIn = (name: string): string =>
        ignoresCase ? ([...after.keys()].find((known) => known.toLowerCase() === name.toLowerCase()) ?? name) : name;
    let isOther = false;
    for (const [name, value] of Object.entries(changes)) {
        const known = nameIn(name);
        if (value === null) {
            isOther = after.delete(known) || isOther;
        } else if (after.get(known) !== value) {
            after.set(known, value);
            isOther = true;
        }
    }
    return isOther ? Object.fromEntries(after) : undefined;
}

export const createPropertiesOps = (port: PropertiesPort): PropertiesOps => ({
    async change(file, changes) {
        const headers = changed(file.headers as Record<string, string>, changes.headers as Record<string, string | null>);
        const metadata = changed(file.metadata, changes.metadata, true);
        const tags = changed(file.tags ?? {}, changes.tags);
        if (tags && !file.tags) {
            throw new StorageRefusal(storageError("unsupported", "This account doesn't support tags, or this sign-in may not see them."));
        }
        if (tags && Object.keys(tags).length > mostTags) {
            throw new StorageRefusal(
                storageError(
                    "unsupported",
                    `It would have ${Object.keys(tags).length} tags, but only ${mostTags} are allowed. Remove some first.`,
                ),
            );
        }
        const done: string[] = [];
        let { etag } = file;
        try {
            if (headers) {
                etag = await port.setHeaders(file, headers, etag);
                done.push("headers");
            }
            if (metadata) {
                etag = await port.setMetadata(file.path, metadata, etag);
                done.push("metadata");
            }
            if (tags) {
                await port.setTags(file.path, tags, etag);
            }
        } catch (thrown) {
            const error = serviceError(thrown);
            if (done.length === 0 || !(error instanceof StorageRefusal)) {
                throw error;
            }
            const { category, message, code } = error;
            throw new StorageRefusal(storageError(category, `Its ${done.join(" and ")} changed, the rest didn't. ${message}`, { code }));
        }
        return Boolean(headers ?? metadata ?? tags);
    },
});
