import type { TransferBackend, TransferItem } from "../../transfers/transferItemSeams.ts";
import type { TableCopyOrder } from "../../transfers/transferManagerTypes.ts";
import type { TablePort } from "../tablePort.ts";
import { runCopyAttempt, type TableCopyFacts } from "./copyRun.ts";

/** Copies a table. The progress counts entities instead of bytes. */
export const createTableCopyBackend = (
    tablesOf: (account: string) => TablePort,
): TransferBackend<TableCopyOrder, TransferItem, TableCopyFacts> => ({
    atOnce: 1,
    async *plan({ from }) {
        // The number of entities is unknown until they have been read.
        yield [{ path: from.table, size: 0 }];
    },
    async run(order, _, { signal, facts, keep, progress }) {
        let told = 0;
        const tell = (done: number): void => {
            progress(done - told);
            told = done;
        };
        tell(facts?.done ?? 0);
        await runCopyAttempt(order, tablesOf, facts, signal, (now) => {
            keep(now);
            tell(now.done);
        });
        return "done";
    },
    // Entities that have arrived stay, like files.
    cleanUp: async () => {},
});
