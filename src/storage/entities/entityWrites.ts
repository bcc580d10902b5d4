/*
 * Turns one changed grid row into a write for the table service, or into a sentence that says why
 * it can't be written, and works out what the entity looks like once that write has succeeded.
 * Columns 0 and 1 hold the partition and row key; the other typed cells are read with the type of
 * their column. The same write object serves both steps: planWrite builds it before the request,
 * and writtenEntity combines it with the new etag and the entity known before.
 */
import { isKey, valueIn, type EntityValue } from "../../../backend/azure-storage/tables/entityValues.ts";
import type { NamedWrite } from "../../../backend/azure-storage/tables/requests.ts";
import type { Entity } from "../../../backend/azure-storage/tables/tablePort.ts";
import type { RowChange } from "../../grid/rowChanges.ts";
import type { EntityModel } from "./entityModel.ts";

/** An entity to be written, or the reason why it can't be. */
export type PlannedWrite = { write: NamedWrite } | { problem: string };

const textIn = (cell: string | null | undefined): string | undefined =>
    typeof cell === "string" ? valueIn(cell, "String")!.text : undefined;

export function planWrite(model: EntityModel, name: string, { key, isNew, isDeleted, values: typed }: RowChange): PlannedWrite {
    const { columns } = model.entities;
    // A new row has no stored key yet, so its keys come from the typed cells 0 and 1. A saved row
    // is addressed by the key it was read with, whatever has been typed over it.
    const [partition, row] = isNew ? [typed.get(0), typed.get(1)] : key;
    // Null and undefined count as missing here, an empty string doesn't. If both keys are missing,
    // the message asks for the PartitionKey first.
    if (typeof partition !== "string" || typeof row !== "string") {
        return { problem: `It needs a ${typeof partition === "string" ? "RowKey" : "PartitionKey"}.` };
    }
    if (isNew && !(isKey(partition) && isKey(row))) {
        return { problem: "Its keys can't contain / \\ # ? or control characters." };
    }
    const place = { name, partition: textIn(partition)!, row: textIn(row)! };
    const etag = model.etags.get(name) ?? "";
    // Deletions leave before the typed cells are looked at, so an unreadable value in the row
    // can't block its deletion.
    if (isDeleted) {
        return { write: { ...place, does: "delete", etag } };
    }
    if (!isNew && (typed.has(0) || typed.has(1))) {
        // The user changed the keys of a new entity while it was being saved.
        return { problem: "Its keys can't be changed any more, since it has been saved. Add a new entity, and delete this one." };
    }
    const values: Record<string, EntityValue> = {};
    const without: string[] = [];
    for (const [column, cell] of typed) {
        const { name: called, type } = columns[column]!;
        const value = cell === null ? undefined : valueIn(cell, type);
        // The keys are already in the write's place and must not appear among its values as well.
        if (column < 2) {
            continue;
        }
        if (value) {
            values[called] = value;
        } else if (cell === null) {
            // An emptied cell means that the entity loses this property, which is different from a
            // property with an empty text.
            without.push(called);
        } else {
            return { problem: `${called}: "${cell.slice(0, 60)}" isn't a valid ${type}. For another type, add its name: 5 Int32` };
        }
    }
    // An add has no use for the removed names, as there is no stored entity to remove them from.
    return { write: isNew ? { ...place, does: "add", values } : { ...place, does: "change", etag, values, without } };
}

/** Returns the entity after a successful write. Undefined if its other values aren't known here. */
export function writtenEntity(write: NamedWrite, etag: string, before: Entity | undefined): Entity | null | undefined {
    if (write.does === "delete") {
        return null;
    }
    // The etag contains the same time as the entity's timestamp.
    const changed = decodeURIComponent(/datetime'([^']+)'/.exec(etag)?.[1] ?? "");
    const { partition, row, values } = write;
    if (write.does === "add") {
        return { partition, row, etag, changed, values };
    }
    // Drops the removed properties, then lets the written values win. With a, b and c before, b
    // removed and c written, the result has the old a and the new c. Without a known entity the
    // result is undefined, since the untouched properties would be missing.
    const kept = Object.entries(before?.values ?? {}).filter(([name]) => !write.without?.includes(name));
    return before && { ...before, etag, changed, values: { ...Object.fromEntries(kept), ...values } };
}

export const keysOf = ({ partition, row }: { partition: string; row: string }): string => `${partition} / ${row}`;
