/*
 * Copies blob contents into a container of their own before a request replaces or deletes them,
 * and serves these copies as versions, snapshots or deleted blobs. Each request enters through
 * answer, which merges kept entries into listings, lets answerSelf reply for kept contents, and
 * passes the rest on. What is kept is recorded per file in a map in memory, so the record ends
 * with the process. The order matters: a copy must be finished before the request that destroys
 * its source goes on, and a new current version is set only after the write has succeeded.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { text as readText } from "node:stream/consumers";
import type { BlobClient, BlobServiceClient } from "@azure/storage-blob";
import { asXml, passOn, Refusal, startFront, type FrontAnswer } from "./storageFront.ts";
import { emulatorClients, type EmulatorAccount, type StorageEmulator } from "./storageEmulator.ts";

export interface StorageHistory extends StorageEmulator {
    end: () => Promise<void>;
}

/** A content that the emulator itself no longer has. It is stored in a separate container. */
interface Kept {
    /** Both are missing for a file that was deleted without a version. */
    version?: string;
    snapshot?: string;
    /**
     * Decides whether the content can be read or must first be restored. The copy itself exists in
     * both cases.
     */
    isDeleted: boolean;
    size: number;
    tier: string;
    place: BlobClient;
}

interface File {
    container: string;
    name: string;
    /** The version of the content in the emulator. */
    current?: string;
    /**
     * Oldest first, because keep appends. The search for the latest version relies on this order.
     */
    kept: Kept[];
}

const ownContainer = "kept-by-the-history";
/**
 * The same number is reported for every deleted content, since nothing counts down or expires
 * here.
 */
const daysLeft = 13;
/**
 * Replaces in one pass, so "&amp;lt;" becomes "&lt;" and isn't decoded a second time. The fallback
 * stands for "&gt;", the one match that the table lacks.
 */
const fromXml = (value: string): string => value.replaceAll(/&(?:amp|lt|gt);/g, (entity) => ({ "&amp;": "&", "&lt;": "<" })[entity] ?? ">");
const nameIn = (entry: string): string => fromXml(/<Name>(.*?)<\/Name>/s.exec(entry)![1]!);

/**
 * Waits until the copy is complete, because callers let the source be replaced or deleted right
 * afterwards.
 */
async function copy(from: BlobClient, to: BlobClient): Promise<void> {
    await (await to.beginCopyFromURL(from.url, { intervalInMs: 10 })).pollUntilDone();
}

async function read(blob: BlobClient, version: string | null, { method, headers }: IncomingMessage): Promise<FrontAnswer> {
    const { contentLength = 0, contentType, etag, lastModified, blobType } = await blob.getProperties();
    const range = /bytes=(\d+)-(\d*)/.exec(String(headers["x-ms-range"] ?? headers.range ?? ""));
    const from = Number(range?.[1] ?? 0);
    // The end of a range is inclusive, hence the 1. For 10 bytes, "bytes=0-3" gives min(10, 4) - 0
    // = 4 bytes, and "bytes=8-" gives 10 - 8 = 2, reported as "bytes 8-9/10". An end beyond the
    // content is cut to its length.
    const count = Math.min(contentLength, range?.[2] ? Number(range[2]) + 1 : contentLength) - from;
    // HEAD gets no body, and its content-length then comes from the properties. Empty contents
    // skip the download.
    const body = method === "GET" ? (count > 0 ? await blob.downloadToBuffer(from, count) : Buffer.alloc(0)) : undefined;
    return {
        status: range ? 206 : 200,
        body,
        headers: {
            "content-length": body?.length ?? contentLength,
            ...(range && { "content-range": `bytes ${from}-${from + count - 1}/${contentLength}` }),
            "content-type": contentType,
            etag,
            "last-modified": lastModified!.toUTCString(),
            "x-ms-blob-type": blobType,
            ...(version !== null && { "x-ms-version-id": version }),
        },
    };
}

/**
 * Adds what the emulator doesn't support, as a server before it: versions, and deleted contents that can be restored. All other requests go
 * on to the emulator. It works with the official client, but proves nothing about how the real service behaves.
 */
export async function startStorageHistory(
    emulator: StorageEmulator,
    { hasVersions = true, isDataLake = false, account = "shopfiles" as EmulatorAccount } = {},
): Promise<StorageHistory> {
    // Made from the emulator that was passed in, so these calls go straight to it and not through
    // the server started below.
    const service: BlobServiceClient = await emulatorClients(emulator).blob(account);
    const own = service.getContainerClient(ownContainer);
    await own.createIfNotExists();
    const files = new Map<string, File>();
    let lastTick = 0n;

    /** A time that no other version has, with a precision of 100 nanoseconds. */
    function newVersion(): string {
        // Ticks are ten-thousandths of a millisecond and too large for an exact number, hence
        // BigInt. A second call within the same millisecond takes the last tick plus one: after a
        // time ending in ".1230000Z" comes ".1230001Z". Versions therefore also sort by age as
        // text.
        const now = BigInt(Date.now()) * 10_000n;
        lastTick = now > lastTick ? now : lastTick + 1n;
        return `${new Date(Number(lastTick / 10_000n)).toISOString().slice(0, -1)}${String(lastTick % 10_000n).padStart(4, "0")}Z`;
    }

    // Returns the same object for the same path each time, so callers can change it in place. A
    // path that was unknown gets an empty record.
    function fileOf(container: string, name: string): File {
        const key = `${container}/${name}`;
        const file = files.get(key) ?? { container, name, kept: [] };
        files.set(key, file);
        return file;
    }

    const present = ({ container, name }: File): BlobClient => service.getContainerClient(container).getBlobClient(name);

    async function keep(file: File, from: BlobClient, more: Pick<Kept, "version" | "snapshot" | "isDeleted">): Promise<void> {
        // The unique time in front keeps several contents of one file apart. The version of the
        // entry itself is in more, not in this name.
        const place = own.getBlobClient(`${newVersion()}/${file.name}`);
        await copy(from, place);
        const { contentLength = 0, accessTier = "Hot" } = await from.getProperties();
        file.kept.push({ ...more, place, size: contentLength, tier: accessTier });
    }

    /** Called before the emulator replaces or deletes the file. */
    async function keepPresent(file: File, isDeletion: boolean): Promise<void> {
        // A file that doesn't exist yet has nothing to keep, as with the first upload.
        if (await present(file).exists()) {
            // A file that was in the emulator before this server gave it a version gets one now.
            // Without versions the entry has neither id, which is how undelete recognises the file
            // itself.
            await keep(
                file,
                present(file),
                hasVersions ? { version: file.current ?? newVersion(), isDeleted: false } : { isDeleted: isDeletion },
            );
            // Without this, a deleted file would still count as having a current version. A
            // successful write sets a new one later.
            file.current = undefined;
        }
    }

    async function keepSnapshots(file: File, wanted?: string): Promise<void> {
        for await (const { name, snapshot } of service
            .getContainerClient(file.container)
            .listBlobsFlat({ prefix: file.name, includeSnapshots: true })) {
            // The prefix also finds longer names, such as "a.txt.old" for "a.txt", so the name is
            // compared in full. Without a wanted snapshot, all snapshots of the file are kept.
            if (name === file.name && snapshot && (wanted ?? snapshot) === snapshot) {
                await keep(file, present(file).withSnapshot(snapshot), { snapshot, isDeleted: true });
            }
        }
    }

    async function undelete(file: File): Promise<void> {
        for (const one of file.kept) {
            one.isDeleted = false;
        }
        // Versions and snapshots are served from their copies, so clearing the mark restores them.
        // The file itself has to return to the emulator, and its entry is dropped so that it isn't
        // listed twice.
        const itself = file.kept.find(({ version, snapshot }) => version === undefined && snapshot === undefined);
        if (itself) {
            await copy(itself.place, present(file));
            file.kept = file.kept.filter((one) => one !== itself);
        }
    }

    // If the request names neither a version nor a snapshot, null is compared with a string or
    // undefined, and nothing matches.
    const keptBy = (file: File, names: URLSearchParams): Kept | undefined =>
        file.kept.find(({ version, snapshot }) => (version ?? snapshot) === (names.get("versionid") ?? names.get("snapshot")));

    /** Copies a content that only this server has. */
    async function copyKept(file: File, source: URL): Promise<FrontAnswer> {
        // For "/shopfiles/photos/2/a.txt" the empty start and the account are skipped, the
        // container is "photos" and the path "2/a.txt".
        const [, , container, ...path] = source.pathname.split("/").map(decodeURIComponent);
        const kept = keptBy(fileOf(container!, path.join("/")), source.searchParams);
        if (!kept || kept.isDeleted) {
            throw new Refusal(404, "CannotVerifyCopySource");
        }
        if (hasVersions) {
            // The copy below overwrites the target, so its present content has to become a version
            // first.
            await keepPresent(file, false);
        }
        await copy(kept.place, present(file));
        file.current = hasVersions ? newVersion() : undefined;
        const { etag } = await present(file).getProperties();
        // The copy has already finished, so the client gets "success" at once and needn't poll.
        return { status: 202, headers: { "x-ms-copy-id": crypto.randomUUID(), "x-ms-copy-status": "success", etag } };
    }

    /** Returns undefined for requests that the emulator handles. */
    async function answerSelf(file: File, query: URLSearchParams, request: IncomingMessage): Promise<FrontAnswer | undefined> {
        const { method, headers } = request;
        if (query.get("comp") === "undelete") {
            await undelete(file);
            return { status: 200 };
        }
        const source = headers["x-ms-copy-source"] === undefined ? undefined : new URL(String(headers["x-ms-copy-source"]));
        if (source && /versionid|snapshot/.test(source.search)) {
            const [, , container, ...path] = source.pathname.split("/").map(decodeURIComponent);
            // A snapshot that isn't kept may still exist in the emulator, which then copies it
            // itself. A version id is handled here in any case.
            const isHere =
                keptBy(fileOf(container!, path.join("/")), source.searchParams) !== undefined || source.searchParams.has("versionid");
            return isHere ? copyKept(file, source) : undefined;
        }
        const version = query.get("versionid");
        const kept = keptBy(file, query);
        // The current version has no copy, its content is the blob in the emulator.
        if (version !== null && version === file.current) {
            return read(present(file), version, request);
        }
        if (kept && (version ?? query.get("snapshot")) !== null) {
            if (kept.isDeleted) {
                throw new Refusal(404, "BlobNotFound");
            }
            if (method === "DELETE") {
                // Only the mark changes, so undelete can bring the content back.
                kept.isDeleted = true;
                return { status: 202 };
            }
            return read(kept.place, version, request);
        }
        if (version !== null) {
            throw new Refusal(404, "BlobNotFound");
        }
        return undefined;
    }

    function entryOf({ name }: File, { version, snapshot, isDeleted, size, tier }: Kept): string {
        // The first 23 characters end with the milliseconds. The four finer digits are cut off
        // before the date is parsed.
        const written = new Date(`${(version ?? snapshot ?? newVersion()).slice(0, 23)}Z`).toUTCString();
        return [
            `<Blob><Name>${asXml(name)}</Name>`,
            snapshot !== undefined && `<Snapshot>${snapshot}</Snapshot>`,
            version !== undefined && `<VersionId>${version}</VersionId>`,
            isDeleted && "<Deleted>true</Deleted>",
            `<Properties><Content-Length>${size}</Content-Length><BlobType>BlockBlob</BlobType><AccessTier>${tier}</AccessTier>`,
            `<Last-Modified>${written}</Last-Modified><Etag>"kept"</Etag>`,
            isDeleted && `<RemainingRetentionDays>${daysLeft}</RemainingRetentionDays>`,
            "</Properties></Blob>",
        ]
            .filter(Boolean)
            .join("");
    }

    /** Adds the contents that are kept here to a page from the emulator. */
    function withKept(page: string, container: string, query: URLSearchParams): string {
        const include = (query.get("include") ?? "").split(",");
        const prefix = query.get("prefix") ?? "";
        // Each quality of an entry must be asked for: a deleted snapshot needs both "deleted" and
        // "snapshots", a version that isn't deleted just "versions".
        const isWanted = ({ version, snapshot, isDeleted }: Kept): boolean =>
            (!isDeleted || include.includes("deleted"))
            && (version === undefined || include.includes("versions"))
            && (snapshot === undefined || include.includes("snapshots"));
        // A set, because the emulator and the kept files can report the same folder.
        const folders = new Set(page.match(/<BlobPrefix>.*?<\/BlobPrefix>/gs));
        const kept = [...files.values()]
            .filter(({ container: of, name }) => of === container && name.startsWith(prefix))
            .flatMap((file) => {
                const latest = file.kept.findLast(({ version }) => version !== undefined);
                // A file that has versions but no current one is shown as a single entry when the
                // client asks for "deletedwithversions", in place of its separate contents.
                const entries =
                    !file.current && latest && include.includes("deletedwithversions")
                        ? [entryOf(file, latest).replace("</Name>", "</Name><HasVersionsOnly>true</HasVersionsOnly>")]
                        : file.kept.filter(isWanted).map((one) => entryOf(file, one));
                // The search starts behind the prefix: with "a/", the name "a/b/c.txt" has its
                // next slash at 3 and is reported as the folder "a/b/". A file without a further
                // slash stays an entry.
                const slash = query.has("delimiter") ? file.name.indexOf("/", prefix.length) : -1;
                if (slash >= 0 && entries.length > 0) {
                    folders.add(`<BlobPrefix><Name>${asXml(file.name.slice(0, slash + 1))}</Name></BlobPrefix>`);
                }
                return slash >= 0 ? [] : entries;
            });
        const there = (page.match(/<Blob>.*?<\/Blob>/gs) ?? []).map((entry) => {
            const { current } = fileOf(container, nameIn(entry));
            // Snapshots aren't the current version. Their ids start with the year, so the 2 tells
            // them from an empty element.
            return current === undefined || entry.includes("<Snapshot>2")
                ? entry
                : entry.replace("</Name>", `</Name><VersionId>${current}</VersionId><IsCurrentVersion>true</IsCurrentVersion>`);
        });
        // The sort is stable, so for equal names the kept contents stay in front of the entry from
        // the emulator.
        const all = [...kept, ...there].toSorted((one, other) => (nameIn(one) < nameIn(other) ? -1 : Number(nameIn(one) > nameIn(other))));
        // The replacement is a function because a "$" in a file name would otherwise be read as a
        // pattern.
        return page.replace(/<Blobs\/>|<Blobs>.*<\/Blobs>/s, () => `<Blobs>${[...all, ...folders].join("")}</Blobs>`);
    }

    async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
        const { pathname, searchParams: query } = new URL(request.url!, "http://emulator");
        const [, , container = "", ...path] = pathname.split("/").map(decodeURIComponent);
        const { method, headers } = request;
        if (path.length === 0) {
            if (isDataLake && /versions|deleted/.test(query.get("include") ?? "")) {
                throw new Refusal(409, "FeatureNotYetSupportedForHierarchicalNamespaceAccounts");
            }
            const isList = query.get("comp") === "list" && /versions|deleted/.test(query.get("include") ?? "");
            passOn(emulator.blob, request, response, async (answer) => {
                if (!isList) {
                    response.writeHead(answer.statusCode!, answer.headers);
                    answer.pipe(response);
                    return;
                }
                // The page grows, so its old length would cut it off. It is also sent in a
                // different framing than it was received.
                const { "content-length": _, "transfer-encoding": __, ...others } = answer.headers;
                const page = withKept(await readText(answer), container, query);
                response.writeHead(answer.statusCode!, others).end(page);
            });
            return;
        }
        const file = fileOf(container, path.join("/"));
        const own = await answerSelf(file, query, request);
        if (own) {
            response.writeHead(own.status, own.headers).end(own.body);
            return;
        }
        // A PUT without comp or with a block list replaces the content. Others, such as a single
        // block or metadata, leave it and make no version.
        const isWrite = method === "PUT" && [null, "blocklist"].includes(query.get("comp"));
        if (method === "DELETE") {
            // "include" keeps the snapshots here and the file below, "only" just the snapshots,
            // and a snapshot in the query just that one.
            if (query.has("snapshot") || headers["x-ms-delete-snapshots"] !== undefined) {
                await keepSnapshots(file, query.get("snapshot") ?? undefined);
            }
            if (!query.has("snapshot") && headers["x-ms-delete-snapshots"] !== "only") {
                await keepPresent(file, true);
            }
        } else if (isWrite && hasVersions) {
            await keepPresent(file, false);
        }
        passOn(emulator.blob, request, response, (answer) => {
            // A write that the emulator refuses creates no version.
            if (isWrite && hasVersions && answer.statusCode! < 300) {
                file.current = newVersion();
            }
            if (file.current !== undefined) {
                answer.headers["x-ms-version-id"] = file.current;
            }
            response.writeHead(answer.statusCode!, answer.headers);
            answer.pipe(response);
        });
    }

    const { port, end } = await startFront(answer);
    // Clients made from this object reach this server through the blob port. end stops this server
    // and not the emulator.
    return { ...emulator, blob: port, end };
}
