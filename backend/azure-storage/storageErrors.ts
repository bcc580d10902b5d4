export type StorageErrorCategory = "unsupported" | "conflict" | "unknown";

/** Why a cloud operation is refused. */
export interface StorageError {
    category: StorageErrorCategory;
    /** Whole sentences for the user. */
    message: string;
    code?: string;
}

export const storageError = (category: StorageErrorCategory, message: string, options: Pick<StorageError, "code"> = {}): StorageError => ({
    category,
    message,
    ...options,
});
