// What relies on the inner workings of SQLite's driver.
import type { StatementSyncInstance } from "@photostructure/sqlite";

/** By the rows that are read from them. */
const statements = new WeakMap<object, StatementSyncInstance>();

/**
 * Runs a statement and gives its rows one by one. The driver's own iterator doesn't hold its statement: once that is collected as
 * garbage, the next row is read from freed memory.
 */
export function iterateRows<Row>(
    statement: StatementSyncInstance,
    ...parameters: Parameters<StatementSyncInstance["iterate"]>
): IterableIterator<Row> {
    const rows = statement.iterate(...parameters);
    statements.set(rows, statement);
    return rows as IterableIterator<Row>;
}
