import { createTurns } from "../../desktop/turns.ts";
import type { Target } from "../connections/savedConnection.ts";
import { openExactSession } from "../exactSession.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { comparePair, type ComparedSide } from "./comparePair.ts";
import type { ComparedPair, CompareOptions, CompareProgress, PairOutcome } from "./compareTypes.ts";
import type { SideName } from "./mergeRows.ts";

export interface CompareOrder {
    targets: Record<SideName, Target>;
    pairs: { pair: ComparedPair; file: string }[];
    options: CompareOptions;
}

/** How far it is, and what became of each pair as soon as that is known. */
export type CompareReport = CompareProgress | { pair: number; outcome: PairOutcome };

/**
 * While the rows of one pair are read, so many others are prepared in sessions of their own, itself counted: a distant server takes a
 * second for the questions about a table.
 */
const mostPrepared = 4;
/** The user is told no more often (ms). */
const tellEvery = 100;

export default job(async ({ targets, pairs, options }: CompareOrder, send: (report: CompareReport) => Promise<void>, signal) => {
    watchParent();
    const open = async (side: SideName): Promise<ComparedSide> => {
        const { connection, ...target } = targets[side];
        // Nothing that a query calls can change either of them.
        const session = await openExactSession({ ...target, connection: { ...connection, readOnly: true } }, () => {});
        signal.addEventListener("abort", () => session.cancel());
        return { engine: connection.engine, session };
    };
    let toldAt = 0;
    const turns = createTurns();
    const left = pairs.entries();
    const compareSome = async (_: unknown, lane: number): Promise<void> => {
        const sessions = await Promise.all([open("target"), open("source")]).catch((error: unknown) => {
            // A server may have no room for more sessions than the first ones.
            if (lane > 0) {
                return undefined;
            }
            throw error;
        });
        if (!sessions) {
            return;
        }
        const [target, source] = sessions;
        for (const [at, { pair, file }] of left) {
            const met = async (rows: Record<SideName, number>): Promise<void> => {
                signal.throwIfAborted();
                if (Date.now() - toldAt > tellEvery) {
                    toldAt = Date.now();
                    await send({ pair: at, ...rows });
                }
            };
            const outcome = await comparePair({ target, source }, pair, options, file, met, (read) => turns.take("", read)).catch(
                (error: Error): PairOutcome => ({ failure: error.message }),
            );
            signal.throwIfAborted();
            await send({ pair: at, outcome });
        }
        await Promise.all([target.session.close(), source.session.close()]);
    };
    await Promise.all(Array.from({ length: Math.min(pairs.length, mostPrepared) }, compareSome));
});
