import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import { mysqlTableDdl } from "./mysqlTableDdl.ts";
import { orderByNeeds } from "./orderByNeeds.ts";
import { textInSql } from "./tableDdl.ts";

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
    const statements = [
        ...objects.flatMap((object) => (object.kind === "sequence" && object.options.definition ? [object.options.definition] : [])),
        ...tables,
    ].flatMap((statement) => underMode("", statement));
    statements.push(
        ...programs("function", "procedure"),
        // A view's text means the same under all usual modes.
        ...orderByNeeds(of("view")).flatMap(({ definition }) => (mode ? underMode("", definition) : [definition])),
        ...programs("trigger"),
        ...programs("event"),
    );
    return [
        // Without these checks tables may name others that come later.
        ...(tables.length > 1 ? ["SET foreign_key_checks = 0"] : []),
        ...statements,
        ...(mode === undefined ? [] : ["SET sql_mode = DEFAULT"]),
        ...(tables.length > 1 ? ["SET foreign_key_checks = 1"] : []),
    ];
}
