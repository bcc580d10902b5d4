import { objectKey, type SchemaObject } from "./schemaModel.ts";

/** The objects that a reader has found so far. The catalog tells what they need by ids of its own. */
export class FoundObjects {
    private readonly found: SchemaObject[] = [];
    private readonly byId = new Map<string, SchemaObject>();

    add<Kind extends SchemaObject>(id: string, object: Kind): Kind {
        this.found.push(object);
        this.byId.set(id, object);
        return object;
    }

    /** The catalog knows some objects by a second id. */
    alsoAs(id: string, object: SchemaObject): void {
        this.byId.set(id, object);
    }

    get(id: string): SchemaObject | undefined {
        return this.byId.get(id);
    }

    /** Ids of objects that aren't here, such as the server's own, are passed over. */
    addNeed(id: string, neededId: string): void {
        const [object, needed] = [this.byId.get(id), this.byId.get(neededId)];
        if (object && needed && object !== needed) {
            object.needs.push(objectKey(needed));
        }
    }

    /** All objects, each with its needs in an order that doesn't change from one reading to the next. */
    all(): SchemaObject[] {
        for (const object of this.found) {
            object.needs = [...new Set(object.needs)].toSorted();
        }
        return this.found;
    }
}

/** Rows by what they belong to, in their order. */
export function grouped<Row>(rows: readonly Row[], ownerOf: (row: Row) => string): Map<string, Row[]> {
    const groups = new Map<string, Row[]>();
    for (const row of rows) {
        const group = groups.get(ownerOf(row)) ?? [];
        groups.set(ownerOf(row), group);
        group.push(row);
    }
    return groups;
}
