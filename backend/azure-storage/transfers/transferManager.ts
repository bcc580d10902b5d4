import { mkdirSync } from "node:fs";
import { Listeners } from "../../watchState.ts";
import { each } from "../each.ts";
import { CLEANUP_AVAILABLE, createGuardedRecovery } from "./guardedRecovery.ts";
import { noItems, type ItemState } from "./itemLedgerIndex.ts";
import { KeptTransfer } from "./keptTransfer.ts";
import type { Pauses } from "./patience.ts";
import type { TransferBackend } from "./transferItemSeams.ts";
import type { FailedItem, IfThere, Transfer, TransferOrder, TransferState } from "./transferManagerTypes.ts";
import type { TransferManifest } from "./transferManifestRecovery.ts";
import { reasonOf, TransferRun } from "./transferRun.ts";

export interface TransferManager {
    /** Returns all transfers, the oldest first. */
    list(): Transfer[];
    /** Calls the listener after each change, until the returned function is called. */
    onChange(listener: () => void): () => void;
    start(order: TransferOrder, title: string, target: string): string;
    pause(id: string): void;
    goOn(id: string): void;
    /**
     * Stops a transfer and removes its unfinished files. Finished ones stay. If called several times, every call resolves when that is
     * complete.
     */
    cancel(id: string): Promise<void>;
    /** Tries the failed items again. */
    retry(id: string): void;
    /** Decides what happens to files that already exist. */
    answer(id: string, ifThere: Exclude<IfThere, "ask">): void;
    /** Removes finished transfers from the list. */
    clear(): Promise<void>;
    /** Returns the first failures. */
    failures(id: string): FailedItem[];
    /** Returns the first paths that already exist. */
    taken(id: string): string[];
    /** Stops all transfers, and resolves when nothing is running any more. */
    end(): Promise<void>;
}

interface Surroundings {
    /** The folder in which the transfers are saved. */
    folder: string;
    backends: { [Kind in TransferOrder["kind"]]: TransferBackend };
    /** Resolves when everything that an order needs is available. */
    ready: (order: TransferOrder) => Promise<unknown>;
    pauses?: Pauses;
}

/** A transfer in the list. */
interface Listed {
    id: string;
    kept: KeptTransfer;
    manifest: TransferManifest;
    /** The state while nothing is running. */
    rests: Exclude<TransferState, "counting" | "running" | "stopping">;
    why?: string;
    /** The current run, until it has ended. */
    run?: TransferRun;
    /** Resolves when all runs have ended completely. */
    quiet: Promise<void>;
    /** It was interrupted, so some items may be done without having been noted. */
    isAgain: boolean;
    /** Resolves when the transfer has left the list, or has to stay in it. */
    cancelling?: Promise<void>;
    /** The user has been told that something couldn't be removed. */
    hasRemains?: boolean;
}

const mostTaken = 1000;
/** Older finished transfers are removed from the list automatically. */
const mostDone = 100;

/** Runs transfers and saves them on the disk, so that they can always continue. */
export async function createTransferManager({ folder, backends, ready, pauses }: Surroundings): Promise<TransferManager> {
    mkdirSync(folder, { recursive: true });
    const { add: onChange, tell } = new Listeners();
    const recovery = createGuardedRecovery(folder);
    const transfers = new Map<string, Listed>();
    let lastId = 0;

    function change({ kept, manifest }: Listed, changed: Partial<TransferManifest>): void {
        Object.assign(manifest, changed);
        try {
            kept.writeManifest(manifest);
        } catch (error) {
            throw new Error(reasonOf(error, kept.folder), { cause: error });
        }
    }

    /** For changes that also take effect if they can't be saved, for example because the disk is full. */
    function changeIfPossible(transfer: Listed, changed: Partial<TransferManifest>): void {
        try {
            change(transfer, changed);
        } catch {
            // Each later change saves the complete manifest.
        }
    }

    function add(id: string, manifest: TransferManifest, rests: Listed["rests"] = "paused"): Listed {
        const kept = new KeptTransfer(folder, id);
        const transfer: Listed = { id, kept, manifest, rests, isAgain: false, quiet: Promise.resolve() };
        transfers.set(id, transfer);
        return transfer;
    }

    function find(id: string): Listed {
        const transfer = transfers.get(id);
        if (!transfer) {
            throw new Error("This transfer is no longer in the list.");
        }
        return transfer;
    }

    async function forget({ id }: Listed): Promise<void> {
        transfers.delete(id);
        // If the files can't be removed now, the next start tries again.
        await recovery.forget(id).catch(() => {});
        tell();
    }

    async function forgetOld(): Promise<void> {
        const done = [...transfers.values()].filter(({ rests, run }) => rests === "done" && !run);
        for (const transfer of done.slice(0, -mostDone)) {
            await forget(transfer);
        }
    }

    /** Processes the waiting items, and also those in the state `again`. Does nothing if the transfer is already running. */
    function go(transfer: Listed, again?: ItemState): void {
        const { kept, manifest, quiet, isAgain } = transfer;
        if (transfer.cancelling || transfer.rests === "stuck" || (transfer.run && !transfer.run.isStopped)) {
            return;
        }
        const run = new TransferRun({
            kept,
            manifest,
            backend: backends[manifest.order.kind],
            ready,
            changed: tell,
            isAgain,
            pauses,
        });
        Object.assign(transfer, { run, isAgain: true, why: undefined, hasRemains: false });
        transfer.quiet = (async () => {
            await quiet;
            const end = await run.go(again);
            if (end) {
                transfer.isAgain = end.isBroken ?? false;
                transfer.rests = end.state;
                transfer.why = end.why;
            }
            if (transfer.run === run) {
                transfer.run = undefined;
            }
            changeIfPossible(transfer, { isFinished: end?.state === "done", ...(end && { answer: undefined }) });
            tell();
            if (end?.state === "done") {
                await forgetOld();
            }
        })();
        tell();
    }

    /** Removes all unfinished files. */
    async function cleanUp({ kept, manifest: { order } }: Listed): Promise<void> {
        const broken = kept.itemsWithFacts();
        if (broken.length === 0) {
            return;
        }
        const items = kept.openItems();
        try {
            await each(broken, async (at) => {
                const facts = kept.readFacts(at);
                // A power failure may have interrupted writing the facts.
                await (facts === undefined ? undefined : backends[order.kind].cleanUp(order, items.read(at), facts));
                kept.keepFacts(at, undefined);
            });
        } finally {
            items.close();
        }
    }

    async function stop(transfer: Listed): Promise<void> {
        transfer.run?.stop("Cancelled.");
        tell();
        // If the program ends in the meantime, the next start continues from here.
        changeIfPossible(transfer, { isCancelled: true });
        try {
            await transfer.quiet;
            await cleanUp(transfer);
        } catch (error) {
            if (!transfer.hasRemains) {
                const why = `Its unfinished files couldn't be removed. ${reasonOf(error, transfer.kept.folder)} Stop it again to remove it from the list anyway.`;
                Object.assign(transfer, { rests: "paused", why, hasRemains: true });
                changeIfPossible(transfer, { isPaused: true, isCancelled: false });
                return;
            }
        }
        await forget(transfer);
    }

    async function cancel(transfer: Listed): Promise<void> {
        transfer.cancelling ??= stop(transfer).finally(() => {
            transfer.cancelling = undefined;
            tell();
        });
        await transfer.cancelling;
    }

    function takeUp(id: string, manifest: TransferManifest): void {
        const transfer = add(id, manifest, manifest.isFinished ? "done" : "paused");
        transfer.isAgain = true;
        try {
            if (manifest.isPlanned && !manifest.counts) {
                const items = transfer.kept.openItems();
                manifest.counts = items.counts;
                items.close();
            }
        } catch (error) {
            Object.assign(transfer, { rests: "failed", why: reasonOf(error, transfer.kept.folder) });
            return;
        }
        if (manifest.isCancelled) {
            void cancel(transfer);
        } else if (!manifest.isPaused && !manifest.isFinished) {
            go(transfer);
        }
    }

    for (const [id, recovered] of await recovery.recover()) {
        lastId = Math.max(lastId, Number(id) || 0);
        if ("is" in recovered && recovered.is === CLEANUP_AVAILABLE) {
            const unknown = {
                order: { kind: "delete" } as TransferOrder,
                title: "A transfer from an earlier session",
                target: "",
                began: 0,
            };
            add(id, { ...unknown, isPlanned: true, isPaused: true, isFinished: false }, "stuck").why = recovered.why;
        } else if ("manifest" in recovered) {
            takeUp(id, recovered.manifest);
        }
    }
    await forgetOld();

    return {
        list: () => [...transfers.values()].map(shown),
        onChange,
        start(order, title, target) {
            const id = String(++lastId).padStart(8, "0");
            const transfer = add(id, { order, title, target, began: Date.now(), isPlanned: false, isPaused: false, isFinished: false });
            try {
                change(transfer, {});
            } catch (error) {
                void forget(transfer);
                throw error;
            }
            go(transfer);
            return id;
        },
        pause(id) {
            const transfer = find(id);
            if (transfer.run && !transfer.cancelling) {
                transfer.run.stop("Paused.");
                transfer.rests = "paused";
                changeIfPossible(transfer, { isPaused: true });
                tell();
            }
        },
        goOn(id) {
            const transfer = find(id);
            if (transfer.rests === "paused" && !transfer.cancelling) {
                change(transfer, { isPaused: false });
                go(transfer);
            }
        },
        cancel: (id) => cancel(find(id)),
        retry(id) {
            const transfer = find(id);
            if (transfer.rests === "failed" && !transfer.run) {
                transfer.manifest.answer = undefined;
                transfer.kept.forgetFailures();
                go(transfer, "failed");
            }
        },
        answer(id, ifThere) {
            const transfer = find(id);
            if (!transfer.run) {
                change(transfer, { answer: ifThere });
                go(transfer, "there");
            }
        },
        async clear() {
            for (const transfer of transfers.values()) {
                if (transfer.rests === "done" && !transfer.run) {
                    await forget(transfer);
                }
            }
        },
        failures: (id) => find(id).kept.failures(),
        taken(id) {
            const { kept, run } = find(id);
            const items = run?.items ?? kept.openItems();
            const taken: string[] = [];
            for (let at = items.next("there", 0); at >= 0 && taken.length < mostTaken; at = items.next("there", at + 1)) {
                taken.push(items.read(at).path);
            }
            if (items !== run?.items) {
                items.close();
            }
            return taken;
        },
        async end() {
            transfers.forEach(({ run }) => run?.stop("Pelquin is closing."));
            await Promise.all([...transfers.values()].map(({ quiet }) => quiet));
        },
    };
}

function stateOf({ cancelling, run, manifest, rests }: Listed): TransferState {
    return cancelling ? "stopping" : !run || run.isStopped ? rests : manifest.isPlanned ? "running" : "counting";
}

function shown(transfer: Listed): Transfer {
    const { id, manifest, run, why = run?.why } = transfer;
    const state = stateOf(transfer);
    const counts = run?.items?.counts ?? manifest.counts ?? noItems();
    const { waiting, done, failed, skipped, there } = counts;
    const files = [waiting, done, failed, skipped, there];
    return {
        id,
        kind: manifest.order.kind,
        title: manifest.title,
        target: manifest.target,
        ...(manifest.order.kind === "delete" && { deletesFrom: manifest.order.from }),
        state,
        files: {
            all: files.reduce((sum, { items }) => sum + items, 0),
            done: done.items,
            failed: failed.items,
            skipped: skipped.items,
            there: there.items,
        },
        bytes: {
            all: waiting.bytes + done.bytes + failed.bytes,
            done: done.bytes + (manifest.begun ?? run?.begun ?? 0),
        },
        speed: state === "running" ? run!.speed.now() : 0,
        ...(why !== undefined && { why }),
        began: manifest.began,
    };
}
