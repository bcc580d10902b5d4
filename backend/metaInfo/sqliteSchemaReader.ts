import { askCatalog, askCatalogAll, type AskRows } from "../catalogQuery.ts";
import { sqliteQueries, sqliteViewColumns } from "../sqliteQueries.ts";
import {
    describe,
    noOptions,
    optionsOf,
    type Check,
    type ColumnValue,
    type DatabaseSchema,
    type Index,
    type SchemaObject,
    type Table,
    type View,
} from "./schemaModel.ts";
import { indexDefinition, tableClauses, tableDefinitions, type TableClauses } from "./sqliteText.ts";

const isTrue = (text: string): boolean => text === "1";
const when = (condition: boolean, text = ""): string | false => condition && text;
const actionOf = (rule: string): string => (rule === "NO ACTION" ? "" : rule.toLowerCase());

/** All that the file tells of its structure; what no pragma knows is read from the stored texts. */
export async function readSqliteSchema(ask: AskRows): Promise<DatabaseSchema> {
    const { names: _names, ...queries } = sqliteQueries;
    const rows = await askCatalogAll(ask, queries);
    const relations = new Map<string, Table | View>();
    const columnClauses = new Map<string, TableClauses>();
    /** By the table and the key's columns. */
    const keyClauses = new Map<string, TableClauses>();
    for (const { name, type, isWithoutRowid, isStrict, definition } of rows.tables) {
        if (type === "view") {
            const columns = await askCatalog(ask, sqliteViewColumns, [name]).catch(() => []);
            relations.set(name, {
                ...describe("view", "", name),
                columns: columns.map((column) => ({
                    ...column,
                    nullable: true,
                    value: { from: "nothing" },
                    comment: "",
                    options: noOptions,
                })),
                indexes: [],
                definition,
            });
            continue;
        }
        const isVirtual = type === "virtual";
        const options = optionsOf({
            "without rowid": when(isTrue(isWithoutRowid)),
            strict: when(isTrue(isStrict)),
            definition: when(isVirtual, definition),
        });
        const clauses = isVirtual ? [] : tableDefinitions(definition).map(tableClauses);
        for (const clause of clauses) {
            (clause.column === undefined ? keyClauses : columnClauses).set(`${name}\0${clause.column ?? clause.keyColumns}`, clause);
        }
        const checks = clauses.flatMap((clause) => clause.checks);
        relations.set(name, {
            ...describe("table", "", name, { options }),
            columns: [],
            indexes: [],
            foreignKeys: [],
            checks: checks.map((check): Check => ({ ...check, named: check.name !== "", options: noOptions })),
        });
    }

    const indexedKeys = new Set(rows.indexes.filter(({ origin }) => origin === "pk").map(({ table }) => table));
    for (const row of rows.columns) {
        const owner = relations.get(row.table)!;
        const clauses = columnClauses.get(`${row.table}\0${row.name}`);
        // Such a key is the row's own number and has no index.
        const isRowid =
            row.keyPosition === "1"
            && row.type.toUpperCase() === "INTEGER"
            && !indexedKeys.has(row.table)
            && !("without rowid" in owner.options);
        let value: ColumnValue = isTrue(row.hasDefault) ? { from: "default", expression: row.default } : { from: "nothing" };
        if (clauses?.expression !== undefined) {
            value = { from: "expression", expression: clauses.expression, stored: row.hidden === "3" };
        } else if (isRowid) {
            value = { from: "identity", always: false, options: optionsOf({ autoincrement: when(clauses?.isAutoincrement ?? false) }) };
            const part = { column: row.name, isExpression: false, descending: false, options: noOptions };
            owner.indexes.push({ name: "", named: false, role: "primary key", options: noOptions, parts: [part] });
        }
        owner.columns.push({
            name: row.name,
            type: row.type.replace(/ GENERATED ALWAYS$/i, ""),
            nullable: !isTrue(row.isRequired),
            value,
            comment: "",
            options: optionsOf({ collate: clauses?.collation, "on conflict": clauses?.conflict }),
        });
    }

    let index: Index | undefined;
    let indexName = "";
    let written: ReturnType<typeof indexDefinition> | undefined;
    for (const row of rows.indexes) {
        if (!index || indexName !== row.name) {
            indexName = row.name;
            written = row.definition ? indexDefinition(row.definition) : undefined;
            const isMadeUp = row.name.startsWith("sqlite_autoindex_");
            const roles: Record<string, Index["role"]> = { pk: "primary key", u: "unique key" };
            index = {
                name: isMadeUp ? "" : row.name,
                named: !isMadeUp,
                role: roles[row.origin] ?? (isTrue(row.isUnique) ? "unique index" : "index"),
                parts: [],
                options: optionsOf({ where: written?.condition }),
            };
            relations.get(row.table)!.indexes.push(index);
        }
        const usual = columnClauses.get(`${row.table}\0${row.column}`)?.collation ?? "BINARY";
        index.parts.push({
            column: row.column || written!.parts[index.parts.length]!,
            isExpression: row.columnNumber === "-2",
            descending: isTrue(row.isDescending),
            options: optionsOf({ collate: when(row.collation.toUpperCase() !== usual.toUpperCase(), row.collation) }),
        });
    }
    for (const [name, { indexes }] of relations) {
        for (const key of indexes) {
            const conflict = keyClauses.get(`${name}\0${key.parts.map(({ column }) => column).join()}`)?.conflict;
            if (conflict && !key.named) {
                key.options = { ...key.options, "on conflict": conflict };
            }
        }
    }

    let keyPlace = "";
    for (const row of rows.foreignKeys) {
        const { foreignKeys } = relations.get(row.table) as Table;
        if (keyPlace !== `${row.table}\0${row.number}`) {
            keyPlace = `${row.table}\0${row.number}`;
            const actions = { onDelete: actionOf(row.onDelete), onUpdate: actionOf(row.onUpdate) };
            const target = { targetSchema: "", targetTable: row.target, targetColumns: [] };
            foreignKeys.push({ name: "", named: false, options: noOptions, columns: [], ...target, ...actions });
        }
        const key = foreignKeys.at(-1)!;
        key.columns.push(row.column);
        // Without a name it is the other table's key.
        if (row.targetColumn) {
            key.targetColumns.push(row.targetColumn);
        }
        const place = `${row.table}\0${key.columns.join()}`;
        key.options = optionsOf({ deferrable: (keyClauses.get(place) ?? columnClauses.get(place))?.deferrable });
    }

    const triggers = rows.triggers.map(({ name, table, definition }): SchemaObject => ({
        ...describe("trigger", "", name, { signature: table }),
        table,
        definition,
    }));
    const [{ version = "", encoding = "" } = {}] = rows.database;
    return { engine: "sqlite", version, options: { encoding }, objects: [...relations.values(), ...triggers] };
}
