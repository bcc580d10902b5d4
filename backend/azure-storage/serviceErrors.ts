import { signInErrorIn } from "../azure-environments/signInErrors.ts";
import { connectErrorIn } from "../network/connectError.ts";
import { storageError, StorageRefusal, type StorageErrorCategory } from "./storageErrors.ts";

/** The errors of the vendor's clients: each service has its code in a different place. */
interface ServiceFailure {
    name?: string;
    message?: string;
    code?: string;
    statusCode?: number;
    details?: { errorCode?: string; odataError?: { code?: string; message?: { value?: string } } };
}

/** By the service's code. The text says what happened and what to do next. */
const known: Record<string, readonly [StorageErrorCategory, string]> = {
    AuthenticationFailed: [
        "denied",
        "The service doesn't accept this key or signature. Check the account's key, the signature's end, and this computer's clock.",
    ],
    AuthorizationFailure: [
        "denied",
        "The account refuses this. Its firewall may not let this computer in, or the signed address doesn't allow it: ask who looks after the account.",
    ],
    AuthorizationPermissionMismatch: [
        "denied",
        "This sign-in isn't allowed to do that. It needs a role for the data, such as Storage Blob Data Contributor; owning the account isn't enough. Get such a role, or choose \"Use its key…\" in the account's menu.",
    ],
    AuthorizationProtocolMismatch: ["denied", "This signed address works over https only. Use its https address."],
    InsufficientAccountPermissions: ["denied", "The signed address doesn't allow this. Ask for one that does."],
    KeyBasedAuthenticationNotPermitted: ["denied", "This account doesn't allow access by key. Sign in instead."],
    PublicAccessNotPermitted: [
        "denied",
        "This account doesn't allow access without signing in. Its owner can allow that, or make signed addresses.",
    ],
    ConditionNotMet: ["conflict", "It has changed on the service since it was read. Refresh it, then decide again."],
    UpdateConditionNotSatisfied: ["conflict", "It has changed on the service since it was read. Refresh it, then decide again."],
    LeaseIdMissing: ["conflict", "Somebody holds a lease on it, so nobody else can change it. Wait until it ends, or break the lease."],
    LeaseAlreadyPresent: ["conflict", "Somebody else holds its lease. Wait until it ends, or break the lease."],
    LeaseIdMismatchWithBlobOperation: ["conflict", "The lease that Pelquin held has gone to somebody else."],
    LeaseIdMismatchWithContainerOperation: ["conflict", "The lease that Pelquin held has gone to somebody else."],
    LeaseIdMismatchWithLeaseOperation: ["conflict", "The lease has gone to somebody else, or it had ended and the file has changed since."],
    LeaseNotPresentWithLeaseOperation: ["conflict", "There is no lease any more: it has ended, or somebody broke it."],
    LeaseNotPresentWithBlobOperation: ["conflict", "The lease that Pelquin held is gone: it has ended, or somebody broke it."],
    LeaseNotPresentWithContainerOperation: ["conflict", "The lease that Pelquin held is gone: it has ended, or somebody broke it."],
    LeaseLost: ["conflict", "The lease that Pelquin held is gone: it has ended, or somebody broke it."],
    LeaseIsBrokenAndCannotBeRenewed: ["conflict", "Somebody broke the lease."],
    LeaseIsBreakingAndCannotBeAcquired: ["conflict", "The previous lease is still being broken. Try again within a minute."],
    LeaseIsBreakingAndCannotBeChanged: ["conflict", "Somebody is breaking the lease."],
    LeaseAlreadyBroken: ["conflict", "The lease is broken already."],
    BlobArchived: [
        "conflict",
        "It is in the archive and can be neither read nor changed. Move it to another tier first, which takes hours.",
    ],
    BlobBeingRehydrated: ["conflict", "It is on its way out of the archive, which takes hours. Try again when its tier has changed."],
    ContainerNotFound: ["missing", "There is no container of this name. Check the spelling, or create the container."],
    ShareNotFound: ["missing", "There is no file share of this name. Check the spelling, or create the share."],
    QueueNotFound: ["missing", "There is no queue of this name. Check the spelling, or create the queue."],
    TableNotFound: ["missing", "There is no table of this name. Check the spelling, or create the table."],
    ContainerAlreadyExists: ["conflict", "A container of this name is there already. Choose another name."],
    BlobAlreadyExists: ["conflict", "A file of this name is there already. Choose another name."],
    SnapshotsPresent: ["conflict", "It has snapshots, which would be deleted with it. Delete them first."],
    InvalidResourceName: [
        "unsupported",
        "The service doesn't accept this name. Those of containers, shares and queues have 3 to 63 lower-case letters, digits and single hyphens.",
    ],
    InvalidBlobType: [
        "conflict",
        "There is a blob of another type, which can't take this place. Delete it first, or choose its type or another name.",
    ],
    PathAlreadyExists: ["conflict", "Something of this name is there already. Choose another name."],
    ResourceAlreadyExists: ["conflict", "Something of this name is there already. Choose another name."],
    DirectoryNotEmpty: ["conflict", "The folder isn't empty; something may just have been added. Delete that first."],
    ParentNotFound: ["missing", "The folder it should go into is no longer there. Refresh the list."],
    SharingViolation: ["conflict", "Another program has the file open. Close it there, then try again."],
    DeletePending: ["conflict", "It is deleted as soon as the last program that has it open closes it."],
    ReadOnlyAttribute: [
        "conflict",
        "The file is marked as read-only. Remove that attribute first, on a computer where the share is a drive.",
    ],
    ContainerBeingDeleted: ["conflict", "A container of this name is still being deleted. Try again in a minute."],
    ShareBeingDeleted: ["conflict", "A share of this name is still being deleted. Try again in a minute."],
    QueueBeingDeleted: ["conflict", "A queue of this name is still being deleted. Try again in a minute."],
    TableBeingDeleted: ["conflict", "A table of this name is still being deleted. Try again in a minute."],
    Md5Mismatch: ["unreachable", "What was sent was damaged on its way. Something between here and the service may change it."],
    ServerBusy: ["unreachable", "The service is too busy right now. Try again in a minute."],
};

const byStatus: Record<number, readonly [StorageErrorCategory, string]> = {
    400: ["unknown", "The service doesn't accept this."],
    401: ["denied", "The service wants another sign-in."],
    403: ["denied", "The service doesn't allow this."],
    404: ["missing", "It is no longer there. Refresh the list."],
    409: ["conflict", "This conflicts with something that already exists."],
    412: known.ConditionNotMet!,
    408: known.ServerBusy!,
    413: ["unsupported", "This is more than the service accepts at once."],
    429: known.ServerBusy!,
    500: ["unreachable", "The service had a fault of its own. Try again in a minute."],
    501: ["unsupported", "This service can't do that."],
    502: known.ServerBusy!,
    503: known.ServerBusy!,
    504: known.ServerBusy!,
};

/** For all other statuses of 400 or more. */
const refused = ["unknown", "The service couldn't do this. Try again in a minute."] as const;

const networkFailure = /^(?:E[A-Z]{4,}|REQUEST_SEND_ERROR|PARSE_ERROR|UND_ERR)/;

/** The first sentence of the service's own message. Ids and times follow in separate lines. */
const ownWords = (message: string): string => message.split(/\n|RequestId:/, 1)[0]!.trim();

/** Converts an error to a refusal. Called once, when an answer is sent to the window. */
export function serviceError(error: unknown): unknown {
    if (typeof error !== "object" || error === null || error instanceof StorageRefusal) {
        return error;
    }
    const {
        name,
        message = "",
        statusCode,
        details,
        code: given = details?.errorCode ?? details?.odataError?.code,
    } = error as ServiceFailure;
    // For this failure, the local emulator uses the code of a firewall.
    const code = message.startsWith("Server failed to authenticate the request") ? "AuthenticationFailed" : given;
    const onTheWay = connectErrorIn(error);
    if (onTheWay) {
        return onTheWay;
    }
    const atSignIn = signInErrorIn(error);
    if (atSignIn) {
        return new StorageRefusal(atSignIn);
    }
    const text =
        (code !== undefined && known[code])
        || (statusCode !== undefined && statusCode >= 400 && (byStatus[statusCode] ?? refused))
        || undefined;
    if (text) {
        const isOwn = code !== undefined && code in known;
        const said = isOwn ? "" : ownWords(details?.odataError?.message?.value ?? message);
        return new StorageRefusal(storageError(text[0], said && !said.startsWith("{") ? `${text[1]} It says: ${said}` : text[1], { code }));
    }
    if (name === "RestError" && statusCode === undefined && networkFailure.test(code ?? "")) {
        return new StorageRefusal(
            storageError("unreachable", "The service can't be reached. Check the account's name and this computer's network.", { code }),
        );
    }
    return error;
}

/** The message for the user. */
export function serviceMessage(error: unknown): string {
    const told = serviceError(error);
    return told instanceof Error ? told.message : String(told);
}
