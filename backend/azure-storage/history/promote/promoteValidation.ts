import { storageError, type StorageError } from "../../storageErrors.ts";
import { isFolder, type StorageHolder } from "../../storageItems.ts";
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
export function promoteProblem({ holder, path, content: { version, snapshot } }: PromoteRequest): StorageError | undefined {
    if (holder.kind === "share") {
        return storageError("unsupported", "Files in shares have no versions and snapshots of their own.");
    }
    if (isFolder(path)) {
        return storageError("unsupported", "Only a file has older contents. Choose one.");
    }
    if ((version === undefined) === (snapshot === undefined)) {
        return storageError("unsupported", "Choose one version or one snapshot: the file has its present content already.");
    }
    return undefined;
}
