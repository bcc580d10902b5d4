/*
 * Builds the list of Oracle statements for a set of schema objects, in an order in which they can
 * run one after another. Sequences come first, then types, tables, programs and views sorted by
 * their needs, then indexes, foreign keys, triggers, and at the end table settings and comments.
 * The texts of tables and their parts come from oracleTableDdl, while most other objects bring
 * their own definition.
 */
import { pathInSql } from "../../language/sqlNames.ts";
import type { SchemaObject, Table } from "../metaInfo/schemaModel.ts";
import { commentText, oracleTableDdl } from "./oracleTableDdl.ts";
import { orderByNeeds } from "./orderByNeeds.ts";
import { isKey, optionText } from "./tableDdl.ts";

const path = ({ schema, name }: { schema: string; name: string }): string => pathInSql("oracle", schema, name);

/** A package and its body are separate statements. */
const programTexts = (definition: string): string[] => definition.split("\n/\n");

function created(object: SchemaObject): string[] {
    switch (object.kind) {
        case "table":
            return [oracleTableDdl.createTable(object)];
        case "sequence": {
            const words = ["minvalue", "maxvalue", "increment by", "cycle", "order"].map((word) => optionText(object.options, word));
            const { cache } = object.options;
            // Oracle has no CACHE 0, so "0" becomes NOCACHE; "20" becomes CACHE 20, and without
            // the option nothing is written.
            return [`CREATE SEQUENCE ${path(object)}${words.join("")}${cache === "0" ? " NOCACHE" : cache ? ` CACHE ${cache}` : ""}`];
        }
        case "type":
            // Types of any other form yield no statement here.
            return object.body.form === "other" ? programTexts(object.body.definition) : [];
        case "trigger":
            return [object.definition, ...("enabled" in object.options ? [`ALTER TRIGGER ${path(object)} DISABLE`] : [])];
        default:
            return programTexts(object.definition);
    }
}

/** Returns the statements that create the objects in an empty schema. */
export function oracleSchemaDdl(objects: readonly SchemaObject[]): string[] {
    const of = (...kinds: SchemaObject["kind"][]): SchemaObject[] => objects.filter(({ kind }) => kinds.includes(kind));
    const tables = objects.filter((object): object is Table => object.kind === "table");
    // Needs outside this list, such as sequences, are ignored by the sorting; sequences already
    // exist by then.
    const body = orderByNeeds(of("type", "table", "function", "procedure", "package", "synonym", "view", "materialized view"));
    // Indexes follow the whole body because their expressions may call functions. Foreign keys
    // wait for all tables, so two tables can refer to each other.
    return [
        ...of("sequence").flatMap(created),
        ...body.flatMap(created),
        ...tables.flatMap(oracleTableDdl.indexes),
        ...body.flatMap((view) =>
            view.kind === "materialized view"
                ? view.indexes.filter((index) => !isKey(index)).map((index) => oracleTableDdl.createIndex(view, index))
                : [],
        ),
        ...tables.flatMap(oracleTableDdl.constraints),
        ...of("trigger").flatMap(created),
        ...tables.flatMap(oracleTableDdl.settings),
        ...of("view", "materialized view").flatMap((view) => [
            ...(view.comment ? [commentText(view, undefined, view.comment)] : []),
            ...("columns" in view
                ? view.columns.filter(({ comment }) => comment !== "").map((column) => commentText(view, column.name, column.comment))
                : []),
        ]),
    ];
}
