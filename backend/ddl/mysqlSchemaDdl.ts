import { textInSql } from "../../language/sqlTexts.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import { mysqlTableDdl } from "./mysqlTableDdl.ts";
import { orderByNeeds } from "./orderByNeeds.ts";

type WithText = SchemaObject & { definition: string };

/** Statements that make the objects in an empty database. */
export function mysqlSchemaDdl(objects: readonly SchemaObject[]): string[] {
    const of = (...kinds: SchemaObject["kind"][]): WithText[] =>
        objects.filter((object): object is WithText => kinds.includes(object.kind) && "definition" in object);
    let mode: string | undefined;
    /** A text means what it means under the mode that it was written in. */
    const underMode = (wanted: string, statement: string): string[] => {
        const isOther = wanted !== mode;
        mode = wanted;
        return [...(isOther ? [`SET sql_mode = ${textInSql("mysql", wanted)}`] : []), statement];
    };
    const programs = (...kinds: SchemaObject["kind"][]): string[] =>
        of(...kinds).flatMap(({ options, definition }) => underMode(options["sql mode"] ?? "", definition));
    const tables = objects.flatMap((object) => (object.kind === "table" ? [mysqlTableDdl.createTable(object)] : []));
    // A single table's text means the same under all usual modes, and so does a view's.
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
        // Without these checks tables may name others that come later.
        ...(isMany ? ["SET foreign_key_checks = 0"] : []),
        ...statements,
        ...(mode === undefined ? [] : ["SET sql_mode = DEFAULT"]),
        ...(isMany ? ["SET foreign_key_checks = 1"] : []),
    ];
}
