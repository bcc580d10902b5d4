import { StatementError } from "../../sessions/backendSession.ts";
import type { EngineSession, Sink, Statement } from "../../sessions/engineSession.ts";

/** In bytes. Sending a message for each row would cost more than the rows themselves. */
const lot = 64 * 1024;
/** In bytes. More may not wait for the slower server, apart from a single long row. */
const mostWaiting = 64 * lot;

/** In bytes. The end marker of the binary format arrives like another row. */
const endOfBytes = 2;

const nothing = (): void => {};

const lineEnd = Buffer.from("\n");

async function runWhole(session: EngineSession, statement: Statement, sink: Partial<Sink>): Promise<void> {
    let failure: Error | undefined;
    const worked = await session.run(statement, {
        result: () => ({ add: () => undefined, end() {} }),
        message(message) {
            if (message.severity === "error") {
                failure ??= new StatementError(message);
            }
        },
        changed() {},
        ...sink,
    });
    if (!worked) {
        throw failure ?? new Error("The server ended the session.");
    }
}

/** Streams the output of one COPY into another. `told` receives the number of rows sent. */
export async function copyStream(
    from: EngineSession,
    copyOut: string,
    to: EngineSession,
    copyIn: string,
    told: (rows: number) => Promise<void>,
): Promise<void> {
    const waiting: Buffer[] = [];
    /** In bytes. */
    let held = 0;
    let parts: Uint8Array[] = [];
    let size = 0;
    let rows = 0;
    let hasEnded = false;
    let isWanted = true;
    let failure: Error | undefined;
    let wake = nothing;
    /** Set while the first server is paused. */
    let rest: Promise<void> | undefined;
    let goOn = nothing;

    const handOver = (): void => {
        if (size > 0) {
            waiting.push(Buffer.concat(parts, size));
            held += size;
            [parts, size] = [[], 0];
        }
        wake();
    };
    const add = ([value]: (string | Uint8Array | null)[]): Promise<void> | undefined => {
        if (!isWanted) {
            return undefined;
        }
        const bytes = typeof value === "string" ? Buffer.from(value) : value!;
        parts.push(bytes);
        size += bytes.length;
        if (typeof value === "string") {
            parts.push(lineEnd);
            size++;
        }
        if (typeof value === "string" || bytes.length > endOfBytes) {
            rows++;
        }
        if (size >= lot) {
            handOver();
        }
        if (held >= mostWaiting) {
            rest ??= new Promise((resolve) => {
                goOn = resolve;
            });
        }
        return rest;
    };
    const reading = runWhole(from, { text: copyOut }, { result: () => ({ add, end() {} }) })
        .catch((error: Error) => {
            failure = error;
        })
        .finally(() => {
            hasEnded = true;
            handOver();
        });

    async function* arriving(): AsyncGenerator<Uint8Array> {
        while (true) {
            const next = waiting.shift();
            if (next) {
                held -= next.length;
                if (rest && held < mostWaiting / 2) {
                    rest = undefined;
                    goOn();
                }
                yield next;
                await told(rows);
            } else if (hasEnded) {
                if (failure) {
                    throw failure;
                }
                return;
            } else {
                await new Promise<void>((resolve) => {
                    wake = resolve;
                });
            }
        }
    }

    try {
        await runWhole(to, { text: copyIn, rows: arriving() }, {});
    } catch (error) {
        // The second server only repeats the first one's failure, and a read that is no longer needed ends with an error, too. Neither is
        // the real cause.
        const cause = failure ?? error;
        isWanted = false;
        if (!hasEnded) {
            from.cancel();
            goOn();
        }
        await reading;
        throw cause;
    }
    await reading;
}
