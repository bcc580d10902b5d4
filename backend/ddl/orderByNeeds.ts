import { objectKey, type SchemaObject } from "../metaInfo/schemaModel.ts";

/** Puts objects after those that they need. A circle begins with the object that comes first in the list. */
export function orderByNeeds<Kind extends SchemaObject>(
    objects: readonly Kind[],
    needsOf: (object: Kind) => readonly string[] = ({ needs }) => needs,
): Kind[] {
    const byKey = new Map(objects.map((object) => [objectKey(object), object]));
    const sorted = new Set<Kind>();
    const entered = new Set<Kind>();
    // An explicit stack, because a chain of views can be longer than the call stack allows.
    const open: { object: Kind; needs: string[] }[] = [];
    const enter = (object: Kind | undefined): void => {
        if (object && !entered.has(object)) {
            entered.add(object);
            open.push({ object, needs: needsOf(object).toReversed() });
        }
    };
    for (const first of objects) {
        enter(first);
        for (let top = open.at(-1); top; top = open.at(-1)) {
            const next = top.needs.pop();
            if (next === undefined) {
                sorted.add(top.object);
                open.pop();
            } else {
                enter(byKey.get(next));
            }
        }
    }
    return [...sorted];
}

/** Whether the object needs another one that, directly or indirectly, needs the object. */
export function isInCircle(object: SchemaObject, byKey: ReadonlyMap<string, SchemaObject>): boolean {
    const own = objectKey(object);
    const seen = new Set<string>();
    const open = [...object.needs];
    for (let next = open.pop(); next !== undefined; next = open.pop()) {
        if (next === own) {
            return true;
        }
        if (!seen.has(next)) {
            seen.add(next);
            open.push(...(byKey.get(next)?.needs ?? []));
        }
    }
    return false;
}
