import type { TableCopyOrder } from "../../transfers/transferManagerTypes.ts";
import { createEntityBatchWriter } from "../import/batchWriter.ts";
import type { TablePort } from "../tablePort.ts";

export interface TableCopyFacts {
    /** Where the next page begins. */
    next?: string;
    /** The number of entities that have been processed. */
    done: number;
}

const pageSize = 1000;

/** Whether a table with this name exists. */
export async function isTableThere(tables: TablePort, table: string, signal: AbortSignal): Promise<boolean> {
    try {
        await tables.page(table, "", undefined, 1, signal);
        return true;
    } catch (error) {
        if ((error as { statusCode?: number }).statusCode === 404) {
            return false;
        }
        throw error;
    }
}

/** Copies a table's entities with their types, continuing where an earlier attempt ended. Calls `note` after each page. */
export async function runCopyAttempt(
    { from, to, ifThere }: TableCopyOrder,
    tablesOf: (account: string) => TablePort,
    facts: TableCopyFacts | undefined,
    signal: AbortSignal,
    note: (facts: TableCopyFacts) => void,
): Promise<void> {
    const [source, target] = [tablesOf(from.account), tablesOf(to.account)];
    if (!facts && !(await isTableThere(target, to.table, signal))) {
        await target.create(to.table);
    }
    const writer = createEntityBatchWriter(target, to.table, ifThere === "replace" ? "replace" : "keep", signal);
    let { next, done } = facts ?? { done: 0 };
    do {
        signal.throwIfAborted();
        const page = await source.page(from.table, "", next, pageSize, signal);
        await writer.write(page.entities);
        next = page.next;
        done += page.entities.length;
        note({ next, done });
    } while (next !== undefined);
}
