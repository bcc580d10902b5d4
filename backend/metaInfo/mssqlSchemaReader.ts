/*
 * Turns the rows of SQL Server's catalog into a `DatabaseSchema`. `readMssqlSchema` first limits
 * how long a query waits for locks, then fetches the rows, and after that `MssqlStructure` builds
 * the objects in memory without asking again. Rows refer to each other by object id and column
 * number, so the class keeps maps by these keys. Tables, views and table types are added with
 * empty lists, into which the later steps push indexes, foreign keys and checks. Catalog values
 * are text: a flag is "0" or "1", and an empty text means that there is no value.
 */
import { quotedName } from "../../language/sqlNames.ts";
import { askCatalogAll, type AskRows } from "../catalogQuery.ts";
import { mssqlBulkTableQueries, mssqlQueries } from "../mssqlQueries.ts";
import { StatementError } from "../sessions/backendSession.ts";
import { FoundObjects, grouped } from "./foundObjects.ts";
import {
    describe,
    optionsOf,
    when,
    type Column,
    type ColumnValue,
    type DatabaseSchema,
    type Index,
    type Parameter,
    type SchemaObject,
    type UserType,
} from "./schemaModel.ts";
import { mssqlModuleText } from "./mssqlModuleText.ts";
import { mssqlRoutineKinds } from "./schemaNames.ts";

/**
 * A plain truth test would take "0" for true, since it is a text that isn't empty.
 */
const isTrue = (text: string): boolean => text === "1";
const quote = (name: string): string => quotedName("mssql", name);

/** Types whose length the catalog gives in bytes, with the number of bytes in a character. */
const bytesOfCharacter: Record<string, number> = { nchar: 2, nvarchar: 2, char: 1, varchar: 1, binary: 1, varbinary: 1 };

/**
 * What the rows of columns, parameters and user types have in common. The numbers are text, as the
 * catalog query returns them.
 */
interface Typed {
    type: string;
    length: string;
    precision: string;
    scale: string;
}

/**
 * Writes a type as it appears in SQL. An nvarchar of 100 bytes becomes nvarchar(50), a decimal
 * shows its precision and scale, and a type without such details, for example int, keeps its bare
 * name.
 */
function typeText({ type, length, precision, scale }: Typed): string {
    const bytes = bytesOfCharacter[type];
    if (bytes) {
        // The catalog gives -1 for max, which must not be divided.
        return `${type}(${length === "-1" ? "max" : Number(length) / bytes})`;
    }
    if (type === "decimal" || type === "numeric") {
        return `${type}(${precision},${scale})`;
    }
    // A length of 20 gives (20 - 8) / 4 = 3 dimensions.
    if (type === "vector") {
        // Four bytes for each number after a head of eight.
        return `vector(${(Number(length) - 8) / 4})`;
    }
    // For these types the scale is the number of decimal places of the seconds.
    return ["datetime2", "datetimeoffset", "time"].includes(type) ? `${type}(${scale})` : type;
}

/** "NO_ACTION" is the default. */
const actionOf = (rule: string): string => (rule === "NO_ACTION" ? "" : rule.toLowerCase().replace("_", " "));

/**
 * The wider type allows a look-up with any kind from the catalog. A kind that isn't a routine
 * gives undefined, which `addNamedObjects` uses to tell them apart.
 */
const routineKinds: Partial<Record<string, "function" | "procedure" | "aggregate">> = mssqlRoutineKinds;

/**
 * If an id occurs twice, the last row wins.
 */
const byId = <Row extends { id: string }>(rows: readonly Row[]): ReadonlyMap<string, Row> => new Map(rows.map((row) => [row.id, row]));

async function askAll(ask: AskRows) {
    // The list of databases isn't part of a structure. `needs` is asked separately, so that a
    // refusal doesn't take the other rows with it.
    const { databases: _databases, needs, ...queries } = mssqlQueries;
    const rows = await askCatalogAll(ask, { ...queries, ...mssqlBulkTableQueries });
    // Only the owner of a database may query dependencies. A lost connection isn't such a refusal.
    const found = await askCatalogAll(ask, { needs }).catch((error: unknown) => {
        // Swallowing other errors too would let a structure without dependencies pass for a
        // complete one.
        if (error instanceof StatementError) {
            return { needs: [] };
        }
        throw error;
    });
    return { ...rows, ...found };
}

type Rows = Awaited<ReturnType<typeof askAll>>;
type NamedObject = Rows["names"][number];

/**
 * Tries identity, computed, default and nothing, in this order. An identity of (10, 1) keeps just
 * its seed, as 1 is the default for both numbers.
 */
function columnValue(row: Rows["columns"][number]): ColumnValue {
    if (row.seed) {
        const options = optionsOf({ seed: when(row.seed !== "1", row.seed), increment: when(row.increment !== "1", row.increment) });
        return { from: "identity", always: true, options };
    }
    // Not every login may read the expressions.
    if (row.isPersisted) {
        // The flag also tells whether the column is computed at all: it is "0" if the value is
        // computed on reading, "1" if it is stored, and empty for other columns. So a computed
        // column is recognized even if its expression can't be read.
        return { from: "expression", expression: row.computed, stored: isTrue(row.isPersisted) };
    }
    // A default whose name the server made up has "0" here, which still counts as a default.
    return row.isDefaultNamed ? { from: "default", expression: row.default } : { from: "nothing" };
}

/** Any other word belongs to a columnstore index. */
const compressionOf = (row: { compression: string } | undefined): string | false =>
    when(/^(?:ROW|PAGE)$/.test(row?.compression ?? ""), row?.compression);

/**
 * Goes from the special to the general, because the index of a primary or unique key is unique as
 * well and would otherwise be taken for a plain unique index.
 */
function roleOf(row: Rows["indexes"][number]): Index["role"] {
    if (isTrue(row.isPrimaryKey)) {
        return "primary key";
    }
    return isTrue(row.isUniqueKey) ? "unique key" : isTrue(row.isUnique) ? "unique index" : "index";
}

/** Builds the objects from the catalog's rows, one kind after another, since later kinds refer to earlier ones. */
class MssqlStructure {
    private readonly rows: Rows;
    /**
     * By object id, or by a key made of the name for schemas and for types without a table.
     */
    private readonly objects = new FoundObjects();
    /** By object and column. The object's own comment has column 0. */
    private readonly comments: ReadonlyMap<string, string>;
    /**
     * By id. Also gives the tables of triggers and the targets of foreign keys.
     */
    private readonly names: ReadonlyMap<string, NamedObject>;
    /** The texts of views, routines and triggers. */
    private readonly modules: ReadonlyMap<string, Rows["modules"][number]>;
    /** By object and number. */
    private readonly columns = new Map<string, Map<string, Column>>();

    constructor(rows: Rows) {
        this.rows = rows;
        // The space keeps the keys apart: object 1 with column 23 isn't object 12 with column 3.
        this.comments = new Map(rows.comments.map(({ object, column, text }) => [`${object} ${column}`, text]));
        this.names = byId(rows.names);
        this.modules = byId(rows.modules);
    }

    /**
     * The order matters. Columns come first, because tables, views and table types copy their list
     * when they are added, and indexes find their columns by number. Indexes, foreign keys and
     * checks need an owner that has been added, and so do the dependencies, which connect objects
     * by id.
     */
    read(): SchemaObject[] {
        this.readColumns();
        this.addSchemas();
        this.addNamedObjects();
        this.addTypes();
        this.addIndexes();
        this.addForeignKeys();
        this.addChecks();
        for (const { from, to } of [...this.rows.needs, ...this.rows.usedTypes]) {
            this.objects.addNeed(from, to);
        }
        return this.objects.all();
    }

    /**
     * In the order of the rows. An unknown id gives an empty list.
     */
    private columnsOf(id: string): Column[] {
        return [...(this.columns.get(id)?.values() ?? [])];
    }

    /**
     * Empty if `readColumns` left the column out or the catalog didn't list it. `addIndexes`
     * relies on that.
     */
    private columnName(object: string, number: string): string {
        return this.columns.get(object)?.get(number)?.name ?? "";
    }

    private readColumns(): void {
        // A column that has the database's own collation doesn't repeat it among its options.
        const collation = this.rows.database[0]?.collation;
        const masks = new Map(this.rows.masks.map(({ object, column, mask }) => [`${object} ${column}`, mask]));
        // Other hidden columns belong to ledger and graph tables. The server creates and fills them itself.
        for (const row of this.rows.columns.filter(({ isHidden, generated }) => !isTrue(isHidden) || /^[12]$/.test(generated))) {
            // The first row of an object creates its map. Columns are kept by number, since the
            // rows of indexes and foreign keys refer to them that way.
            const known = this.columns.get(row.object) ?? new Map<string, Column>();
            this.columns.set(row.object, known);
            // A user type is written with its schema, like [dbo].[Email], unless it belongs to
            // sys. A `generated` other than 1 or 2 adds no option, and the name of a default
            // constraint is left out if the server made it up.
            known.set(row.number, {
                name: row.name,
                type: isTrue(row.isUserType) && row.typeSchema !== "sys" ? `${quote(row.typeSchema)}.${quote(row.type)}` : typeText(row),
                nullable: isTrue(row.isNullable),
                value: columnValue(row),
                comment: this.comments.get(`${row.object} ${row.number}`) ?? "",
                options: optionsOf({
                    collate: when(row.collation !== "" && row.collation !== collation, row.collation),
                    rowguidcol: when(isTrue(row.isRowGuid)),
                    filestream: when(isTrue(row.isFileStream)),
                    sparse: when(isTrue(row.isSparse)),
                    hidden: when(isTrue(row.isHidden)),
                    "generated always as row": { 1: "start", 2: "end" }[row.generated],
                    "default constraint": when(isTrue(row.isDefaultNamed), row.defaultName),
                    "masked with": masks.get(`${row.object} ${row.number}`),
                }),
            });
        }
    }

    private addSchemas(): void {
        for (const { name } of this.rows.schemas) {
            // This schema exists in any SQL Server database, so it needs no statement.
            if (name !== "dbo") {
                this.objects.add(`schema ${name}`, { ...describe("schema", "", name), definition: `CREATE SCHEMA ${quote(name)}` });
            }
        }
    }

    /** The catalog lists these kinds together, and that order is kept. */
    private addNamedObjects(): void {
        const tables = byId(this.rows.tables);
        const triggers = byId(this.rows.triggers);
        const sequences = byId(this.rows.sequences);
        const synonyms = byId(this.rows.synonyms);
        const parameters = grouped(this.rows.parameters, ({ object }) => object);
        for (const named of this.rows.names) {
            const { id, kind, schema, name } = named;
            const routineKind = routineKinds[kind];
            const comment = this.comments.get(`${id} 0`) ?? "";
            if (kind === "U" || kind === "ET") {
                this.addTable(named, comment, tables.get(id));
            } else if (kind === "V") {
                // The list of indexes is filled by `addIndexes`, for views as for tables.
                const view = { columns: this.columnsOf(id), indexes: [], definition: this.textOf(id) };
                this.objects.add(id, { ...describe("view", schema, name, { comment, options: optionsOf(this.settingsOf(id)) }), ...view });
            } else if (routineKind) {
                this.addRoutine(named, routineKind, comment, parameters.get(id) ?? []);
            } else if (kind === "TR" || kind === "TA") {
                // The name of the table is also the trigger's signature and so part of its key.
                const table = this.names.get(named.parent)?.name ?? "";
                // A trigger without a row of its own counts as enabled.
                const isDisabled = isTrue(triggers.get(id)?.isDisabled ?? "");
                const options = optionsOf({ ...this.settingsOf(id), enabled: when(isDisabled, "disable") });
                const described = describe("trigger", schema, name, { comment, options, signature: table });
                this.objects.add(id, { ...described, table, definition: this.textOf(id) });
            } else if (kind === "SO") {
                this.addSequence(named, comment, sequences.get(id));
            } else if (kind === "SN") {
                // The target is inserted as the catalog gives it, with its brackets, so it isn't
                // quoted again.
                const definition = `CREATE SYNONYM ${quote(schema)}.${quote(name)} FOR ${synonyms.get(id)?.target}`;
                this.objects.add(id, { ...describe("synonym", schema, name, { comment }), definition });
            } else {
                // A kind without a branch of its own is still listed. Its definition is empty
                // unless the server has a text for it.
                this.objects.add(id, { ...describe("other", schema, name, { comment }), definition: this.textOf(id) });
            }
        }
    }

    /**
     * Empty if the server gives no text, as for an encrypted module. The current schema and name
     * are passed along, because the text may still contain older ones.
     */
    private textOf(id: string): string {
        const { schema = "", name = "" } = this.names.get(id) ?? {};
        return mssqlModuleText(this.modules.get(id)?.definition ?? "", schema, name);
    }

    /** The settings with which the server read the text when the object was created. */
    private settingsOf(id: string): Record<string, string | false> {
        // Without a row neither setting is reported, so a missing text doesn't look like one that
        // was created with both turned off.
        const module = this.modules.get(id);
        return {
            "ansi_nulls off": when(module !== undefined && !isTrue(module.usesAnsiNulls)),
            "quoted_identifier off": when(module !== undefined && !isTrue(module.usesQuotedIdentifier)),
        };
    }

    /**
     * `table` is undefined if the catalog has no further row for this id. The options that depend
     * on it are left out then.
     */
    private addTable({ id, kind, schema, name }: NamedObject, comment: string, table: Rows["tables"][number] | undefined): void {
        const options = optionsOf({
            external: when(kind === "ET"),
            "memory_optimized durability": when(isTrue(table?.isMemoryOptimized ?? ""), table?.durability),
            "system_versioning history_table": table?.historyTable || undefined,
            data_compression: compressionOf(table),
        });
        // Later steps push into these lists, so they must be new for each table.
        const parts = { columns: this.columnsOf(id), indexes: [], foreignKeys: [], checks: [] };
        this.objects.add(id, { ...describe("table", schema, name, { comment, options }), ...parts });
    }

    private addRoutine(
        { id, schema, name }: NamedObject,
        kind: "function" | "procedure" | "aggregate",
        comment: string,
        own: Rows["parameters"],
    ): void {
        // The first one is the return value of a function.
        const result = own.find(({ number }) => number === "0");
        // An output parameter also takes a value in, so its mode is "inout".
        const parameters = own
            .filter((parameter) => parameter !== result)
            .map((parameter): Parameter => ({
                name: parameter.name,
                type: typeText(parameter),
                mode: isTrue(parameter.isOutput) ? "inout" : "in",
                // Only the text shows whether there is a default.
                optional: false,
            }));
        // A function without a row of number 0 returns a table. For a procedure, `returns` is
        // empty.
        this.objects.add(id, {
            ...describe(kind, schema, name, { comment, options: optionsOf(this.settingsOf(id)) }),
            parameters,
            returns: result ? typeText(result) : kind === "function" ? "table" : "",
            definition: this.textOf(id),
        });
    }

    private addSequence({ id, schema, name }: NamedObject, comment: string, sequence: Rows["sequences"][number] | undefined): void {
        // Without a row no options are given; the fallback "1" for `isCached` prevents a false "no
        // cache". If caching is on but no size is known, neither of the two is listed, and the
        // server chooses the size.
        const options = optionsOf({
            "start with": sequence?.start,
            "increment by": sequence?.increment,
            minvalue: sequence?.smallest,
            maxvalue: sequence?.largest,
            cycle: when(isTrue(sequence?.isCycling ?? "")),
            "no cache": when(!isTrue(sequence?.isCached ?? "1")),
            cache: sequence?.cache || undefined,
        });
        this.objects.add(id, { ...describe("sequence", schema, name, { comment, options }), type: sequence?.type ?? "" });
    }

    private addTypes(): void {
        for (const row of this.rows.userTypes) {
            // A row with `table` is a table type, whose columns have been read under that id. Any
            // other is an alias of a base type, such as an nvarchar(200) that can't be null.
            const body: UserType["body"] = row.table
                ? { form: "composite", columns: this.columnsOf(row.table), indexes: [], checks: [] }
                : {
                      form: "domain",
                      base: typeText({ ...row, type: row.base }),
                      nullable: isTrue(row.isNullable),
                      expression: "",
                      checks: [],
                  };
            // A table type is kept by the id of its table, so that the rows of its indexes and
            // checks lead to it.
            this.objects.add(row.table || `type ${row.schema}.${row.name}`, { ...describe("type", row.schema, row.name), body });
        }
    }

    /** What the indexes and checks of an object belong to. */
    private ownerOf(id: string): SchemaObject | UserType["body"] | undefined {
        // A type holds its lists in its body, whereas tables and views have them directly.
        const object = this.objects.get(id);
        return object?.kind === "type" ? object.body : object;
    }

    private addIndexes(): void {
        // The numbers of indexes start again in each table, so the key needs both.
        const columns = grouped(this.rows.indexColumns, ({ object, index }) => `${object} ${index}`);
        for (const row of this.rows.indexes) {
            const owner = this.ownerOf(row.object);
            // The owner may be missing or of a kind that has no indexes here, such as a function.
            if (!owner || !("indexes" in owner)) {
                continue;
            }
            const role = roleOf(row);
            // Key columns and included ones share one list, in which the option `include` marks
            // the latter.
            const parts = (columns.get(`${row.object} ${row.number}`) ?? []).map((part) => ({
                column: this.columnName(row.object, part.column),
                isExpression: false,
                descending: isTrue(part.isDescending),
                options: optionsOf({ include: when(isTrue(part.isIncluded)) }),
            }));
            if (parts.some(({ column }) => column === "")) {
                // It belongs to a column that only the server uses, as in graph tables.
                continue;
            }
            // Whether `using` is set depends on the role: a nonclustered primary key gets
            // "nonclustered" and a clustered unique key "clustered", but a clustered primary key
            // and a nonclustered index get nothing. The index with number 1 lists no compression,
            // because `addTable` has already noted that of the table.
            owner.indexes?.push({
                name: row.name,
                named: !isTrue(row.isMadeUp),
                role,
                parts,
                options: optionsOf({
                    // By default, only a primary key is clustered.
                    using: when(row.type !== (role === "primary key" ? "CLUSTERED" : "NONCLUSTERED"), row.type.toLowerCase()),
                    "using xml index": row.xmlIndex || undefined,
                    // Numbers such as 1.800000000000000e+002.
                    bounding_box: row.boundingBox ? row.boundingBox.split(" ").map(Number).join(", ") : undefined,
                    where: row.condition || undefined,
                    ignore_dup_key: when(isTrue(row.ignoresDuplicates), "on"),
                    fillfactor: when(row.fillFactor !== "0" && row.fillFactor !== "", row.fillFactor),
                    pad_index: when(isTrue(row.isPadded), "on"),
                    disabled: when(isTrue(row.isDisabled)),
                    on: row.dataSpace || undefined,
                    "partitioned by": row.partitionColumn || undefined,
                    // The clustered index is the table itself.
                    data_compression: row.number !== "1" && compressionOf(row),
                }),
            });
        }
    }

    /** Each row is one column of a key. */
    private addForeignKeys(): void {
        for (const row of this.rows.foreignKeys) {
            const owner = this.objects.get(row.object);
            const target = this.names.get(row.target);
            // The login may have no rights on the other table, whose name is hidden then.
            if (owner?.kind !== "table" || !target) {
                continue;
            }
            // The rows of a key must follow one another, as they are compared with the last key
            // alone. A key on two columns creates an entry with its first row and extends it with
            // the second.
            let key = owner.foreignKeys.at(-1);
            if (key?.name !== row.name) {
                key = {
                    name: row.name,
                    named: !isTrue(row.isMadeUp),
                    columns: [],
                    targetSchema: target.schema,
                    targetTable: target.name,
                    targetColumns: [],
                    onDelete: actionOf(row.onDelete),
                    onUpdate: actionOf(row.onUpdate),
                    options: optionsOf({ nocheck: when(isTrue(row.isDisabled)), "not trusted": when(isTrue(row.isNotTrusted)) }),
                };
                owner.foreignKeys.push(key);
            }
            // Both lists grow together, so names at the same position form a pair.
            key.columns.push(this.columnName(row.object, row.column));
            key.targetColumns.push(this.columnName(row.target, row.targetColumn));
        }
    }

    private addChecks(): void {
        for (const row of this.rows.checks) {
            const owner = this.ownerOf(row.object);
            // Objects without this list, such as views, are passed over.
            if (owner && "checks" in owner) {
                // The two flags are independent: a check can apply to new rows although the
                // existing ones haven't been verified.
                const options = optionsOf({ nocheck: when(isTrue(row.isDisabled)), "not trusted": when(isTrue(row.isNotTrusted)) });
                owner.checks?.push({ name: row.name, named: !isTrue(row.isMadeUp), expression: row.definition, options });
            }
        }
    }
}

/** Reads the complete structure of the session's database. */
export async function readMssqlSchema(ask: AskRows): Promise<DatabaseSchema> {
    // In milliseconds. Otherwise an open transaction that changes a table would block this until it ends.
    await ask({ text: "SET LOCK_TIMEOUT 5000" });
    // This must use the session in which the timeout was set. A query that waits longer for a lock
    // then fails.
    const rows = await askAll(ask);
    // If there is no row, both values are empty texts.
    const [{ version = "", collation = "" } = {}] = rows.database;
    return { engine: "mssql", version, options: { collate: collation }, objects: new MssqlStructure(rows).read() };
}
