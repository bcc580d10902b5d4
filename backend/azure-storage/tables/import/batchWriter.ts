/*
 * Writes the entities of an import into a table in batches, with several partitions in parallel.
 * `write` groups the entities by partition and puts the groups into a queue, from which a fixed
 * number of workers take one group after another. Within a group, the batches run strictly in
 * turn, so the order of the file is kept there but not across partitions. The counts of entities
 * that were left alone are added up along the way.
 */
import { setMaxListeners } from "node:events";
import type { Entity, EntityKey, EntityWrite, TablePort } from "../tablePort.ts";
import { batchesOf } from "../tableWrites.ts";
import { WriteRefusal } from "../writeRefusal.ts";

/** The number of partitions that are written in parallel. */
const partitionsAtOnce = 8;

interface NewEntity extends EntityKey {
    values: Entity["values"];
    /** The line in the imported file, if there is one. */
    line?: number;
}

export interface EntityBatchWriter {
    /** Writes entities, in order within each partition. Returns how many already existed and were left unchanged. */
    write(entities: readonly NewEntity[]): Promise<number>;
}

export function createEntityBatchWriter(
    tables: Pick<TablePort, "write" | "look">,
    table: string,
    existing: "keep" | "replace",
    signal: AbortSignal,
): EntityBatchWriter {
    // Each running request adds a listener.
    setMaxListeners(0, signal);
    // Carries the line through to `writeBatch`, which needs it only for the error message.
    type Write = EntityWrite & Pick<NewEntity, "line">;

    async function missingOf(batch: readonly Write[]): Promise<Write[]> {
        const there = await Promise.all(batch.map((write) => tables.look(table, write, signal)));
        return batch.filter((_, at) => !there[at]);
    }

    async function writeBatch(batch: readonly Write[]): Promise<number> {
        if (batch.length === 0) {
            return 0;
        }
        signal.throwIfAborted();
        try {
            await tables.write(table, batch, signal);
            return 0;
        } catch (error) {
            if (!(error instanceof WriteRefusal)) {
                throw error;
            }
            // A transaction is applied completely or not at all, so one existing entity blocks the
            // whole batch. With "keep", the existing ones are looked up and left out, and the rest
            // is tried again. If 3 of 100 exist, this returns 3 plus the result for the other 97.
            // Each repetition has a smaller batch, so it ends; if none exists, the conflict is
            // reported as an error.
            const missing = existing === "keep" && error.category === "conflict" ? await missingOf(batch) : batch;
            if (missing.length < batch.length) {
                return batch.length - missing.length + (await writeBatch(missing));
            }
            const { line, partition, row } = batch[error.at ?? 0]!;
            const place = line === undefined ? `${partition}, ${row}` : `${error.at === undefined ? "From line" : "Line"} ${line}`;
            throw new Error(`${place}: ${error.message}`, { cause: error });
        }
    }

    async function writePartition(entities: readonly NewEntity[]): Promise<number> {
        const writes = entities.map((entity): Write => ({ ...entity, does: existing === "keep" ? "add" : "put" }));
        let kept = 0;
        for (const batch of batchesOf(writes)) {
            kept += await writeBatch(batch);
        }
        return kept;
    }

    return {
        async write(entities) {
            const partitions = new Map<string, NewEntity[]>();
            for (const entity of entities) {
                const others = partitions.get(entity.partition);
                if (others) {
                    others.push(entity);
                } else {
                    partitions.set(entity.partition, [entity]);
                }
            }
            const waiting = [...partitions.values()];
            const kept: number[] = [];
            const work = async (): Promise<void> => {
                // `shift` runs without an await in between, so no two workers can get the same
                // partition.
                for (let next = waiting.shift(); next; next = waiting.shift()) {
                    kept.push(await writePartition(next));
                }
            };
            // Waits for all workers even if one fails, so that no request is still running when
            // the error reaches the caller. The other workers go on with the queue until then.
            const all = await Promise.allSettled(Array.from({ length: partitionsAtOnce }, work));
            const failed = all.find((one) => one.status === "rejected");
            if (failed) {
                throw failed.reason;
            }
            return kept.reduce((sum, count) => sum + count, 0);
        },
    };
}
