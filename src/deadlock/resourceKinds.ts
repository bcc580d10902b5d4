/*
 * Maps the element name of a resource to a kind and builds the short text that describes the
 * resource. Kinds in `LOCK_KINDS` pass `isLockKind`, which other modules use to decide whether
 * owners block waiters. A name that isn't recognised becomes "unknown" rather than an error.
 */
import { readTextAttribute, type XmlAttributes } from "./attributes.ts";

/** Kinds of resources whose owners block their waiters. */
export const LOCK_KINDS = [
    "keylock",
    "pagelock",
    "rowlock",
    "objectlock",
    "hobtlock",
    "allocunitlock",
    "extentlock",
    "filelock",
    "metadatalock",
    "databaselock",
    "applicationlock",
] as const;

/**
 * Derived from the array, so the type and the set behind `isLockKind` can't drift apart.
 */
export type LockKind = (typeof LOCK_KINDS)[number];
export type ResourceKind = LockKind | "exchangeEvent" | "threadpool" | "unknown";

/**
 * The `Record` type makes a kind without a label a compile error.
 */
export const RESOURCE_KIND_LABELS: Readonly<Record<ResourceKind, string>> = {
    keylock: "Key lock",
    pagelock: "Page lock",
    rowlock: "RID lock",
    objectlock: "Object lock",
    hobtlock: "HoBt lock",
    allocunitlock: "Allocation unit lock",
    extentlock: "Extent lock",
    filelock: "File lock",
    metadatalock: "Metadata lock",
    databaselock: "Database lock",
    applicationlock: "Application lock",
    exchangeEvent: "Parallel exchange",
    threadpool: "Thread pool",
    unknown: "Unknown resource",
};

/** Element names in lower case that differ from the name of their kind. */
const otherNames = new Map<string, ResourceKind>([
    ["ridlock", "rowlock"],
    ["exchangeevent", "exchangeEvent"],
    ["threadpool", "threadpool"],
]);

const lockKinds = new Set<string>(LOCK_KINDS);

export const isLockKind = (kind: string): kind is LockKind => lockKinds.has(kind);

/**
 * "RIDLOCK" becomes "ridlock" and, through `otherNames`, "rowlock".
 */
export function resourceKindOf(elementName: string): ResourceKind {
    const name = elementName.toLowerCase();
    return isLockKind(name) ? name : (otherNames.get(name) ?? "unknown");
}

export const resourceKindLabel = (kind: ResourceKind): string => RESOURCE_KIND_LABELS[kind];

/**
 * Tries the most telling attributes first and ends with the kind's label. For a page lock without
 * an object name, fileid "1" and pageid "168" give "page 1:168".
 */
export function deadlockResourceLabel(kind: ResourceKind, attributes: XmlAttributes): string {
    const text = (name: string): string | undefined => readTextAttribute(attributes.get(name));
    if (kind === "exchangeEvent") {
        // Attribute names are looked up case-sensitively, so both spellings are tried.
        return text("WaitType") ?? text("waittype") ?? "exchangeEvent";
    }
    const objectName = text("objectname");
    if (objectName) {
        const indexName = text("indexname");
        return indexName ? `${objectName} (${indexName})` : objectName;
    }
    const page = text("pageid");
    if (page && (kind === "pagelock" || kind === "rowlock")) {
        const file = text("fileid");
        return file ? `page ${file}:${page}` : `page ${page}`;
    }
    const database = attributes.get("dbid");
    if (database && kind === "databaselock") {
        return `database ${database}`;
    }
    return text("id") ?? resourceKindLabel(kind);
}
