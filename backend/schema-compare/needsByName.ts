/*
 * Looks up the words of each definition among the tables and views of the same schema, and returns
 * the keys of those it finds.
 */
import type { DatabaseSchema, SchemaObject } from "../metaInfo/schemaModel.ts";
import type { Sameness } from "./sameness.ts";

/**
 * Texts in single quotes match without a group, so that the words in them give an empty name
 * instead of a relation's.
 */
const nameInText = /'(?:[^']|'')*'|"((?:[^"]|"")+)"|`((?:[^`]|``)+)`|\[([^\]]+)\]|([\p{L}_][\p{L}\p{N}_$]*)/gu;

/** SQLite doesn't report which tables and views a view or a trigger uses. */
export function needsByName(schemas: readonly DatabaseSchema[], { keyOf, nameOf }: Sameness): Map<SchemaObject, string[]> {
    const needs = new Map<SchemaObject, string[]>();
    for (const { objects } of schemas) {
        const relations = new Map<string, SchemaObject>(
            objects.filter((object) => "columns" in object).map((object) => [nameOf(object.name), object]),
        );
        for (const object of objects) {
            if ("definition" in object) {
                const names = [...object.definition.matchAll(nameInText)].map((found) => found.slice(1).find(Boolean) ?? "");
                const found = new Set(names.flatMap((name) => relations.get(nameOf(name)) ?? []));
                // A view's own name stands in its definition and would make the view need itself.
                found.delete(object);
                needs.set(object, [...found].map(keyOf));
            }
        }
    }
    return needs;
}
