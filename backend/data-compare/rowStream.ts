/*
 * Turns a query that pushes its rows into a source from which a reader pulls blocks. `add` gathers
 * rows into a block, `handOver` queues it and wakes a waiting `next`, and `next` takes blocks from
 * the front of the queue. If the queue is full, `add` returns a promise that holds the session
 * back until `next` has emptied enough of it. A failure is kept, and thrown once the blocks queued
 * before it are read.
 */
import { StatementError } from "../sessions/backendSession.ts";
import type { Cell, EngineSession, ResultColumn, ResultSink } from "../sessions/engineSession.ts";

/** Rows that are delivered on request. */
export interface RowSource {
    columns: readonly ResultColumn[];
    /** The next rows, or undefined after the last ones. */
    next(): Promise<readonly Cell[][] | undefined>;
    /** Discards the remaining rows. Settles when the session can run another query. */
    stop(): Promise<void>;
}

const rowsInBlock = 500;
/** In UTF-16 units and bytes. */
const largestBlock = 2_000_000;
/** The server is paused while this many blocks are waiting. */
const mostWaiting = 16;

const nothing = (): void => {};

class RowStream implements RowSource, ResultSink {
    public columns: readonly ResultColumn[] = [];
    private readonly session: EngineSession;
    private readonly ended: Promise<void>;
    private readonly waiting: Cell[][][] = [];
    private block: Cell[][] = [];
    private blockSize = 0;
    private hasEnded = false;
    private isWanted = true;
    private failure: Error | undefined;
    /** Set while the server is paused. */
    private rest: Promise<void> | undefined;
    private goOn = nothing;
    /**
     * Holds one resolver, so calls of `next` must not overlap: a second one would leave the first
     * waiting forever.
     */
    private wake = nothing;

    public constructor(session: EngineSession, text: string, begun: () => void) {
        this.session = session;
        this.ended = this.run(text, begun);
    }

    private async run(text: string, begun: () => void): Promise<void> {
        try {
            const worked = await this.session.run(
                { text },
                {
                    result: (columns) => {
                        this.columns = columns;
                        begun();
                        return this;
                    },
                    message: (message) => {
                        if (message.severity === "error") {
                            this.failure ??= new StatementError(message);
                        }
                    },
                    changed() {},
                },
            );
            // An error that the server reported earlier is kept, since it says more than this one.
            this.failure ??= worked ? undefined : new Error("The query was stopped.");
        } catch (error) {
            this.failure ??= error as Error;
        }
        this.hasEnded = true;
        this.handOver();
        // Without a result, `begun` hasn't been called yet and `openRowStream` would wait forever.
        // A second call has no effect.
        begun();
    }

    private handOver(): void {
        if (this.block.length > 0) {
            this.waiting.push(this.block);
            this.block = [];
            this.blockSize = 0;
        }
        this.wake();
    }

    public add(row: Cell[]): Promise<void> | undefined {
        if (!this.isWanted) {
            return undefined;
        }
        for (const cell of row) {
            this.blockSize += cell === null ? 0 : cell.length;
        }
        // The size is checked after adding, so a block can exceed the limit by its last row.
        if (this.block.push(row) === rowsInBlock || this.blockSize > largestBlock) {
            this.handOver();
        }
        if (this.waiting.length >= mostWaiting) {
            this.rest ??= new Promise((resolve) => {
                this.goOn = resolve;
            });
        }
        return this.rest;
    }

    public end(): void {
        this.handOver();
    }

    public async next(): Promise<readonly Cell[][] | undefined> {
        while (this.waiting.length === 0 && !this.hasEnded) {
            await new Promise<void>((resolve) => {
                this.wake = resolve;
            });
        }
        const rows = this.waiting.shift();
        // Resumes at 7 waiting blocks, nine below the 16 that cause a pause, so the session
        // doesn't stop and start for each block.
        if (this.rest && this.waiting.length < mostWaiting / 2) {
            this.rest = undefined;
            this.goOn();
        }
        if (!rows && this.failure) {
            throw this.failure;
        }
        return rows;
    }

    public async stop(): Promise<void> {
        if (!this.hasEnded) {
            // Must come before `goOn`: rows that still arrive are then dropped instead of causing
            // another pause, which would keep `ended` from settling.
            this.isWanted = false;
            this.session.cancel();
            this.goOn();
            await this.ended;
        }
    }
}

/** Runs a query and returns its rows in blocks. The server sends a limited number of blocks in advance. */
export async function openRowStream(session: EngineSession, text: string): Promise<RowSource> {
    let stream: RowStream | undefined;
    await new Promise<void>((resolve) => {
        stream = new RowStream(session, text, resolve);
    });
    // If the query failed before it had a result, `next` throws the failure here, and the caller
    // gets no stream.
    if (stream!.columns.length === 0) {
        await stream!.next();
    }
    return stream!;
}
