import { storageError, StorageRefusal } from "../../storageErrors.ts";
import type { ContentFacts, HistoryPort } from "../historyPort.ts";
import type { PromoteRequest } from "./promoteValidation.ts";

export interface PreparedPromotion {
    /** The current content of the file. */
    present?: ContentFacts;
    /** The snapshot that preserves it, if the service doesn't keep it as a version. */
    snapshot?: string;
}

/**
 * Checks that the old content can be read and that the current one is what the user saw. Takes a snapshot if the current one would be lost.
 */
export async function preparePromote(
    port: HistoryPort,
    { holder, path, content, known }: PromoteRequest,
    signal: AbortSignal,
): Promise<PreparedPromotion> {
    const [source, present] = await Promise.all([port.look(holder, path, content, signal), port.look(holder, path, {}, signal)]);
    if (!source) {
        throw new StorageRefusal(storageError("missing", "This version or snapshot no longer exists. Refresh the history."));
    }
    if (source.tier === "Archive") {
        throw new StorageRefusal(
            storageError("conflict", "It is in the archive and can't be read. Move it to another tier first, which takes hours."),
        );
    }
    if (present?.etag !== known) {
        throw new StorageRefusal(
            storageError("conflict", "The file has changed since its history was read. Refresh it, then decide again."),
        );
    }
    const needsSnapshot = present !== undefined && !present.isVersion;
    return { present, ...(needsSnapshot && { snapshot: await port.makeSnapshot(holder, path) }) };
}
