/*
 * Turns the rows of the catalog queries into the objects of a `DatabaseSchema`. `readPgsqlSchema`
 * runs the queries and hands all their rows to `PgsqlStructure`, which registers each object under
 * its catalog id so that indexes, constraints, sequences and needs can find the object they refer
 * to. Columns are read first and shared by reference, so later steps can still adjust them after
 * their table has been built. Options mostly record only what differs from the server's defaults,
 * which keeps generated scripts short and comparable.
 */
import { isDeepStrictEqual } from "node:util";
import { quotedName } from "../../language/sqlNames.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import { askCatalogAll, type AskRows } from "../catalogQuery.ts";
import { pgsqlQueries } from "../pgsqlQueries.ts";
import { explainLock } from "./askSession.ts";
import { FoundObjects, grouped } from "./foundObjects.ts";
import {
    describe,
    noOptions,
    objectKey,
    optionsOf,
    when,
    type Check,
    type Column,
    type ColumnValue,
    type DatabaseSchema,
    type Index,
    type IndexPart,
    type Options,
    type Parameter,
    type SchemaObject,
    type Scripted,
    type Table,
    type UserType,
    type View,
} from "./schemaModel.ts";

/** The id of the database's default collation. */
const databaseCollation = "100";
/**
 * No action is the default for foreign keys, so its code becomes an empty text.
 */
const actions: Record<string, string> = { a: "", r: "restrict", c: "cascade", n: "set null", d: "set default" };
const parameterModes: Record<string, Parameter["mode"]> = { i: "in", o: "out", b: "inout", v: "variadic", t: "table" };
const commands: Record<string, string> = { r: "select", a: "insert", w: "update", d: "delete", "*": "all" };
/**
 * The limits stay texts, as in the rows, because those of bigint are beyond what a JavaScript
 * number holds exactly.
 */
const largest: Record<string, string> = { smallint: "32767", integer: "2147483647", bigint: "9223372036854775807" };
const smallest: Record<string, string> = { smallint: "-32768", integer: "-2147483648", bigint: "-9223372036854775808" };

/**
 * Any text other than "true" counts as false, including the empty text that callers pass when
 * there is no row.
 */
const isTrue = (text: string): boolean => text === "true";
const quote = (name: string): string => quotedName("pgsql", name);
/**
 * An empty text gives an empty list. The type parameter is only a cast, so callers that expect
 * nulls must say so in it.
 */
const fromJson = <Value = string>(text: string): Value[] => (text ? (JSON.parse(text) as Value[]) : []);
/** Parses "{1,2}" and "1 2". */
const numbers = (text: string): string[] => text.match(/\d+/g) ?? [];
/** Parses options such as "fillfactor=70". */
const storageOf = (json: string): Record<string, string> =>
    Object.fromEntries(fromJson(json).map((entry) => [entry.slice(0, entry.indexOf("=")), entry.slice(entry.indexOf("=") + 1)]));

/** Marks inherited columns that have their own default, expression or NOT NULL. */
function markOwn(relations: Rows["relations"], columnsOf: (relation: string) => Column[]): void {
    // Parents are given as schema and name, while columns are found by relation id, so this leads
    // from one to the other.
    const ids = new Map(relations.map(({ id, schema, name }) => [JSON.stringify([schema, name]), id]));
    // Only `options` is changed in this loop, and only `value` and `nullable` are compared, so a
    // child may be handled before its parent.
    for (const { id, parents, of } of relations.filter((relation) => relation.parents !== "" || relation.of !== "")) {
        // A parent that isn't among the relations contributes no columns.
        const given = fromJson(parents).flatMap((parent) => columnsOf(ids.get(JSON.stringify(parent)) ?? ""));
        // In a table made from a type, every column comes from that type. Otherwise only the
        // columns that `readColumns` marked as inherited count.
        for (const column of columnsOf(id).filter(({ options }) => "inherited" in options || of !== "")) {
            // A type only defines the column's own type.
            const plain = { value: { from: "nothing" }, nullable: true } as const;
            // With several parents, a column can have more than one source.
            const sources = of === "" ? given.filter(({ name }) => name === column.name) : [plain];
            const word = column.value.from === "expression" ? "expression" : "default";
            // Until version 16, partitions don't show the identity of their parent.
            const isOther = sources.some(
                ({ value }) => !isDeepStrictEqual(value, column.value) && !(value.from === "identity" && column.value.from === "nothing"),
            );
            // NOT NULL is the column's own only if no source requires it already.
            const isRequired = !column.nullable && sources.length > 0 && sources.every(({ nullable }) => nullable);
            // If a parent's `amount` is nullable without a default, and the child has `default 0`
            // and `not null`, this gives "default, not null". If nothing differs, the text is
            // empty, but the option still marks the column as inherited.
            const own = [...(isOther ? [word] : []), ...(isRequired ? ["not null"] : [])].join(", ");
            column.options = { ...column.options, inherited: own };
        }
    }
}

/**
 * Derived from the queries, so a renamed or removed result column shows up as a type error in the
 * code below.
 */
type Rows = Awaited<ReturnType<typeof askAll>>;
const askAll = (ask: AskRows) => {
    // The lists of databases and of names are left out, since nothing here uses them.
    const { databases: _databases, names: _names, ...structure } = pgsqlQueries;
    return askCatalogAll(ask, structure);
};

/**
 * Lists only the settings that the server wouldn't choose by itself. For a bigint sequence with
 * increment -5, minimum -1000, maximum 100 and start 100, the minimum differs from bigint's
 * smallest value and the maximum from -1, so both are listed. The start equals the maximum, where
 * a falling sequence begins anyway, and is left out.
 */
function sequenceOptions({ type, start, increment, smallest: least, largest: most, cache, isCycling }: Rows["sequences"][number]): Options {
    // The direction decides the defaults: a rising sequence goes from 1 to the largest value of
    // its type, a falling one from -1 to the smallest.
    const isRising = !increment.startsWith("-");
    return optionsOf({
        "increment by": when(increment !== "1", increment),
        minvalue: when(least !== (isRising ? "1" : smallest[type]), least),
        maxvalue: when(most !== (isRising ? largest[type] : "-1"), most),
        "start with": when(start !== (isRising ? least : most), start),
        cache: when(cache !== "1", cache),
        cycle: when(isTrue(isCycling)),
    });
}

/**
 * Reduces `CHECK ((net >= 0)) NOT VALID` to `(net >= 0)`: one alternative of the pattern removes
 * the beginning, the other the last parenthesis and the words after it. Those words aren't lost,
 * because they return as options, `no inherit` from the row and the others from the caller.
 */
function checkOf(row: Rows["constraints"][number], options: Record<string, string | false | undefined>): Check {
    return {
        name: row.name,
        named: true,
        expression: row.definition.replaceAll(/^CHECK \(|\)(?: NO INHERIT)?(?: NOT VALID)?(?: NOT ENFORCED)?$/g, ""),
        options: optionsOf({ "no inherit": when(isTrue(row.isNotInherited)), ...options }),
    };
}

/** Builds the objects from the catalog's rows, one kind after another, since later kinds refer to earlier ones. */
class PgsqlStructure {
    private readonly rows: Rows;
    /**
     * Filled step by step by the `add` methods. An owner that isn't found here makes them skip the
     * row or leave the reference empty.
     */
    private readonly objects = new FoundObjects();
    /** By catalog, id and part. */
    private readonly comments: ReadonlyMap<string, string>;
    /** As written in DDL, by id. */
    private readonly collations: ReadonlyMap<string, string>;
    /** By relation and number. Indexes refer to columns by these numbers. */
    private readonly columns = new Map<string, Map<string, Column>>();

    constructor(rows: Rows) {
        this.rows = rows;
        // Ids are unique only within one catalog, so the catalog has to be part of the key.
        this.comments = new Map(rows.comments.map(({ id, part, text, catalog }) => [`${catalog} ${id} ${part}`, text]));
        this.collations = new Map(rows.collations.map(({ id, written }) => [id, written]));
    }

    read(): SchemaObject[] {
        // Must come first, because relations, indexes, constraints, sequences and composite types
        // all look columns up in the map that this fills.
        this.readColumns();
        this.addSchemas();
        this.addCollations();
        this.addTextSearch();
        this.addRelations();
        // Has to run before `addConstraints`, which can make a column nullable again and would
        // thereby change what counts as the column's own NOT NULL.
        markOwn(this.rows.relations, (relation) => this.columnsOf(relation));
        // Indexes, constraints and owned sequences look for their table, so they can only follow
        // `addRelations`.
        this.addIndexes();
        this.addConstraints();
        this.addSequences();
        this.addRoutines();
        this.addTypes();
        this.addTriggers();
        this.addPolicies();
        this.addStatistics();
        // Needs come last, when every object is registered. A target that didn't become an object
        // is replaced by the row's `toItself`.
        for (const { from, to, toItself } of this.rows.needs) {
            this.objects.addNeed(from, this.objects.get(to) ? to : toItself);
        }
        return this.objects.all();
    }

    /**
     * Part 0 is the object itself. For a column, the id is that of its relation and the part is
     * the column's number.
     */
    private commentOf(catalog: string, id: string, part = "0"): string {
        return this.comments.get(`${catalog} ${id} ${part}`) ?? "";
    }

    /**
     * The array is new on each call, but the `Column` objects in it are shared. That is how
     * `markOwn` can change the columns of tables that already exist. An unknown relation gives an
     * empty list.
     */
    private columnsOf(relation: string): Column[] {
        return [...(this.columns.get(relation)?.values() ?? [])];
    }

    /**
     * Numbers without a known column are dropped, so the result can be shorter than the list.
     * `hasColumns` relies on this.
     */
    private columnNames(relation: string, list: string): string[] {
        return numbers(list).flatMap((number) => this.columns.get(relation)?.get(number)?.name ?? []);
    }

    /** A column may have been added while the catalog was being read. Its keys are left for the next read. */
    private hasColumns(relation: string, list: string): boolean {
        // With the list "1 4" and no known column 4, two numbers face one name, and the answer is
        // false.
        return numbers(list).length === this.columnNames(relation, list).length;
    }

    private readColumns(): void {
        // The modifier belongs to the key because `numeric(12,2)` and `numeric(8,3)` have the same
        // type id.
        const types = new Map(this.rows.types.map((type) => [`${type.id} ${type.modifier}`, type]));
        // Dependency "i" marks the sequence behind an identity column. `addSequences` leaves these
        // out, so their settings are kept only with the column.
        const identities = new Map(
            this.rows.sequences
                .filter(({ dependency }) => dependency === "i")
                .map((sequence) => [`${sequence.relation} ${sequence.column}`, sequence]),
        );
        for (const column of this.rows.columns) {
            // Relies on the query for types returning every pair of type and modifier that the
            // columns use.
            const type = types.get(`${column.type} ${column.modifier}`)!;
            // The expression of a generated column is in the same field as a default, so this
            // first guess is replaced below where the column is an identity or generated.
            let value: ColumnValue = column.expression ? { from: "default", expression: column.expression } : { from: "nothing" };
            if (column.identity) {
                // The column's type limits the identity's values, whatever the sequence itself could contain.
                const sequence = identities.get(`${column.relation} ${column.number}`);
                const options = sequence ? sequenceOptions({ ...sequence, type: type.name }) : noOptions;
                value = { from: "identity", always: column.identity === "a", options };
            } else if (column.generated) {
                // Code "s" means that the value is stored in the row.
                value = { from: "expression", expression: column.expression, stored: column.generated === "s" };
            }
            // The first column of a relation creates its map. The map keeps the order of the rows,
            // which becomes the order of the table's columns.
            const known = this.columns.get(column.relation) ?? new Map<string, Column>();
            this.columns.set(column.relation, known);
            // The collation is listed only if it differs from that of the type. The `inherited`
            // option is set without a text here, and `markOwn` adds what the column defines for
            // itself.
            known.set(column.number, {
                name: column.name,
                type: type.name,
                nullable: !isTrue(column.isRequired),
                value,
                comment: this.commentOf("pg_class", column.relation, column.number),
                options: optionsOf({
                    collate: column.collation !== type.collation && this.collations.get(column.collation),
                    inherited: when(!isTrue(column.isLocal)),
                    compression: { p: "pglz", l: "lz4" }[column.compression],
                    storage: { p: "plain", e: "external", m: "main", x: "extended" }[column.storage],
                    statistics: column.statistics || undefined,
                    // The server also stores some settings of its own there.
                    settings:
                        fromJson(column.settings)
                            .filter((setting) => setting.startsWith("n_distinct"))
                            .join(", ") || undefined,
                }),
            });
        }
    }

    private addSchemas(): void {
        for (const { id, name } of this.rows.schemas) {
            // A new database usually has a schema `public` already, and `if not exists` lets the
            // statement pass in that case.
            const definition = `create schema if not exists ${quote(name)}`;
            this.objects.add(id, { ...describe("schema", "", name, { comment: this.commentOf("pg_namespace", id) }), definition });
        }
        for (const { id, schema, name } of this.rows.extensions) {
            // No version is named, so the server installs the extension's default one.
            const definition = `create extension if not exists ${quote(name)} with schema ${quote(schema)}`;
            this.objects.add(id, { ...describe("extension", schema, name), definition });
        }
    }

    private addCollations(): void {
        const providers: Record<string, string> = { i: "icu", b: "builtin", c: "libc" };
        for (const { id, written, schema, name, provider, isDeterministic, locale, isOwn } of this.rows.collations) {
            // The other collations are in the rows only so that `collate` options can name them
            // through the `collations` map.
            if (isTrue(isOwn)) {
                const definition = `create collation ${written} (provider = ${providers[provider]}, locale = ${quotedText("pgsql", locale)}, deterministic = ${isDeterministic})`;
                this.objects.add(id, {
                    ...describe("collation", schema, name, { comment: this.commentOf("pg_collation", id) }),
                    definition,
                });
            }
        }
    }

    private addTextSearch(): void {
        for (const { id, catalog, kind, schema, name, definition } of this.rows.textSearch) {
            // The objects of text search are spread over several catalogs, so each row names the
            // one in which its comment is found.
            const described = describe(kind as Scripted["kind"], schema, name, { comment: this.commentOf(catalog, id) });
            this.objects.add(id, { ...described, definition });
        }
    }

    /** Tables and views. */
    private addRelations(): void {
        for (const relation of this.rows.relations) {
            const { id, kind, schema, name, bound, view } = relation;
            // Composite types have a relation, too, but become objects in `addTypes`, which takes
            // their columns from the same map.
            if (kind === "c") {
                continue;
            }
            const storage = storageOf(relation.storage);
            const parents = fromJson<[schema: string, name: string]>(relation.parents);
            // Used for partitions and for plain inheritance alike. Whether `bound` is empty
            // decides which of the two options gets the names.
            const parentNames = parents.map((parent) => parent.map(quote).join(".")).join(", ");
            const options = optionsOf({
                ...storage,
                unlogged: when(relation.persistence === "u"),
                foreign: when(kind === "f"),
                "partition by": relation.partitionKey || undefined,
                "partition of": when(bound !== "", parentNames),
                "for values": bound || undefined,
                inherits: when(bound === "" && parents.length > 0, parentNames),
                "row level security": when(isTrue(relation.isSecured)),
                "force row level security": when(isTrue(relation.isSecuredForOwner)),
                "replica identity": { f: "full", n: "nothing" }[relation.identity],
                of: relation.of || undefined,
            });
            const described = { comment: this.commentOf("pg_class", id), options };
            // The empty list is filled by `addIndexes`. Views have one as well, since materialized
            // views can have indexes.
            const parts = { columns: this.columnsOf(id), indexes: [] };
            let object: Table | View;
            if (kind === "v" || kind === "m") {
                const viewKind = kind === "m" ? "materialized view" : "view";
                const settings = Object.entries(storage).map((entry) => entry.join("="));
                const withSettings = settings.length > 0 ? ` with (${settings.join(", ")})` : "";
                // The semicolon at the end of the view's text is removed so that the definition is
                // one statement without a terminator, as for the other kinds.
                const definition = `create ${viewKind} ${quote(schema)}.${quote(name)}${withSettings} as\n${view.trim().replace(/;$/, "")}`;
                object = { ...describe(viewKind, schema, name, described), ...parts, definition };
            } else {
                object = { ...describe("table", schema, name, described), ...parts, foreignKeys: [], checks: [] };
            }
            // Written as keys instead of ids, so a parent may come later in the rows than its
            // child.
            object.needs.push(...parents.map(([of, parent]) => objectKey({ kind: "table", schema: of, name: parent, signature: "" })));
            this.objects.add(id, object);
            // Something that depends on the table's row type refers to the type's id, and this
            // leads it to the table.
            this.objects.alsoAs(relation.rowType, object);
        }
    }

    private addIndexes(): void {
        // Leads from an index to the primary key, unique or exclusion constraint behind it.
        // Foreign keys must stay out: their rows name the index of the table they refer to, and
        // would replace that table's primary key here.
        const keys = new Map(
            this.rows.constraints.filter(({ kind }) => "pux".includes(kind)).map((constraint) => [constraint.index, constraint]),
        );
        const roles: Record<string, Index["role"]> = { p: "primary key", u: "unique key", x: "exclusion" };
        const partsOf = this.indexParts();
        for (const row of this.rows.indexes) {
            const owner = this.objects.get(row.relation);
            // Skips indexes whose relation wasn't collected or can't have any.
            if (!owner || !("indexes" in owner)) {
                continue;
            }
            const parts = partsOf(row);
            const key = keys.get(row.id);
            // A constraint decides the role before uniqueness does. In the tests, `orders_pkey`
            // becomes a primary key, while `by_code`, which is unique but has no constraint,
            // becomes a unique index.
            const role = key ? roles[key.kind]! : isTrue(row.isUnique) ? "unique index" : "index";
            // A comment may be on the index or on its constraint. The one on the index wins.
            owner.indexes.push({
                name: row.name,
                // The server generates names by fixed rules, so scripts rely on them, too.
                named: true,
                role,
                parts,
                options: optionsOf({
                    ...storageOf(row.storage),
                    using: when(row.method !== "btree", row.method),
                    where: row.condition || undefined,
                    "nulls not distinct": when(isTrue(row.hasEqualNulls)),
                    definition: when(key?.kind === "x", key?.definition),
                    deferrable: when(isTrue(key?.isDeferrable ?? ""), isTrue(key?.isDeferred ?? "") ? "initially deferred" : ""),
                    cluster: when(isTrue(row.isClustered)),
                    "replica identity": when(isTrue(row.isIdentity)),
                    "without overlaps": when(key?.kind !== "x" && isTrue(key?.isOfPeriods ?? "")),
                    comment: this.commentOf("pg_class", row.id) || this.commentOf("pg_constraint", key?.id ?? "") || undefined,
                }),
            });
        }
    }

    /**
     * Returns a function so that the two maps are built once for all indexes and not again for
     * each of them.
     */
    private indexParts(): (row: Rows["indexes"][number]) => IndexPart[] {
        const operatorClasses = new Map(this.rows.operatorClasses.map(({ id, written }) => [id, written]));
        const columnCollations = new Map(this.rows.columns.map(({ relation, number, collation }) => [`${relation} ${number}`, collation]));
        return (row) => {
            // These lists run parallel to the index's columns and are read by position.
            const [flags, classes, collated] = [row.flags.split(" "), numbers(row.operatorClasses), numbers(row.collations)];
            const expressions = fromJson(row.expressions);
            return numbers(row.columns).map((number, at): IndexPart => {
                // An expression has the number 0, which no column has, so a missing column means
                // that this part is an expression.
                const column = this.columns.get(row.relation)!.get(number);
                // Key columns come first, and those after them were added with INCLUDE. With one
                // key column and two columns in all, position 1 is an included one.
                const isKey = at < Number(row.keyColumns);
                // Two bits: descending, and NULLS FIRST, which is the default for descending columns.
                const flag = Number(flags[at] ?? 0);
                // An expression has no column to compare with, so the database's default collation
                // is taken as the usual one.
                const usual = columnCollations.get(`${row.relation} ${number}`) ?? databaseCollation;
                // "0" means that the part has no collation at all, as with numbers.
                const isCollated = isKey && collated[at] !== "0" && collated[at] !== usual;
                // `desc nulls last` has flag 1, so the part is descending and `nulls` is "last".
                // Flag 2 is ascending with nulls first and gives "first". Flags 0 and 3 have the
                // default place for nulls, so nothing is listed.
                return {
                    column: column?.name ?? expressions[at]!,
                    isExpression: !column,
                    descending: (flag & 1) > 0,
                    options: optionsOf({
                        include: when(!isKey),
                        opclass: operatorClasses.get(classes[at]!) || undefined,
                        collate: isCollated && this.collations.get(collated[at]!),
                        nulls: flag === 2 ? "first" : when(flag === 1, "last"),
                    }),
                };
            });
        };
    }

    /** Options that checks and foreign keys have in common. */
    private constraintOptions({ id, isEnforced, isValid }: Rows["constraints"][number]): Record<string, string | false | undefined> {
        // A constraint that isn't enforced isn't validated either, so only "not enforced" is given
        // then. The comparison with "false" lets any other text, even an empty one, count as
        // enforced.
        return {
            "not valid": when(isEnforced !== "false" && !isTrue(isValid)),
            "not enforced": when(isEnforced === "false"),
            comment: this.commentOf("pg_constraint", id) || undefined,
        };
    }

    /** Adds the foreign keys and checks of tables. */
    private addConstraints(): void {
        for (const row of this.rows.constraints) {
            const owner = this.objects.get(row.relation);
            // Checks of domains belong to no table and are left for `addTypes`.
            if (owner?.kind !== "table") {
                continue;
            }
            if (row.kind === "c") {
                owner.checks.push(checkOf(row, this.constraintOptions(row)));
            } else if (row.kind === "n") {
                // Rows of this kind are treated as NOT NULL constraints that haven't been
                // validated. The column then counts as nullable, and the constraint's name is kept
                // in an option.
                const [name] = this.columnNames(row.relation, row.columns);
                const column = owner.columns.find((other) => other.name === name);
                if (column) {
                    column.nullable = true;
                    column.options = { ...column.options, "not null not valid": row.name };
                }
            } else if (row.kind === "f" && this.hasColumns(row.relation, row.columns)) {
                // If the target wasn't collected, the key stays, with empty names and no target
                // columns.
                const target = this.objects.get(row.target);
                owner.foreignKeys.push({
                    name: row.name,
                    named: true,
                    columns: this.columnNames(row.relation, row.columns),
                    targetSchema: target?.schema ?? "",
                    targetTable: target?.name ?? "",
                    targetColumns: target ? this.columnNames(row.target, row.targetColumns) : [],
                    onDelete: actions[row.onDelete]!,
                    onUpdate: actions[row.onUpdate]!,
                    options: optionsOf({
                        match: when(row.match === "f", "full"),
                        deferrable: when(isTrue(row.isDeferrable), isTrue(row.isDeferred) ? "initially deferred" : ""),
                        "set columns": this.columnNames(row.relation, row.setColumns).map(quote).join(", ") || undefined,
                        period: when(isTrue(row.isOfPeriods)),
                        ...this.constraintOptions(row),
                    }),
                });
            }
        }
    }

    private addSequences(): void {
        for (const sequence of this.rows.sequences) {
            const { id, schema, name, type, dependency, relation, column } = sequence;
            // Sequences of identity columns belong to their columns.
            if (dependency !== "i") {
                const owner = this.objects.get(relation);
                // Gives `"app"."orders"."id"` for the sequence of a serial column, and undefined
                // for a sequence without an owner.
                const ownedBy = owner && [owner.schema, owner.name, ...this.columnNames(relation, column)].map(quote).join(".");
                const options = optionsOf({ ...sequenceOptions(sequence), "owned by": ownedBy });
                const described = { comment: this.commentOf("pg_class", id), options };
                this.objects.add(id, { ...describe("sequence", schema, name, described), type });
            }
        }
    }

    private addRoutines(): void {
        for (const row of this.rows.routines) {
            // The names and modes can be empty lists, if no parameter is named or all are plain
            // inputs. The types decide how many parameters there are.
            const [names, modes, parameterTypes] = [fromJson(row.parameters), fromJson(row.modes), fromJson(row.parameterTypes)];
            // Counts in, inout and variadic parameters. Those that only return something are left
            // out.
            const inputs = parameterTypes.filter((_, at) => "ibv".includes(modes[at] ?? "i")).length;
            // Defaults belong to the last inputs. For `tax(amount, rate default 0.2)` there are
            // two inputs and one default, so positions from 1 up to but not including 2 are
            // optional, which is `rate`.
            const parameters = parameterTypes.map((type, at): Parameter => ({
                name: names[at] ?? "",
                type,
                mode: parameterModes[modes[at] ?? "i"]!,
                optional: at >= inputs - Number(row.optional) && at < inputs,
            }));
            // Settings that the aggregate doesn't use are null and would otherwise end up in the
            // statement.
            const settings = fromJson<string | null>(row.aggregate).filter((setting) => setting !== null);
            // Only used if the row has no definition of its own, which is how aggregates arrive.
            const aggregate = `create aggregate ${quote(row.schema)}.${quote(row.name)}(${row.signature}) (${settings.join(", ")})`;
            const kind = ({ p: "procedure", a: "aggregate" } as const)[row.kind] ?? "function";
            // The signature keeps functions with the same name but different parameters apart.
            this.objects.add(row.id, {
                ...describe(kind, row.schema, row.name, { comment: this.commentOf("pg_proc", row.id), signature: row.signature }),
                parameters,
                returns: row.returns,
                definition: row.definition.trim() || aggregate,
            });
        }
    }

    private addTypes(): void {
        // These are the checks that `addConstraints` passed over. `checkOf` treats them like those
        // of tables.
        const domainChecks = grouped(
            this.rows.constraints.filter(({ kind, domain }) => kind === "c" && domain !== "0"),
            ({ domain }) => domain,
        );
        for (const row of this.rows.userTypes) {
            // Types that aren't ranges have an empty text here. Both values are then undefined,
            // and the settings made from them are not used.
            const [subtype, difference] = fromJson<string | null>(row.range);
            const settings = [`subtype = ${subtype}`, ...(difference ? [`subtype_diff = ${difference}`] : [])].join(", ");
            // Functions, so that only the body for the row's own kind is built. A kind without an
            // entry would fail at the call below.
            const bodies: Record<string, () => UserType["body"]> = {
                e: () => ({ form: "enum", values: fromJson(row.values) }),
                c: () => ({ form: "composite", columns: this.columnsOf(row.relation) }),
                d: () => ({
                    form: "domain",
                    base: row.base,
                    nullable: !isTrue(row.isRequired),
                    expression: row.expression,
                    checks: (domainChecks.get(row.id) ?? []).map((check) => checkOf(check, this.constraintOptions(check))),
                }),
                r: () => ({ form: "other", definition: `create type ${quote(row.schema)}.${quote(row.name)} as range (${settings})` }),
            };
            // A domain takes over the collation of its base type, so only a different one is worth
            // listing.
            const isCollated = row.kind === "d" && row.collation !== row.baseCollation;
            const options = optionsOf({ collate: isCollated && this.collations.get(row.collation) });
            const object = this.objects.add(row.id, {
                ...describe("type", row.schema, row.name, { comment: this.commentOf("pg_type", row.id), options }),
                body: bodies[row.kind]!(),
            });
            // A composite type is also known by the id of its relation, so needs that refer to
            // either id find the same object.
            if (row.relation !== "0") {
                this.objects.alsoAs(row.relation, object);
            }
        }
    }

    private addTriggers(): void {
        // The usual state of a trigger has no entry, so the option is left out for it.
        const states: Record<string, string> = { D: "disable", R: "enable replica", A: "enable always" };
        for (const { id, schema, name, table, definition, enabled } of this.rows.triggers) {
            const described = {
                comment: this.commentOf("pg_trigger", id),
                options: optionsOf({ enabled: states[enabled] }),
                signature: table,
            };
            this.objects.add(id, { ...describe("trigger", schema, name, described), table, definition });
        }
        for (const { id, schema, name, table, definition } of this.rows.rules) {
            // Like triggers, rules are unique only within their table, which therefore becomes the
            // signature.
            const described = { comment: this.commentOf("pg_rewrite", id), signature: table };
            this.objects.add(id, { ...describe("rule", schema, name, described), definition: definition.replace(/;$/, "") });
        }
    }

    private addPolicies(): void {
        for (const { id, schema, name, table, command, isPermissive, roles, condition, check } of this.rows.policies) {
            const way = isTrue(isPermissive) ? "permissive" : "restrictive";
            // An empty condition stays an empty text, so its clause disappears. The server's text
            // brings its own parentheses, which is why `using ((id > 0))` has two pairs.
            const conditions = `${condition && ` using (${condition})`}${check && ` with check (${check})`}`;
            // All clauses are written out, even default ones such as `as permissive`. Without any
            // roles the policy is for `public`.
            const definition = `create policy ${quote(name)} on ${quote(schema)}.${quote(table)} as ${way} for ${commands[command]} to ${roles || "public"}${conditions}`;
            const described = { comment: this.commentOf("pg_policy", id), signature: table };
            this.objects.add(id, { ...describe("policy", schema, name, described), definition });
        }
    }

    private addStatistics(): void {
        for (const { id, schema, name, definition } of this.rows.statistics) {
            const described = { comment: this.commentOf("pg_statistic_ext", id) };
            this.objects.add(id, { ...describe("statistics", schema, name, described), definition });
        }
    }
}

/** Reads the complete structure of a database. */
export async function readPgsqlSchema(ask: AskRows): Promise<DatabaseSchema> {
    // Each statement is marked as one that reads the catalog, and each failure goes through
    // `explainLock`, which turns a lock that couldn't be had into a message about the other
    // session.
    const rows = await askAll((statement) => ask({ ...statement, readsCatalog: true }).catch(explainLock));
    // If the query returns no row, the three values are empty texts.
    const [{ version = "", encoding = "", collation = "" } = {}] = rows.database;
    return { engine: "pgsql", version, options: { encoding, collate: collation }, objects: new PgsqlStructure(rows).read() };
}
