import { objectKey, type SchemaObject } from "./schemaModel.ts";

/** The objects that a reader has found so far. The catalog refers to them by its own ids. */
export class FoundObjects {
    private readonly found: SchemaObject[] = [];
    private readonly byId = new Map<string, SchemaObject>();

    add<Kind extends SchemaObject>(id: string, object: Kind): Kind {
        this.found.push(object);
        this.byId.set(id, object);
        return object;
    }

    /** The catalog has a second id for some objects. */
    alsoAs(id: string, object: SchemaObject): void {
        this.byId.set(id, object);
    }

    get(id: string): SchemaObject | undefined {
        return this.byId.get(id);
    }

    /** Ids of objects that weren't read, such as the server's own, are ignored. */
    addNeed(id: string, neededId: string): void {
        const [object, needed] = [this.byId.get(id), this.byId.get(neededId)];
        if (object && needed && object !== needed) {
            object.needs.push(objectKey(needed));
        }
    }

    /** Returns all objects. The needs of each are sorted, so that their order is the same at each read. */
    all(): SchemaObject[] {
        for (const object of this.found) {
            object.needs = [...new Set(object.needs)].toSorted();
        }
        return this.found;
    }
}

/** Groups rows by their owner, and keeps their order. */
export function grouped<Row>(rows: readonly Row[], ownerOf: (row: Row) => string): Map<string, Row[]> {
    const groups = new Map<string, Row[]>();
    for (const row of rows) {
        const group = groups.get(ownerOf(row)) ?? [];
        groups.set(ownerOf(row), group);
        group.push(row);
    }
    return groups;
}
