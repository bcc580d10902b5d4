import { setMaxListeners } from "node:events";
import { appendFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { moveFileSync } from "../../../desktop/safeFiles.ts";
import { serviceError } from "../serviceErrors.ts";
import type { StorageError } from "../storageErrors.ts";
import { CLEANUP_AVAILABLE, createGuardedRecovery, manifestOf } from "./guardedRecovery.ts";
import { createLedgerDiskIndex, ledgerIndexPaths, type ItemState, type LedgerDiskIndex } from "./itemLedgerIndex.ts";
import { createSpeed } from "./speed.ts";
import type { TransferBackend, TransferItem } from "./transferItemSeams.ts";
import type { FailedItem, IfThere, Transfer, TransferOrder, TransferState } from "./transferManagerTypes.ts";
import type { TransferManifest } from "./transferManifestRecovery.ts";

export interface TransferManager {
    /** All of them, from the oldest to the newest. */
    list(): Transfer[];
    /** Calls back after each change, until the returned function is called. */
    onChange(listener: () => void): () => void;
    start(order: TransferOrder, title: string, target: string): string;
    pause(id: string): void;
    goOn(id: string): void;
    /** Stops it and removes whatever isn't whole. What is done stays. */
    cancel(id: string): Promise<void>;
    /** Tries again what has failed. */
    retry(id: string): void;
    /** What happens to the files whose names are taken. */
    answer(id: string, ifThere: Exclude<IfThere, "ask">): void;
    /** Forgets those that are done. */
    clear(): Promise<void>;
    /** The first ones that failed. */
    failures(id: string): FailedItem[];
    /** The first ones whose names are taken, by their paths. */
    taken(id: string): string[];
    /** Settles when nothing runs any more. */
    end(): Promise<void>;
}

interface Surroundings {
    /** Where the transfers are kept. */
    folder: string;
    backends: { [Kind in TransferOrder["kind"]]: TransferBackend };
    /** Why a transfer of the last start can't go on. */
    problemOf: (manifest: TransferManifest) => Promise<string | undefined>;
}

interface Running {
    id: string;
    manifest: TransferManifest;
    /** Missing for one that is stuck. */
    index?: LedgerDiskIndex<TransferItem>;
    state: TransferState;
    why?: string;
    stop: AbortController;
    /** It was broken off, so some items may be done without being noted. */
    isAgain: boolean;
    /** Settles when nothing of it runs. */
    rest: Promise<void>;
    /** It was cancelled, and the user knows that something of it could not be removed. */
    hasRemains?: boolean;
    speed: ReturnType<typeof createSpeed>;
    /** Bytes of items that are under way. */
    under: Map<number, number>;
}

/** While a service can't be reached (ms): the first pause, and the longest. */
const pauses = { first: 1000, longest: 30_000 };
const mostFailures = 1000;

const factsOf = (folder: string, id: string, at: number): string => join(folder, id, `item-${at}.json`);

/** A reader finds it whole, whenever this process ends. */
function write(path: string, value: unknown, flush = true): void {
    writeFileSync(`${path}.new`, JSON.stringify(value), { mode: 0o600, flush });
    moveFileSync(`${path}.new`, path);
}

/** Runs transfers and keeps them on the disk, so that they go on after whatever has happened. */
export async function createTransferManager({ folder, backends, problemOf }: Surroundings): Promise<TransferManager> {
    mkdirSync(folder, { recursive: true });
    const listeners = new Set<() => void>();
    const tell = (): void => listeners.forEach((listener) => listener());
    const recovery = createGuardedRecovery(folder, problemOf);
    const transfers = new Map<string, Running>();
    let lastId = 0;

    function change(transfer: Running, changed: Partial<TransferManifest>): void {
        Object.assign(transfer.manifest, changed);
        write(manifestOf(folder, transfer.id), transfer.manifest);
    }

    function readFacts(id: string, at: number): unknown {
        try {
            return JSON.parse(readFileSync(factsOf(folder, id, at), "utf8"));
        } catch {
            return undefined;
        }
    }

    function failuresOf(id: string): FailedItem[] {
        try {
            const lines = readFileSync(join(folder, id, "failures.jsonl"), "utf8")
                .trim()
                .split("\n");
            return lines.slice(0, mostFailures).map((line) => JSON.parse(line) as FailedItem);
        } catch {
            return [];
        }
    }

    async function runItem(transfer: Running, at: number): Promise<void> {
        const { id, index, manifest, stop, speed, under } = transfer;
        const { order } = manifest;
        const item = index!.read(at);
        let state: ItemState = "waiting";
        let size = item.size;
        under.set(at, 0);
        try {
            state = await backends[order.kind].run(order, item, {
                signal: stop.signal,
                ifThere: ifThereOf(order),
                isAgain: transfer.isAgain,
                facts: readFacts(id, at),
                keep: (facts, surely = false) => write(factsOf(folder, id, at), facts, surely),
                progress(bytes) {
                    under.set(at, (under.get(at) ?? 0) + bytes);
                    speed.add(bytes);
                    tell();
                },
            });
            size ||= under.get(at)!;
            if (size === 0) {
                speed.add(1);
            }
        } catch (error) {
            const refused = serviceError(error) as StorageError;
            if (!stop.signal.aborted && refused.category !== "unreachable") {
                state = "failed";
                appendFileSync(join(folder, id, "failures.jsonl"), `${JSON.stringify({ path: item.path, why: refused.message })}\n`);
            } else if (!stop.signal.aborted) {
                throw error;
            }
        } finally {
            under.delete(at);
        }
        if (state !== "waiting") {
            index!.setState(at, state, size);
            rmSync(factsOf(folder, id, at), { force: true });
        }
        tell();
    }

    /** Does all that waits, several at once. Rejects when the service can't be reached. */
    async function runItems(transfer: Running): Promise<void> {
        const { index, manifest, stop } = transfer;
        let next = 0;
        const work = async (): Promise<void> => {
            while (!stop.signal.aborted) {
                const at = index!.next("waiting", next);
                if (at < 0) {
                    return;
                }
                next = at + 1;
                await runItem(transfer, at);
            }
        };
        const ends = await Promise.allSettled(Array.from({ length: backends[manifest.order.kind].atOnce }, work));
        const lost = ends.find((end) => end.status === "rejected");
        if (lost) {
            throw lost.reason;
        }
    }

    async function plan(transfer: Running): Promise<void> {
        const { id, manifest, stop } = transfer;
        transfer.index?.close();
        for (const path of Object.values(ledgerIndexPaths(join(folder, id)))) {
            rmSync(path, { force: true });
        }
        transfer.index = createLedgerDiskIndex(join(folder, id));
        for await (const items of backends[manifest.order.kind].plan(manifest.order, stop.signal)) {
            transfer.index.append(items);
            tell();
        }
        stop.signal.throwIfAborted();
        change(transfer, { isPlanned: true });
    }

    async function run(transfer: Running): Promise<void> {
        const { manifest, stop } = transfer;
        for (let pause = pauses.first; !stop.signal.aborted; pause = Math.min(2 * pause, pauses.longest)) {
            try {
                transfer.state = manifest.isPlanned ? "running" : "counting";
                tell();
                if (!manifest.isPlanned) {
                    await plan(transfer);
                    transfer.state = "running";
                }
                await runItems(transfer);
                const { failed, there } = transfer.index!.counts;
                if (transfer.index!.next("waiting", 0) < 0 && !stop.signal.aborted) {
                    if (failed.items === 0 && there.items === 0) {
                        await backends[manifest.order.kind].finish?.(manifest.order, stop.signal);
                    }
                    transfer.state = there.items > 0 ? "asks" : failed.items > 0 ? "failed" : "done";
                    transfer.why = transfer.index!.length === 1 ? failuresOf(transfer.id)[0]?.why : undefined;
                    change(transfer, { isFinished: transfer.state === "done" });
                    tell();
                    return;
                }
            } catch (error) {
                const refused = serviceError(error) as StorageError;
                if (stop.signal.aborted) {
                    return;
                }
                transfer.why = refused.message;
                transfer.isAgain = true;
                if (refused.category !== "unreachable") {
                    transfer.state = "failed";
                    tell();
                    return;
                }
                tell();
                await wait(pause, undefined, { signal: stop.signal }).catch(() => {});
                transfer.why = undefined;
            }
        }
    }

    function go(transfer: Running): void {
        transfer.stop = new AbortController();
        // Every part that is on its way listens.
        setMaxListeners(0, transfer.stop.signal);
        transfer.why = undefined;
        const before = transfer.rest;
        transfer.rest = (async () => {
            await before;
            await run(transfer);
        })();
    }

    function add(id: string, manifest: TransferManifest, state: TransferState): Running {
        const transfer: Running = {
            id,
            manifest,
            state,
            stop: new AbortController(),
            isAgain: false,
            rest: Promise.resolve(),
            speed: createSpeed(),
            under: new Map(),
        };
        transfers.set(id, transfer);
        return transfer;
    }

    function find(id: string): Running {
        const transfer = transfers.get(id);
        if (!transfer) {
            throw new Error("This transfer is no longer in the list.");
        }
        return transfer;
    }

    /** Gives items of one state back to those that wait. */
    function again(transfer: Running, state: ItemState): void {
        const { index } = transfer;
        for (let at = index?.next(state, 0) ?? -1; at >= 0; at = index!.next(state, at + 1)) {
            index!.setState(at, "waiting");
        }
        go(transfer);
    }

    async function forget(transfer: Running): Promise<void> {
        transfer.index?.close();
        transfers.delete(transfer.id);
        await recovery.forget(transfer.id);
        tell();
    }

    for (const [id, recovered] of await recovery.recover()) {
        lastId = Math.max(lastId, Number(id) || 0);
        if ("is" in recovered && recovered.is === CLEANUP_AVAILABLE) {
            const unknown = { order: { kind: "delete" } as TransferOrder, title: "A transfer of an earlier start", target: "", began: 0 };
            Object.assign(add(id, { ...unknown, isPlanned: true, isPaused: true, isFinished: false }, "stuck"), { why: recovered.why });
        } else if ("manifest" in recovered) {
            const { manifest } = recovered;
            const transfer = add(id, manifest, manifest.isFinished ? "done" : "paused");
            transfer.isAgain = true;
            if (manifest.isPlanned) {
                transfer.index = createLedgerDiskIndex(join(folder, id));
            }
            if (!manifest.isPaused && !manifest.isFinished) {
                go(transfer);
            }
        }
    }

    return {
        list: () => [...transfers.values()].map(shown),
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        start(order, title, target) {
            const id = String(++lastId).padStart(8, "0");
            mkdirSync(join(folder, id), { mode: 0o700 });
            const transfer = add(
                id,
                { order, title, target, began: Date.now(), isPlanned: false, isPaused: false, isFinished: false },
                "counting",
            );
            change(transfer, {});
            go(transfer);
            return id;
        },
        pause(id) {
            const transfer = find(id);
            change(transfer, { isPaused: true });
            transfer.isAgain = true;
            transfer.stop.abort(new Error("Paused."));
            transfer.state = "paused";
            tell();
        },
        goOn(id) {
            const transfer = find(id);
            change(transfer, { isPaused: false });
            go(transfer);
        },
        async cancel(id) {
            const transfer = find(id);
            const { index, manifest, stop } = transfer;
            stop.abort(new Error("Cancelled."));
            await transfer.rest;
            const { cleanUp, mustCleanUp } = backends[manifest.order.kind];
            // What failed has cleaned up itself, unless that failed, too.
            for (const state of mustCleanUp ? (["waiting", "failed"] as const) : (["waiting"] as const)) {
                for (let at = index?.next(state, 0) ?? -1; at >= 0; at = index!.next(state, at + 1)) {
                    const facts = readFacts(id, at);
                    try {
                        if (facts !== undefined || state === "failed") {
                            await cleanUp(manifest.order, index!.read(at), facts);
                        }
                    } catch (error) {
                        // Elsewhere it goes by itself after a week, or is a part file that says so by its name.
                        if (mustCleanUp && !transfer.hasRemains) {
                            const { message } = serviceError(error) as StorageError;
                            const why = `What it had begun could not be removed. ${message} Stop it once more to forget it all the same.`;
                            Object.assign(transfer, { state: "paused", why, hasRemains: true });
                            change(transfer, { isPaused: true });
                            tell();
                            return;
                        }
                    }
                }
            }
            await forget(transfer);
        },
        retry(id) {
            const transfer = find(id);
            rmSync(join(folder, id, "failures.jsonl"), { force: true });
            again(transfer, "failed");
        },
        answer(id, ifThere) {
            const transfer = find(id);
            change(transfer, { order: withIfThere(transfer.manifest.order, ifThere) });
            again(transfer, "there");
        },
        async clear() {
            for (const transfer of transfers.values()) {
                if (transfer.state === "done") {
                    await forget(transfer);
                }
            }
        },
        failures: failuresOf,
        taken(id) {
            const { index } = find(id);
            const taken: string[] = [];
            for (let at = index?.next("there", 0) ?? -1; at >= 0 && taken.length < mostFailures; at = index!.next("there", at + 1)) {
                taken.push(index!.read(at).path);
            }
            return taken;
        },
        async end() {
            for (const { stop } of transfers.values()) {
                stop.abort(new Error("Pelquin is ending."));
            }
            await Promise.all([...transfers.values()].map(({ rest }) => rest));
            transfers.forEach(({ index }) => index?.close());
        },
    };
}

function ifThereOf(order: TransferOrder): IfThere {
    return order.kind === "upload" ? order.options.ifThere : "ifThere" in order ? order.ifThere : "replace";
}

function withIfThere(order: TransferOrder, ifThere: Exclude<IfThere, "ask">): TransferOrder {
    return order.kind === "upload"
        ? { ...order, options: { ...order.options, ifThere } }
        : "ifThere" in order
          ? { ...order, ifThere }
          : order;
}

function shown({ id, manifest, index, state, why, speed, under }: Running): Transfer {
    const counts = index?.counts;
    const items = (of: ItemState): number => counts?.[of].items ?? 0;
    const bytes = (of: ItemState): number => counts?.[of].bytes ?? 0;
    const all: ItemState[] = ["waiting", "done", "failed", "skipped", "there"];
    return {
        id,
        kind: manifest.order.kind,
        title: manifest.title,
        target: manifest.target,
        state,
        files: {
            all: all.reduce((sum, of) => sum + items(of), 0),
            done: items("done"),
            failed: items("failed"),
            skipped: items("skipped"),
            there: items("there"),
        },
        bytes: {
            all: bytes("waiting") + bytes("done") + bytes("failed"),
            done: bytes("done") + [...under.values()].reduce((sum, some) => sum + some, 0),
        },
        speed: state === "running" ? speed.now() : 0,
        ...(why !== undefined && { why }),
        began: manifest.began,
    };
}
