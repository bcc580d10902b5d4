import type { EngineId } from "../../language/engines.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import { schemaDdl } from "../ddl/schemaDdl.ts";
import { isKey } from "../ddl/tableDdl.ts";
import { tableDdl } from "../ddl/tableDdls.ts";
import { objectKey, type Index, type SchemaObject, type Table } from "../metaInfo/schemaModel.ts";
import { isActiveEvent, paused } from "./pausedEvents.ts";
import type { ChosenTable } from "./cloneTypes.ts";

/**
 * The DDL of a database in two parts: objects that the rows need, and objects that are faster or only correct when created after the rows.
 */
export interface StructureSteps {
    beforeRows: string[];
    afterRows: string[];
    /** Objects that can't be written, each with its reason, as sentences. */
    missing: string[];
}

const isTable = (object: SchemaObject): object is Table => object.kind === "table";

/** These would react to the rows that are inserted. */
const actors: ReadonlySet<SchemaObject["kind"]> = new Set(["trigger", "rule", "policy", "event"]);

/** Options that restrict access to a table's rows, or keep anything from being written to its history. */
const guards: ReadonlySet<string> = new Set(["row level security", "force row level security", "system_versioning history_table"]);

/** MySQL requires an index for an AUTO_INCREMENT column. */
const isNeeded = (table: Table, index: Index): boolean =>
    isKey(index)
    || table.columns.some(
        ({ name, value }) => value.from === "identity" && name === index.parts[0]?.column && !index.parts[0].isExpression,
    );

function forRows(object: SchemaObject): SchemaObject {
    if (isTable(object)) {
        const options = Object.fromEntries(Object.entries(object.options).filter(([word]) => !guards.has(word)));
        return {
            ...object,
            options,
            foreignKeys: [],
            indexes: object.indexes.filter((index) => isNeeded(object, index)),
            // Older rows may violate these.
            checks: object.checks.filter(({ options }) => !("not valid" in options || "not trusted" in options)),
            columns: object.columns.map(({ options: { "not null not valid": _rule, ...own }, ...column }) => ({ ...column, options: own })),
        };
    }
    return "indexes" in object ? { ...object, indexes: [] } : object;
}

/** The statements of `all` that aren't in `others`, in the same order. */
function without(all: readonly string[], others: readonly string[]): string[] {
    const left = new Map<string, number>();
    others.forEach((text) => left.set(text, (left.get(text) ?? 0) + 1));
    return all.filter((text) => {
        const count = left.get(text) ?? 0;
        left.set(text, count - 1);
        return count <= 0;
    });
}

/** In one statement, since the server may rebuild the table for each. But MySQL can only add one FULLTEXT index at a time. */
function addAll(table: Table, texts: readonly string[]): string[] {
    const added = texts.map((text) => `ADD ${text}`);
    const alone = added.filter((text) => text.startsWith("ADD FULLTEXT"));
    const together = added.filter((text) => !alone.includes(text)).join(", ");
    return [together, ...alone].filter(Boolean).map((clauses) => `ALTER TABLE ${pathInSql("mysql", table.name)} ${clauses}`);
}

/** MySQL's keys are part of the CREATE TABLE statement. */
function mysqlSteps(objects: readonly SchemaObject[]): Omit<StructureSteps, "missing"> {
    const tables = objects.filter(isTable);
    const parts = objects.filter(({ kind }) => kind === "table" || kind === "sequence");
    // The other tables are only known by their text.
    const written = tables.filter(({ options }) => !options.definition);
    return {
        beforeRows: schemaDdl("mysql", parts.map(forRows)).statements,
        afterRows: [
            ...written.flatMap((table) => addAll(table, table.indexes.filter((index) => !isNeeded(table, index)).map(tableDdl.mysql.key))),
            ...written.flatMap((table) => addAll(table, table.foreignKeys.map(tableDdl.mysql.foreignKey))),
            ...schemaDdl(
                "mysql",
                objects.filter((object) => !parts.includes(object)).map((object) => (isActiveEvent(object) ? paused(object) : object)),
            ).statements,
        ],
    };
}

export function structureSteps(engine: EngineId, objects: readonly SchemaObject[]): StructureSteps {
    const { statements, missing } = schemaDdl(engine, objects);
    if (engine === "mysql") {
        return { ...mysqlSteps(objects), missing };
    }
    const own = engine === "sqlite" ? objects.filter(isTable) : objects.filter(({ kind }) => !actors.has(kind));
    // In SQLite, foreign keys are part of the table's text, and are only checked on request.
    const beforeRows = schemaDdl(
        engine,
        own.map((object) => ({
            ...forRows(object),
            ...(engine === "sqlite" && "foreignKeys" in object && { foreignKeys: object.foreignKeys }),
        })),
    ).statements;
    const refreshed = objects.filter(({ kind }) => kind === "materialized view");
    return {
        beforeRows,
        afterRows: [
            // Materialized views were created before there were any rows. They are refreshed in an order in which each only needs earlier
            // ones.
            ...(engine === "pgsql"
                ? refreshed
                      .map((view) => ({ view, at: beforeRows.findIndex((text) => text === (view as { definition?: string }).definition) }))
                      .toSorted((one, other) => one.at - other.at)
                      .map(({ view }) => `REFRESH MATERIALIZED VIEW ${pathInSql(engine, view.schema, view.name)}`)
                : []),
            ...without(statements, beforeRows),
        ],
        missing,
    };
}

const nameOf = ({ kind, schema, name }: SchemaObject): string => `${kind} ${[schema, name].filter(Boolean).join(".")}`;

/** The objects to copy. Objects that need an excluded table are left out with it, and reported. */
export function chosenObjects(
    engine: EngineId,
    objects: readonly SchemaObject[],
    tables: readonly ChosenTable[],
): { chosen: SchemaObject[]; notes: string[] } {
    const out = new Set(tables.filter(({ take }) => take === "nothing").map(({ schema, name }) => JSON.stringify([schema, name])));
    if (out.size === 0) {
        return { chosen: [...objects], notes: [] };
    }
    const isOut = (schema: string, name: string): boolean => out.has(JSON.stringify([schema, name]));
    const left = new Set(objects.filter((object) => isTable(object) && isOut(object.schema, object.name)).map(objectKey));
    const wanted = left.size;
    const owners = [...out].map((key) => `${pathInSql(engine, ...(JSON.parse(key) as string[]))}.`);
    let before: number;
    do {
        before = left.size;
        for (const object of objects) {
            const isOfTable = "table" in object && isOut(object.schema, object.table);
            const isOwned = owners.some((owner) => object.options["owned by"]?.startsWith(owner));
            if (isOfTable || isOwned || object.needs.some((need) => left.has(need))) {
                left.add(objectKey(object));
            }
        }
    } while (left.size > before);
    const notes: string[] = [];
    const chosen = objects
        .filter((object) => !left.has(objectKey(object)))
        .map((object) => {
            if (!isTable(object)) {
                return object;
            }
            const foreignKeys = object.foreignKeys.filter(
                ({ targetSchema, targetTable }) => !isOut(targetSchema || object.schema, targetTable),
            );
            if (foreignKeys.length < object.foreignKeys.length) {
                notes.push(`The ${nameOf(object)} refers to a table that is left out, so the copy doesn't have this foreign key.`);
            }
            return { ...object, foreignKeys };
        });
    const followers = objects.filter(
        (object) => left.has(objectKey(object)) && !isTable(object) && !("table" in object) && object.kind !== "sequence",
    );
    return {
        chosen,
        notes: [
            ...(left.size > wanted
                ? followers.map((object) => `The ${nameOf(object)} is left out, because it needs a table that is left out.`)
                : []),
            ...notes,
        ],
    };
}
