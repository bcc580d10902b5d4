/*
 * Answers the HTTP requests of a file storage client from a tree of shares, folders and files in
 * memory. The front hands a request to `answer`, which lists the shares, passes requests about a
 * share to `answerShare`, or resolves the address with `placeOf` and passes the result to
 * `answerItem`. These read or change the tree directly and return a status, headers and perhaps a
 * body, or throw a `Refusal`, which nothing here catches. The tree lives as long as one call of
 * `startStorageShares`, while the set `opened` is shared with the caller.
 */
import type { IncomingHttpHeaders, IncomingMessage, OutgoingHttpHeaders, ServerResponse } from "node:http";
import { buffer as readBody } from "node:stream/consumers";
import { asXml, Refusal, startFront, type FrontAnswer } from "./storageFront.ts";
import type { EmulatorAccount, StorageEmulator } from "./storageEmulator.ts";

/** A file has content, a folder has items. */
interface Item {
    name: string;
    etag: string;
    changed: Date;
    /**
     * In the tree, undefined means a folder or a share. An empty file has an empty buffer, which
     * still counts as content. `make` sets the length, and writing a range changes bytes in place
     * without changing it.
     */
    content?: Buffer;
    contentType?: string;
    /** The key of its access rights. */
    rights?: string;
    /** By name in lower case, since the service ignores the case of names. */
    items?: Map<string, Item>;
}

/** In bytes. */
const rangePage = 1024 * 1024;
const longestName = 255;

interface Share extends Item {
    items: Map<string, Item>;
    /**
     * Kept as the text of the header and sent back; writes aren't checked against it.
     */
    quota: string;
}

/**
 * Where an address leads. The folder exists, but `item` is undefined if nothing has that name yet.
 * For the address of a share itself, `folder` and `item` are both the share and `name` is empty.
 */
interface Place {
    share: Share;
    folder: Item;
    name: string;
    item?: Item;
}

const stamp = (): Pick<Item, "etag" | "changed"> => ({ etag: `"${crypto.randomUUID()}"`, changed: new Date() });

/**
 * Callers set `content` to undefined when the answer has no file in its body, or else the headers
 * would announce the length of the file.
 */
const headersOf = ({
    etag,
    changed,
    content,
    contentType = "application/octet-stream",
    rights = "as the folder",
}: Item): OutgoingHttpHeaders => ({
    etag,
    "x-ms-file-permission-key": rights,
    "last-modified": changed.toUTCString(),
    ...(content && { "content-length": content.length, "content-type": contentType, "x-ms-type": "File" }),
});

/**
 * Without names, this is `from` itself. A missing folder, or a file in the middle of the path,
 * gives undefined instead of an error.
 */
const find = (from: Item | undefined, names: readonly string[]): Item | undefined =>
    names.reduce<Item | undefined>((at, name) => at?.items?.get(name.toLowerCase()), from);

/** A page of a list, and where the next one begins. */
function page<Entry>(all: readonly Entry[], query: URLSearchParams, write: (entry: Entry) => string): string {
    // The marker is a position in the list. With 12 entries and `maxresults` 5, the pages begin at
    // 0, 5 and 10, and the last one has an empty marker. The order must therefore stay the same
    // between requests.
    const from = Number(query.get("marker") ?? 0);
    const to = from + Number(query.get("maxresults") ?? 5000);
    return `<Entries>${all.slice(from, to).map(write).join("")}</Entries><NextMarker>${to < all.length ? to : ""}</NextMarker>`;
}

const propertiesOf = ({ etag, changed, content }: Item): string =>
    `<Properties>${content ? `<Content-Length>${content.length}</Content-Length>` : ""}`
    + `<Last-Modified>${changed.toUTCString()}</Last-Modified><Etag>${asXml(etag)}</Etag></Properties>`;

function entryOf(item: Item): string {
    const kind = item.items ? "Directory" : "File";
    return `<${kind}><Name>${asXml(item.name)}</Name>${propertiesOf(item)}</${kind}>`;
}

const asList = (page: string): FrontAnswer => ({
    status: 200,
    headers: { "content-type": "application/xml" },
    body: `<?xml version="1.0"?><EnumerationResults ServiceEndpoint="" ShareName="" DirectoryPath="">${page}</EnumerationResults>`,
});

/** Both ends are included. */
function rangeIn(headers: IncomingHttpHeaders, size: number): [from: number, to: number] | undefined {
    // Without a range this is undefined, which means the whole file. For 10 bytes, `bytes=4-`
    // gives [4, 9] and `bytes=0-99` is cut to [0, 9].
    const [, from, to] = /bytes=(\d+)-(\d*)/.exec(String(headers["x-ms-range"] ?? headers.range ?? "")) ?? [];
    return from === undefined ? undefined : [Number(from), to ? Math.min(Number(to), size - 1) : size - 1];
}

function read({ content = Buffer.alloc(0), ...item }: Item, headers: IncomingHttpHeaders): FrontAnswer {
    const range = rangeIn(headers, content.length);
    const part = range ? content.subarray(range[0], range[1] + 1) : content;
    // The length in the other headers is that of the part, so the full size appears only here.
    // Bytes 2 to 4 of 10 give a length of 3 and `bytes 2-4/10`.
    const place = range && { "content-range": `bytes ${range[0]}-${range[1]}/${content.length}` };
    return { status: range ? 206 : 200, headers: { ...headersOf({ ...item, content: part }), ...place }, body: part };
}

function make(headers: IncomingHttpHeaders, isFolder: boolean, { folder, name, item }: Place): FrontAnswer {
    // A new file may take the place of a file, but not of a folder, and a new folder can't replace
    // anything.
    if (item && (isFolder || item.items)) {
        throw new Refusal(409, "ResourceAlreadyExists");
    }
    // Replacing a file keeps the spelling of its old name but neither its content type nor its
    // rights. The content starts as zeros in the announced length, and later range requests fill
    // it.
    const made: Item = {
        name: item?.name ?? name,
        ...stamp(),
        ...(isFolder ? { items: new Map() } : { content: Buffer.alloc(Number(headers["x-ms-content-length"])) }),
    };
    folder.items!.set(name.toLowerCase(), made);
    return { status: 201, headers: headersOf({ ...made, content: undefined }) };
}

export interface StorageShares extends StorageEmulator {
    /** The names of files that another program has open, so that they can't be replaced or deleted. */
    opened: Set<string>;
    end: () => Promise<void>;
}

/**
 * File shares in memory, since the emulator doesn't support any. They work with the official client, but prove nothing about how the real
 * service behaves.
 */
export async function startStorageShares(emulator: StorageEmulator, account: EmulatorAccount = "shopfiles"): Promise<StorageShares> {
    const shares = new Map<string, Share>();
    const opened = new Set<string>();

    function checkClosed(item: Item | undefined): void {
        // Compares the bare name in its stored spelling, without the path, so one entry blocks
        // files of that name in all folders and shares.
        if (item && opened.has(item.name)) {
            throw new Refusal(409, "SharingViolation");
        }
    }

    function placeOf(address: string): Place {
        // Splits before decoding, so that an encoded slash stays part of a name. Both
        // `/shopfiles/docs/a.txt` and `/docs/a.txt` lead to `a.txt` in the share `docs`.
        const [first, ...others] = new URL(address, "http://shares").pathname.split("/").slice(1).map(decodeURIComponent);
        // The client omits the account when it renames something at an IP address.
        const [share = "", ...names] = (first === account ? others : [first!, ...others]).filter((name) => name !== "");
        if (names.some((name) => name.length > longestName)) {
            throw new Refusal(400, "InvalidResourceName");
        }
        const found = shares.get(share);
        // Leaves out the last name, which needn't exist yet. The check of `items` below also
        // refuses a path that leads through a file.
        const folder = find(found, names.slice(0, -1));
        if (!found || !folder?.items) {
            throw new Refusal(404, found ? "ParentNotFound" : "ShareNotFound");
        }
        return { share: found, folder, name: names.at(-1) ?? "", item: names.length === 0 ? found : find(folder, names.slice(-1)) };
    }

    function answerShare(method: string, name: string, comp: string | null, headers: IncomingHttpHeaders): FrontAnswer {
        const quota = String(headers["x-ms-share-quota"] ?? 5120);
        if (method === "PUT" && comp === null) {
            if (shares.has(name)) {
                throw new Refusal(409, "ShareAlreadyExists");
            }
            shares.set(name, { name, ...stamp(), items: new Map(), quota });
            return { status: 201 };
        }
        const share = shares.get(name);
        if (!share) {
            throw new Refusal(404, "ShareNotFound");
        }
        // Unlike a folder, a share is deleted together with whatever it contains.
        if (method === "DELETE") {
            shares.delete(name);
            return { status: 202 };
        }
        if (comp === "stats") {
            const sizeOf = ({ content, items }: Item): number =>
                (content?.length ?? 0) + [...(items?.values() ?? [])].reduce((sum, item) => sum + sizeOf(item), 0);
            const body = `<?xml version="1.0"?><ShareStats><ShareUsageBytes>${sizeOf(share)}</ShareUsageBytes></ShareStats>`;
            return { status: 200, headers: { ...headersOf(share), "content-type": "application/xml" }, body };
        }
        if (method === "PUT") {
            share.quota = quota;
        }
        return {
            status: 200,
            headers: { ...headersOf(share), "x-ms-share-quota": share.quota, "x-ms-access-tier": "TransactionOptimized" },
        };
    }

    function rename(headers: IncomingHttpHeaders, { folder, name, item }: Place): FrontAnswer {
        const source = placeOf(String(headers["x-ms-file-rename-source"]));
        if (!source.item) {
            throw new Refusal(404, "ResourceNotFound");
        }
        // Source and target are the same item when only the case of a name changes, as from
        // `a.txt` to `A.txt`. That needs no permission to replace.
        if (item && item !== source.item && headers["x-ms-file-rename-replace-if-exists"] !== "true") {
            throw new Refusal(409, "ResourceAlreadyExists");
        }
        // Both checks come before the first change, so a refusal leaves the tree as it was.
        checkClosed(item);
        checkClosed(source.item);
        // The old key must go first. If only the case changes, both keys are equal, and deleting
        // afterwards would remove the renamed item. A folder takes its content along, because the
        // same object moves.
        source.folder.items!.delete(source.name.toLowerCase());
        source.item.name = name;
        source.item.rights = headers["x-ms-file-permission-key"]?.toString() ?? source.item.rights;
        folder.items!.set(name.toLowerCase(), source.item);
        return { status: 200, headers: headersOf({ ...source.item, content: undefined }) };
    }

    function answerItem(method: string, query: URLSearchParams, place: Place, headers: IncomingHttpHeaders, body: Buffer): FrontAnswer {
        const comp = query.get("comp");
        const isFolder = query.get("restype") === "directory";
        // Renaming and creating come before the check for existence, since their target may be
        // missing.
        if (comp === "rename") {
            return rename(headers, place);
        }
        if (method === "PUT" && comp === null) {
            return make(headers, isFolder, place);
        }
        const { folder, name, item } = place;
        // A file that is addressed as a folder, or the reverse, counts as missing.
        if (!item || (item.items !== undefined) !== isFolder) {
            throw new Refusal(404, "ResourceNotFound");
        }
        if (comp === "list") {
            // Sorts by the lower-case keys, which are unique within a folder, so that the
            // positions in markers don't depend on the order of creation.
            const entries = [...item.items!].toSorted(([one], [other]) => (one < other ? -1 : 1));
            return asList(page(entries, query, ([, entry]) => entryOf(entry)));
        }
        if (method === "DELETE") {
            if (item.items?.size) {
                throw new Refusal(409, "DirectoryNotEmpty");
            }
            checkClosed(item);
            folder.items!.delete(name.toLowerCase());
            return { status: 202 };
        }
        if (comp === "range") {
            // Uses only the start of the range; the length is that of the body. Bytes beyond the
            // end of the file are dropped, since the buffer can't grow.
            body.copy(item.content!, rangeIn(headers, item.content!.length)![0]);
            Object.assign(item, stamp());
            return { status: 201, headers: headersOf({ ...item, content: undefined }) };
        }
        if (comp === "rangelist") {
            // Like the service, reports only pages that contain something.
            const { content = Buffer.alloc(0) } = item;
            // A file of 2.5 MiB has pages at 0, 1048576 and 2097152, and the last range ends at
            // 2621439, since ends are included. An empty file has no pages.
            const starts = Array.from({ length: Math.ceil(content.length / rangePage) }, (_, at) => at * rangePage);
            const filled = starts.filter((start) => content.subarray(start, start + rangePage).some((byte) => byte !== 0));
            const ranges = filled.map(
                (start) => `<Range><Start>${start}</Start><End>${Math.min(start + rangePage, content.length) - 1}</End></Range>`,
            );
            const body = `<?xml version="1.0"?><Ranges>${ranges.join("")}</Ranges>`;
            return { status: 200, headers: { ...headersOf({ ...item, content: undefined }), "content-type": "application/xml" }, body };
        }
        if (method === "PUT") {
            item.contentType = String(headers["x-ms-content-type"] ?? item.contentType);
            item.rights = headers["x-ms-file-permission-key"]?.toString() ?? item.rights;
            return { status: 200, headers: headersOf({ ...item, content: undefined }) };
        }
        // A HEAD request for a file gets the headers of the whole file, with its size, even if it
        // names a range.
        return method === "GET" && !isFolder ? read(item, headers) : { status: 200, headers: headersOf(item) };
    }

    async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
        const { method = "", url = "", headers } = request;
        const { pathname, searchParams: query } = new URL(url, "http://shares");
        const body = await readBody(request);
        const [, , share = ""] = pathname.split("/").map(decodeURIComponent);
        // `placeOf` runs only in the last case, since it would refuse a share that is yet to be
        // created. Replacing `Entries>` changes the opening and the closing tag alike.
        const own =
            share === ""
                ? asList(
                      page([...shares], query, ([name, one]) => `<Share><Name>${name}</Name>${propertiesOf(one)}</Share>`).replaceAll(
                          "Entries>",
                          "Shares>",
                      ),
                  )
                : query.get("restype") === "share"
                  ? answerShare(method, share, query.get("comp"), headers)
                  : answerItem(method, query, placeOf(url), headers, body);
        response.writeHead(own.status, own.headers).end(method === "HEAD" ? undefined : own.body);
    }

    const { port, end } = await startFront(answer);
    // The port of this front takes the place of the emulator's `file`. `opened` is the same set
    // that `checkClosed` reads, so changes by the caller count at once.
    return { ...emulator, file: port, opened, end };
}
