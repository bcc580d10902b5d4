import type { EngineId } from "../../language/engines.ts";
import { orderingBy, type KeyColumn } from "../data-compare/rowsQuery.ts";
import { openRowStream } from "../data-compare/rowStream.ts";
import { ownForm } from "../data-compare/valueForm.ts";
import { engineTypes } from "../cross-engine/engineTypes.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { readSqliteSettings } from "../database-clone/sqliteSettings.ts";
import { schemaDdl } from "../ddl/schemaDdl.ts";
import { scriptText } from "../ddl/scriptText.ts";
import type { SchemaObject, Table } from "../metaInfo/schemaModel.ts";
import { valueSql } from "../sqlValues.ts";
import { keyOf } from "../table-explorer/tableShape.ts";
import { dataFolder, gitRulesName, manifestName, type BlueprintFile, type BlueprintManifest } from "./databaseBlueprintTypes.ts";
import { qualifiedBlueprintName, upsertText } from "./dataUpsert.ts";
import type { BlueprintEmitter } from "./ddl-emit/blueprintEmitter.ts";
import { blueprintEmitters } from "./ddl-emit/index.ts";
import { blueprintFolders, objectPaths } from "./objectPaths.ts";
import type { SchemaFetcher } from "../database-clone/schemaFetcher.ts";

/** In UTF-16 units. Nobody could read a longer file, so larger databases should be cloned instead. */
const longestFile = 200_000_000;

export interface Bundle {
    /** Each file is created on request. The same schema and rows always produce the same files. */
    files: AsyncIterable<BlueprintFile>;
    count: number;
    /** Objects that can't be written, each with its reason, as sentences. */
    missing: string[];
    /** The paths of these objects. Older files there may have been written by a login with more rights. */
    unwritten: string[];
}

/** Keeps Git from changing line breaks within texts. In its patterns, a space would end the path. */
const gitRules = [...blueprintFolders, dataFolder].map((folder) => `/${folder.replaceAll(" ", "?")}/*.sql -text\n`).join("");

const asScript = (engine: EngineId, statements: readonly string[]): string => `${scriptText(engine, statements)}\n`;

/** The table that a partition belongs to, through all levels. */
function wholeTable(objects: readonly SchemaObject[], table: Table): Table {
    const parent = table.options["partition of"];
    const found = objects.find(
        (object) => parent !== undefined && object.kind === "table" && qualifiedBlueprintName(object.schema, object.name) === parent,
    );
    return found?.kind === "table" ? wholeTable(objects, found) : table;
}

/** All rows of a table, sorted by its key or by all its values. */
async function dataText({ session, schema: { engine, objects } }: SchemaFetcher, emitter: BlueprintEmitter, table: Table): Promise<string> {
    const { key: own } = keyOf(table);
    // An upsert can't use a deferrable key. Without another key, all rows are deleted first, which is safe because no foreign key can refer
    // to a deferrable one.
    const arbiter = keyOf({ ...table, indexes: table.indexes.filter(({ options }) => !("deferrable" in options)) }).key;
    const number = own.length > 0 ? undefined : emitter.rowNumber?.(table);
    const columns = [
        ...(number === undefined ? [] : [{ name: number, type: "integer", nullable: false }]),
        ...table.columns.filter(({ value }) => value.from !== "expression"),
    ];
    const key = number === undefined ? own : [number];
    const ordered = key.length > 0 ? columns.filter(({ name }) => key.includes(name)) : columns;
    const order = ordered.map(({ name, type, nullable }): KeyColumn => {
        const canonical = engineTypes[engine].toCanonical(type);
        return { name, type: canonical, form: ownForm(canonical), mayBeNull: nullable };
    });
    const asked = columns.map(({ name, type }) => emitter.exactColumn?.(name, type) ?? nameInSql(engine, name)).join(", ");
    const from = emitter.source?.(table) ?? pathInSql(engine, table.schema, table.name);
    const source = await openRowStream(session, `SELECT ${asked} FROM ${from}${orderingBy(engine, order) ?? ""}`);
    const rows: { key: string; values: string }[] = [];
    let length = 0;
    try {
        for (let block = await source.next(); block; block = await source.next()) {
            for (const row of block) {
                const values = row.map((value, at) =>
                    emitter.givesLiterals ? String(value) : valueSql(engine, source.columns[at]!, value),
                );
                const own = values.filter((_, at) => key.length === 0 || key.includes(columns[at]!.name)).join(", ");
                rows.push({ key: own, values: values.join(", ") });
                length += rows.at(-1)!.values.length;
            }
            if (length > longestFile) {
                throw new Error(`${table.name} has too many rows for a readable file. Leave them out, or clone the database.`);
            }
        }
    } finally {
        await source.stop();
    }
    if (rows.length === 0) {
        return "";
    }
    const frame = emitter.upsert(
        table,
        columns.map(({ name }) => name),
        arbiter,
    );
    const before = [...(emitter.settings ?? []), ...(arbiter.length > 0 ? [] : [emitter.empty(table)])].map((line) => `${line};\n`);
    const note = arbiter.length > 0 ? [] : ["-- These rows have no key, so all of them are replaced.\n"];
    const after = (emitter.countOn?.(table, wholeTable(objects, table)) ?? []).map((line) => `${line};\n`);
    return [...note, ...before, upsertText(frame, rows), ...after].join("\n");
}

/** Writes a database as readable files, one for each object, from which an equal database can be created. */
export function buildBundle(fetcher: SchemaFetcher, hasRows: (table: Table) => boolean): Bundle {
    const { engine, options, objects } = fetcher.schema;
    const emitter = blueprintEmitters[engine];
    const paths = objectPaths(objects);
    const sorted = paths.map(([, object]) => object);
    const statements = emitter?.statements(sorted) ?? sorted.map((object) => schemaDdl(engine, [object]).statements);
    const withRows = paths.filter(
        (entry): entry is [string, Table & SchemaObject] => entry[1].kind === "table" && hasRows(entry[1] as Table),
    );
    async function* files(): AsyncGenerator<BlueprintFile> {
        const own = engine === "sqlite" ? await readSqliteSettings(fetcher.ask) : {};
        const manifest: BlueprintManifest = { format: 1, engine, options: { ...options, ...own } };
        yield { path: manifestName, text: `${JSON.stringify(manifest, undefined, 4)}\n` };
        yield { path: gitRulesName, text: gitRules };
        for (const [at, [path]] of paths.entries()) {
            if (statements[at]!.length > 0) {
                yield { path, text: asScript(engine, statements[at]!) };
            }
        }
        for (const [path, table] of emitter ? withRows : []) {
            const text = await fetcher.lettingGo(() => dataText(fetcher, emitter!, table));
            if (text !== "") {
                yield { path: path.replace(/^\w+/, dataFolder), text };
            }
        }
    }
    return {
        files: files(),
        count: 2 + paths.length + (emitter ? withRows.length : 0),
        missing: schemaDdl(engine, objects).missing,
        unwritten: paths.flatMap(([path], at) => (statements[at]!.length === 0 ? path : [])),
    };
}
