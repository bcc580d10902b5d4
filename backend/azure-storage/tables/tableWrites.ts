import { serviceError } from "../serviceErrors.ts";
import type { NamedWrite } from "./requests.ts";
import type { Entity, EntityWrite, TablePort } from "./tablePort.ts";
import { WriteRefusal } from "./writeRefusal.ts";

/** The service takes no more at once, and only of one partition. */
const batchEntities = 100;
/** In UTF-16 units: the service takes 4 MB, and a letter may need four bytes. */
const batchLength = 1_000_000;
/** For names, types and whatever stands around the values. */
const aroundEntity = 500;
const aroundValue = 50;
const readAtOnce = 10;

export interface WrittenEntities {
    /** With their new etags, "" for those that are gone. */
    saved: { name: string; etag: string }[];
    /** Others have changed these meanwhile, or deleted them. */
    conflicts: { name: string; now: Entity | null }[];
    refused: { name: string; why: string }[];
    /** Why the rest wasn't tried any more. */
    ended?: string;
}

function lengthOf(write: EntityWrite): number {
    const values = "values" in write ? Object.entries(write.values) : [];
    return values.reduce((sum, [name, { text }]) => sum + name.length + text.length + aroundValue, aroundEntity);
}

/** What goes to the service at once, in the order of what was given as far as partitions allow. */
export function batchesOf<Write extends EntityWrite>(writes: readonly Write[]): Write[][] {
    const latest = new Map<string, { batch: Write[]; length: number }>();
    const batches: Write[][] = [];
    for (const write of writes) {
        const length = lengthOf(write);
        const last = latest.get(write.partition);
        if (last && last.batch.length < batchEntities && last.length + length <= batchLength) {
            last.batch.push(write);
            last.length += length;
        } else {
            const batch = [write];
            batches.push(batch);
            latest.set(write.partition, { batch, length });
        }
    }
    return batches;
}

async function conflictsIn(
    tables: TablePort,
    table: string,
    writes: readonly NamedWrite[],
    signal: AbortSignal,
): Promise<WrittenEntities["conflicts"]> {
    const conflicts: WrittenEntities["conflicts"] = [];
    const known = writes.flatMap((write) => ("etag" in write ? write : []));
    for (let at = 0; at < known.length; at += readAtOnce) {
        const some = known.slice(at, at + readAtOnce);
        const now = await Promise.all(some.map((write) => tables.look(table, write, signal)));
        conflicts.push(...some.flatMap(({ name, etag }, one) => (now[one]?.etag === etag ? [] : { name, now: now[one] ?? null })));
    }
    return conflicts;
}

/** The service takes values away only from an entity that is written whole. */
async function wholeWrite(tables: TablePort, table: string, write: NamedWrite, signal: AbortSignal): Promise<EntityWrite> {
    if (write.does !== "change" || !write.without?.length) {
        return write;
    }
    const now = await tables.look(table, write, signal);
    const kept = Object.entries(now?.values ?? {}).filter(([name]) => !write.without!.includes(name));
    // If it's another one by now, the etag has it refused.
    return { ...write, does: "replace", values: { ...Object.fromEntries(kept), ...write.values } };
}

/** Writes entities in batches, each of which happens as a whole or not at all. What fails doesn't keep other batches back. */
export async function executeTableWrites(
    tables: TablePort,
    table: string,
    writes: readonly NamedWrite[],
    signal: AbortSignal,
    onProgress: (tried: number) => Promise<void>,
): Promise<WrittenEntities> {
    const written: WrittenEntities = { saved: [], conflicts: [], refused: [] };
    let tried = 0;
    for (const batch of batchesOf(writes)) {
        try {
            signal.throwIfAborted();
            const whole = await Promise.all(batch.map((write) => wholeWrite(tables, table, write, signal)));
            const etags = await tables.write(table, whole, signal);
            written.saved.push(...batch.map(({ name }, at) => ({ name, etag: etags[at]! })));
        } catch (error) {
            if (!(error instanceof WriteRefusal)) {
                return { ...written, ended: signal.aborted ? "This was cancelled." : (serviceError(error) as Error).message };
            }
            const conflicts = error.category === "conflict" ? await conflictsIn(tables, table, batch, signal) : [];
            written.conflicts.push(...conflicts);
            if (conflicts.length === 0) {
                const named = error.at === undefined ? batch : [batch[error.at]!];
                written.refused.push(...named.map(({ name }) => ({ name, why: error.message })));
            }
        }
        tried += batch.length;
        await onProgress(tried);
    }
    return written;
}
