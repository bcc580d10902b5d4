import type { EngineId } from "../../language/engines.ts";
import { isComputed, type Column, type Index, type ObjectName, type SchemaObject, type Table, type View } from "../metaInfo/schemaModel.ts";
import type { Relation } from "../schema-overview/schemaAnnotationTypes.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";
import type { ExplorerColumn, ExplorerRelation, TableShape } from "./requests.ts";
import { tellingName } from "./tellingName.ts";

type Named = Pick<ObjectName, "schema" | "name">;

const hasColumns = (object: SchemaObject): object is Table | View => "columns" in object;

/** SQL Server sends these values as texts, but can't shorten, sort or compare them like texts. */
const sentAsText = /^(?:json|vector)\b/;

/** SQL Server sends encrypted texts as bytes, and can't shorten them. */
const isEncrypted = (own: string | undefined, sent: string): boolean => sent === "varbinary(max)" && /^n?varchar\b/.test(own ?? "");

/** Table names in SQLite are case-insensitive. */
const isSame = (engine: EngineId, one: string, other: string): boolean =>
    one === other || (engine === "sqlite" && one.toLowerCase() === other.toLowerCase());

function whyFixed(engine: EngineId, column: Column | undefined, type: string): ExplorerColumn["fixed"] {
    if ((column && isComputed(engine, column)) || type === "rowversion") {
        return "computed";
    }
    const isGiven = column?.value.from === "identity" && (engine === "mssql" || column.value.always);
    return isGiven ? "numbered" : undefined;
}

/** Included columns are stored in the index, but aren't part of its key. */
const keyParts = ({ parts }: Pick<Index, "parts">): Index["parts"] => parts.filter(({ options }) => options.include === undefined);

/** Whether an index identifies each row. It must be in use, and none of its parts may be an expression, a prefix of a text, or NULL. */
function isKey({ role, options, ...index }: Index, columns: ReadonlyMap<string, Column>): boolean {
    const parts = keyParts(index);
    const isWhole =
        parts.length > 0
        && !("disable" in options || "disabled" in options)
        && parts.every(({ isExpression, options, column }) => !isExpression && !options.length && columns.has(column));
    if (role === "primary key") {
        return isWhole;
    }
    const isUnique = role === "unique key" || role === "unique index";
    return isUnique && isWhole && options.where === undefined && parts.every(({ column }) => !columns.get(column)!.nullable);
}

/** The columns that identify a row, or the reason why there are none. */
export function keyOf(object: Table | View | undefined): { key: string[]; whyNoKey?: string } {
    if (!object) {
        return { key: [], whyNoKey: "The database's structure isn't known, so rows can't be told apart." };
    }
    if (object.kind !== "table") {
        return { key: [], whyNoKey: "These rows belong to a view. Change them in its tables." };
    }
    const columns = new Map(object.columns.map((column) => [column.name, column]));
    const keys = object.indexes.filter((index) => isKey(index, columns));
    const best = keys.find(({ role }) => role === "primary key") ?? keys.toSorted((one, other) => one.parts.length - other.parts.length)[0];
    return best
        ? { key: keyParts(best).map(({ column }) => column) }
        : { key: [], whyNoKey: "This table has neither a primary key nor a unique key without NULLs, so rows can't be told apart." };
}

const objectNamed = (engine: EngineId, { schema, name }: Named, objects: readonly SchemaObject[]): Table | View | undefined =>
    objects.filter(hasColumns).find((other) => other.schema === schema && isSame(engine, other.name, name));

/** Key columns that `SELECT *` leaves out. */
export function hiddenKey(
    engine: EngineId,
    place: Named,
    columns: readonly Pick<ResultColumn, "name">[],
    objects: readonly SchemaObject[],
): string[] {
    return keyOf(objectNamed(engine, place, objects)).key.filter((name) => !columns.some((column) => column.name === name));
}

/** Oracle can't sort by a CLOB. */
const isText = ({ type }: Column): boolean => /char|text|string/i.test(type);

/** The column that serves as a label for a row, if there is one: its name, or a unique text. */
function tellingColumn(table: Table): string | undefined {
    const keys = new Set(
        table.indexes.filter(({ role }) => role === "primary key").flatMap(({ parts }) => parts.map(({ column }) => column)),
    );
    const texts = table.columns.filter((column) => isText(column) && !keys.has(column.name)).map(({ name }) => name);
    const own = table.indexes.find(
        ({ role, parts }) => role.startsWith("unique") && parts.length === 1 && texts.includes(parts[0]!.column),
    );
    return tellingName(texts) ?? own?.parts[0]!.column;
}

/** A table's foreign keys in both directions. Those declared in the database come first. */
function relationsOf(
    { schema, name }: Named,
    isNamed: (one: string, other: string) => boolean,
    tables: readonly Table[],
    loose: readonly Relation[],
): ExplorerRelation[] {
    const tableOf = (schema: string, name: string): Table | undefined =>
        tables.find((table) => table.schema === schema && isNamed(table.name, name));
    const concerns = (relation: Pick<Relation, "schema" | "table" | "targetSchema" | "targetTable">): boolean =>
        (relation.schema === schema && isNamed(relation.table, name))
        || (relation.targetSchema === schema && isNamed(relation.targetTable, name));
    const declared = tables.flatMap((table) =>
        table.foreignKeys
            .filter((key) => concerns({ ...key, schema: table.schema, table: table.name }))
            .map(({ columns, targetSchema, targetTable, targetColumns }): ExplorerRelation => {
                const target = tableOf(targetSchema, targetTable);
                const primary = target?.indexes.find(({ role }) => role === "primary key")?.parts.map(({ column }) => column) ?? [];
                return {
                    schema: table.schema,
                    table: table.name,
                    columns,
                    targetSchema,
                    targetTable: target?.name ?? targetTable,
                    // SQLite leaves the target columns empty if they are the primary key. Otherwise it returns them as written in the
                    // foreign key.
                    targetColumns: targetColumns.some((name) => name !== "")
                        ? targetColumns.map((name) => target?.columns.find((column) => isNamed(column.name, name))?.name ?? name)
                        : primary,
                    isLoose: false,
                };
            }),
    );
    return [...declared, ...loose.filter(concerns).map((relation) => ({ ...relation, isLoose: true }))].map((relation) => {
        const target = tableOf(relation.targetSchema, relation.targetTable);
        return target ? { ...relation, telling: tellingColumn(target) } : relation;
    });
}

/** What the window needs to know about a table or view before it shows its rows. `columns` are the current columns of its rows. */
export function tableShape(
    engine: EngineId,
    { schema, name }: Named,
    columns: readonly ResultColumn[],
    objects: readonly SchemaObject[],
    loose: readonly Relation[],
): TableShape {
    const object = objectNamed(engine, { schema, name }, objects);
    const known = new Map(object?.columns.map((column) => [column.name, column]));
    const indexed = new Set(object?.indexes.map(({ parts }) => parts[0]?.column));
    const { key, whyNoKey } = keyOf(object);
    const isNamed = (one: string, other: string): boolean => isSame(engine, one, other);
    const relations = relationsOf(
        { schema, name },
        isNamed,
        objects.filter((other) => other.kind === "table"),
        loose,
    );
    const numbers = key.map((part) => columns.findIndex((column) => column.name === part));
    const isWhole = !numbers.includes(-1);
    return {
        columns: columns.map((column): ExplorerColumn => {
            const { nullable = true, value = { from: "nothing" }, type, options } = known.get(column.name) ?? {};
            const fixed = whyFixed(engine, known.get(column.name), column.type);
            return {
                ...column,
                nullable,
                ...(column.type === "enum" && type !== undefined && { wholeType: type }),
                ...(engine === "mssql" && sentAsText.test(type ?? "") && { type }),
                ...(isEncrypted(type, column.type) && { type: "varbinary" }),
                ...(engine === "mssql" && options?.collate !== undefined && { collation: options.collate }),
                hasDefault: value.from !== "nothing",
                isIndexed: indexed.has(column.name),
                ...(fixed && { fixed }),
            };
        }),
        key: isWhole ? numbers : [],
        ...(whyNoKey !== undefined || isWhole ? { whyNoKey } : { whyNoKey: "The table has changed. Refresh it." }),
        ...(object && "memory_optimized durability" in object.options && { isInMemory: true }),
        ...(object?.indexes.some(({ options }) => options.ignore_dup_key !== undefined) && { ignoresDuplicates: true }),
        references: relations.filter((relation) => relation.schema === schema && isNamed(relation.table, name)),
        referencedBy: relations.filter((relation) => relation.targetSchema === schema && isNamed(relation.targetTable, name)),
    };
}
