import type { EngineId } from "../../language/engines.ts";
import { binaryValueSql } from "./binaryValueSql.ts";

export const MAX_BATCH_VALUES = 100;
/** In characters of SQL text. */
export const MAX_BATCH_BYTES = 16 * 1024 * 1024;

/**
 * Writes binary values as SQL expressions, in batches that a server accepts in one statement. A value that is too large for any batch gets
 * its own.
 */
export function* binaryBatchPlan(engine: EngineId, values: Iterable<Uint8Array>): Generator<string[], void> {
    let batch: string[] = [];
    let size = 0;
    for (const value of values) {
        const sql = binaryValueSql(engine, value);
        if (batch.length > 0 && (batch.length === MAX_BATCH_VALUES || size + sql.length > MAX_BATCH_BYTES)) {
            yield batch;
            batch = [];
            size = 0;
        }
        batch.push(sql);
        size += sql.length;
    }
    if (batch.length > 0) {
        yield batch;
    }
}
