import { textInSql } from "../../language/sqlTexts.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import { mysqlTableDdl } from "./mysqlTableDdl.ts";
import { orderByNeeds } from "./orderByNeeds.ts";

type WithText = SchemaObject & { definition: string };

/** Returns the statements that create the objects in an empty database. */
export function mysqlSchemaDdl(objects: readonly SchemaObject[]): string[] {
    const of = (...kinds: SchemaObject["kind"][]): WithText[] =>
        objects.filter((object): object is WithText => kinds.includes(object.kind) && "definition" in object);
    let mode: string | undefined;
    /** The meaning of a text depends on the SQL mode in which it was written. */
    const underMode = (wanted: string, statement: string): string[] => {
        const isOther = wanted !== mode;
        mode = wanted;
        return [...(isOther ? [`SET sql_mode = ${textInSql("mysql", wanted)}`] : []), statement];
    };
    const programs = (...kinds: SchemaObject["kind"][]): string[] =>
        of(...kinds).flatMap(({ options, definition }) => underMode(options["sql mode"] ?? "", definition));
    const tables = objects.flatMap((object) => (object.kind === "table" ? [mysqlTableDdl.createTable(object)] : []));
    // The text of a single table or view means the same in all usual modes.
    const isMany = tables.length > 1;
    const calmly = (statement: string): string[] => (isMany || mode ? underMode("", statement) : [statement]);
    const statements = [
        ...objects.flatMap((object) => (object.kind === "sequence" && object.options.definition ? [object.options.definition] : [])),
        ...tables,
    ].flatMap(calmly);
    statements.push(
        ...programs("function", "procedure"),
        ...orderByNeeds(of("view")).flatMap(({ definition }) => calmly(definition)),
        ...programs("trigger"),
        ...programs("event"),
    );
    return [
        // Without these checks, a table may refer to one that is created later.
        ...(isMany ? ["SET foreign_key_checks = 0"] : []),
        ...statements,
        ...(mode === undefined ? [] : ["SET sql_mode = DEFAULT"]),
        ...(isMany ? ["SET foreign_key_checks = 1"] : []),
    ];
}
