import { storageError, type StorageError } from "../../storageErrors.ts";
import type { StorageHolder } from "../../storageItems.ts";
import type { ContentName } from "../historyPort.ts";

/** Requests that a file gets one of its older contents. */
export interface PromoteRequest {
    holder: StorageHolder;
    path: string;
    content: ContentName;
    /** The etag of the content when the user decided. Missing if the file didn't exist. */
    known?: string;
}

/** Returns why a request is invalid, without asking the service. */
export function promoteProblem({ holder, content: { version, snapshot } }: PromoteRequest): StorageError | undefined {
    if (holder.kind === "share") {
        return storageError("unsupported", "Files in shares don't have their own versions and snapshots.");
    }
    if ((version === undefined) === (snapshot === undefined)) {
        return storageError("unsupported", "Choose one version or one snapshot: the file already has its current content.");
    }
    return undefined;
}
