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
    EntityAlreadyExists: "There is an entity with these keys already.",
    EntityTooLarge: "The entity has more than the 1 MB that the service takes. Shorten its values.",
    PropertyValueTooLarge: "A value has more than the 64 KB that the service takes. Shorten it.",
    PropertyNameInvalid: "A column's name isn't valid: letters, digits and underscores only, and not starting with a digit.",
    PropertyNameTooLong: "A column's name has more than the 255 letters that the service takes.",
    TooManyProperties: "The entity has more than the 252 values that the service takes.",
    KeyValueTooLarge: "A key has more than the 1,024 letters that the service takes.",
    OutOfRangeInput: "A value is beyond what the service takes. Keys can't contain / \\ # ? or control characters.",
    RequestBodyTooLarge: "The entities have more than the 4 MB that the service takes at once.",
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
    if (code === undefined || statusCode === undefined) {
        return error;
    }
    const number = at === undefined ? undefined : Number(at);
    if (statusCode === 412 || statusCode === 404 || code === "EntityAlreadyExists") {
        const text = texts[code] ?? "Somebody else has changed or deleted it since it was read.";
        return new WriteRefusal(storageError("conflict", text, { code }), number);
    }
    return texts[code] === undefined && number === undefined
        ? error
        : new WriteRefusal(storageError("unknown", texts[code] ?? message.replace(/^\d+:/, "").split("\n", 1)[0]!, { code }), number);
}
