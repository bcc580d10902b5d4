import { quotedName } from "../../language/sqlNames.ts";
import { askCatalogAll, type AskRows } from "../catalogQuery.ts";
import { mssqlBulkTableQueries, mssqlQueries } from "../mssqlQueries.ts";
import {
    describe,
    noOptions,
    objectKey,
    optionsOf,
    type Column,
    type ColumnValue,
    type DatabaseSchema,
    type Index,
    type Parameter,
    type SchemaObject,
    type Table,
    type View,
} from "./schemaModel.ts";
import { mssqlRoutineKinds } from "./schemaNames.ts";

const isTrue = (text: string): boolean => text === "1";
const when = (condition: boolean, text = ""): string | false => condition && text;
const quote = (name: string): string => quotedName("mssql", name);

/** Types whose length is told in bytes, by how many a character has. */
const bytesOfCharacter: Record<string, number> = { nchar: 2, nvarchar: 2, char: 1, varchar: 1, binary: 1, varbinary: 1 };

interface Typed {
    type: string;
    length: string;
    precision: string;
    scale: string;
}

function typeText({ type, length, precision, scale }: Typed): string {
    const bytes = bytesOfCharacter[type];
    if (bytes) {
        return `${type}(${length === "-1" ? "max" : Number(length) / bytes})`;
    }
    if (type === "decimal" || type === "numeric") {
        return `${type}(${precision},${scale})`;
    }
    return ["datetime2", "datetimeoffset", "time"].includes(type) ? `${type}(${scale})` : type;
}

/** "NO_ACTION" is what happens without being asked for. */
const actionOf = (rule: string): string => (rule === "NO_ACTION" ? "" : rule.toLowerCase().replace("_", " "));

const routineKinds: Partial<Record<string, "function" | "procedure" | "aggregate">> = mssqlRoutineKinds;

/** All that the server tells of the session's database. */
export async function readMssqlSchema(ask: AskRows): Promise<DatabaseSchema> {
    // In milliseconds: somebody's open change of a table would keep us waiting as long as it stands.
    await ask({ text: "SET LOCK_TIMEOUT 5000" });
    const { databases: _databases, needs, ...queries } = mssqlQueries;
    const rows = await askCatalogAll(ask, { ...queries, ...mssqlBulkTableQueries });
    // Only the owners of a database may ask who needs whom.
    const needed = await askCatalogAll(ask, { needs }).catch(() => ({ needs: [] }));

    const objects: SchemaObject[] = [];
    const byId = new Map<string, SchemaObject>();
    const names = new Map(rows.names.map((name) => [name.id, name]));
    const add = (id: string, object: SchemaObject): void => {
        objects.push(object);
        byId.set(id, object);
    };
    const comments = new Map(rows.comments.map(({ object, column, text }) => [`${object} ${column}`, text]));
    const modules = new Map(rows.modules.map((module) => [module.id, module]));
    const tables = new Map(rows.tables.map((table) => [table.id, table]));
    const disabledTriggers = new Set(rows.triggers.filter(({ isDisabled }) => isTrue(isDisabled)).map(({ id }) => id));
    const sequences = new Map(rows.sequences.map((sequence) => [sequence.id, sequence]));
    const synonyms = new Map(rows.synonyms.map(({ id, target }) => [id, target]));

    const columns = new Map<string, Map<string, Column>>();
    for (const row of rows.columns) {
        let value: ColumnValue = row.default ? { from: "default", expression: row.default } : { from: "nothing" };
        if (row.seed) {
            const options = optionsOf({ seed: when(row.seed !== "1", row.seed), increment: when(row.increment !== "1", row.increment) });
            value = { from: "identity", always: true, options };
        } else if (row.computed) {
            value = { from: "expression", expression: row.computed, stored: isTrue(row.isPersisted) };
        }
        const known = columns.get(row.object) ?? new Map<string, Column>();
        columns.set(row.object, known);
        known.set(row.number, {
            name: row.name,
            type: isTrue(row.isUserType) && row.typeSchema !== "sys" ? `${quote(row.typeSchema)}.${quote(row.type)}` : typeText(row),
            nullable: isTrue(row.isNullable),
            value,
            comment: comments.get(`${row.object} ${row.number}`) ?? "",
            options: optionsOf({
                collate: when(row.collation !== "" && row.collation !== rows.database[0]?.collation, row.collation),
                rowguidcol: when(isTrue(row.isRowGuid)),
                filestream: when(isTrue(row.isFileStream)),
                sparse: when(isTrue(row.isSparse)),
                hidden: when(isTrue(row.isHidden)),
                "generated always as row": { 1: "start", 2: "end" }[row.generated],
                "default constraint": when(isTrue(row.isDefaultNamed), row.defaultName),
                "masked with": row.mask || undefined,
            }),
        });
    }
    const columnsOf = (id: string): Column[] => [...(columns.get(id)?.values() ?? [])];
    const columnName = (object: string, number: string): string => columns.get(object)?.get(number)?.name ?? "";

    for (const { name } of rows.schemas) {
        if (name !== "dbo") {
            add(`schema ${name}`, { ...describe("schema", "", name), definition: `CREATE SCHEMA ${quote(name)}` });
        }
    }
    for (const { id, schema, name, kind, parent } of rows.names) {
        const comment = comments.get(`${id} 0`) ?? "";
        const module = modules.get(id);
        const definition = module?.definition ?? "";
        const settings = {
            "ansi_nulls off": when(module !== undefined && !isTrue(module.usesAnsiNulls)),
            "quoted_identifier off": when(module !== undefined && !isTrue(module.usesQuotedIdentifier)),
        };
        const routineKind = routineKinds[kind];
        if (kind === "U" || kind === "ET") {
            const table = tables.get(id);
            const options = optionsOf({
                external: when(kind === "ET"),
                "memory_optimized durability": when(isTrue(table?.isMemoryOptimized ?? ""), table?.durability),
                "system_versioning history_table": table?.historyTable || undefined,
                data_compression: when((table?.compression || "NONE") !== "NONE", table?.compression),
            });
            const object: Table = {
                ...describe("table", schema, name, { comment, options }),
                columns: columnsOf(id),
                indexes: [],
                foreignKeys: [],
                checks: [],
            };
            add(id, object);
        } else if (kind === "V") {
            const view: View = {
                ...describe("view", schema, name, { comment, options: optionsOf(settings) }),
                columns: columnsOf(id),
                indexes: [],
                definition,
            };
            add(id, view);
        } else if (routineKind) {
            const own = rows.parameters.filter(({ object }) => object === id);
            const result = own.find(({ number }) => number === "0");
            const parameters = own
                .filter(({ number }) => number !== "0")
                .map((parameter): Parameter => ({
                    name: parameter.name,
                    type: typeText(parameter),
                    mode: isTrue(parameter.isOutput) ? "inout" : "in",
                    // Whether there is a default stands in the text only.
                    optional: false,
                }));
            const returns = result ? typeText(result) : routineKind === "function" ? "table" : "";
            add(id, { ...describe(routineKind, schema, name, { comment, options: optionsOf(settings) }), parameters, returns, definition });
        } else if (kind === "TR" || kind === "TA") {
            const table = names.get(parent)?.name ?? "";
            const options = optionsOf({ ...settings, enabled: when(disabledTriggers.has(id), "disable") });
            add(id, { ...describe("trigger", schema, name, { comment, options, signature: table }), table, definition });
        } else if (kind === "SO") {
            const sequence = sequences.get(id);
            const options = optionsOf({
                "start with": sequence?.start,
                "increment by": sequence?.increment,
                minvalue: sequence?.smallest,
                maxvalue: sequence?.largest,
                cycle: when(isTrue(sequence?.isCycling ?? "")),
                "no cache": when(!isTrue(sequence?.isCached ?? "1")),
                cache: sequence?.cache || undefined,
            });
            add(id, { ...describe("sequence", schema, name, { comment, options }), type: sequence?.type ?? "" });
        } else if (kind === "SN") {
            const text = `CREATE SYNONYM ${quote(schema)}.${quote(name)} FOR ${synonyms.get(id)}`;
            add(id, { ...describe("synonym", schema, name, { comment }), definition: text });
        } else {
            add(id, { ...describe("other", schema, name, { comment }), definition });
        }
    }
    for (const row of rows.userTypes) {
        const described = describe("type", row.schema, row.name);
        const base = typeText({ ...row, type: row.base });
        const nullable = isTrue(row.isNullable);
        const body = row.table
            ? ({ form: "composite", columns: columnsOf(row.table) } as const)
            : ({ form: "domain", base, nullable, expression: "", checks: [] } as const);
        add(row.table || `type ${row.schema}.${row.name}`, { ...described, body: { ...body } as never });
    }

    const indexColumns = new Map<string, (typeof rows.indexColumns)[number][]>();
    for (const column of rows.indexColumns) {
        const place = `${column.object} ${column.index}`;
        const known = indexColumns.get(place) ?? [];
        indexColumns.set(place, known);
        known.push(column);
    }
    for (const row of rows.indexes) {
        const owner = byId.get(row.object);
        if (!owner || !("indexes" in owner)) {
            continue;
        }
        const isPrimary = isTrue(row.isPrimaryKey);
        let role: Index["role"] = isTrue(row.isUnique) ? "unique index" : "index";
        if (isPrimary) {
            role = "primary key";
        } else if (isTrue(row.isUniqueKey)) {
            role = "unique key";
        }
        owner.indexes.push({
            name: row.name,
            named: !isTrue(row.isMadeUp),
            role,
            parts: (indexColumns.get(`${row.object} ${row.number}`) ?? []).map((part) => ({
                column: columnName(row.object, part.column),
                isExpression: false,
                descending: isTrue(part.isDescending),
                options: optionsOf({ include: when(isTrue(part.isIncluded)) }),
            })),
            options: optionsOf({
                // Unless told otherwise, only a primary key is the table itself.
                using: when(row.type !== (isPrimary ? "CLUSTERED" : "NONCLUSTERED"), row.type.toLowerCase()),
                where: row.condition || undefined,
                ignore_dup_key: when(isTrue(row.ignoresDuplicates), "on"),
                fillfactor: when(row.fillFactor !== "0" && row.fillFactor !== "", row.fillFactor),
                pad_index: when(isTrue(row.isPadded), "on"),
                disabled: when(isTrue(row.isDisabled)),
                on: row.dataSpace || undefined,
            }),
        });
    }

    for (const row of rows.foreignKeys) {
        const owner = byId.get(row.object);
        if (owner?.kind !== "table") {
            continue;
        }
        let key = owner.foreignKeys.at(-1);
        if (key?.name !== row.name) {
            const target = names.get(row.target);
            key = {
                name: row.name,
                named: !isTrue(row.isMadeUp),
                columns: [],
                targetSchema: target?.schema ?? "",
                targetTable: target?.name ?? "",
                targetColumns: [],
                onDelete: actionOf(row.onDelete),
                onUpdate: actionOf(row.onUpdate),
                options: optionsOf({ nocheck: when(isTrue(row.isDisabled)), "not trusted": when(isTrue(row.isNotTrusted)) }),
            };
            owner.foreignKeys.push(key);
        }
        key.columns.push(columnName(row.object, row.column));
        key.targetColumns.push(columnName(row.target, row.targetColumn));
    }
    for (const row of rows.checks) {
        const owner = byId.get(row.object);
        if (owner?.kind === "table") {
            const options = row.isDisabled === "1" ? optionsOf({ nocheck: "" }) : noOptions;
            owner.checks.push({ name: row.name, named: !isTrue(row.isMadeUp), expression: row.definition, options });
        }
    }
    for (const { from, to } of needed.needs) {
        const [object, other] = [byId.get(from), byId.get(to)];
        if (object && other) {
            object.needs.push(objectKey(other));
        }
    }
    for (const object of objects) {
        object.needs.sort();
    }
    const [{ version = "", collation = "" } = {}] = rows.database;
    return { engine: "mssql", version, options: { collate: collation }, objects };
}
