import { storageError, type StorageError } from "../../storageErrors.ts";
import { isFolder, type StorageHolder } from "../../storageItems.ts";
import type { ContentName } from "../historyPort.ts";

/** Asks to give a file one of its older contents. */
export interface PromoteRequest {
    holder: StorageHolder;
    path: string;
    content: ContentName;
    /** The etag of what the file held when the user decided; missing where it held nothing. */
    known?: string;
}

/** Why the request can't be meant, before anybody asks the service. */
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
