// Everything that relies on the internals of the SQLite driver.
import type { StatementSyncInstance } from "@photostructure/sqlite";

/** The statement of each iterator. */
const statements = new WeakMap<object, StatementSyncInstance>();

/**
 * Runs a statement and returns its rows one by one. The driver's own iterator doesn't keep a reference to its statement: once that is
 * garbage-collected, the next row would be read from freed memory.
 */
export function iterateRows<Row>(
    statement: StatementSyncInstance,
    ...parameters: Parameters<StatementSyncInstance["iterate"]>
): IterableIterator<Row> {
    const rows = statement.iterate(...parameters);
    statements.set(rows, statement);
    return rows as IterableIterator<Row>;
}
