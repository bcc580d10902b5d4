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
    const [target, source] = await Promise.all([open("target"), open("source")]);
    let toldAt = 0;
    for (const [at, { pair, file }] of pairs.entries()) {
        const outcome = await comparePair({ target, source }, pair, options, file, async (rows) => {
            signal.throwIfAborted();
            if (Date.now() - toldAt > tellEvery) {
                toldAt = Date.now();
                await send({ pair: at, ...rows });
            }
        }).catch((error: Error): PairOutcome => ({ failure: error.message }));
        signal.throwIfAborted();
        await send({ pair: at, outcome });
    }
    await Promise.all([target.session.close(), source.session.close()]);
});
