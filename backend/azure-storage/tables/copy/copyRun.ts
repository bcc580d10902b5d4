import type { ItemOutcome } from "../../transfers/transferItemSeams.ts";
import type { IfThere, TableCopyOrder } from "../../transfers/transferManagerTypes.ts";
import { createEntityBatchWriter } from "../import/batchWriter.ts";
import type { TablePort } from "../tablePort.ts";

export interface TableCopyFacts {
    /** Where the next page begins. */
    next?: string;
    /** The number of entities that have been processed. */
    done: number;
    /** What was decided about existing entities with the same keys. */
    existing?: "keep" | "replace";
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

/**
 * Copies a table's entities with their types, continuing where an earlier attempt ended. Calls `note` after each page. With "ask", nothing is
 * copied into an existing table.
 */
export async function runCopyAttempt(
    { from, to }: TableCopyOrder,
    ifThere: IfThere,
    tablesOf: (account: string) => TablePort,
    facts: TableCopyFacts | undefined,
    signal: AbortSignal,
    note: (facts: TableCopyFacts) => void,
): Promise<Extract<ItemOutcome, "done" | "there">> {
    const [source, target] = [tablesOf(from.account), tablesOf(to.account)];
    const existing = facts?.existing ?? (ifThere === "replace" ? "replace" : "keep");
    if (!facts) {
        if (!(await isTableThere(target, to.table, signal))) {
            await target.create(to.table);
        } else if (ifThere === "ask") {
            return "there";
        }
        note({ done: 0, existing });
    }
    const writer = createEntityBatchWriter(target, to.table, existing, signal);
    let { next, done } = facts ?? { done: 0 };
    do {
        signal.throwIfAborted();
        const page = await source.page(from.table, "", next, pageSize, signal);
        await writer.write(page.entities);
        next = page.next;
        done += page.entities.length;
        note({ next, done, existing });
    } while (next !== undefined);
    return "done";
}
