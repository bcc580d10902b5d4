import { closeSync, constants, fstatSync, fsyncSync, ftruncateSync, openSync, readSync, writeSync } from "node:fs";
import { join } from "node:path";

export const ledgerIndexPaths = (folder: string): { items: string; index: string } => ({
    items: join(folder, "items.jsonl"),
    index: join(folder, "items.index"),
});

/** The states of an item. Running items are stored as waiting, so that they continue after a crash. "made" is an empty folder. */
export const itemStates = ["waiting", "done", "failed", "skipped", "there", "made"] as const;
export type ItemState = (typeof itemStates)[number];

/** The number of items in each state, and their bytes. */
export type ItemCounts = Record<ItemState, { items: number; bytes: number }>;

export const noItems = (): ItemCounts =>
    Object.fromEntries(itemStates.map((state) => [state, { items: 0, bytes: 0 }])) as unknown as ItemCounts;

/**
 * The length of an item's record in bytes. It contains the position of its line (6 bytes), the length of the line (3), the state (1) and
 * the size (6).
 */
const recordLength = 16;
const stateAt = 9;
/** The number of records read at once in a search. */
const window = 4096;

export interface LedgerDiskIndex<Item> {
    readonly length: number;
    readonly counts: ItemCounts;
    append(items: readonly Item[]): void;
    /** Flushes everything to the disk, so that it survives a power failure. */
    sync(): void;
    read(at: number): Item;
    /** `size` is given if the real size was only known after the transfer. */
    setState(at: number, state: ItemState, size?: number): void;
    /** Returns the index of the next item in this state, starting at `from`, or -1 if there is none. */
    next(state: ItemState, from: number): number;
    /** Closes the files. After that, all operations fail, because the file descriptors may already belong to other files. */
    close(): void;
}

/** Writes all bytes. If the disk is almost full, a single call may write only a part without an error. */
function write(file: number, bytes: Buffer, at: number): void {
    for (let from = 0; from < bytes.length;) {
        from += writeSync(file, bytes, from, bytes.length - from, at + from);
    }
}

/** Stores any number of items on the disk, so that a transfer of a hundred thousand files needs no more memory than one of ten. */
export function createLedgerDiskIndex<Item extends { size: number }>(folder: string): LedgerDiskIndex<Item> {
    const paths = ledgerIndexPaths(folder);
    const [items, index] = [paths.items, paths.index].map((path) => openSync(path, constants.O_RDWR | constants.O_CREAT, 0o600)) as [
        number,
        number,
    ];
    const counts = noItems();
    let isClosed = false;
    let length = Math.floor(fstatSync(index).size / recordLength);
    let end = 0;

    const records = Buffer.alloc(window * recordLength);
    function checkOpen(): void {
        if (isClosed) {
            throw new Error("The list of this transfer's items is closed.");
        }
    }
    /** Reads some records into `records` and returns their number. */
    function readRecords(from: number, count = window): number {
        checkOpen();
        return Math.floor(readSync(index, records, 0, Math.min(count, length - from) * recordLength, from * recordLength) / recordLength);
    }
    const sizeIn = (at: number): number => records.readUIntBE(at * recordLength + stateAt + 1, 6);
    const stateIn = (at: number): ItemState => itemStates[records[at * recordLength + stateAt]!]!;

    function count(state: ItemState, by: number, size: number): void {
        counts[state].items += by;
        counts[state].bytes += by * size;
    }

    for (let from = 0; from < length; from += window) {
        const read = readRecords(from);
        for (let at = 0; at < read; at++) {
            count(stateIn(at), 1, sizeIn(at));
        }
        end = records.readUIntBE((read - 1) * recordLength, 6) + records.readUIntBE((read - 1) * recordLength + 6, 3);
    }
    // Removes incomplete records that a crash may have left.
    ftruncateSync(index, length * recordLength);
    ftruncateSync(items, end);

    return {
        get length() {
            return length;
        },
        counts,
        append(added) {
            checkOpen();
            const lines = added.map((item) => Buffer.from(`${JSON.stringify(item)}\n`));
            const made = Buffer.alloc(added.length * recordLength);
            const start = end;
            for (const [at, line] of lines.entries()) {
                const record = at * recordLength;
                made.writeUIntBE(end, record, 6);
                made.writeUIntBE(line.length, record + 6, 3);
                made.writeUIntBE(added[at]!.size, record + stateAt + 1, 6);
                end += line.length;
                count("waiting", 1, added[at]!.size);
            }
            // The lines are written first, so that a record never points to a missing line.
            write(items, Buffer.concat(lines), start);
            write(index, made, length * recordLength);
            length += added.length;
        },
        sync() {
            checkOpen();
            fsyncSync(items);
            fsyncSync(index);
        },
        read(at) {
            readRecords(at, 1);
            const line = Buffer.alloc(records.readUIntBE(6, 3));
            readSync(items, line, 0, line.length, records.readUIntBE(0, 6));
            return JSON.parse(line.toString("utf8")) as Item;
        },
        setState(at, state, size) {
            readRecords(at, 1);
            const known = sizeIn(0);
            count(stateIn(0), -1, known);
            count(state, 1, size ?? known);
            const changed = Buffer.alloc(recordLength - stateAt);
            changed[0] = itemStates.indexOf(state);
            changed.writeUIntBE(size ?? known, 1, 6);
            write(index, changed, at * recordLength + stateAt);
        },
        next(state, from) {
            for (let start = from; start < length; start += window) {
                const read = readRecords(start);
                for (let at = 0; at < read; at++) {
                    if (stateIn(at) === state) {
                        return start + at;
                    }
                }
            }
            return -1;
        },
        close() {
            if (!isClosed) {
                isClosed = true;
                closeSync(items);
                closeSync(index);
            }
        },
    };
}
