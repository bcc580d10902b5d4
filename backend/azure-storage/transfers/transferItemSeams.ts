import type { IfThere, TransferOrder } from "./transferManagerTypes.ts";

/** One thing to do of a transfer. What else it holds is its backend's own. */
export interface TransferItem {
    /** What the user knows it by. */
    path: string;
    /** Bytes to go; 0 where they don't count. */
    size: number;
}

export interface ItemRun<Facts> {
    /** Aborts when the transfer pauses or is cancelled, and when the program ends. */
    signal: AbortSignal;
    ifThere: IfThere;
    /** The transfer was broken off before: the item may have been done without anybody noting it. */
    isAgain: boolean;
    /** What was kept when the item was broken off. */
    facts: Facts | undefined;
    /** The item goes on from there after the process has been ended. With `surely` also after the computer has. */
    keep(facts: Facts, surely?: boolean): void;
    /** Tells bytes that have arrived since the last time. */
    progress(bytes: number): void;
}

/** "there" leaves a file of the name as it is, for the user to decide. */
export type ItemOutcome = "done" | "skipped" | "there";

/** What does one kind of transfer. The manager cares for everything else: order, pauses, restarts, failures. */
export interface TransferBackend<Order extends TransferOrder = TransferOrder, Item extends TransferItem = TransferItem, Facts = unknown> {
    /** Finds all there is to do, some at a time. After a crash in the middle it is asked again and begins anew. */
    plan(order: Order, signal: AbortSignal): AsyncGenerator<Item[]>;
    /** What fails rejects. What was changed meanwhile at the source does so, too, and must leave nothing half done under a good name. */
    run(order: Order, item: Item, run: ItemRun<Facts>): Promise<ItemOutcome>;
    /** Removes what a broken item has left behind. */
    cleanUp(order: Order, item: Item, facts: Facts): Promise<void>;
    /** For backends whose remains would stay for good: a transfer that can't remove them stays in the list and says so. */
    mustCleanUp?: boolean;
    /** When all items are done, for what has to wait for them. */
    finish?(order: Order, signal: AbortSignal): Promise<void>;
    /** How many items at once. */
    atOnce: number;
}
