import { createTurns } from "../../desktop/turns.ts";
import type { Target } from "../connections/savedConnection.ts";
import { openExactSession } from "../exactSession.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import type { EngineSession } from "../sessions/engineSession.ts";
import { comparePair, type ComparedSide } from "./comparePair.ts";
import type { ComparedPair, CompareOptions, CompareProgress, PairOutcome } from "./compareTypes.ts";
import type { SideName } from "./mergeRows.ts";

export interface CompareOrder {
    targets: Record<SideName, Target>;
    pairs: { pair: ComparedPair; file: string }[];
    options: CompareOptions;
}

/** The progress of a pair, and its outcome as soon as that is known. */
export type CompareReport = CompareProgress | { pair: number; outcome: PairOutcome };

/**
 * The number of pairs that are prepared or read at a time, each in its own sessions. Only one pair's rows are read at once, but queries
 * about a table take a second on a distant server.
 */
const mostPrepared = 4;
/** In milliseconds. Progress is reported no more often than this. */
const tellEvery = 100;

/** A side whose session may end while it waits for its turn, since servers and firewalls close idle sessions. */
interface OpenedSide extends ComparedSide {
    isLost: () => boolean;
}

export default job(async ({ targets, pairs, options }: CompareOrder, send: (report: CompareReport) => Promise<void>, signal) => {
    watchParent();
    const sessions: EngineSession[] = [];
    signal.addEventListener("abort", () => sessions.forEach((session) => session.cancel()));
    const open = async (side: SideName): Promise<OpenedSide> => {
        const { connection, ...target } = targets[side];
        let isLost = false;
        // Read-only, so that nothing that a query calls can change the data.
        const session = await openExactSession({ ...target, connection: { ...connection, readOnly: true } }, () => {
            isLost = true;
        });
        sessions.push(session);
        return { engine: connection.engine, session, isLost: () => isLost };
    };
    const openBoth = async (): Promise<Record<SideName, OpenedSide>> => {
        const opening = [open("target"), open("source")] as const;
        try {
            const [target, source] = await Promise.all(opening);
            return { target, source };
        } catch (error) {
            // The sessions of other pairs may need the connection.
            opening.forEach((side) => void side.then(({ session }) => session.close()).catch(() => {}));
            throw error;
        }
    };
    let toldAt = 0;
    const turns = createTurns();
    const left = pairs.entries();
    /** Ends early if its sessions can't be opened, and leaves the pairs to the other loops. */
    const compareSome = async (): Promise<void> => {
        const sides = await openBoth();
        const reopenLost = async (): Promise<void> => {
            for (const side of ["target", "source"] as const) {
                if (sides[side].isLost()) {
                    sides[side] = await open(side);
                }
            }
        };
        for (const [at, { pair, file }] of left) {
            const met = async (rows: Record<SideName, number>): Promise<void> => {
                signal.throwIfAborted();
                if (Date.now() - toldAt > tellEvery) {
                    toldAt = Date.now();
                    await send({ pair: at, ...rows });
                }
            };
            const inTurn = <Rows>(read: () => Promise<Rows>): Promise<Rows> =>
                turns.take("", async () => {
                    await reopenLost();
                    return read();
                });
            const outcome = await comparePair(sides, pair, options, file, met, inTurn).catch((error: Error): PairOutcome => ({
                failure: error.message,
            }));
            signal.throwIfAborted();
            await send({ pair: at, outcome });
            await reopenLost();
        }
        await Promise.all([sides.target.session.close(), sides.source.session.close()]);
    };
    const ended = await Promise.allSettled(Array.from({ length: Math.min(pairs.length, mostPrepared) }, compareSome));
    signal.throwIfAborted();
    const failure = ended.find((lane) => lane.status === "rejected")?.reason as Error | undefined;
    const unread = [...left];
    if (failure && unread.length === pairs.length) {
        throw failure;
    }
    for (const [at] of unread) {
        await send({ pair: at, outcome: { failure: failure!.message } });
    }
});
