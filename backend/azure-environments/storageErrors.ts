export type StorageErrorCategory =
    /** The service, the account or the item can't do this. */
    | "unsupported"
    /** Something has changed meanwhile, or stands in the way. */
    | "conflict"
    /** There is no such thing. */
    | "missing"
    /** This sign-in may not do it, or is none. */
    | "denied"
    /** The service can't be reached, or doesn't answer. */
    | "unreachable"
    | "unknown";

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

/** A refusal on its way up. */
export class StorageRefusal extends Error implements StorageError {
    public readonly category: StorageErrorCategory;
    public readonly code?: string;

    public constructor({ category, message, code }: StorageError) {
        super(message);
        this.category = category;
        this.code = code;
    }
}
