import type { IfThere, TransferOrder } from "./transferManagerTypes.ts";

/** One item of a transfer, usually a file. Each backend adds its own properties. */
export interface TransferItem {
    /** The path that the user sees. */
    path: string;
    /** The number of bytes, or 0 if bytes don't matter. */
    size: number;
    /** The target didn't exist when the user was asked about existing files. If it exists now, it isn't replaced without asking. */
    isFree?: boolean;
}

export interface ItemRun<Facts> {
    /** Aborts when the transfer is paused or cancelled, and when the program ends. */
    signal: AbortSignal;
    ifThere: IfThere;
    /** The transfer was interrupted before: the item may be done without having been noted. */
    isAgain: boolean;
    /** What was saved when the item was interrupted. */
    facts: Facts | undefined;
    /**
     * Saves the facts with which the item continues after an interruption. With `surely`, they even survive a power failure. They stay
     * until the item is done or skipped.
     */
    keep(facts: Facts | undefined, surely?: boolean): void;
    /** Reports the bytes that have arrived since the last call. A negative number means that some have to be sent again. */
    progress(bytes: number, hadArrived?: "before"): void;
    /** Repeats a part of the item until the service accepts it. The part must be safe to repeat. */
    repeat<Result>(part: () => Promise<Result>): Promise<Result>;
}

/** "there" means that the target already exists and the user has to decide. "made" is for empty folders, which don't count as files. */
export type ItemOutcome = "done" | "skipped" | "there" | "made";

/** Does the work for one kind of transfer. The manager does the rest: order, pauses, restarts and failures. */
export interface TransferBackend<Order extends TransferOrder = TransferOrder, Item extends TransferItem = TransferItem, Facts = unknown> {
    /** Finds all items, some at a time. After an interruption it starts again from the beginning. */
    plan(order: Order, signal: AbortSignal): AsyncGenerator<Item[]>;
    /**
     * Rejects if the item fails. The next attempt continues with the saved facts. An unfinished file must never have the name of a finished
     * one. If the service can't be reached, the manager repeats the call.
     */
    run(order: Order, item: Item, run: ItemRun<Facts>): Promise<ItemOutcome>;
    /** Removes what an interrupted item has left, but nothing that is complete. Only called for items that have saved facts. */
    cleanUp(order: Order, item: Item, facts: Facts): Promise<void>;
    /** Called when all items are done, for work that depends on them. */
    finish?(order: Order, signal: AbortSignal): Promise<void>;
    /** The number of items that run at once. */
    atOnce: number;
}
