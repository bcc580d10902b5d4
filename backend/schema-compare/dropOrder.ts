import type { EngineId } from "../../language/engines.ts";
import { orderByNeeds } from "../ddl/orderByNeeds.ts";
import type { Check, DatabaseSchema, SchemaObject, UserType } from "../metaInfo/schemaModel.ts";
import { belongsTo, type ChangeScope } from "./changeScope.ts";
import { callsOf } from "./loosenedTables.ts";
import type { SequenceMoves } from "./sequenceMoves.ts";

/** Kinds that are created after everything that they may need. */
export const lateKinds: ReadonlySet<SchemaObject["kind"]> = new Set([
    "view",
    "materialized view",
    "trigger",
    "rule",
    "policy",
    "statistics",
    "event",
]);

interface DropOrder {
    /** All objects of the target. Objects that others need come last. */
    outermostFirst: SchemaObject[];
    dropped: SchemaObject[];
    /** Objects that are dropped before the tables change. Tables may still need the other ones. */
    first: ReadonlySet<SchemaObject>;
    /** Checks of domains that call dropped functions. */
    rules: { key: string; domain: UserType; check: Check }[];
}

/** Returns the objects to drop, dependent objects first. */
export function dropOrder(
    engine: EngineId,
    target: DatabaseSchema,
    { have, gone, away, altered, created, withTables, needsOf }: ChangeScope,
    sequences: SequenceMoves | undefined,
    keyOf: (object: SchemaObject) => string,
): DropOrder {
    const outermostFirst = orderByNeeds(target.objects).toReversed();
    /** Whether an object that would be dropped with its table also needs something else that is dropped. */
    const isEntangled = (object: SchemaObject): boolean =>
        engine === "pgsql" && needsOf(object).some((need) => (gone.has(need) && !belongsTo(object, have.get(need)!)) || away.has(need));
    const dropped = outermostFirst.filter((object) =>
        withTables.has(keyOf(object)) ? isEntangled(object) : away.has(keyOf(object)) && !sequences?.replaced.has(object),
    );
    const madeNames = new Set(created.filter((object) => "parameters" in object).map(({ schema, name }) => JSON.stringify([schema, name])));
    /** Tables may need the other objects until they have been altered. */
    const goesFirst = (object: SchemaObject): boolean =>
        !gone.has(keyOf(object))
        || lateKinds.has(object.kind)
        || ("parameters" in object
            && (madeNames.has(JSON.stringify([object.schema, object.name]))
                || needsOf(object).some((need) => away.has(need) || gone.has(need) || (altered.get(need)?.moved.length ?? 0) > 0)));
    const first: ReadonlySet<SchemaObject> = new Set(dropped.filter(goesFirst));
    const calls = callsOf([...first].filter((object) => "parameters" in object));
    const rules = [...have].flatMap(([key, object]) =>
        engine !== "pgsql" || object.kind !== "type" || object.body.form !== "domain" || gone.has(key) || away.has(key)
            ? []
            : object.body.checks.filter(({ expression }) => calls(expression)).map((check) => ({ key, domain: object, check })),
    );
    return { outermostFirst, dropped, first, rules };
}
