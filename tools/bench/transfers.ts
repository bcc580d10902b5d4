// Transfers to and from the storage emulator, compared with the vendor's own client at its best in the same run.
import { randomBytes } from "node:crypto";
import { closeSync, mkdirSync, mkdtempSync, openSync, readdirSync, rmSync, writeFileSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { each } from "../../backend/azure-storage/each.ts";
import { openTransfers } from "../../backend/azure-storage/transfers/ipcHandlers.ts";
import type { TransferOrder } from "../../backend/azure-storage/transfers/transferManagerTypes.ts";
import type { Measure } from "../bench.ts";
import { emulatorClients, emulatorTools, startStorageEmulator } from "../storageEmulator.ts";

const megabyte = 1024 * 1024;
/**
 * The file is written in pieces of 16 MB, so other sizes are rounded up: 20 gives a file of 32 MB.
 */
const size = Number(process.env.MEGABYTES ?? 1024) * megabyte;
const smallFiles = 2000;

type Work = () => Promise<unknown>;

/**
 * Prepares one large file and many small ones, then times the same transfers through the transfer
 * manager and through the vendor's client. Both use the same emulator and container.
 */
export async function bench(): Promise<Measure[]> {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-transfers-"));
    const emulator = (await startStorageEmulator(folder))!;
    try {
        const clients = emulatorClients(emulator);
        const container = (await clients.blob("shopfiles")).getContainerClient("bench");
        await container.create();
        const from = join(folder, "large.bin");
        const file = openSync(from, "w");
        // Writing in pieces keeps the whole file from having to fit into memory.
        for (let at = 0; at < size; at += 16 * megabyte) {
            writeSync(file, randomBytes(16 * megabyte));
        }
        closeSync(file);
        const small = join(folder, "small");
        mkdirSync(small);
        for (let at = 0; at < smallFiles; at++) {
            writeFileSync(join(small, `${at}.txt`), `file ${at}`);
        }

        const manager = await openTransfers(emulatorTools(clients, join(folder, "data")));
        const holder = { account: "shopfiles", kind: "container", name: "bench" } as const;
        // Turns an order, which the manager carries out in the background, into a promise that
        // settles with it. It polls the list and clears it after success, so that finished orders
        // don't pile up over the rounds.
        async function run(order: TransferOrder): Promise<void> {
            const id = manager.start(order, "bench", "");
            for (;;) {
                const { state, why } = manager.list().find((one) => one.id === id)!;
                if (state === "done") {
                    await manager.clear();
                    return;
                }
                // Nobody is there to answer a question, so an order that asks would wait forever.
                // It counts as failed.
                if (state === "failed" || state === "asks") {
                    throw new Error(why ?? JSON.stringify(manager.failures(id)));
                }
                // Polling can add about 5 ms to a measured time, which matters little for
                // transfers of this size.
                await wait(5);
            }
        }
        // Every round transfers to the same names again, so what is already there has to be
        // replaced.
        const options = { ifThere: "replace", blobType: "block", metadata: {} } as const;
        // Returns a function instead of starting the upload, so that `fastest` decides when it
        // runs and can repeat it.
        const upload = (path: string) => () => run({ kind: "upload", from: [path], to: holder, folder: "", options });
        const download = (path: string) => () =>
            run({ kind: "download", from: holder, items: [{ kind: "file", path }], to: join(folder, "back"), ifThere: "replace" });
        // The manager's upload and the client's write to this same blob, and the downloads read
        // it.
        const blob = container.getBlockBlobClient("large.bin");

        /** The best time of each. They alternate, because other load on the computer affects all of them. */
        async function fastest(works: Work[], rounds: number): Promise<number[]> {
            // Any real time is below Infinity, so the first round always sets a value.
            const best = works.map(() => Infinity);
            for (let round = 0; round < rounds; round++) {
                for (const [at, work] of works.entries()) {
                    const began = performance.now();
                    await work();
                    best[at] = Math.min(best[at]!, performance.now() - began);
                }
            }
            return best;
        }
        // Runs ours and theirs in three alternating rounds and compares ours with the fastest of
        // theirs. If theirs takes 2,000 ms and ours 1,000 ms, the relative speed is 2, so values
        // above 1 mean that ours is faster.
        async function measure(name: string, ours: Work, theirs: Work[]): Promise<Measure[]> {
            const [own, ...others] = await fastest([ours, ...theirs], 3);
            return [
                { name: `${name}, ms`, value: own!, unit: "ms" },
                { name: `${name}, speed relative to the vendor's client`, value: Math.min(...others) / own!, unit: "" },
            ];
        }
        // Tried with two degrees of concurrency, since either may be the faster one on a given
        // computer.
        const uploadFile = (concurrency: number) => () => blob.uploadFile(from, { blockSize: 8 * megabyte, concurrency });
        // The entries are awaited one after the other. The downloads depend on that, because the
        // uploads before them create `large.bin`.
        const measures = [
            ...(await measure("uploading a large file", upload(from), [uploadFile(4), uploadFile(8)])),
            ...(await measure("downloading a large file", download("large.bin"), [() => blob.downloadToFile(join(folder, "down.bin"))])),
            ...(await measure("uploading 2,000 small files", upload(small), [
                () =>
                    each(
                        readdirSync(small),
                        async (name) => {
                            // The prefix gives these blobs a place of their own in the container.
                            await container.getBlockBlobClient(`theirs/${name}`).uploadFile(join(small, name));
                        },
                        16,
                    ),
            ])),
        ];
        // The manager ends while the emulator still runs, and the `finally` block stops the
        // emulator before it removes the folder.
        await manager.end();
        return measures;
    } finally {
        emulator.process.kill();
        rmSync(folder, { recursive: true, force: true });
    }
}
