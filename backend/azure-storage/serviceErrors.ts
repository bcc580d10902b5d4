/*
 * Turns whatever the storage clients throw into a refusal with a category and a text that tells
 * the user what to do. An error first goes through the checks for connection and sign-in failures,
 * then its code is looked up in `known`, then its status in `byStatus`, and last come requests
 * that got no answer. The first match wins, so the order runs from the most specific explanation
 * to the most general. What nothing recognises is returned unchanged, and `serviceMessage` takes
 * the same path but returns only the text.
 */
import { signInErrorIn } from "../azure-environments/signInErrors.ts";
import { connectErrorIn } from "../network/connectError.ts";
import { storageError, StorageRefusal, type StorageErrorCategory } from "./storageErrors.ts";

/** The errors of the vendor's clients: each service has its code in a different place. */
interface ServiceFailure {
    name?: string;
    message?: string;
    code?: string;
    /**
     * Missing if the request got no answer. The check for network failures relies on that.
     */
    statusCode?: number;
    /**
     * Both codes in here are read only if the error has no `code` of its own, and `errorCode` goes
     * before the one in `odataError`. The message in `odataError` is preferred to the error's own
     * when the service is quoted.
     */
    details?: { errorCode?: string; odataError?: { code?: string; message?: { value?: string } } };
}

/**
 * Shared by three codes for files that are in use. Without `as const`, the category would widen to
 * string and the entries wouldn't fit the type of `known`.
 */
const isOpen = ["conflict", "Another program has the file open. Close it there, then try again."] as const;

/** By the service's code. The text says what happened and what to do next. */
const known: Record<string, readonly [StorageErrorCategory, string]> = {
    AuthenticationFailed: [
        "denied",
        "The service doesn't accept this key or signature. Check the account's key, the signature's expiry time and this computer's clock.",
    ],
    AuthorizationFailure: [
        "denied",
        "The account refuses this. Its firewall may block this computer, or the signed address may not allow it. Ask its administrator.",
    ],
    AuthorizationPermissionMismatch: [
        "denied",
        "You aren't allowed to do that. A sign-in needs a role for the data, such as Storage Blob Data Contributor for containers or Storage File Data Privileged Contributor for shares; owning the account isn't enough. Without one, choose \"Use its key…\" in the account's menu. A signed address must include this permission.",
    ],
    AuthorizationProtocolMismatch: ["denied", "This signed address only works over https. Use its https address."],
    InsufficientAccountPermissions: ["denied", "The signed address doesn't allow this. Ask for one that does."],
    KeyBasedAuthenticationNotPermitted: ["denied", "This account doesn't allow access by key. Sign in instead."],
    PublicAccessNotPermitted: [
        "denied",
        "This account doesn't allow access without signing in. Its owner can allow that, or create signed addresses.",
    ],
    ConditionNotMet: ["conflict", "It has changed on the service since it was read. Refresh it, then decide again."],
    UpdateConditionNotSatisfied: ["conflict", "It has changed on the service since it was read. Refresh it, then decide again."],
    LeaseIdMissing: ["conflict", "Someone has a lease on it, so nobody else can change it. Wait until it ends, or break the lease."],
    LeaseAlreadyPresent: ["conflict", "Someone else has a lease on it. Wait until it ends, or break the lease."],
    LeaseIdMismatchWithBlobOperation: ["conflict", "Someone else now has the lease that Pelquin had."],
    LeaseIdMismatchWithContainerOperation: ["conflict", "Someone else now has the lease that Pelquin had."],
    LeaseIdMismatchWithLeaseOperation: ["conflict", "Someone else now has the lease, or it ended and the file has changed since."],
    LeaseNotPresentWithLeaseOperation: ["conflict", "There is no lease any more: it ended, or someone broke it."],
    LeaseNotPresentWithBlobOperation: ["conflict", "Pelquin no longer has the lease: it ended, or someone broke it."],
    LeaseNotPresentWithContainerOperation: ["conflict", "Pelquin no longer has the lease: it ended, or someone broke it."],
    LeaseLost: ["conflict", "Pelquin no longer has the lease: it ended, or someone broke it."],
    LeaseIsBrokenAndCannotBeRenewed: ["conflict", "Someone broke the lease."],
    LeaseIsBreakingAndCannotBeAcquired: ["conflict", "The previous lease is still being broken. Try again within a minute."],
    LeaseIsBreakingAndCannotBeChanged: ["conflict", "Someone is breaking the lease."],
    LeaseAlreadyBroken: ["conflict", "The lease is already broken."],
    BlobArchived: [
        "conflict",
        "It is in the archive and can be neither read nor changed. Move it to another tier first, which takes hours.",
    ],
    BlobBeingRehydrated: ["conflict", "It is being moved out of the archive, which takes hours. Try again when its tier has changed."],
    BlobImmutableDueToPolicy: [
        "conflict",
        "A policy of this container protects the file, so nobody can change or delete it until its retention time is over.",
    ],
    BlobUsesCustomerSpecifiedEncryption: [
        "unsupported",
        "The file is encrypted with a key that only the program that wrote it knows, so Pelquin can't read it.",
    ],
    ContainerNotFound: ["missing", "There is no container with this name. Check the spelling, or create the container."],
    ShareNotFound: ["missing", "There is no file share with this name. Check the spelling, or create the share."],
    QueueNotFound: ["missing", "There is no queue with this name. Check the spelling, or create the queue."],
    TableNotFound: ["missing", "There is no table with this name. Check the spelling, or create the table."],
    ContainerAlreadyExists: ["conflict", "A container with this name already exists. Choose another name."],
    BlobAlreadyExists: ["conflict", "A file with this name already exists. Choose another name."],
    SnapshotsPresent: ["conflict", "It has snapshots, which would be deleted with it. Delete them first."],
    InvalidResourceName: [
        "unsupported",
        "The service doesn't accept this name. Names of containers, shares and queues have 3 to 63 lower-case letters, digits and single hyphens.",
    ],
    InvalidBlobType: [
        "conflict",
        "There is already a blob of another type with this name. Delete it first, or choose its type or another name.",
    ],
    PathAlreadyExists: ["conflict", "Something with this name already exists. Choose another name."],
    ResourceAlreadyExists: ["conflict", "Something with this name already exists. Choose another name."],
    DirectoryNotEmpty: ["conflict", "The folder isn't empty: something may just have been added. Delete its content first."],
    ParentNotFound: ["missing", "The target folder no longer exists. Refresh the list."],
    SharingViolation: isOpen,
    FileLockConflict: isOpen,
    CannotDeleteFileOrDirectory: isOpen,
    DeletePending: ["conflict", "It will be deleted as soon as the last program that has it open closes it."],
    ReadOnlyAttribute: [
        "conflict",
        "The file is marked as read-only. Remove this attribute first, on a computer that uses the share as a drive.",
    ],
    ContainerBeingDeleted: ["conflict", "A container with this name is still being deleted. Try again in a minute."],
    ShareBeingDeleted: ["conflict", "A share with this name is still being deleted. Try again in a minute."],
    QueueBeingDeleted: ["conflict", "A queue with this name is still being deleted. Try again in a minute."],
    TableBeingDeleted: ["conflict", "A table with this name is still being deleted. Try again in a minute."],
    Md5Mismatch: ["unreachable", "The data was damaged on the way. Something between this computer and the service may be changing it."],
    ServerBusy: ["unreachable", "The service is too busy right now. Try again in a minute."],
};

/**
 * Used when the code is missing or isn't in `known`: a 404 with an unlisted code becomes "missing"
 * and asks for a refresh. This table must stay below `known`, because it reads entries of it while
 * the module loads. Six statuses share texts with codes this way, so a change to the text of
 * ServerBusy also changes what 408, 429, 502, 503 and 504 say.
 */
const byStatus: Record<number, readonly [StorageErrorCategory, string]> = {
    400: ["unknown", "The service doesn't accept this."],
    401: ["denied", "The service needs a new sign-in."],
    403: ["denied", "The service doesn't allow this."],
    404: ["missing", "It no longer exists. Refresh the list."],
    409: ["conflict", "This conflicts with something that already exists."],
    412: known.ConditionNotMet!,
    408: known.ServerBusy!,
    413: ["unsupported", "This is more than the service accepts at once."],
    429: known.ServerBusy!,
    500: ["unreachable", "The service had an internal error. Try again in a minute."],
    501: ["unsupported", "This service can't do that."],
    502: known.ServerBusy!,
    503: known.ServerBusy!,
    504: known.ServerBusy!,
};

/** For all other statuses of 400 or more. */
const refused = ["unknown", "The service couldn't do this. Try again in a minute."] as const;

/**
 * Tested against the code, not the message. Only the beginning has to match, so UND_ERR also
 * covers longer codes such as UND_ERR_SOCKET. The first alternative needs an E and at least four
 * more capital letters, as in EPIPE or ECONNRESET.
 */
const networkFailure = /^(?:E[A-Z]{4,}|REQUEST_SEND_ERROR|PARSE_ERROR|UND_ERR)/;

/** The first sentence of the service's own message. Ids and times follow in separate lines. */
const ownWords = (message: string): string => message.split(/\n|RequestId:/, 1)[0]!.trim();

/** Converts an error to a refusal. Called once, when an answer is sent to the window. */
export function serviceError(error: unknown): unknown {
    // typeof null is "object", so null needs its own check before the properties are read. A
    // refusal passes through as it is, so converting an error twice gives the same result as
    // converting it once.
    if (typeof error !== "object" || error === null || error instanceof StorageRefusal) {
        return error;
    }
    // These defaults replace only undefined. With no message, the empty string lets the calls of
    // startsWith and split below work without further checks.
    const {
        name,
        message = "",
        statusCode,
        details,
        code: given = details?.errorCode ?? details?.odataError?.code,
    } = error as ServiceFailure;
    // For this failure, the local emulator uses the code of a firewall.
    const code = message.startsWith("Server failed to authenticate the request") ? "AuthenticationFailed" : given;
    // Comes before the tables, so that a failure of the connection isn't described by a code or
    // status that the error may also have. The result is returned as it is, whereas the sign-in
    // error below still has to be wrapped in a refusal.
    const onTheWay = connectErrorIn(error);
    if (onTheWay) {
        return onTheWay;
    }
    // Also goes before the tables: otherwise a failed sign-in with status 401 would only get the
    // general text for that status.
    const atSignIn = signInErrorIn(error);
    if (atSignIn) {
        return new StorageRefusal(atSignIn);
    }
    // The code decides before the status, since one status covers many causes: a 409 with
    // ContainerBeingDeleted says to try again in a minute, while a 409 with an unlisted code only
    // mentions a conflict. A status that isn't listed, such as 418, gets `refused`. Without a
    // known code and with a status below 400 or none, the result is undefined and the checks
    // continue.
    const text =
        (code !== undefined && known[code])
        || (statusCode !== undefined && statusCode >= 400 && (byStatus[statusCode] ?? refused))
        || undefined;
    if (text) {
        const isOwn = code !== undefined && code in known;
        // Texts from `known` are already specific, so the service is only quoted after the general
        // ones. For a 400 with the message "The value is too long." and a RequestId on the next
        // line, the user reads "The service doesn't accept this. It says: The value is too long."
        const said = isOwn ? "" : ownWords(details?.odataError?.message?.value ?? message);
        // A quote that begins with a brace is taken for raw JSON and left out, as is an empty one.
        // The code stays in the refusal either way, even if no table lists it.
        return new StorageRefusal(storageError(text[0], said && !said.startsWith("{") ? `${text[1]} It says: ${said}` : text[1], { code }));
    }
    // The name matters because errors of the local file system have codes of the same form: ENOENT
    // matches the pattern too, but Node's error is named "Error", so a missing local file isn't
    // reported as an unreachable service. Without a code, the empty string matches nothing.
    if (name === "RestError" && statusCode === undefined && networkFailure.test(code ?? "")) {
        return new StorageRefusal(
            storageError("unreachable", "The service can't be reached. Check the account's name and this computer's network.", { code }),
        );
    }
    // Unrecognised errors keep their type, message and stack instead of being presented as a
    // refusal by the service.
    return error;
}

/** The message for the user. */
export function serviceMessage(error: unknown): string {
    // Something thrown that isn't an object comes back unchanged, so the text "stopped" is shown
    // as it is and undefined becomes "undefined".
    const told = serviceError(error);
    return told instanceof Error ? told.message : String(told);
}
