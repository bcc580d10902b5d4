/*
 * Tests uploads, downloads and copies of managed disks, the checks of local VHD files, and the
 * renewal of access to a disk. A double answers the requests to Azure, and the storage emulator
 * provides the container that it works with. Most tests run orders through a transfer manager,
 * then compare bytes, the names of the remaining resources and their states. Interruptions and
 * refusals come from wrapping the double's HTTP client. The container is shared by the whole file,
 * while every test gets its own folder and its own double.
 */
import { EventEmitter, once } from "node:events";
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { HttpClient } from "@azure/core-rest-pipeline";
import { afterAll, beforeEach, expect, test } from "vitest";
import { disksDouble, type DisksDouble } from "../../tools/azureDisks.ts";
import { databaseServer } from "../../tools/databaseServers.ts";
import { emulatorClients } from "../../tools/storageEmulator.ts";
import { diskContent, dynamicVhd, fixedVhd, vhdFooter } from "../../tools/vhdFiles.ts";
import { SIGN_IN_NEEDED } from "../azure-environments/requests.ts";
import type { StorageTools } from "../azure-storage/storageAreas.ts";
import { storageError, StorageRefusal } from "../azure-storage/storageErrors.ts";
import { openTransfers } from "../azure-storage/transfers/ipcHandlers.ts";
import type { TransferManager } from "../azure-storage/transfers/transferManager.ts";
import type { Transfer, TransferOrder } from "../azure-storage/transfers/transferManagerTypes.ts";
import { copyApprovalOf, copyCreateOptions, copyDiskBody } from "../copyPolicy.ts";
import type { ItemRun } from "../azure-storage/transfers/transferItemSeams.ts";
import type { DiskCopyOrder } from "./diskOrders.ts";
import { openDisks } from "./ipcHandlers.ts";
import { openGranted, openSdkDiskContent } from "./sdkDiskContent.ts";
import { createDiskCopyBackend } from "./transfers/diskCopyBackend.ts";
import { createDiskDownloadBackend } from "./transfers/diskDownloadBackend.ts";
import { createDiskUploadBackend } from "./upload/diskUploadBackend.ts";
import { ConnectError } from "../network/connectError.ts";
import type { AzureDiskReference } from "../diskReference.ts";
import { checkLocalVhd } from "./upload/diskUploadItem.ts";

const mega = 1024 ** 2;
/**
 * There is no path without a storage server: it is asserted to exist, and the container is created
 * while the file loads.
 */
const clients = emulatorClients((await databaseServer("storage"))!);
const folder = mkdtempSync(join(tmpdir(), "pelquin-disks-"));
const container = (await clients.blob("shopfiles")).getContainerClient("managed-disks");
await container.create();
/**
 * 24 MB is above the minimum of 20 MB and a whole number of megabytes, so this content passes the
 * checks that the last test provokes.
 */
const content = diskContent(24 * mega);
/**
 * The reference for every comparison of bytes, whichever kind of VHD an upload starts from.
 */
const vhd = fixedVhd(content);

afterAll(async () => {
    await container.delete();
    rmSync(folder, { recursive: true });
});

let own: string;
let azure: DisksDouble;
let runs = 0;
// The counter also rises for each row of a `test.each`, so no test finds the transfers or files of
// another one.
beforeEach(() => {
    own = join(folder, String(++runs));
    mkdirSync(own);
    azure = disksDouble(container);
});

/**
 * Contains only what these tests need. Because of the cast, a member that the code starts to use
 * later is missed at run time and not by the type check. `data` names the folder of a manager's
 * files, so that one test can have several of them.
 */
const toolsOf = (httpClient: HttpClient, data = "data"): StorageTools =>
    ({
        clients,
        folder: join(own, data),
        credentials: {
            // The token is valid for an hour from each request, far longer than any test runs.
            of: async () => ({
                environment: "public",
                credential: { getToken: async () => ({ token: "token", expiresOnTimestamp: Date.now() + 3_600_000 }) },
            }),
        },
        httpClient,
        proxy: async () => undefined,
    }) as unknown as StorageTools;

const refOf = (name: string, kind: AzureDiskReference["kind"] = "disk"): AzureDiskReference => ({
    kind,
    subscriptionId: "shop",
    resourceGroup: "shop",
    name,
});
const newDisk = (name: string, region = "westeurope") => ({ ref: refOf(name), region, sku: "Premium_LRS" });
/**
 * Sorted, so that the order in which resources were created doesn't matter. Snapshots are
 * included, which reveals temporary ones that were left behind.
 */
const names = (): string[] => [...azure.resources.values()].map(({ name }) => name).toSorted();
/**
 * These aren't sorted, so compare them only where all are equal or there is just one.
 */
const states = (): unknown[] => [...azure.resources.values()].map(({ properties }) => properties.diskState);

/**
 * The transfer is looked up again each time, and once more for the result. If only "done" is
 * wanted, a transfer that fails is noticed only when the time runs out.
 */
async function until(manager: TransferManager, id: string, ...wanted: Transfer["state"][]): Promise<Transfer> {
    const now = (): Transfer => manager.list().find((transfer) => transfer.id === id)!;
    await expect.poll(() => wanted.includes(now().state), { timeout: 60_000 }).toBe(true);
    return now();
}

/**
 * Returns "done" or the reason for the failure, so a test can check either with one comparison.
 */
async function run(order: TransferOrder): Promise<string> {
    const manager = await openTransfers(toolsOf(azure.httpClient));
    const id = manager.start(order, "disk", "");
    const { state } = await until(manager, id, "done", "failed");
    // The failures are read first, because cancelling takes the transfer off the list. For a
    // finished one it does no more than that: the first test goes on to use the disk that it
    // uploaded.
    const [failure] = manager.failures(id);
    await manager.cancel(id);
    await manager.end();
    return failure?.why ?? state;
}

/**
 * The approval describes the source as it is now. If the disk changes between this call and the
 * start of the transfer, the copy is refused, and a test below relies on that.
 */
async function copyOrder(from: AzureDiskReference, name: string, region?: string): Promise<TransferOrder> {
    const port = await openDisks(toolsOf(azure.httpClient), "anna");
    const source = (await port.read(from))!;
    return { kind: "diskCopy", signIn: "anna", from, to: newDisk(name, region), approval: copyApprovalOf(source) };
}

test("a VHD is uploaded as a disk, copied within and across regions, and downloaded with every byte unchanged", async () => {
    const from = join(own, "ledger.vhd");
    // The file is a dynamic VHD, but the disk must equal the fixed one, so the upload has to
    // expand it.
    writeFileSync(from, dynamicVhd(content));
    expect(await run({ kind: "diskUpload", signIn: "anna", from, to: newDisk("ledger") })).toBe("done");
    expect((await azure.contentOf("ledger")).equals(vhd)).toBe(true);

    expect(await run(await copyOrder(refOf("ledger"), "near"))).toBe("done");
    const source = (await (await openDisks(toolsOf(azure.httpClient), "anna")).read(refOf("ledger")))!;
    // The job's tag differs for each transfer, so it is taken from the body that was sent.
    // Everything else in the body must be exactly what the copy policy gives for this source.
    const sent = azure.made.get("near") as { tags: { "transfer-job": string } };
    const options = copyCreateOptions(source, { sku: "Premium_LRS" }, refOf("ledger"));
    expect(sent).toEqual(copyDiskBody(options, sent.tags["transfer-job"]));
    expect(await run(await copyOrder(refOf("near"), "far", "northeurope"))).toBe("done");

    // A disk in use by a machine is read from a snapshot, which is removed afterwards.
    [...azure.resources.values()].find(({ name }) => name === "far")!.managedBy = "/subscriptions/shop/machines/DB01";
    const to = join(own, "back.vhd");
    expect(await run({ kind: "diskDownload", signIn: "anna", from: refOf("far"), to, ifThere: "ask" })).toBe("done");
    expect(readFileSync(to).equals(vhd)).toBe(true);
    // Three names mean that the snapshots needed on the way are gone, and the states show that no
    // access is still open.
    expect(names()).toEqual(["far", "ledger", "near"]);
    expect(states()).toEqual(["Unattached", "Unattached", "Unattached"]);
}, 120_000);

/** Answers the given number of requests. The next one waits until `bury` is called. */
function dyingClient(answers: number): { httpClient: HttpClient; died: Promise<unknown>; bury: () => void } {
    // With 3 answers, the first three requests go through, and the fourth and all later ones hang.
    let left = answers;
    const end = new EventEmitter();
    // Both promises exist before the first request, so neither event can be missed. Once buried,
    // later requests fail at once.
    const died = once(end, "died");
    const buried = once(end, "buried");
    const httpClient: HttpClient = {
        async sendRequest(request) {
            if (left-- > 0) {
                return azure.httpClient.sendRequest(request);
            }
            end.emit("died");
            // A killed process gets no answer and does nothing more. An error here would instead
            // let the manager react to it, for example by noting a failure.
            await buried;
            throw new Error("This start is over.");
        },
    };
    return { httpClient, died, bury: () => end.emit("buried") };
}

test.each(["diskUpload", "diskDownload", "diskCopy"] as const)(
    "%s: continues after being interrupted at any request, and leaves no access open",
    async (kind) => {
        const from = join(own, "from.vhd");
        const to = join(own, "to.vhd");
        writeFileSync(from, vhd);
        await azure.add({ name: "there" }, "disks", vhd);
        // All three orders are made for every kind. The copy's source is read through the double's
        // own client, so this doesn't use up the answers counted below.
        const orders: Record<typeof kind, TransferOrder> = {
            diskUpload: { kind: "diskUpload", signIn: "anna", from, to: newDisk("new") },
            diskDownload: { kind: "diskDownload", signIn: "anna", from: refOf("there"), to, ifThere: "ask" },
            diskCopy: await copyOrder(refOf("there"), "new", "northeurope"),
        };
        // The four starts get 1, 3, 5 and 7 answers.
        const deaths = 4;
        // The managers are kept, because each may still have a request that hangs and must be
        // released at the end.
        const dead: { manager: TransferManager; bury: () => void }[] = [];
        for (let death = 0; death < deaths; death++) {
            // Each start gets a few more answers than the previous one, and then none: for the service, the process has died.
            const { httpClient, died, bury } = dyingClient(1 + 2 * death);
            const manager = await openTransfers(toolsOf(httpClient, `data${death}`));
            dead.push({ manager, bury });
            // Only the first start gets the order. The later ones must find the transfer in the
            // files copied from the start before.
            if (death === 0) {
                manager.start(orders[kind], "disk", "");
            }
            // The last start may have had almost nothing left to do.
            const done = new Promise<void>((resolve) => {
                const look = (): void => (manager.list()[0]?.state === "done" ? resolve() : undefined);
                manager.onChange(look);
                // The transfer may have finished before the listener was added. Without this look,
                // the race below could wait forever, as no further request would come.
                look();
            });
            await Promise.race([died, done]);
            // The next start finds the files as they were at that moment.
            cpSync(join(own, `data${death}`), join(own, `data${death + 1}`), { recursive: true });
        }
        // This start gets all its answers and has to finish from whatever the fourth one left.
        const manager = await openTransfers(toolsOf(azure.httpClient, `data${deaths}`));
        await until(manager, manager.list()[0]!.id, "done");
        await manager.end();
        expect((kind === "diskDownload" ? readFileSync(to) : await azure.contentOf("new")).equals(vhd)).toBe(true);
        // The source is there in any case. An upload or a copy adds its disk, and nothing else may
        // remain.
        expect(names()).toEqual(kind === "diskDownload" ? ["there"] : ["new", "there"]);
        expect(states().every((state) => state === "Unattached")).toBe(true);
        for (const { manager, bury } of dead) {
            // The order matters: ending may wait for the request that hangs, so it is awaited only
            // after that one is released. The error then reaches a manager that is already ending.
            const ended = manager.end();
            bury();
            await ended;
        }
    },
    120_000,
);

// Neither error means that the copy has failed for good, so it has to continue later with what it
// has created.
test.each<[string, () => Error]>([
    ["the proxy", () => new ConnectError("proxy", "The proxy can't be reached.", "Check the network settings.")],
    ["the sign-in", () => new StorageRefusal(storageError("denied", "The sign-in has expired.", { code: SIGN_IN_NEEDED }))],
])(
    "a copy that waits for %s keeps what has been copied",
    async (_, refusal) => {
        await azure.add({ name: "there" }, "disks", vhd);
        const made: string[] = [];
        let isOut = true;
        const failing: HttpClient = {
            async sendRequest(request) {
                const [, name = ""] = /\/(?:disks|snapshots)\/([^/?]+)/.exec(request.url) ?? [];
                if (request.method === "PUT") {
                    made.push(name);
                }
                // Fails a single request: the first that reads a resource after its creation was
                // requested. Any earlier and there would be nothing to keep.
                if (isOut && request.method === "GET" && made.includes(name)) {
                    isOut = false;
                    throw refusal();
                }
                return azure.httpClient.sendRequest(request);
            },
        };
        const manager = await openTransfers(toolsOf(failing));
        const id = manager.start(await copyOrder(refOf("there"), "new", "northeurope"), "disk", "");
        await until(manager, id, "done");
        // Proves that the refusal did occur. Without it, the test would also pass if no request
        // had ever failed.
        expect(isOut).toBe(false);
        // No name was requested twice, so the copy went on with its resources and didn't create
        // them again.
        expect(made).toEqual([...new Set(made)]);
        await manager.end();
    },
    60_000,
);

test("a cancelled upload leaves no disk behind, and one that can't be removed stays in the list", async () => {
    const from = join(own, "from.vhd");
    writeFileSync(from, vhd);
    let isCut = false;
    const cutting: HttpClient = {
        async sendRequest(request) {
            // While this is set, the requests that would remove the disk are refused too.
            if (isCut) {
                throw Object.assign(new Error("refused"), { statusCode: 403, code: "AuthorizationFailed" });
            }
            return azure.httpClient.sendRequest(request);
        },
    };
    const manager = await openTransfers(toolsOf(cutting));
    const id = manager.start({ kind: "diskUpload", signIn: "anna", from, to: newDisk("new") }, "disk", "");
    // Waits until the disk exists and is open for writing, which is when cancelling has something
    // to remove. The state may be short, hence the frequent looks.
    await expect.poll(() => states(), { interval: 5, timeout: 20_000 }).toEqual(["ActiveUpload"]);
    // The transfer is paused before the requests are cut off, so the refusal meets the cancelling
    // and not the upload.
    manager.pause(id);
    isCut = true;
    await manager.cancel(id);
    // The transfer stays on the list with the reason, so that the user can try again, as happens
    // next.
    expect(manager.list()).toMatchObject([{ state: "paused", why: expect.stringContaining("couldn't be removed") }]);
    isCut = false;
    await manager.cancel(id);
    expect(manager.list()).toEqual([]);
    expect(names()).toEqual([]);
    await manager.end();
}, 60_000);

test("removing a transfer from the list keeps finished disks and access that belongs to others", async () => {
    const port = await openDisks(toolsOf(azure.httpClient), "anna");
    const tools = { portOf: async () => port, open: openSdkDiskContent({ proxy: async () => undefined }) };
    let kept: unknown;
    // The backends are called directly here, without a manager. `facts` is what an earlier run
    // would have noted, and `keep` records what this one notes.
    const itemRun = (facts: unknown): ItemRun<never> => ({
        signal: new AbortController().signal,
        ifThere: "ask",
        isAgain: true,
        facts: facts as never,
        keep: (given) => (kept = given),
        progress: () => {},
        repeat: (part) => part(),
    });

    // Azure finished the copy while Pelquin wasn't running, and the user has deleted the old disk since.
    await azure.add({ name: "ledger" }, "disks", vhd);
    const copying = (await copyOrder(refOf("ledger"), "copy")) as DiskCopyOrder;
    expect(await run(copying)).toBe("done");
    // With the source gone, the next run can't copy again. It has to recognise its finished disk
    // by the job in the tag.
    await port.remove(refOf("ledger"));
    const jobOf = (name: string): string => (azure.made.get(name) as { tags: { "transfer-job": string } }).tags["transfer-job"];
    const copied = { path: "ledger", size: 1, job: jobOf("copy") };
    const copies = createDiskCopyBackend(tools);
    expect(await copies.run(copying, copied, itemRun({ hasBegun: true }))).toBe("done");
    // Cleaning up would remove an unfinished disk, but this one is complete and has to stay.
    await copies.cleanUp(copying, copied, { hasBegun: true });
    expect(names()).toEqual(["copy"]);

    // An upload was complete, and then its file was deleted.
    const from = join(own, "gone.vhd");
    writeFileSync(from, vhd);
    const uploading = { kind: "diskUpload", signIn: "anna", from, to: newDisk("sent") } as const;
    expect(await run(uploading)).toBe("done");
    rmSync(from);
    const sent = { path: "gone.vhd", size: 1, job: jobOf("sent") };
    const facts = { size: 1, changed: 1, until: 1, isWhole: true };
    const uploads = createDiskUploadBackend(tools);
    // The second round has no notes, as if the process had died before writing them. Both must
    // find that the disk is complete, although the local file no longer exists.
    for (const noted of [facts, undefined]) {
        expect(await uploads.run(uploading, sent, itemRun(noted))).toBe("done");
    }
    await uploads.cleanUp(uploading, sent, facts);
    expect(names()).toEqual(["copy", "sent"]);

    // Someone else is reading the disk. Nothing is noted, so their access isn't ended later.
    await port.grant(refOf("copy"), "Read", new AbortController().signal);
    // The runs above may have noted something, which would spoil the last check.
    kept = undefined;
    const downloading = { kind: "diskDownload", signIn: "anna", from: refOf("copy"), to: join(own, "x.vhd"), ifThere: "ask" } as const;
    const read = { path: "copy", size: 1, job: "other", read: refOf("copy") };
    await expect(createDiskDownloadBackend(tools).run(downloading, read, itemRun(undefined))).rejects.toThrow("Someone else is reading");
    expect(kept).toBeUndefined();
}, 60_000);

/** Opens a disk whose first access has ended. */
const openEnded = async (address: string) => ({
    async write() {
        // The double of the port below returns its count as the address, so "1" is the first
        // access that was granted.
        if (address === "1") {
            throw Object.assign(new Error("The access has ended."), { statusCode: 403 });
        }
    },
});

test("access to a disk that ends during a transfer is requested until it is granted", async () => {
    let [asked, isOut] = [0, true];
    const port = {
        async grant() {
            // The first access is granted on opening and has ended by the first write. The second
            // request fails for lack of a network, and that error reaches the caller. The next
            // write asks a third time and succeeds, so the count ends at 3.
            if (++asked === 2 && isOut) {
                throw new Error("There is no network.");
            }
            return String(asked);
        },
    };
    const { signal } = new AbortController();
    const disk = await openGranted(port as never, openEnded as never, refOf("disk"), "Write", signal);
    await expect(disk.write(0, content, signal)).rejects.toThrow("no network");
    isOut = false;
    await disk.write(0, content, signal);
    expect(asked).toBe(3);
});

test("disks that can't be copied, downloaded or replaced are refused with the reason", async () => {
    await azure.add({ name: "closed", properties: { networkAccessPolicy: "DenyAll" } as never }, "disks", vhd);
    await azure.add({ name: "people", properties: { dataAccessAuthMode: "AzureActiveDirectory" } as never }, "disks", vhd);
    await azure.add({ name: "full" }, "snapshots", vhd);
    const download = async (name: string): Promise<string> =>
        run({ kind: "diskDownload", signIn: "anna", from: refOf(name), to: join(own, "x.vhd"), ifThere: "ask" });
    // This refusal depends on the other region. Within the region, the same disk gets as far as
    // the check for an existing name two lines below.
    expect(await run(await copyOrder(refOf("closed"), "new", "northeurope"))).toContain("copy it within its region instead");
    expect(await run(await copyOrder(refOf("full", "snapshot"), "new", "northeurope"))).toContain("only incremental ones");
    expect(await run(await copyOrder(refOf("closed"), "people"))).toContain("The disk shop/people already exists");
    // The order is made before the network setting changes, so the approval no longer matches the
    // source.
    const approved = await copyOrder(refOf("people"), "new");
    azure.resources.forEach(({ properties }) => (properties.publicNetworkAccess = "Disabled"));
    expect(await run(approved)).toContain("have changed since");
    expect(await download("closed")).toContain("doesn't allow access to its data over the network");
    // Network settings are checked before the sign-in rule, so they have to allow access again for
    // this refusal to be reached.
    azure.resources.forEach(({ properties }) => (properties.publicNetworkAccess = "Enabled"));
    expect(await download("people")).toContain("Microsoft Entra");
    expect(names()).toEqual(["closed", "full", "people"]);
    // A refused download leaves no file, not even a partial one whose name starts like the
    // target's.
    expect(readdirSync(own).filter((name) => name.startsWith("x"))).toEqual([]);
}, 60_000);

// Each file has one defect, and the expected text shows which check found it. The one cut off
// holds 23 MB, but its footer speaks of 24. The one of 20 MB and 512 bytes has to grow to 21 MB.
// The damaged byte is 400 from the end, inside the footer of 512 bytes, so the content is intact
// and only the checksum can tell.
test.each<[string, () => Buffer, string]>([
    ["not a VHD", () => content, "the footer at its end is missing"],
    ["an empty file", () => Buffer.alloc(0), "the footer at its end is missing"],
    ["VHDX", () => Buffer.concat([Buffer.from("vhdxfile"), content]), "Convert it to a VHD first"],
    ["cut off", () => Buffer.concat([content.subarray(mega), vhdFooter(content.length)]), "Copy the file again"],
    ["differences", () => Buffer.concat([content, vhdFooter(content.length, 4)]), "Merge the two first"],
    ["too small", () => fixedVhd(Buffer.alloc(19 * mega)), "from 20 MB to 32 TB"],
    ["not whole megabytes", () => fixedVhd(Buffer.alloc(20 * mega + 512)), "Enlarge the disk to 21 MB first"],
    ["damaged", () => vhd.with(vhd.length - 400, 1) as Buffer, "the checksum in its footer is wrong"],
    ["a lost table", () => Buffer.concat([Buffer.alloc(2048), vhdFooter(content.length, 3)]), "doesn't say where its blocks are"],
])("a file that Azure would refuse is refused before it is sent: %s", async (_, make, why) => {
    const path = join(own, "disk.vhd");
    writeFileSync(path, make());
    await expect(checkLocalVhd(path)).rejects.toThrow(why);
});
