/*
 * Saves the changed rows of a table and sorts the answer into saved, conflicting and refused
 * entities. saveEntities leads to saveOnce, which plans the writes and sends them, and takeWritten
 * then brings the etags, the loaded entities and the open changes up to date. What went wrong is
 * kept per model in outcomes until the next answer replaces it or undoAll removes it. Each
 * conflict can be settled on its own, by keepTheirs or keepMine.
 */
import type { NamedWrite } from "../../../backend/azure-storage/tables/requests.ts";
import type { Entity } from "../../../backend/azure-storage/tables/tablePort.ts";
import type { WrittenEntities } from "../../../backend/azure-storage/tables/tableWrites.ts";
import { mayUndo } from "../../grid/editing.ts";
import type { RowChange, SavedRow } from "../../grid/rowChanges.ts";
import { save, settleRows } from "../../grid/saves.ts";
import { counted } from "../../pieces/shownTimes.ts";
import { tell } from "../../pieces/toasts.tsx";
import { until } from "../../tables/tableRequests.ts";
import type { EntityModel } from "./entityModel.ts";
import { entitiesCounted, entityRequests } from "./entityRequests.ts";
import { planWrite, writtenEntity } from "./entityWrites.ts";

interface Outcome {
    /** The current versions of entities that others have changed, by row name. Null if they were deleted. */
    conflicts: ReadonlyMap<string, Entity | null>;
    /** Why the service rejected an entity, and the change that it rejected. */
    refusals: ReadonlyMap<string, { why: string; change: RowChange | undefined }>;
}

/**
 * One shared object, so that conflictsIn returns the same map each time for a model without an
 * outcome.
 */
const nothing: Outcome = { conflicts: new Map(), refusals: new Map() };
/**
 * Keyed weakly, so an outcome disappears together with its model when the tab is closed.
 */
const outcomes = new WeakMap<EntityModel, Outcome>();

export const conflictsIn = (model: EntityModel): Outcome["conflicts"] => (outcomes.get(model) ?? nothing).conflicts;

/** Undefined once the user has changed the entity again. */
export function refusalOf(model: EntityModel, name: string): string | undefined {
    const refusal = outcomes.get(model)?.refusals.get(name);
    // Compares the change object itself, not its contents. The reason is shown as long as the row
    // still holds the very change that was sent.
    return refusal?.change === model.changes.rows.get(name) ? refusal?.why : undefined;
}

/** `now` is undefined if only the written values are known. */
function savedRow({ entities }: EntityModel, name: string, { key, values }: RowChange, now: Entity | undefined): SavedRow {
    // With a known entity the row takes its name and keys from it, which matters for a new row
    // whose name may differ once it is saved. Otherwise the typed values have to do, and all other
    // cells are null.
    return now
        ? { name: entities.nameOf(now), key: [entities.cell(now, 0), entities.cell(now, 1)], value: (column) => entities.cell(now, column) }
        : { name, key, value: (column) => values.get(column) ?? null };
}

/**
 * Applies the service's answer to the model. The rows must be the ones that were sent, as the user
 * may have gone on typing since. True only if every write was saved.
 */
function takeWritten(
    model: EntityModel,
    writes: readonly NamedWrite[],
    rows: ReadonlyMap<string, RowChange>,
    written: WrittenEntities,
): boolean {
    const { saved, conflicts, refused, ended } = written;
    outcomes.set(model, {
        conflicts: new Map(conflicts.map(({ name, now }) => [name, now])),
        refusals: new Map(refused.map(({ name, why }) => [name, { why, change: rows.get(name) }])),
    });
    const etags = new Map(saved.map(({ name, etag }) => [name, etag]));
    // Both maps use null for a deleted entity but differ in their keys: done uses the name after
    // saving, for the loaded entities, while settled uses the name under which the row was sent.
    const done = new Map<string, Entity | null>();
    const settled = new Map<string, SavedRow | null>();
    for (const write of writes.filter(({ name }) => etags.has(name))) {
        const { name } = write;
        // Reads the entity as it was before the write, so this has to happen before put replaces
        // it below.
        const now = writtenEntity(write, etags.get(name)!, model.entities.entityNamed(name));
        const row = now === null ? null : savedRow(model, name, rows.get(name)!, now);
        settled.set(name, row);
        // For a change to an entity that isn't loaded, the full values are unknown. Its row is
        // settled, but nothing is put among the entities.
        if (now !== undefined) {
            done.set(row?.name ?? name, now);
        }
    }
    // The new etags are stored under the names after saving, so that a further change to the same
    // row applies to the version just written. Deleted rows need none.
    const versions = [...settled].flatMap(([name, row]): [string, string][] => (row ? [[row.name, etags.get(name)!]] : []));
    model.etags = new Map([...model.etags, ...versions]);
    const deleted = new Set([...done].flatMap(([name, now]) => (now ? [] : name)));
    model.withoutRows(deleted, () => model.entities.put(done));
    settleRows(model, rows, settled);
    model.takeRows();
    if (saved.length > 0) {
        tell(`${entitiesCounted(saved.length)} saved.`);
    }
    // What is left was neither saved nor blamed: with 10 writes, 6 saved, 1 conflict and 1
    // refusal, 2 others remain. They stay unsaved changes. If the save ended early, that message
    // takes precedence over this count.
    const others = writes.length - saved.length - conflicts.length - refused.length;
    if (ended !== undefined) {
        model.problem = ended;
    } else if (others > 0) {
        model.problem = `${counted(others, "other entity", "other entities")} ${others === 1 ? "wasn't" : "weren't"} saved, since the service writes a partition's entities together. Solve the problems below, then save again.`;
    }
    return saved.length === writes.length;
}

async function saveOnce(model: EntityModel, send: () => EntityModel["changes"]["rows"]): Promise<boolean> {
    model.entities.isSaving = true;
    const isSaved = await model.work(
        "Saving",
        async (signal, say) => {
            // The same map goes to planWrite and later to takeWritten, so that refusals and
            // settled rows refer to exactly what was sent.
            const rows = send();
            const planned = [...rows].map(([name, change]) => planWrite(model, name, change));
            const writes = planned
                .flatMap((plan) => ("write" in plan ? plan.write : []))
                // Deletions come first, since a new entity may reuse their keys.
                .toSorted((one, other) => Number(other.does === "delete") - Number(one.does === "delete"));
            // Plans with a problem were dropped from the writes, so a shorter list reveals them. A
            // single one stops the whole save before anything is sent: with 8 rows and 2 problems,
            // none of the 6 others is written.
            if (writes.length < planned.length) {
                throw new Error(
                    `${entitiesCounted(planned.length - writes.length)} can't be written as typed. Nothing was saved: see below.`,
                );
            }
            // Having nothing to save counts as success, without a request.
            if (writes.length === 0) {
                return true;
            }
            say(`Saving ${entitiesCounted(writes.length)}`);
            const request = entityRequests
                .write(model.address, writes)
                .onPart((tried) => say(`Saving ${tried.toLocaleString("en")} of ${entitiesCounted(writes.length)}`));
            // If the cancellation came too late, the changes have been saved and are treated as such.
            return takeWritten(model, writes, rows, await until(signal, request));
        },
        "saves",
    );
    model.entities.isSaving = false;
    // Anything other than true, such as the result of work that didn't finish, counts as not
    // saved.
    return isSaved === true;
}

/** Saves all changes, including the cell being edited. */
export const saveEntities = (model: EntityModel): Promise<boolean> => save(model, (send) => saveOnce(model, send));

/**
 * Removes one conflict and shows the given version of the entity; null removes its row. The model
 * must have an outcome, which holds for any conflict that came from conflictsIn.
 */
function settle(model: EntityModel, name: string, now: Entity | null): void {
    const { conflicts, refusals } = outcomes.get(model)!;
    outcomes.set(model, { conflicts: new Map([...conflicts].filter(([other]) => other !== name)), refusals });
    model.withoutRows(new Set(now ? [] : [name]), () => model.entities.put(new Map([[name, now]])));
    model.takeRows();
}

/** Discards the user's change and shows the current entity. */
export function keepTheirs(model: EntityModel, name: string, now: Entity | null): void {
    if (!mayUndo(model)) {
        return;
    }
    model.changes.forget(name);
    settle(model, name, now);
}

/** Keeps the user's change. The next save may overwrite what others have written. */
export function keepMine(model: EntityModel, name: string, now: Entity): void {
    // The change now applies to the version that others wrote. With the old etag, the next save
    // would run into the same conflict again.
    model.etags = new Map(model.etags).set(name, now.etag);
    // A new object marks the changes as modified, so that they are stored with the new etag.
    model.changes.rows = new Map(model.changes.rows);
    settle(model, name, now);
}

/** Undoes all changes, with an option to restore them. */
export function undoAll(model: EntityModel): void {
    // Both maps are picked up before the changes are cleared, because the action below needs the
    // old ones later.
    const { etags } = model;
    const { rows } = model.changes;
    model.changes.clear();
    outcomes.delete(model);
    model.changed();
    tell(`The changes to ${entitiesCounted(rows.size)} have been undone.`, {
        action: {
            label: "Restore them",
            run() {
                // In both merges the later entries win, so whatever the user did after undoing is
                // kept. If A and B were undone and B has been changed again, restoring brings back
                // the old A and leaves the new B.
                model.etags = new Map([...etags, ...model.etags]);
                model.changes.restore(new Map([...rows, ...model.changes.rows]));
                model.changed();
            },
        },
    });
}
