export type StorageErrorCategory =
    /** The service, the account or the item doesn't support this. */
    | "unsupported"
    /** Something has changed in the meantime, or is in the way. */
    | "conflict"
    /** The item doesn't exist. */
    | "missing"
    /** The sign-in is missing, has ended or has no right to do this. */
    | "denied"
    /** The service can't be reached or doesn't answer. */
    | "unreachable"
    | "unknown";

/** The reason why a cloud operation failed. */
export interface StorageError {
    category: StorageErrorCategory;
    /** Complete sentences for the user. */
    message: string;
    code?: string;
}

export const storageError = (category: StorageErrorCategory, message: string, options: Pick<StorageError, "code"> = {}): StorageError => ({
    category,
    message,
    ...options,
});

/** Carries a `StorageError` up to the request handler. */
export class StorageRefusal extends Error implements StorageError {
    public readonly category: StorageErrorCategory;
    public readonly code?: string;

    public constructor({ category, message, code }: StorageError) {
        super(message);
        this.category = category;
        this.code = code;
    }
}
