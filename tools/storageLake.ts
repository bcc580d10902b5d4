/*
 * Imitates folders, moves and access lists on top of the plain blobs of an emulator. A folder is
 * an empty blob with a mark in its metadata, while access lists and deleted contents live in maps
 * in memory. Each request enters through answer, which tries answerSelf first, then applies the
 * rules for files written elsewhere, creates missing parent folders and passes the request on. The
 * returned object is shared with the running server: changes to its sets, its switch and its
 * planned interruptions take effect on later requests.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { text as readText } from "node:stream/consumers";
import type { BlobItem, ContainerClient } from "@azure/storage-blob";
import { asXml, passOn, Refusal, startFront, type FrontAnswer } from "./storageFront.ts";
import { emulatorClients, type EmulatorAccount, type StorageEmulator } from "./storageEmulator.ts";

export interface StorageLake extends StorageEmulator {
    /** Paths, with their container, whose access lists the service doesn't allow anyone to change. */
    locked: Set<string>;
    /** Paths, with their container, of files that another program has written through the Data Lake interface. They accept no blocks. */
    written: Set<string>;
    /** Whether a firewall hides what kind of account it is. */
    isClosed: boolean;
    /** Changes by someone else just before the next move or the next change of an access list. Each runs once. */
    meanwhile: Partial<Record<"move" | "access", () => Promise<unknown>>>;
    end: () => Promise<void>;
}

interface Access {
    owner: string;
    group: string;
    /** In the service's format: "user::rwx,group::r-x,other::---". */
    list: string;
}

/**
 * Every folder made here carries this mark, and isFolder looks for nothing else.
 */
const folderMark = { hdi_isfolder: "true" };
/**
 * Applies to every path without an entry of its own, so it must not be changed in place.
 */
const usualAccess: Access = { owner: "$superuser", group: "$superuser", list: "user::rwx,group::r-x,other::---" };

/**
 * Holds the whole content and metadata, because the blob is gone from the emulator and undelete
 * uploads it again from here.
 */
interface Deleted {
    container: string;
    path: string;
    at: Date;
    content: Buffer;
    metadata?: Record<string, string>;
}

/** The rights in a list, by the user or group that they are for. */
const rightsIn = (list: string): Map<string, string> =>
    new Map(
        list.split(",").map((entry) => {
            // The rights follow the last colon, as names contain colons too:
            // "default:user:abc:r-x" is split into "default:user:abc" and "r-x", and "user::rwx"
            // into "user:" and "rwx".
            const at = entry.lastIndexOf(":");
            return [entry.slice(0, at), entry.slice(at + 1)];
        }),
    );

/**
 * The keys are the values of the mode parameter in a recursive change.
 */
const changedLists: Record<string, (before: string, given: string) => string> = {
    set: (_, given) => given,
    // Later entries win but keep the place of the earlier ones: "user::rwx,group::r-x" modified
    // with "group::rwx" gives "user::rwx,group::rwx". Entries that are new go to the end.
    modify: (before, given) => [...new Map([...rightsIn(before), ...rightsIn(given)])].map((entry) => entry.join(":")).join(","),
    // Here the given entries carry no rights: "user:abc" removes "user:abc:r-x".
    remove: (before, given) =>
        [...rightsIn(before)]
            .filter(([who]) => !given.split(",").includes(who))
            .map((entry) => entry.join(":"))
            .join(","),
};

const isFolder = ({ metadata }: Pick<BlobItem, "metadata">): boolean => metadata?.hdi_isfolder === "true";

/**
 * The sets locked and written use the same form, so a caller adds "photos/a.txt" for a file in the
 * container "photos".
 */
const keyOf = ({ containerName }: ContainerClient, path: string): string => `${containerName}/${path}`;

async function find(container: ContainerClient, path: string): Promise<Pick<BlobItem, "name" | "metadata"> | undefined> {
    // The root of a container has no blob of its own and counts as an existing folder, which lets
    // parents of top-level paths be looked up like others.
    if (path === "") {
        return { name: path, metadata: folderMark };
    }
    const blob = container.getBlobClient(path);
    return (await blob.exists()) ? { name: path, metadata: (await blob.getProperties()).metadata } : undefined;
}

async function below(container: ContainerClient, folder: string): Promise<BlobItem[]> {
    const found: BlobItem[] = [];
    // The slash keeps siblings out: "a" finds "a/b" but not "ab/c". The listing is flat, so it
    // holds all depths, and the folder itself isn't part of it. The metadata is needed by
    // isFolder.
    for await (const item of container.listBlobsFlat({ prefix: folder === "" ? "" : `${folder}/`, includeMetadata: true })) {
        found.push(item);
    }
    return found;
}

/** Creates the folders that contain a path. */
async function makeFoldersTo(container: ContainerClient, path: string): Promise<void> {
    // For "a/b/c.txt" this looks at "a" and then at "a/b". The path itself is left to the caller.
    for (let at = path.indexOf("/"); at >= 0; at = path.indexOf("/", at + 1)) {
        const folder = path.slice(0, at);
        const there = await find(container, folder);
        // A file can't contain anything, so a path that leads through one is refused.
        if (there && !isFolder(there)) {
            throw new Refusal(409, "InvalidResourceName");
        }
        if (!there) {
            await container.getBlockBlobClient(folder).upload("", 0, { metadata: folderMark });
        }
    }
}

/**
 * A Data Lake, as a server before the emulator: real folders, moves in one step, and access lists. All other requests go on to the
 * emulator. It works with the official client, but proves nothing about how the real service behaves.
 */
export async function startStorageLake(emulator: StorageEmulator, account: EmulatorAccount = "shopfiles"): Promise<StorageLake> {
    // Connects to the emulator directly, so the steps below don't pass through this server again.
    const service = await emulatorClients(emulator).blob(account);
    const accesses = new Map<string, Access>();
    const locked = new Set<string>();
    const written = new Set<string>();
    /** By deletion id. */
    const deleted = new Map<string, Deleted>();
    let lastDeletion = 0;
    const accessOf = (container: ContainerClient, path: string): Access => accesses.get(keyOf(container, path)) ?? usualAccess;

    async function move(from: ContainerClient, source: string, to: ContainerClient, target: string, leaseId?: string): Promise<void> {
        const there = await find(from, source);
        if (!there) {
            throw new Refusal(404, "SourcePathNotFound");
        }
        // "a/b" gives "a". A name without a slash gives -1, which is raised to 0 and so yields the
        // root.
        const parent = target.slice(0, Math.max(0, target.lastIndexOf("/")));
        // Unlike the creation of a folder, a move doesn't create the parent of its target.
        if (!(await find(to, parent))) {
            throw new Refusal(404, "RenameDestinationParentPathNotFound");
        }
        // The list is complete before the first blob moves, so copies that appear meanwhile aren't
        // picked up. A folder's own blob comes before its contents.
        for (const { name } of [there, ...(isFolder(there) ? await below(from, source) : [])]) {
            // Moving "a" to "x/b" turns "a/c.txt" into "x/b" plus "/c.txt". For the source itself
            // the rest is empty.
            const moved = target + name.slice(source.length);
            const copying = await to.getBlobClient(moved).beginCopyFromURL(from.getBlobClient(name).url, { intervalInMs: 10 });
            await copying.pollUntilDone();
            // A leased blob can be deleted only with its lease id. The copy must be finished by
            // now, as its source disappears here.
            await from.getBlobClient(name).delete({ conditions: { leaseId } });
            // The access list moves along. A source without an entry gives the target the usual
            // one, which replaces any list that was left there.
            accesses.set(keyOf(to, moved), accessOf(from, name));
            accesses.delete(keyOf(from, name));
            written.delete(keyOf(to, moved));
        }
    }

    async function doMeanwhile(what: "move" | "access"): Promise<void> {
        // The work is taken out before it runs, so requests that it sends itself don't start it
        // again, and a failure doesn't repeat it. The object is replaced, so new work has to be
        // set on the lake's present one.
        const { [what]: work, ...others } = lake.meanwhile;
        lake.meanwhile = others;
        await work?.();
    }

    async function create(container: ContainerClient, path: string, isNew: boolean, { headers }: IncomingMessage): Promise<FrontAnswer> {
        if (isNew && (await find(container, path))) {
            throw new Refusal(409, "PathAlreadyExists");
        }
        const source = headers["x-ms-rename-source"];
        if (source !== undefined) {
            // Runs before the condition below is checked, so that a change by someone else can
            // make the move fail with 412.
            await doMeanwhile("move");
        }
        const wanted = headers["if-match"];
        // Looks for the path first, because reading the properties of a missing blob throws. A
        // missing target therefore never meets the condition.
        const isWanted = async (): Promise<boolean> =>
            (await find(container, path)) !== undefined && (await container.getBlobClient(path).getProperties()).etag === wanted;
        if (wanted !== undefined && !(await isWanted())) {
            throw new Refusal(412, "ConditionNotMet");
        }
        if (source !== undefined) {
            // The source has the form "/account/container/path", and parsing it as a URL drops a
            // query behind it. The empty start and the account are skipped.
            const [, , from, ...names] = new URL(String(source), "http://lake").pathname.split("/").map(decodeURIComponent);
            await move(
                service.getContainerClient(from!),
                names.join("/"),
                container,
                path,
                headers["x-ms-source-lease-id"] as string | undefined,
            );
        } else {
            await makeFoldersTo(container, path);
            await container.getBlockBlobClient(path).upload("", 0, { metadata: folderMark });
        }
        return { status: 201 };
    }

    async function remove(container: ContainerClient, path: string, ifMatch?: string): Promise<FrontAnswer> {
        // Only an empty folder or a file can be removed, whatever the value of the recursive
        // parameter is.
        if ((await below(container, path)).length > 0) {
            throw new Refusal(409, "DirectoryNotEmpty");
        }
        const blob = container.getBlobClient(path);
        const { metadata, contentLength = 0 } = await blob.getProperties();
        // Has to be read before the deletion, since undelete has no other source for it.
        const content = contentLength > 0 ? await blob.downloadToBuffer() : Buffer.alloc(0);
        // If the condition fails, this throws and nothing is recorded as deleted.
        await blob.delete({ conditions: { ifMatch } });
        // The ids count up from "1", so the same path can be deleted several times and each
        // content restored by its own id.
        deleted.set(String(++lastDeletion), { container: container.containerName, path, at: new Date(), content, metadata });
        // The list isn't saved with the content, so a restored path starts with the usual access.
        accesses.delete(keyOf(container, path));
        return { status: 200 };
    }

    function listDeleted({ containerName }: ContainerClient, prefix: string): FrontAnswer {
        // The map keeps its insertion order, so the oldest deletion comes first. All entries fit
        // on one page, hence the empty marker.
        const entries = [...deleted].filter(([, { container, path }]) => container === containerName && path.startsWith(prefix));
        const blobs = entries.map(
            ([id, { path, at }]) =>
                `<Blob><Name>${asXml(path)}</Name><Deleted>true</Deleted><DeletionId>${id}</DeletionId><Properties>`
                + `<Last-Modified>${at.toUTCString()}</Last-Modified><Etag>kept</Etag><DeletedTime>${at.toUTCString()}</DeletedTime>`
                + "<RemainingRetentionDays>7</RemainingRetentionDays></Properties></Blob>",
        );
        const body = `<?xml version="1.0"?><EnumerationResults><Blobs>${blobs.join("")}</Blobs><NextMarker/></EnumerationResults>`;
        return { status: 200, headers: { "content-type": "application/xml" }, body };
    }

    async function undelete(container: ContainerClient, path: string, source: string): Promise<FrontAnswer> {
        // The leading question mark is ignored, so "?deletionid=3" gives "3". Without an id
        // nothing is found and the request ends in a 404.
        const id = new URLSearchParams(source).get("deletionid") ?? "";
        const kept = deleted.get(id);
        if (kept?.path !== path) {
            throw new Refusal(404, "BlobNotFound");
        }
        if (!(await find(container, path.slice(0, Math.max(0, path.lastIndexOf("/")))))) {
            throw new Refusal(404, "PathNotFound");
        }
        await container.getBlockBlobClient(path).uploadData(kept.content, { metadata: kept.metadata });
        // Forgotten only after the upload, so a failed attempt can be repeated.
        deleted.delete(id);
        return { status: 200, headers: { "x-ms-resource-type": isFolder(kept) ? "directory" : "file" } };
    }

    async function changeLists(container: ContainerClient, path: string, query: URLSearchParams, given: string): Promise<FrontAnswer> {
        const start = Number(query.get("continuation") ?? 0);
        // The continuation is an index into the list. With 5 paths and 2 records per request, the
        // answers cover 0 to 1, 2 to 3 and 4, and the first two return "2" and "4" to go on with.
        // The list is read anew each time.
        const end = start + Number(query.get("maxRecords") ?? 2000);
        // answerSelf has already checked that the path exists, so the first item is there.
        const all = [(await find(container, path))!, ...(await below(container, path))];
        const part = all.slice(start, end);
        // A locked path doesn't stop the change. It is reported as failed while the others go on.
        const changed = part.filter(({ name }) => !locked.has(keyOf(container, name)));
        for (const { name } of changed) {
            const before = accessOf(container, name);
            // Makes a new object, as before can be the shared usual access.
            accesses.set(keyOf(container, name), { ...before, list: changedLists[query.get("mode")!]!(before.list, given) });
        }
        const folders = changed.filter(isFolder).length;
        const failed = part.filter((item) => !changed.includes(item));
        return {
            status: 200,
            headers: end < all.length ? { "x-ms-continuation": String(end) } : {},
            body: JSON.stringify({
                directoriesSuccessful: folders,
                filesSuccessful: changed.length - folders,
                failureCount: failed.length,
                failedEntries: failed.map((item) => ({
                    name: item.name,
                    type: isFolder(item) ? "DIRECTORY" : "FILE",
                    errorMessage: "This request is not authorized to perform this operation using this permission.",
                })),
            }),
        };
    }

    async function answerSelf(
        container: ContainerClient,
        path: string,
        query: URLSearchParams,
        request: IncomingMessage,
    ): Promise<FrontAnswer | undefined> {
        const { method, headers } = request;
        const action = query.get("action");
        // Comes before the check for existence, since the path to create or move to needn't exist.
        if (query.get("resource") === "directory" || headers["x-ms-rename-source"] !== undefined) {
            return create(container, path, headers["if-none-match"] === "*", request);
        }
        if (query.get("showonly") === "deleted") {
            return listDeleted(container, query.get("prefix") ?? "");
        }
        if (query.get("comp") === "undelete") {
            return undelete(container, path, String(headers["x-ms-undelete-source"]));
        }
        // A DELETE without the recursive parameter is an ordinary blob deletion and goes on to the
        // emulator.
        const isOwn = action !== null || (method === "DELETE" && query.has("recursive"));
        if (!isOwn) {
            return undefined;
        }
        if (!(await find(container, path))) {
            throw new Refusal(404, "PathNotFound");
        }
        if (method === "DELETE") {
            return remove(container, path, headers["if-match"]);
        }
        const { owner, group, list } = accessOf(container, path);
        if (action === "getAccessControl") {
            return {
                status: 200,
                headers: { "x-ms-owner": owner, "x-ms-group": group, "x-ms-permissions": "rwxr-x---", "x-ms-acl": list },
            };
        }
        const given = String(headers["x-ms-acl"]);
        if (action === "setAccessControlRecursive") {
            return changeLists(container, path, query, given);
        }
        // Runs after the path was found and before its list is set, so someone else's change falls
        // in between and its list is overwritten.
        await doMeanwhile("access");
        accesses.set(keyOf(container, path), {
            owner: String(headers["x-ms-owner"] ?? owner),
            group: String(headers["x-ms-group"] ?? group),
            list: given,
        });
        return { status: 200 };
    }

    async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
        const { pathname, searchParams: query } = new URL(request.url!, "http://lake");
        // Both requests would tell what kind of account it is, so both are refused while the lake
        // is closed.
        if (lake.isClosed && (query.get("restype") === "account" || query.get("action") === "getAccessControl")) {
            throw new Refusal(403, "AuthorizationFailure");
        }
        if (query.get("restype") === "account") {
            response
                .writeHead(200, { "x-ms-sku-name": "Standard_ZRS", "x-ms-account-kind": "StorageV2", "x-ms-is-hns-enabled": "true" })
                .end();
            return;
        }
        const names = pathname.split("/").slice(1).map(decodeURIComponent);
        // The client omits the account when it moves something at an IP address.
        const [name = "", ...path] = names[0] === account ? names.slice(1) : names;
        if (name !== "") {
            const container = service.getContainerClient(name);
            const own = await answerSelf(container, path.join("/"), query, request);
            if (own) {
                // Takes the rest of the request from the connection before answering, as no
                // handler above has read its body.
                await readText(request);
                // JSON is the default type. The headers of the answer come later and win, as for
                // the XML list of deleted paths.
                response.writeHead(own.status, { "content-type": "application/json", ...own.headers }).end(own.body);
                return;
            }
            const isWritten = written.has(keyOf(container, path.join("/")));
            if (isWritten && ["block", "blocklist"].includes(query.get("comp") ?? "")) {
                throw new Refusal(409, "BlobOperationNotSupported");
            }
            if (request.method === "PUT" && query.get("comp") === null) {
                // A PUT of the whole file replaces what the other program wrote, so blocks are
                // accepted again.
                written.delete(keyOf(container, path.join("/")));
            }
            if (request.method === "PUT" && [null, "blocklist"].includes(query.get("comp"))) {
                // Uploading "a/b.txt" makes the folder "a" appear too. If "a" is a file, this
                // throws and the upload doesn't reach the emulator.
                await makeFoldersTo(container, path.join("/"));
            }
        }
        passOn(emulator.blob, request, response, (passed) => {
            response.writeHead(passed.statusCode!, passed.headers);
            passed.pipe(response);
        });
    }

    const { port, end } = await startFront(answer, "json");
    // answer uses this object, although it is created after the server starts. Callers learn the
    // port from it, so their requests come later. Both interfaces share one port, as query and
    // headers tell the requests apart.
    const lake: StorageLake = { ...emulator, blob: port, dfs: port, locked, written, isClosed: false, meanwhile: {}, end };
    return lake;
}
