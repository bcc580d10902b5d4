import type { IfThere, TransferOrder } from "./transferManagerTypes.ts";

/** One thing to do of a transfer. What else it holds is its backend's own. */
export interface TransferItem {
    /** What the user knows it by. */
    path: string;
    /** Bytes to go; 0 where they don't count. */
    size: number;
    /** No file had its name when the user was asked about those that did. One that came later isn't replaced unasked. */
    isFree?: boolean;
}

export interface ItemRun<Facts> {
    /** Aborts when the transfer pauses or is cancelled, and when the program ends. */
    signal: AbortSignal;
    ifThere: IfThere;
    /** The transfer was broken off before: the item may have been done without anybody noting it. */
    isAgain: boolean;
    /** What was kept when the item was broken off. */
    facts: Facts | undefined;
    /** The item goes on from there, also after the process has ended; with `surely` after the computer has, too. Nothing forgets them. */
    keep(facts: Facts | undefined, surely?: boolean): void;
    /** Tells bytes that have arrived since the last time; fewer than none where some have to come again. */
    progress(bytes: number, hadArrived?: "before"): void;
    /** Does a part of the item that may be done twice, until the service lets it through. */
    repeat<Result>(part: () => Promise<Result>): Promise<Result>;
}

/** "there" leaves a file of the name as it is, for the user to decide. */
export type ItemOutcome = "done" | "skipped" | "there";

/** What does one kind of transfer. The manager cares for everything else: order, pauses, restarts, failures. */
export interface TransferBackend<Order extends TransferOrder = TransferOrder, Item extends TransferItem = TransferItem, Facts = unknown> {
    /** Finds all there is to do, some at a time. Where it breaks off, it is asked again and begins from the start. */
    plan(order: Order, signal: AbortSignal): AsyncGenerator<Item[]>;
    /**
     * What fails rejects, and goes on from what was kept when it is tried again. Nothing half done may have a good name. Where the
     * service can't be reached, the run is repeated by itself.
     */
    run(order: Order, item: Item, run: ItemRun<Facts>): Promise<ItemOutcome>;
    /** Removes what a broken item has left behind, and nothing that is whole. Only those that have kept something are asked for. */
    cleanUp(order: Order, item: Item, facts: Facts): Promise<void>;
    /** When all items are done, for what has to wait for them. */
    finish?(order: Order, signal: AbortSignal): Promise<void>;
    /** How many items at once. */
    atOnce: number;
}
