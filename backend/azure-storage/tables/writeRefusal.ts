import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";

/** Why the service refused a batch, with the write that caused it. */
export class WriteRefusal extends StorageRefusal {
    /** The index of the write, from 0. Missing if the complete batch was refused. */
    public readonly at: number | undefined;

    public constructor(error: StorageError, at?: number) {
        super(error);
        this.at = at;
    }
}

/** By the service's code. */
const texts: Record<string, string> = {
    EntityAlreadyExists: "An entity with these keys already exists.",
    EntityTooLarge: "The entity is larger than 1 MB, the limit of the service. Shorten its values.",
    PropertyValueTooLarge: "A value is larger than 64 KB, the limit of the service. Shorten it.",
    PropertyNameInvalid: "A column's name isn't valid: use only letters, digits and underscores, and don't start with a digit.",
    PropertyNameTooLong: "A column's name has more than 255 characters, the limit of the service.",
    TooManyProperties: "The entity has more than 252 values, the limit of the service.",
    KeyValueTooLarge: "A key has more than 1,024 characters, the limit of the service.",
    OutOfRangeInput: "The service doesn't accept one of the values. Keys can't contain / \\ # ? or control characters.",
    RequestBodyTooLarge: "The entities are larger than 4 MB, the limit of the service for one request.",
};

interface BatchFailure {
    code?: string;
    message?: string;
    statusCode?: number;
    details?: { odataError?: { code?: string; message?: { value?: string } } };
}

/** If the service refuses a batch, its message begins with the index of the write that caused it. */
export function writeRefusal(error: unknown): unknown {
    const { code: own, message = "", statusCode, details } = error as BatchFailure;
    const code = own ?? details?.odataError?.code;
    const [, at] = /^(\d+):/.exec(details?.odataError?.message?.value ?? message) ?? [];
    // Without its table, none of the entities is to blame.
    if (code === undefined || statusCode === undefined || code === "TableNotFound") {
        return error;
    }
    const number = at === undefined ? undefined : Number(at);
    if (statusCode === 412 || statusCode === 404 || code === "EntityAlreadyExists") {
        const text = texts[code] ?? "Someone else has changed or deleted it since it was read.";
        return new WriteRefusal(storageError("conflict", text, { code }), number);
    }
    return texts[code] === undefined && number === undefined
        ? error
        : new WriteRefusal(storageError("unknown", texts[code] ?? message.replace(/^\d+:/, "").split("\n", 1)[0]!, { code }), number);
}
