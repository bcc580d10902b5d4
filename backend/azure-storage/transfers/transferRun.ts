import { setMaxListeners } from "node:events";
import { codeOf, inWords } from "../../files/problems.ts";
import { serviceError } from "../serviceErrors.ts";
import type { ItemState, LedgerDiskIndex } from "./itemLedgerIndex.ts";
import type { KeptTransfer } from "./keptTransfer.ts";
import { createPatience, type Patience, type Pauses } from "./patience.ts";
import { createSpeed } from "./speed.ts";
import type { ItemRun, TransferBackend, TransferItem } from "./transferItemSeams.ts";
import type { IfThere, TransferOrder, TransferState } from "./transferManagerTypes.ts";
import type { TransferManifest } from "./transferManifestRecovery.ts";

interface Surroundings {
    kept: KeptTransfer;
    manifest: TransferManifest;
    backend: TransferBackend;
    /** Rejects if something that the transfer needs isn't available, such as an account's key. */
    ready: (order: TransferOrder) => Promise<unknown>;
    /** Called when anything that the window shows has changed. */
    changed: () => void;
    /** Some items were tried before, and may be done without having been noted. */
    isAgain: boolean;
    pauses: Pauses | undefined;
}

/** After this time without progress, the user is told. In milliseconds. */
const longestSilence = 30_000;
/** How often the speed and the remaining time are updated if nothing happens, in milliseconds. */
const pulse = 2000;

const fullDisk: ReadonlySet<string> = new Set(["ENOSPC", "EDQUOT"]);

/** The result of a run that wasn't stopped. */
export interface RunEnd {
    state: Extract<TransferState, "done" | "failed" | "asks">;
    why?: string;
    /** The transfer itself failed and not an item, so an item may be done without having been noted. */
    isBroken?: boolean;
}

export const ifThereOf = (order: TransferOrder): IfThere =>
    order.kind === "upload" ? order.options.ifThere : "ifThere" in order ? order.ifThere : "replace";

/** Returns an error's message for the user. `path` is the file or folder that was being processed. */
export const reasonOf = (error: unknown, path: string): string =>
    (inWords((error as NodeJS.ErrnoException).path ?? path, serviceError(error)) as Error).message;

/** One run of a transfer, until it ends or is stopped. A stopped run never continues. */
export class TransferRun {
    public readonly speed = createSpeed();
    /** The number of bytes transferred for each running item, by its index. */
    public readonly underWay = new Map<number, number>();
    /** Missing before the run has started and after it has ended. */
    public items: LedgerDiskIndex<TransferItem> | undefined;
    private readonly stopping = new AbortController();
    /** Rejects when the run is stopped, since a question to the user may stay open for hours. */
    private readonly stopped = new Promise<never>((_, reject) => {
        this.stopping.signal.addEventListener("abort", () => reject(this.stopping.signal.reason as Error));
    });
    private readonly patience: Patience;
    private readonly surroundings: Surroundings;

    public constructor(surroundings: Surroundings) {
        this.surroundings = surroundings;
        this.stopped.catch(() => {});
        // Each running part adds a listener.
        setMaxListeners(0, this.stopping.signal);
        this.patience = createPatience(this.stopping.signal, surroundings.changed, surroundings.pauses);
    }

    public get isStopped(): boolean {
        return this.stopping.signal.aborted;
    }

    /** The number of bytes transferred for all running items. When the run has been stopped, they are still there for the next one. */
    public get begun(): number {
        return [...this.underWay.values()].reduce((sum, some) => sum + some, 0);
    }

    /** Why there is no progress now. */
    public get why(): string | undefined {
        const { kind } = this.surroundings.manifest.order;
        // When the service copies or deletes files by itself, it doesn't report any progress.
        const isSilent = (kind === "upload" || kind === "download") && this.underWay.size > 0 && this.speed.silence() > longestSilence;
        return this.patience.why() ?? (isSilent ? "Nothing is getting through to the service right now." : undefined);
    }

    public stop(reason: string): void {
        this.stopping.abort(new Error(reason));
    }

    /** Processes all waiting items, and those in the state `again`. Returns nothing if the run was stopped. */
    public async go(again?: ItemState): Promise<RunEnd | undefined> {
        const { kept, manifest, ready, changed } = this.surroundings;
        if (this.isStopped) {
            return undefined;
        }
        const beats = setInterval(changed, pulse);
        try {
            await this.patience.repeat(() => Promise.race([ready(manifest.order), this.stopped]));
            await (manifest.isPlanned ? this.takeUp(again) : this.patience.repeat(() => this.plan()));
            await this.doItems();
            return this.isStopped ? undefined : await this.finish();
        } catch (error) {
            return this.isStopped ? undefined : { state: "failed", why: reasonOf(error, kept.folder), isBroken: true };
        } finally {
            clearInterval(beats);
            if (this.items) {
                manifest.counts = this.items.counts;
                manifest.begun = this.isStopped ? (manifest.begun ?? this.begun) : undefined;
                this.items.close();
                this.items = undefined;
            }
        }
    }

    private open(): LedgerDiskIndex<TransferItem> {
        const { kept, manifest } = this.surroundings;
        this.items = kept.openItems();
        // From now on, only the items have the current numbers.
        delete manifest.counts;
        return this.items;
    }

    private async plan(): Promise<void> {
        const { kept, manifest, backend, changed } = this.surroundings;
        this.items?.close();
        kept.forgetItems();
        const items = this.open();
        for await (const found of backend.plan(manifest.order, this.stopping.signal)) {
            items.append(found);
            changed();
        }
        this.stopping.signal.throwIfAborted();
        // A plan whose items were lost would count as done.
        items.sync();
        manifest.isPlanned = true;
        kept.writeManifest(manifest);
        changed();
    }

    private takeUp(again: ItemState | undefined): void {
        const items = this.open();
        for (let at = again ? items.next(again, 0) : -1; at >= 0; at = items.next(again!, at + 1)) {
            items.setState(at, "waiting");
        }
    }

    /** Processes several items at once. A failed item doesn't stop the others, but a fault of the transfer itself does. */
    private async doItems(): Promise<void> {
        const items = this.items!;
        let next = 0;
        let fault: { error: unknown } | undefined;
        const work = async (): Promise<void> => {
            while (!this.isStopped && !fault) {
                const at = items.next("waiting", next);
                if (at < 0) {
                    return;
                }
                next = at + 1;
                try {
                    await this.doItem(at);
                } catch (error) {
                    fault ??= { error };
                }
            }
        };
        await Promise.all(Array.from({ length: this.surroundings.backend.atOnce }, work));
        if (fault) {
            throw fault.error;
        }
    }

    private async doItem(at: number): Promise<void> {
        const { kept, manifest, backend, changed, isAgain } = this.surroundings;
        const items = this.items!;
        const item = items.read(at);
        let state: ItemState;
        try {
            state = await this.patience.repeat((tries) => {
                this.underWay.set(at, 0);
                return backend.run(manifest.order, item, this.itemRun(at, item, isAgain || tries > 0));
            });
        } catch (error) {
            if (this.isStopped) {
                return;
            }
            if (fullDisk.has(codeOf(error))) {
                // All other files would be downloaded only to fail as well. This one stays among the waiting ones.
                this.underWay.delete(at);
                throw error;
            }
            state = "failed";
            kept.noteFailure({ path: item.path, why: reasonOf(error, item.path) });
        }
        const arrived = this.underWay.get(at)!;
        this.underWay.delete(at);
        // The size of a file may have changed since it was counted.
        const size = state === "done" && arrived > 0 ? arrived : item.size;
        if (state === "done" && size === 0) {
            this.speed.add(1);
        }
        items.setState(at, state, size);
        if (state === "done" || state === "skipped") {
            kept.keepFacts(at, undefined);
        }
        changed();
    }

    private itemRun(at: number, { isFree }: TransferItem, isAgain: boolean): ItemRun<unknown> {
        const { kept, manifest, changed } = this.surroundings;
        return {
            signal: this.stopping.signal,
            ifThere: manifest.answer ?? (isFree ? "ask" : ifThereOf(manifest.order)),
            isAgain,
            facts: kept.readFacts(at),
            keep: (facts, surely) => kept.keepFacts(at, facts, surely),
            progress: (bytes, hadArrived) => {
                delete manifest.begun;
                this.underWay.set(at, (this.underWay.get(at) ?? 0) + bytes);
                if (!hadArrived && bytes > 0) {
                    this.speed.add(bytes);
                    this.patience.arrived();
                }
                changed();
            },
            repeat: (part) => this.patience.repeat(part),
        };
    }

    private async finish(): Promise<RunEnd> {
        const { kept, manifest, backend } = this.surroundings;
        const { failed, there } = this.items!.counts;
        if (failed.items === 0 && there.items === 0) {
            await this.patience.repeat(async () => backend.finish?.(manifest.order, this.stopping.signal));
            return { state: "done" };
        }
        const why = failed.items === 1 && this.items!.length === 1 ? kept.failures()[0]?.why : undefined;
        return { state: there.items > 0 ? "asks" : "failed", ...(why !== undefined && { why }) };
    }
}
