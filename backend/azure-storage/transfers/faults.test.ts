import { randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients, emulatorTools } from "../../../tools/storageEmulator.ts";
import { startStorageFaults } from "../../../tools/storageFaults.ts";
import { startStorageShares } from "../../../tools/storageShares.ts";
import { providerOf } from "../providerOf.ts";
import type { StorageHolder } from "../storageItems.ts";
import { openTransfers } from "./ipcHandlers.ts";
import type { Transfer, TransferOrder, UploadOrder } from "./transferManagerTypes.ts";

const mega = 1024 ** 2;
const emulator = (await databaseServer("storage"))!;
const shares = await startStorageShares(emulator);
const clients = emulatorClients(shares);
const folder = mkdtempSync(join(tmpdir(), "pelquin-faults-"));
const container: StorageHolder = { account: "shopfiles", kind: "container", name: "faults" };
const other: StorageHolder = { account: "shopfiles", kind: "container", name: "faults-copied" };
const share: StorageHolder = { account: "shopfiles", kind: "share", name: "faults" };
const { signal } = new AbortController();

/** Of all sizes that are dealt with differently. */
const files: Record<string, Buffer> = {
    empty: Buffer.alloc(0),
    small: randomBytes(1024),
    "one part": randomBytes(3 * mega),
    "many parts": randomBytes(17 * mega + 512),
};
for (let at = 0; at < 30; at++) {
    files[`few ${at}`] = Buffer.from(`file ${at}`);
}
const whole = join(folder, "whole");

beforeAll(async () => {
    mkdirSync(whole);
    Object.entries(files).forEach(([name, bytes]) => writeFileSync(join(whole, name), bytes));
    const blobs = await clients.blob("shopfiles");
    await blobs.createContainer(container.name);
    await blobs.createContainer(other.name);
    await (await clients.share("shopfiles")).createShare(share.name);
});
afterAll(async () => {
    const blobs = await clients.blob("shopfiles");
    await blobs.deleteContainer(container.name);
    await blobs.deleteContainer(other.name);
    await shares.end();
    rmSync(folder, { recursive: true });
});

async function contentsOf(holder: StorageHolder, top: string): Promise<Record<string, Buffer>> {
    const provider = await providerOf({ clients }, holder);
    const found: Record<string, Buffer> = {};
    for await (const items of provider.walk(holder.name, top, signal)) {
        for (const { path, size = 0, etag } of items.filter(({ kind }) => kind === "file")) {
            found[path.slice(top.length)] = Buffer.from(await provider.read(holder.name, path, 0, size, etag, signal));
        }
    }
    return found;
}

function expectWhole(found: Record<string, Buffer>, what: string, wanted = files): void {
    expect(Object.keys(found).toSorted(), what).toEqual(Object.keys(wanted).toSorted());
    Object.entries(wanted).forEach(([name, bytes]) => expect(found[name]!.equals(bytes), `${what}: ${name}`).toBe(true));
}

test.each([1, 2])(
    "whatever the network and the service do, every file arrives, and nobody is asked about his own (seed %i)",
    async (seed) => {
        const faults = await startStorageFaults(shares, seed);
        const tools = emulatorTools(emulatorClients(faults), join(folder, `data ${seed}`));
        const manager = await openTransfers(tools, { pauses: { first: 5, longest: 50 }, silence: 300 });
        const options: UploadOrder["options"] = { ifThere: "ask", blobType: "block", metadata: {} };
        const run = async (...orders: TransferOrder[]): Promise<void> => {
            const ids = orders.map((order) => manager.start(order, "x", ""));
            const now = (): Transfer[] => manager.list().filter(({ id }) => ids.includes(id));
            const isOver = (): boolean => now().every(({ state }) => !["counting", "running"].includes(state));
            const wait = { interval: 5, timeout: 120_000 };
            // Then there is no network for a long time: dozens of tries.
            await expect.poll(() => now().some(({ bytes }) => bytes.done > 0) || isOver(), wait).toBe(true);
            faults.isOut = true;
            const before = faults.struck.refused;
            await expect.poll(() => now().some(({ why }) => why?.includes("can't be reached")) || isOver(), wait).toBe(true);
            await expect.poll(() => faults.struck.refused > before + 100 || isOver(), wait).toBe(true);
            faults.isOut = false;
            await expect.poll(isOver, wait).toBe(true);
            expect(ids.flatMap((id) => manager.failures(id))).toEqual([]);
            expect(now().map(({ state }) => state)).toEqual(orders.map(() => "done"));
        };
        const upload = (to: StorageHolder, into: string, more: Partial<UploadOrder["options"]> = {}): TransferOrder => ({
            kind: "upload",
            from: [whole],
            to,
            folder: `${seed}/${into}/`,
            options: { ...options, ...more },
        });
        const typed = { append: "append", page: "page" } as const;
        // Page blobs have whole pages only.
        const paged = Object.fromEntries(Object.entries(files).filter(([, bytes]) => bytes.length % 512 === 0));
        const pages = join(folder, `pages ${seed}`);
        mkdirSync(pages);
        Object.entries(paged).forEach(([name, bytes]) => writeFileSync(join(pages, name), bytes));

        await run(
            upload(container, "block"),
            upload(container, "append", { blobType: typed.append }),
            { ...upload(container, "page", { blobType: typed.page }), from: [pages] } as TransferOrder,
            upload(share, "share"),
        );
        const at = (name: string): string => `${seed}/${name}/whole/`;
        expectWhole(await contentsOf(container, at("block")), "block blobs");
        expectWhole(await contentsOf(container, at("append")), "append blobs");
        expectWhole(await contentsOf(container, `${seed}/page/pages ${seed}/`), "page blobs", paged);
        expectWhole(await contentsOf(share, at("share")), "share");

        // The old files are there already, and must go.
        Object.keys(files).forEach((name) => (files[name] = Buffer.from(files[name]!).fill(seed, 0, Math.min(5, files[name]!.length))));
        Object.entries(files).forEach(([name, bytes]) => writeFileSync(join(whole, name), bytes));
        await run(upload(container, "block", { ifThere: "replace" }), upload(share, "share", { ifThere: "replace" }));
        expectWhole(await contentsOf(container, at("block")), "replaced block blobs");
        expectWhole(await contentsOf(share, at("share")), "replaced files of a share");

        const down = join(folder, `down ${seed}`);
        await run(
            { kind: "download", from: container, items: [{ kind: "folder", path: at("block") }], to: join(down, "blobs"), ifThere: "ask" },
            { kind: "download", from: share, items: [{ kind: "folder", path: at("share") }], to: join(down, "share"), ifThere: "ask" },
            { kind: "copy", from: container, to: other, items: [{ path: at("block"), to: at("copied") }], ifThere: "ask" },
            { kind: "copy", from: container, to: other, items: [{ path: at("append"), to: at("appended") }], ifThere: "ask" },
            { kind: "copy", from: container, to: share, items: [{ path: at("block"), to: at("brought") }], ifThere: "ask" },
        );
        for (const name of ["blobs", "share"]) {
            const local = join(down, name, "whole");
            expectWhole(Object.fromEntries(readdirSync(local).map((file) => [file, readFileSync(join(local, file))])), `from ${name}`);
        }
        expectWhole(await contentsOf(other, at("copied")), "copies");
        expectWhole(await contentsOf(share, at("brought")), "copies on a share");

        await run({ kind: "delete", from: container, items: [{ kind: "folder", path: `${seed}/` }] });
        expect(await contentsOf(container, `${seed}/`)).toEqual({});
        expect(
            Object.values(faults.struck).every((times) => times > 0),
            JSON.stringify(faults.struck),
        ).toBe(true);
        await manager.end();
        await faults.end();
    },
    300_000,
);
