/*
 * Turns the rows of SQLite's catalog, together with clauses parsed from the stored CREATE
 * statements, into a list of tables, views and triggers. The catalog queries are answered first,
 * and a builder used for one reading then fills a shared map of tables and views. These must be in
 * the map before columns, indexes and foreign keys are attached to them by name. Columns of views
 * are asked for separately, one view at a time. Expressions are rewritten last, when the columns
 * and indexes of a table are complete.
 */
import { askCatalog, askCatalogAll, type AskRows } from "../catalogQuery.ts";
import { sqliteQueries, sqliteViewColumns } from "../sqliteQueries.ts";
import { grouped } from "./foundObjects.ts";
import {
    describe,
    noOptions,
    optionsOf,
    when,
    type Check,
    type ColumnValue,
    type DatabaseSchema,
    type Index,
    type Options,
    type SchemaObject,
    type Table,
    type View,
} from "./schemaModel.ts";
import { indexDefinition, tableClauses, tableDefinitions, withPlainTexts, type TableClauses } from "./sqliteText.ts";

/**
 * Other origins, such as that of an index from CREATE INDEX, aren't found here, and `isUnique`
 * then decides the role.
 */
const roles: Record<string, Index["role"]> = { pk: "primary key", u: "unique key" };

const isTrue = (text: string): boolean => text === "1";
/**
 * `NO ACTION` is what SQLite does without a rule, so it becomes empty. `CASCADE` becomes
 * `cascade`.
 */
const actionOf = (rule: string): string => (rule === "NO ACTION" ? "" : rule.toLowerCase());

const askAll = (ask: AskRows) => {
    // No step below uses the rows of the names query, so it isn't asked. `Rows` follows from this
    // selection.
    const { names: _names, ...queries } = sqliteQueries;
    return askCatalogAll(ask, queries);
};

type Rows = Awaited<ReturnType<typeof askAll>>;

/**
 * SQLite accepts these names for a row's number though no column is declared with them. Without
 * them, `"rowid" > 5` would be rewritten to compare a string.
 */
const rowNumbers = ["rowid", "oid", "_rowid_"];

/**
 * Changes the table in place, so that its expressions can be used in a new object: `net <> "no
 * number"` becomes `net <> 'no number'`. Views stay as they are.
 */
function usePlainTexts(table: Table | View): void {
    if (table.kind !== "table") {
        return;
    }
    // In lower case, because `withPlainTexts` looks names up that way.
    const names = new Set([...table.columns.map(({ name }) => name.toLowerCase()), ...rowNumbers]);
    const plain = (expression: string): string => (expression.includes('"') ? withPlainTexts(expression, names) : expression);
    for (const column of table.columns) {
        const { value } = column;
        // This covers defaults as well as generated columns, since both have an expression.
        column.value = "expression" in value ? { ...value, expression: plain(value.expression) } : value;
    }
    table.checks = table.checks.map((check) => ({ ...check, expression: plain(check.expression) }));
    // Only parts that are expressions are rewritten. The plain name of a column isn't SQL text and
    // may itself contain a quote.
    table.indexes = table.indexes.map((index) => ({
        ...index,
        parts: index.parts.map((part) => (part.isExpression ? { ...part, column: plain(part.column) } : part)),
        options: optionsOf({ ...index.options, where: index.options.where && plain(index.options.where) }),
    }));
}

/** A key may write its columns in another case than the table. */
const placeOf = (table: string, columns: string): string => `${table}\0${columns.toLowerCase()}`;

/** Builds the tables and views from the catalog's rows. Properties that no pragma returns are read from the stored texts. */
class SqliteStructure {
    private readonly rows: Rows;
    /** By name. */
    private readonly relations = new Map<string, Table | View>();
    /** The clauses of columns in a table's text, by table and column. */
    private readonly columnClauses = new Map<string, TableClauses>();
    /** The clauses of keys and foreign keys, by `placeOf`. */
    private readonly keyClauses = new Map<string, Pick<TableClauses, "keyConflict" | "deferrable">>();

    constructor(rows: Rows) {
        this.rows = rows;
    }

    /** The columns of all views can't be read in one query. */
    async read(viewColumns: (view: string) => Promise<View["columns"]>): Promise<SchemaObject[]> {
        for (const table of this.rows.tables) {
            const { name, type, definition } = table;
            if (type === "view") {
                this.relations.set(name, { ...describe("view", "", name), columns: await viewColumns(name), indexes: [], definition });
            } else {
                this.addTable(table);
            }
        }
        // Columns go before indexes, so that a primary key without an index comes first in the
        // list. Quoted texts need the complete columns and indexes, so they come last.
        this.addColumns();
        this.addIndexes();
        this.addForeignKeys();
        this.relations.forEach(usePlainTexts);
        return [...this.relations.values(), ...this.triggers()];
    }

    private addTable({ name, type, isWithoutRowid, isStrict, definition }: Rows["tables"][number]): void {
        const isVirtual = type === "virtual";
        const options = optionsOf({
            "without rowid": when(isTrue(isWithoutRowid)),
            strict: when(isTrue(isStrict)),
            definition: when(isVirtual, definition),
        });
        // The parentheses of a virtual table hold arguments for its module rather than column
        // definitions. They aren't parsed, and the whole statement is kept as an option instead.
        const clauses = isVirtual ? [] : tableDefinitions(definition).map(tableClauses);
        for (const clause of clauses) {
            if (clause.column !== undefined) {
                this.columnClauses.set(`${name}\0${clause.column}`, clause);
            }
            // The same columns may be a key and a foreign key.
            const place = placeOf(name, clause.keyColumns);
            // With `a int unique on conflict replace, foreign key (a) references b deferrable`,
            // two definitions share one place. The second must add to the first, or the conflict
            // action would be lost.
            const { keyConflict, deferrable } = this.keyClauses.get(place) ?? {};
            // An empty `deferrable` means deferrable but not initially deferred, so only undefined
            // may fall back to the earlier value.
            this.keyClauses.set(place, {
                keyConflict: clause.keyConflict ?? keyConflict,
                deferrable: clause.deferrable ?? deferrable,
            });
        }
        const checks = clauses
            .flatMap((clause) => clause.checks)
            .map((check): Check => ({ ...check, named: check.name !== "", options: noOptions }));
        this.relations.set(name, { ...describe("table", "", name, { options }), columns: [], indexes: [], foreignKeys: [], checks });
    }

    private addColumns(): void {
        // If the primary key has an index, it isn't the row's number, even for a single INTEGER
        // column, as in `id integer primary key desc`.
        const indexedKeys = new Set(this.rows.indexes.filter(({ origin }) => origin === "pk").map(({ table }) => table));
        for (const row of this.rows.columns) {
            const owner = this.relations.get(row.table)!;
            const clauses = this.columnClauses.get(`${row.table}\0${row.name}`);
            // Such a key is the row's own number and has no index.
            const isRowid =
                row.keyPosition === "1"
                && row.type.toUpperCase() === "INTEGER"
                && !indexedKeys.has(row.table)
                && !("without rowid" in owner.options);
            let value: ColumnValue = isTrue(row.hasDefault) ? { from: "default", expression: row.default } : { from: "nothing" };
            // A generated column takes its expression from the table's text. This goes before the
            // check for a row number and replaces any default.
            if (clauses?.expression !== undefined) {
                value = { from: "expression", expression: clauses.expression, stored: row.hidden === "3" };
            } else if (isRowid) {
                value = { from: "identity", always: false, options: optionsOf({ autoincrement: when(clauses?.isAutoincrement ?? false) }) };
                const part = { column: row.name, isExpression: false, descending: false, options: noOptions };
                const options = this.keyOptions(row.table, [row.name]);
                // `addIndexes` never meets this key, because the catalog has no index for it.
                owner.indexes.push({ name: "", named: false, role: "primary key", options, parts: [part] });
            }
            // SQLite can count the words before `AS` as part of the type, so `REAL GENERATED
            // ALWAYS` is cut to `REAL`.
            owner.columns.push({
                name: row.name,
                type: row.type.replace(/ GENERATED ALWAYS$/i, ""),
                nullable: !isTrue(row.isRequired),
                value,
                comment: "",
                options: optionsOf({ collate: clauses?.collation, "on conflict": clauses?.missingConflict }),
            });
        }
    }

    private keyOptions(table: string, columns: readonly string[]): Options {
        // The columns are joined like `keyColumns` in `tableClauses`, by commas without spaces.
        // `unique (Customer, net)` and the catalog's `customer` and `net` both lead to
        // `customer,net`.
        return optionsOf({ "on conflict": this.keyClauses.get(placeOf(table, columns.join()))?.keyConflict });
    }

    private addIndexes(): void {
        // There is one row for each part of an index, and the rows of a group repeat what belongs
        // to the index as a whole.
        for (const parts of grouped(this.rows.indexes, ({ table, name }) => `${table}\0${name}`).values()) {
            const { table, name, origin, isUnique, definition } = parts[0]!;
            // SQLite gives such names to the indexes it creates for keys. They are dropped, since
            // CREATE INDEX can't use names with this prefix.
            const isMadeUp = name.startsWith("sqlite_autoindex_");
            const written = definition ? indexDefinition(definition) : undefined;
            // An expression has no column name, so its text is taken from the same position in the
            // CREATE INDEX statement. For `(lower(net) desc, customer)`, the first part becomes
            // `lower(net)`.
            const columns = parts.map(({ column }, at) => column || written!.parts[at]!);
            this.relations.get(table)!.indexes.push({
                name: isMadeUp ? "" : name,
                named: !isMadeUp,
                role: roles[origin] ?? (isTrue(isUnique) ? "unique index" : "index"),
                parts: parts.map((part, at) => {
                    // A collation is only recorded where it differs from the column's own.
                    // `nocase` is kept for a column without a COLLATE clause, but left out for one
                    // declared with `collate nocase`.
                    const usual = this.columnClauses.get(`${table}\0${part.column}`)?.collation ?? "BINARY";
                    return {
                        column: columns[at]!,
                        isExpression: part.columnNumber === "-2",
                        descending: isTrue(part.isDescending),
                        options: optionsOf({ collate: when(part.collation.toUpperCase() !== usual.toUpperCase(), part.collation) }),
                    };
                }),
                options: isMadeUp ? this.keyOptions(table, columns) : optionsOf({ where: written?.condition }),
            });
        }
    }

    private addForeignKeys(): void {
        // A foreign key over several columns has one row for each of them.
        for (const parts of grouped(this.rows.foreignKeys, ({ table, number }) => `${table}\0${number}`).values()) {
            const { table, target, onDelete, onUpdate } = parts[0]!;
            const columns = parts.map(({ column }) => column);
            const owner = this.relations.get(table) as Table;
            owner.foreignKeys.push({
                name: "",
                named: false,
                columns,
                targetSchema: "",
                targetTable: target,
                // Without column names, it refers to the other table's primary key.
                targetColumns: parts.map(({ targetColumn }) => targetColumn).filter((column) => column !== ""),
                onDelete: actionOf(onDelete),
                onUpdate: actionOf(onUpdate),
                options: optionsOf({ deferrable: this.keyClauses.get(placeOf(table, columns.join()))?.deferrable }),
            });
        }
    }

    private triggers(): SchemaObject[] {
        return this.rows.triggers.map(({ name, table, definition }) => ({
            ...describe("trigger", "", name, { signature: table }),
            table,
            definition,
        }));
    }
}

/** Reads the complete structure of the file. */
export async function readSqliteSchema(ask: AskRows): Promise<DatabaseSchema> {
    const rows = await askAll(ask);
    const objects = await new SqliteStructure(rows).read(async (view) => {
        // A view may refer to a table that is gone. It then gets no columns, and the rest of the
        // structure can still be read.
        const columns = await askCatalog(ask, sqliteViewColumns, [view]).catch(() => []);
        return columns.map((column) => ({ ...column, nullable: true, value: { from: "nothing" }, comment: "", options: noOptions }));
    });
    // Without a row, both values become empty.
    const [{ version = "", encoding = "" } = {}] = rows.database;
    return { engine: "sqlite", version, options: { encoding }, objects };
}
