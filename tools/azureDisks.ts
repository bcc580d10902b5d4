// The managed disks of a subscription as Azure's management API returns them. Their contents are page blobs in the emulator.
import { randomUUID } from "node:crypto";
import { createHttpHeaders, type HttpClient } from "@azure/core-rest-pipeline";
import { BlobSASPermissions, type ContainerClient, type PageBlobClient } from "@azure/storage-blob";

/**
 * Only fields with a fixed type are listed. Others that the code sets, such as uniqueId,
 * diskSizeBytes and completionPercent, come in through the index signature as unknown.
 */
interface DiskProperties {
    creationData: { createOption: string; sourceResourceId?: string; uploadSizeBytes?: number };
    diskState: string;
    [name: string]: unknown;
}

export interface DiskResource {
    id: string;
    name: string;
    location: string;
    managedBy?: string;
    tags?: Record<string, string>;
    properties: DiskProperties;
    [name: string]: unknown;
}

/**
 * The maps hold the live objects that answers are made from, so a change to a resource, such as
 * setting managedBy, counts from the next request on.
 */
export interface DisksDouble {
    /** By id. */
    resources: Map<string, DiskResource>;
    /** The request bodies that created disks and snapshots, by name. */
    made: Map<string, object>;
    /** Adds an existing disk or snapshot with this content. */
    add(resource: Partial<DiskResource> & { name: string }, type: "disks" | "snapshots", content: Uint8Array): Promise<DiskResource>;
    /**
     * Searches disks and snapshots together by name alone. If two share a name, the one that was
     * added first is used.
     */
    contentOf(name: string): Promise<Buffer>;
    /** Returns undefined for requests that aren't about disks. */
    answer(
        method: string,
        url: string,
        body: string,
    ): Promise<{ status: number; headers?: Record<string, string>; body: object } | undefined>;
    /** Answers requests directly, without a network. */
    httpClient: HttpClient;
}

/** A long-running operation. It continues whether or not the client asks for its state. */
interface Work {
    /** Missing until the work is done. */
    status?: object;
    /**
     * Stays an empty object until the work succeeds, and also after a failure.
     */
    result: object;
}

const management = "https://management.azure.com";
const subscription = "/subscriptions/shop";
const regions = [
    { name: "westeurope", displayName: "West Europe", metadata: { regionType: "Physical" } },
    { name: "northeurope", displayName: "North Europe", metadata: { regionType: "Physical" } },
    { name: "europe", displayName: "Europe", metadata: { regionType: "Logical" } },
];
/**
 * Bytes at the end of an upload that don't count towards the disk's size. An upload of 1,049,088
 * bytes makes a disk of 1,048,576.
 */
const footer = 512;
/** How much of a snapshot is copied between two requests, in percent. */
const copiedAtOnce = 50;

/**
 * Thrown directly while a request is handled, it becomes the response with this status. Thrown
 * inside running work, it becomes a failed operation, which keeps only the code and the message.
 */
class Refusal extends Error {
    public readonly status: number;
    public readonly code: string;

    public constructor(status: number, code: string, message: string) {
        super(message);
        this.status = status;
        this.code = code;
    }
}

export function disksDouble(container: ContainerClient): DisksDouble {
    const resources = new Map<string, DiskResource>();
    const made = new Map<string, object>();
    const works = new Map<string, Work>();
    // The blob is named after uniqueId, not after the disk. A disk that is made again under an old
    // name therefore gets a blob of its own.
    const contentOf = ({ properties }: DiskResource): PageBlobClient => container.getPageBlobClient(String(properties.uniqueId));
    // Azure's ids don't depend on upper and lower case, but the keys of the map do, hence the
    // search instead of a lookup.
    const byId = (id: string): DiskResource | undefined => [...resources.values()].find((one) => one.id.toLowerCase() === id.toLowerCase());
    const byName = (name: string): DiskResource => [...resources.values()].find((one) => one.name === name)!;

    // Starts the work at once and answers 202 without waiting for it. The client then asks for the
    // state and the result under the random id in the two headers. State and result are set in one
    // step, so finished work never shows an old result.
    function begin(finish: () => Promise<object | void>, body: object = {}) {
        const id = randomUUID();
        const work: Work = { result: {} };
        works.set(id, work);
        finish().then(
            (result) => Object.assign(work, { result: result ?? {}, status: { status: "Succeeded" } }),
            ({ code, message }: Refusal) => Object.assign(work, { status: { status: "Failed", error: { code, message } } }),
        );
        const headers = {
            "azure-asyncoperation": `${management}/operations/${id}?api-version=1`,
            location: `${management}/results/${id}?api-version=1`,
            "retry-after": "0",
        };
        return { status: 202, headers, body };
    }

    function create(id: string, name: string, text: string) {
        const body = JSON.parse(text) as DiskResource;
        // Recorded before the checks, so refused requests are listed too. A later request for the
        // same name replaces the entry.
        made.set(name, body);
        const { createOption, sourceResourceId = "", uploadSizeBytes = 0 } = body.properties.creationData;
        const source = byId(sourceResourceId);
        // Only an upload may do without a source. Past this check, the source exists for every
        // other option.
        if (createOption !== "Upload" && !source) {
            throw new Refusal(404, "ResourceNotFound", `The source ${sourceResourceId} was not found.`);
        }
        if (createOption === "Copy" && source!.location !== body.location) {
            throw new Refusal(400, "InvalidParameter", "Source and target must be in the same region.");
        }
        if (createOption === "CopyStart" && !source!.properties.incremental) {
            throw new Refusal(400, "InvalidParameter", "Only incremental snapshots can be copied.");
        }
        const size = source ? source.properties.diskSizeBytes : uploadSizeBytes - footer;
        const own = { uniqueId: randomUUID(), diskSizeBytes: size, diskState: "Unattached", provisioningState: "Updating" };
        // The own fields come last and win over those in the request. The resource is in the map
        // before its content exists, and shows "Updating" until the work below changes it in
        // place.
        const resource: DiskResource = { ...body, id, name, properties: { ...body.properties, ...own } };
        resources.set(id, resource);
        return begin(async () => {
            if (source) {
                await (await contentOf(resource).beginCopyFromURL(contentOf(source).url)).pollUntilDone();
            } else {
                // Creates an empty blob of the full length, footer included. The client fills it
                // later, and the new state is what lets grant allow writing.
                await contentOf(resource).create(uploadSizeBytes);
                resource.properties.diskState = "ReadyToUpload";
            }
            resource.properties.provisioningState = "Succeeded";
            if (createOption === "CopyStart") {
                resource.properties.completionPercent = 0;
            }
            return resource;
        }, resource);
    }

    // Writing is allowed only in the states that end in "Upload", and reading only in the others.
    // Asking to write to an "Unattached" disk gives 409, as does any request for an attached one,
    // which has managedBy.
    function grant(resource: DiskResource, { access }: { access: "Read" | "Write" }) {
        const { properties } = resource;
        const isUpload = properties.diskState.endsWith("Upload");
        if (resource.managedBy || isUpload !== (access === "Write")) {
            throw new Refusal(409, "OperationNotAllowed", `The disk is in the state ${properties.diskState}.`);
        }
        // Set before the work starts, so a request to delete the disk is refused from now on.
        properties.diskState = access === "Write" ? "ActiveUpload" : "ActiveSAS";
        return begin(async () => {
            const permissions = BlobSASPermissions.parse(access === "Write" ? "rw" : "r");
            return { accessSAS: await contentOf(resource).generateSasUrl({ permissions, expiresOn: new Date(Date.now() + 3_600_000) }) };
        });
    }

    function read(resource: DiskResource) {
        const { properties } = resource;
        // Copied before the progress moves on, so the answer shows the state before this request.
        // A snapshot made with "CopyStart" reports 0, 50 and then 100 percent, although its blob
        // was complete before the count began.
        const body = structuredClone(resource);
        if (typeof properties.completionPercent === "number") {
            properties.completionPercent = Math.min(100, properties.completionPercent + copiedAtOnce);
        }
        return { status: 200, body };
    }

    async function route(method: string, path: string, text: string) {
        const [, kind, id = ""] = /^\/(operations|results)\/(.+)$/.exec(path) ?? [];
        const work = works.get(id);
        if (work) {
            return { status: 200, body: kind === "results" ? work.result : (work.status ?? { status: "InProgress" }) };
        }
        if (path === `${subscription}/locations`) {
            return { status: 200, body: { value: regions } };
        }
        if (path === `${subscription}/resourcegroups`) {
            return { status: 200, body: { value: [{ name: "shop" }, { name: "archive" }] } };
        }
        // A path that ends in "/disks/db1/beginGetAccess" gives the type "disks", the name "db1"
        // and the action. One that ends in "/disks" gives only the type and asks for the list.
        const [, type, name = "", action] =
            /\/providers\/Microsoft\.Compute\/(disks|snapshots)(?:\/([^/]+))?(?:\/(\w+))?$/.exec(path) ?? [];
        if (!type) {
            return undefined;
        }
        if (!name) {
            return { status: 200, body: { value: [...resources.values()].filter((one) => one.id.includes(`/${type}/`)) } };
        }
        // Has to come before the lookup, since a new resource can't be found yet.
        if (method === "PUT") {
            return create(path, name, text);
        }
        // Cuts off the action and the slash before it, which leaves the resource's id.
        const resource = byId(action ? path.slice(0, -action.length - 1) : path);
        if (!resource) {
            // Deleting something that is already gone counts as success, so a repeated request
            // does no harm.
            if (method === "DELETE") {
                return { status: 204, body: {} };
            }
            throw new Refusal(404, "ResourceNotFound", `${name} was not found.`);
        }
        if (method === "GET") {
            return read(resource);
        }
        const { properties } = resource;
        if (method === "DELETE") {
            if (properties.diskState.startsWith("Active")) {
                throw new Refusal(409, "OperationNotAllowed", `The disk is in the state ${properties.diskState}.`);
            }
            // The blob goes first, so the resource stays listed until its content is gone.
            return begin(async () => {
                await contentOf(resource).deleteIfExists();
                resources.delete(resource.id);
            });
        }
        // Any other action ends the access. A disk that was just uploaded becomes "Unattached"
        // too, and can be read from then on.
        return action === "beginGetAccess"
            ? grant(resource, JSON.parse(text) as { access: "Read" })
            : begin(async () => {
                  properties.diskState = "Unattached";
              });
    }

    async function answer(method: string, url: string, body: string): ReturnType<DisksDouble["answer"]> {
        try {
            // The await is needed here, because a rejected promise that was merely returned would
            // bypass the catch. Only the path counts, so the API version in the query has no
            // effect.
            return await route(method, decodeURIComponent(new URL(url).pathname), body);
        } catch (error) {
            // Errors without a status of their own, such as a body that isn't valid JSON, become a
            // 500.
            const { status = 500, code = "InternalError", message } = error as Refusal;
            return { status, body: { error: { code, message } } };
        }
    }

    return {
        resources,
        made,
        answer,
        async add(given, type, content) {
            const id = `${subscription}/resourceGroups/shop/providers/Microsoft.Compute/${type}/${given.name}`;
            // Given properties replace the defaults, but uniqueId is always new. The size is taken
            // from the content, less the footer, unless one is given.
            const properties = { diskState: "Unattached", provisioningState: "Succeeded", ...given.properties } as DiskProperties;
            const own = { uniqueId: randomUUID(), diskSizeBytes: properties.diskSizeBytes ?? content.length - footer };
            const resource = { location: "westeurope", sku: { name: "Premium_LRS" }, ...given, id, properties: { ...properties, ...own } };
            resources.set(id, resource);
            const blob = contentOf(resource);
            await blob.create(content.length);
            // Azure takes at most 4 MiB in one write of pages, so 10 MiB go up in parts of 4, 4
            // and 2.
            const most = 4 * 1024 ** 2;
            for (let from = 0; from < content.length; from += most) {
                const part = content.subarray(from, from + most);
                await blob.uploadPages(part, from, part.length);
            }
            return resource;
        },
        contentOf: async (name) => contentOf(byName(name)).downloadToBuffer(),
        httpClient: {
            // Requests that answer doesn't know get a 404 here and never reach a network. Bodies
            // must be strings, since they are parsed as JSON text.
            async sendRequest(request) {
                const answered = await answer(request.method, request.url, (request.body as string | undefined) ?? "");
                const { status, headers, body } = answered ?? { status: 404, headers: {}, body: {} };
                return {
                    request,
                    status,
                    headers: createHttpHeaders({ "content-type": "application/json", ...headers }),
                    bodyAsText: JSON.stringify(body),
                };
            },
        },
    };
}
