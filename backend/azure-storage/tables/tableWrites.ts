import { isDeepStrictEqual } from "node:util";
import { serviceError } from "../serviceErrors.ts";
import type { NamedWrite } from "./requests.ts";
import type { Entity, EntityWrite, TablePort } from "./tablePort.ts";
import { WriteRefusal } from "./writeRefusal.ts";

/** The service accepts no more at once, and only from one partition. */
const batchEntities = 100;
/** In UTF-16 units. The service accepts 4 MB, and a character may need four bytes. */
const batchLength = 1_000_000;
/** An estimate for names, types and the syntax around the values. */
const aroundEntity = 500;
const aroundValue = 50;
const readAtOnce = 10;

export interface WrittenEntities {
    /** The entities that were written, with their new etags. Deleted ones have "". */
    saved: { name: string; etag: string }[];
    /** The entities that others have changed or deleted in the meantime. */
    conflicts: { name: string; now: Entity | null }[];
    refused: { name: string; why: string }[];
    /** Why the remaining entities weren't tried. */
    ended?: string;
}

function lengthOf(write: EntityWrite): number {
    const values = "values" in write ? Object.entries(write.values) : [];
    return values.reduce((sum, [name, { text }]) => sum + name.length + text.length + aroundValue, aroundEntity);
}

/**
 * Divides writes into batches that the service accepts, in the given order as far as partitions allow. No batch contains an entity twice.
 */
export function batchesOf<Write extends EntityWrite>(writes: readonly Write[]): Write[][] {
    const latest = new Map<string, { batch: Write[]; length: number; rows: Set<string> }>();
    const batches: Write[][] = [];
    for (const write of writes) {
        const length = lengthOf(write);
        const last = latest.get(write.partition);
        if (last && last.batch.length < batchEntities && last.length + length <= batchLength && !last.rows.has(write.row)) {
            last.batch.push(write);
            last.length += length;
            last.rows.add(write.row);
        } else {
            const batch = [write];
            batches.push(batch);
            latest.set(write.partition, { batch, length, rows: new Set([write.row]) });
        }
    }
    return batches;
}

/** `gone` is the name of a deleted entity whose keys the new one uses. */
type JoinedWrite = NamedWrite & { gone?: string };

const keyOf = ({ partition, row }: EntityWrite): string => JSON.stringify([partition, row]);

/**
 * Joins the deletion of an entity and the creation of another one with the same keys into a single write, so that both happen or neither
 * does.
 */
function joined(writes: readonly NamedWrite[]): JoinedWrite[] {
    const deleted = new Map(writes.flatMap((write) => (write.does === "delete" ? [[keyOf(write), write]] : [])));
    const gone = new Set<NamedWrite>();
    const others = writes.map((write): JoinedWrite => {
        const before = write.does === "add" ? deleted.get(keyOf(write)) : undefined;
        if (write.does !== "add" || !before) {
            return write;
        }
        gone.add(before);
        return { ...write, does: "replace", etag: before.etag, gone: before.name };
    });
    return others.filter((write) => !gone.has(write));
}

/** Whether an entity already is in the state that a write should produce. */
function isDone(write: NamedWrite, now: Entity | undefined): boolean {
    if (write.does === "delete" || !now) {
        return write.does === "delete" && !now;
    }
    return write.does === "change"
        ? Object.entries(write.values).every(([name, value]) => isDeepStrictEqual(now.values[name], value))
              && !write.without?.some((name) => name in now.values)
        : isDeepStrictEqual(now.values, write.values);
}

/** Reads the current entities of a batch, in its order. */
async function lookAt(
    tables: TablePort,
    table: string,
    writes: readonly NamedWrite[],
    signal: AbortSignal,
): Promise<(Entity | undefined)[]> {
    const now: (Entity | undefined)[] = [];
    for (let at = 0; at < writes.length; at += readAtOnce) {
        now.push(...(await Promise.all(writes.slice(at, at + readAtOnce).map((write) => tables.look(table, write, signal)))));
    }
    return now;
}

/** The service can only remove values by replacing the complete entity. */
async function wholeWrite(tables: TablePort, table: string, write: NamedWrite, signal: AbortSignal): Promise<EntityWrite> {
    if (write.does !== "change" || !write.without?.length) {
        return write;
    }
    const now = await tables.look(table, write, signal);
    const kept = Object.entries(now?.values ?? {}).filter(([name]) => !write.without!.includes(name));
    // If the entity has changed since it was read here, the service refuses because of the etag.
    return { ...write, does: "replace", values: { ...Object.fromEntries(kept), ...write.values } };
}

/** Writes entities in batches, each completely or not at all. A failed batch doesn't stop the others. */
export async function executeTableWrites(
    tables: TablePort,
    table: string,
    writes: readonly NamedWrite[],
    signal: AbortSignal,
    onProgress: (tried: number) => Promise<void>,
): Promise<WrittenEntities> {
    const written: WrittenEntities = { saved: [], conflicts: [], refused: [] };
    const save = (batch: readonly JoinedWrite[], etags: readonly string[]): void => {
        for (const [at, { name, gone }] of batch.entries()) {
            written.saved.push(...(gone === undefined ? [] : [{ name: gone, etag: "" }]), { name, etag: etags[at]! });
        }
    };
    let tried = 0;
    for (const batch of batchesOf(joined(writes))) {
        try {
            signal.throwIfAborted();
            const whole = await Promise.all(batch.map((write) => wholeWrite(tables, table, write, signal)));
            save(batch, await tables.write(table, whole, signal));
        } catch (error) {
            if (!(error instanceof WriteRefusal)) {
                return { ...written, ended: signal.aborted ? "This was cancelled." : (serviceError(error) as Error).message };
            }
            const now = error.category === "conflict" ? await lookAt(tables, table, batch, signal) : [];
            if (now.length > 0 && batch.every((write, at) => isDone(write, now[at]))) {
                // The batch had been written, but the answer was lost, and the client sent it again.
                save(
                    batch,
                    now.map((entity) => entity?.etag ?? ""),
                );
            } else {
                const conflicts = batch.flatMap((write, at) =>
                    now.length > 0 && "etag" in write && now[at]?.etag !== write.etag
                        ? { name: write.gone ?? write.name, now: now[at] ?? null }
                        : [],
                );
                written.conflicts.push(...conflicts);
                if (conflicts.length === 0) {
                    const named = error.at === undefined ? batch : [batch[error.at]!];
                    written.refused.push(...named.map(({ name }) => ({ name, why: error.message })));
                }
            }
        }
        tried += batch.length;
        await onProgress(tried);
    }
    return written;
}
