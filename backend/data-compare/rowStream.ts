import { StatementError } from "../sessions/backendSession.ts";
import type { Cell, EngineSession, ResultColumn } from "../sessions/engineSession.ts";

/** Rows that come as they are asked for. */
export interface RowSource {
    columns: readonly ResultColumn[];
    /** The next rows; nothing behind the last ones. */
    next(): Promise<readonly Cell[][] | undefined>;
    /** Gives up the rest. Settles when the session can be asked something else. */
    stop(): Promise<void>;
}

const rowsInBlock = 500;
/** The server rests while so many blocks wait to be taken. */
const mostWaiting = 16;

/** Runs a query and gives its rows in blocks. The server sends the next ones meanwhile, but never many more. */
export async function openRowStream(session: EngineSession, text: string): Promise<RowSource> {
    const waiting: Cell[][][] = [];
    let block: Cell[][] = [];
    let hasEnded = false;
    let isWanted = true;
    let failure: Error | undefined;
    let rest: Promise<void> | undefined;
    let goOn = (): void => {};
    let wake = (): void => {};
    let settle = (): void => {};
    const ended = new Promise<void>((resolve) => {
        settle = resolve;
    });
    const handOver = (): void => {
        if (block.length > 0) {
            waiting.push(block);
            block = [];
        }
        wake();
    };

    const columns = await new Promise<readonly ResultColumn[]>((resolve, reject) => {
        const end = (problem?: Error): void => {
            failure ??= problem;
            hasEnded = true;
            handOver();
            settle();
            reject(failure ?? new Error("The query gives no rows."));
        };
        session
            .run(
                { text },
                {
                    result(given) {
                        resolve(given);
                        return {
                            add(row) {
                                if (!isWanted) {
                                    return undefined;
                                }
                                if (block.push(row) === rowsInBlock) {
                                    handOver();
                                }
                                if (waiting.length < mostWaiting) {
                                    return undefined;
                                }
                                rest ??= new Promise((resolve) => {
                                    goOn = resolve;
                                });
                                return rest;
                            },
                            end() {},
                        };
                    },
                    message(message) {
                        if (message.severity === "error") {
                            failure ??= new StatementError(message);
                        }
                    },
                    changed() {},
                },
            )
            .then((worked) => end(worked ? undefined : new Error("The query was stopped.")), end);
    });

    return {
        columns,
        async next() {
            while (waiting.length === 0 && !hasEnded) {
                await new Promise<void>((resolve) => {
                    wake = resolve;
                });
            }
            const rows = waiting.shift();
            if (rest && waiting.length < mostWaiting / 2) {
                rest = undefined;
                goOn();
            }
            if (!rows && failure) {
                throw failure;
            }
            return rows;
        },
        async stop() {
            if (!hasEnded) {
                isWanted = false;
                session.cancel();
                goOn();
                await ended;
            }
        },
    };
}
