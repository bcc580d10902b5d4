/*
 * Turns the rows of Oracle's catalog into the objects of one schema, and can also read the current
 * text of a single view or program. For the whole schema, readOracleSchema first collects all
 * rows, and OracleStructure then builds the objects without asking again. Relations come first,
 * because constraints and indexes are pushed into the arrays of the tables and views already
 * found; dependencies come last, when both ends can exist. readOracleText asks a session directly,
 * but writes its statements with the same helpers, so that its result can be compared with the
 * stored definition.
 */
import { isDeepStrictEqual } from "node:util";
import { quotedName } from "../../language/sqlNames.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import { askCatalogAll, type AskRows } from "../catalogQuery.ts";
import { commentText } from "../ddl/oracleTableDdl.ts";
import { beforeMore } from "../ddl/scriptText.ts";
import { oracleProgramSql, oracleQueries, oracleTriggerStatusSql, oracleViewSql, oracleViewTriggersSql } from "../oracleQueries.ts";
import type { Cell, Statement } from "../sessions/engineSession.ts";
import { FoundObjects, grouped } from "./foundObjects.ts";
import {
    describe,
    noOptions,
    optionsOf,
    when,
    type Column,
    type ColumnValue,
    type DatabaseSchema,
    type Index,
    type ObjectName,
    type Options,
    type Parameter,
    type SchemaObject,
    type Table,
    type View,
} from "./schemaModel.ts";
import { oracleKinds } from "./schemaNames.ts";

const quote = (name: string): string => quotedName("oracle", name);

/**
 * Leaves out the query for the list of schemas, since the rest of the code builds just one schema
 * and has no use for it.
 */
const askAll = (ask: AskRows) => {
    const { schemas: _schemas, ...queries } = oracleQueries;
    return askCatalogAll(ask, queries);
};

type Rows = Awaited<ReturnType<typeof askAll>>;

/** Types that are written with their length. */
const sizedTypes = new Set(["VARCHAR2", "CHAR", "NVARCHAR2", "NCHAR", "RAW", "UROWID"]);

/**
 * Sizes arrive as text, and empty text means that the catalog has no value. So precision "10" with
 * scale "0" gives NUMBER(10), while an empty precision with scale "0" gives INTEGER.
 */
function typeText({ type, typeOwner, length, characters, isInCharacters, precision, scale }: Rows["columns"][number]): string {
    if (typeOwner) {
        // PUBLIC only stands for a synonym, and can't be written before a name.
        return typeOwner === "PUBLIC" ? type : `${typeOwner}.${type}`;
    }
    if (sizedTypes.has(type)) {
        // VARCHAR2 and CHAR get an explicit unit, because without one the session's length setting
        // would decide between bytes and characters. National types count in characters and RAW in
        // bytes, and their syntax takes no unit.
        const unit = type.startsWith("N") || type === "RAW" || type === "UROWID" ? "" : isInCharacters === "C" ? " CHAR" : " BYTE";
        // The length in bytes can exceed the number of characters, so the number must fit the
        // unit: 100 characters that take up to 400 bytes are written as VARCHAR2(100 CHAR).
        return `${type}(${isInCharacters === "C" || type.startsWith("N") ? characters : length}${unit})`;
    }
    if (type === "NUMBER") {
        if (precision === "") {
            // Without a precision, a scale of 2 gives NUMBER(*,2), and no scale at all gives plain
            // NUMBER, which isn't limited to whole numbers.
            return scale === "0" ? "INTEGER" : scale === "" ? "NUMBER" : `NUMBER(*,${scale})`;
        }
        return scale === "0" || scale === "" ? `NUMBER(${precision})` : `NUMBER(${precision},${scale})`;
    }
    // Other types, such as TIMESTAMP(6), already carry their precision in the catalog's name for
    // them.
    return type === "FLOAT" && precision ? `FLOAT(${precision})` : type;
}

/** `words` come before the query. */
const viewText = (kind: string, schema: string, name: string, words: string, query: string): string =>
    `CREATE ${kind.toUpperCase()} ${quote(schema)}.${quote(name)}${words} AS\n${query.trim()}`;

type PlainView = Pick<Rows["views"][number], "name" | "isEditioning" | "rights" | "text">;

/** The catalog stores a view's query separately from everything before it. */
function plainViewText(schema: string, { name, isEditioning, rights, text }: PlainView, columns: readonly string[]): string {
    // The view may have been created with column names that its query doesn't contain. Without
    // this list, they would be lost, and an expression without an alias would be an error.
    const names = columns.length > 0 ? ` (${columns.map(quote).join(", ")})` : "";
    // The rights of the definer are Oracle's default, so only the other choice is written.
    const words = names + (rights === "CURRENT_USER" ? " BEQUEATH CURRENT_USER" : "");
    return viewText(isEditioning === "Y" ? "editioning view" : "view", schema, name, words, text);
}

/** The catalog stores a program line by line, without its first words. */
function programText(lines: readonly string[]): string {
    // The lines bring their own line breaks, so they are joined with nothing between them.
    const text = lines.join("");
    // Empty source stays empty and doesn't become a bare CREATE OR REPLACE. Callers rely on this
    // to drop a missing body.
    return text && `CREATE OR REPLACE ${text.trimEnd()}`;
}

/**
 * The state that keys, foreign keys and checks have in common. A constraint that is DEFERRABLE and
 * DEFERRED gets "initially deferred" as the option's value; one that is only DEFERRABLE gets the
 * option with empty text.
 */
const stateOf = ({ status, deferrable, deferred }: Rows["constraints"][number]): Options =>
    optionsOf({
        disable: when(status === "DISABLED"),
        deferrable: when(deferrable === "DEFERRABLE", deferred === "DEFERRED" ? "initially deferred" : ""),
    });

/**
 * Also the starting point for index columns, where addIndexes overrides the expression and
 * direction. Both must have the same properties, since parts of keys and indexes are compared
 * deeply.
 */
const plainPart = (column: string): Index["parts"][number] => ({ column, isExpression: false, descending: false, options: noOptions });

/** How a materialized view is refreshed, unless it is in the usual way. */
function refreshWords({ mode, method, usedByQueries }: Rows["materializedViews"][number], interval: string | undefined): string {
    // FORCE on DEMAND without an interval is what Oracle assumes when nothing is written, so no
    // REFRESH clause is needed for it.
    const isUsual = interval === undefined && method === "FORCE" && mode === "DEMAND";
    // An interval takes the place of the ON words: COMPLETE with the interval "sysdate + 1/24"
    // becomes REFRESH COMPLETE NEXT sysdate + 1/24, whereas FORCE with COMMIT becomes REFRESH
    // FORCE ON COMMIT. Within this function, the name hides the imported helper.
    const when = interval === undefined ? `ON ${mode}` : `NEXT ${interval.trim()}`;
    const refresh = method === "NEVER" ? " NEVER REFRESH" : isUsual || method === "" ? "" : ` REFRESH ${method} ${when}`;
    return refresh + (usedByQueries === "Y" ? " ENABLE QUERY REWRITE" : "");
}

/** The names of kinds in the catalog's list of dependencies. */
const kinds: Partial<Record<string, SchemaObject["kind"]>> = { ...oracleKinds, TRIGGER: "trigger" };

/** Builds the objects from the catalog's rows, one kind after another, since later kinds refer to earlier ones. */
class OracleStructure {
    private readonly rows: Rows;
    private readonly schema: string;
    /** By kind and name. */
    private readonly objects = new FoundObjects();
    /** By the table that stores their rows. For a materialized view, that is its container table. */
    private readonly relations = new Map<string, Table | View>();
    /** By table and column. The table's own comment has no column. */
    private readonly comments: ReadonlyMap<string, string>;
    /** By type and name. */
    private readonly programs: ReadonlyMap<string, Rows["source"]>;

    constructor(rows: Rows) {
        this.rows = rows;
        // Unquoted names in the catalog's rows belong to this schema. Without a database row it is
        // empty.
        this.schema = rows.database[0]?.schema ?? "";
        // The space stays in the key even if the column is empty, so a table's own comment must be
        // looked up with a trailing space, as in "EMPLOYEES ".
        this.comments = new Map(rows.comments.map(({ table, column, text }) => [`${table} ${column}`, text]));
        // Nothing here sorts the lines by number. The text of a program depends on the order in
        // which its rows arrive.
        this.programs = grouped(rows.source, ({ type, name }) => `${type} ${name}`);
    }

    read(): SchemaObject[] {
        // Must run before the constraints and indexes, which look up their owners in the relations
        // and skip those they don't find.
        this.addRelations();
        this.addConstraints();
        this.addIndexes();
        this.addSequences();
        this.addPrograms();
        for (const { type, name, targetType, target } of this.rows.needs) {
            // A body has no object of its own, so what "PACKAGE BODY" needs is recorded for the
            // package. Both keys have the form that add uses, kind and then name.
            this.objects.addNeed(`${kinds[type.replace(" BODY", "")]} ${name}`, `${kinds[targetType]} ${target}`);
        }
        return this.objects.all();
    }

    /**
     * The key must keep this form, because read builds the same one from the catalog's
     * dependencies.
     */
    private add<Kind extends SchemaObject>(object: Kind): Kind {
        return this.objects.add(`${object.kind} ${object.name}`, object);
    }

    /**
     * Prepares the lookups once and returns a function that makes the columns of one table, so
     * that the rows aren't searched again for each relation.
     */
    private columns(): (table: string) => Column[] {
        const columns = grouped(this.rows.columns, ({ table }) => table);
        const defaults = new Map(
            this.rows.defaults.map(({ table, column, expression }) => [`${table} ${column}`, beforeMore(expression.trim())]),
        );
        const identities = new Map(this.rows.identities.map((identity) => [`${identity.table} ${identity.column}`, identity]));

        // The order of the cases matters: Oracle also records a default for an identity column,
        // the call of its hidden sequence, and for a virtual column, its expression. Testing for a
        // plain default first would misread both.
        function valueOf({ table, name, isIdentity, isVirtual, isOnNull }: Rows["columns"][number]): ColumnValue {
            const expression = defaults.get(`${table} ${name}`);
            if (isIdentity === "YES") {
                // If the identity's own row is missing, the column counts as one that accepts
                // given values.
                const generation = identities.get(`${table} ${name}`)?.generation ?? "";
                const options = optionsOf({ "on null": when(isOnNull === "YES") });
                return { from: "identity", always: generation === "ALWAYS", options };
            }
            if (isVirtual === "YES") {
                return { from: "expression", expression: expression ?? "", stored: false };
            }
            // A default can't be removed, only set to NULL. With ON NULL, it also replaces a NULL that is given explicitly.
            return expression && !/^null$/i.test(expression)
                ? { from: "default", expression: `${isOnNull === "YES" ? "ON NULL " : ""}${expression}` }
                : { from: "nothing" };
        }

        return (table) =>
            (columns.get(table) ?? []).map((column) => ({
                name: column.name,
                type: typeText(column),
                nullable: column.isNullable === "Y",
                value: valueOf(column),
                comment: this.comments.get(`${table} ${column.name}`) ?? "",
                options: optionsOf({ invisible: when(column.isHidden === "YES") }),
            }));
    }

    /** Tables and views. */
    private addRelations(): void {
        const columnsOf = this.columns();
        // Oracle lists the table behind a materialized view among the tables. Those are skipped
        // below and represented by the view instead.
        const containers = new Set(this.rows.materializedViews.map(({ container }) => container));
        for (const table of this.rows.tables) {
            if (!containers.has(table.name)) {
                // Rows of a temporary table last either for the session or for the transaction. A
                // duration of SYS$SESSION gives "preserve rows", any other gives "delete rows".
                const options = optionsOf({
                    "global temporary": when(table.isTemporary === "Y", table.duration === "SYS$SESSION" ? "preserve rows" : "delete rows"),
                    "organization index": when(table.organization === "IOT"),
                    "read only": when(table.isReadOnly === "YES"),
                    partitioned: when(table.isPartitioned === "YES"),
                });
                const described = describe("table", this.schema, table.name, { comment: this.comments.get(`${table.name} `), options });
                // Each table needs its own new arrays, since the later steps push indexes, foreign
                // keys and checks into them.
                const parts = { columns: columnsOf(table.name), indexes: [], foreignKeys: [], checks: [] };
                this.relations.set(table.name, this.add({ ...described, ...parts }));
            }
        }
        // For a materialized view, rowsIn is the container table, which has the columns in the
        // catalog; for a plain view, it is the view itself. The comment is looked up by the view's
        // own name in both cases.
        const addView = (kind: View["kind"], name: string, rowsIn: string, text: string, write: (columns: string[]) => string): void => {
            const columns = columnsOf(rowsIn);
            // Oracle itself gives each materialized view a comment.
            const comment = this.comments.get(`${name} `)?.replace(/^snapshot table for snapshot .*/, "");
            const described = describe(kind, this.schema, name, { comment });
            // Without a query there is no useful statement, so the definition stays empty, but the
            // view and its columns are still listed.
            const definition = text ? write(columns.map((column) => column.name)) : "";
            // Filed under the container, so that addIndexes can find the materialized view by the
            // table that the index rows name.
            this.relations.set(rowsIn, this.add({ ...described, columns, indexes: [], definition }));
        };
        for (const view of this.rows.views) {
            addView("view", view.name, view.name, view.text, (columns) => plainViewText(this.schema, view, columns));
        }
        // A materialized view without a row here gets undefined, which refreshWords takes as
        // having no schedule.
        const intervals = new Map(this.rows.refreshes.map(({ name, interval }) => [name, interval]));
        for (const view of this.rows.materializedViews) {
            const { name, container, query } = view;
            const words = refreshWords(view, intervals.get(name));
            addView("materialized view", name, container, query, () => viewText("materialized view", this.schema, name, words, query));
        }
    }

    /** Adds foreign keys and checks. Primary and unique keys are added with their indexes. */
    private addConstraints(): void {
        const columns = grouped(this.rows.constraintColumns, ({ constraint }) => constraint);
        // Names of constraints are unique only within a schema, and a foreign key may point to
        // another one, so the owner is part of the key.
        const targets = grouped(this.rows.foreignTargets, ({ owner, constraint }) => `${owner} ${constraint}`);
        const checks = new Map(this.rows.checks.map(({ constraint, expression }) => [constraint, beforeMore(expression.trim())]));
        for (const constraint of this.rows.constraints) {
            const owner = this.relations.get(constraint.table);
            // Constraints of views and of relations that weren't found are passed over here too,
            // since only tables have arrays for foreign keys and checks.
            if (owner?.kind !== "table" || constraint.type === "P" || constraint.type === "U") {
                continue;
            }
            const named = constraint.generated !== "GENERATED NAME";
            // An enabled constraint may hold for new rows without the existing ones having been
            // checked. For a disabled one, "disable" already says enough.
            const isUnchecked = constraint.status === "ENABLED" && constraint.validated === "NOT VALIDATED";
            const options = optionsOf({ ...stateOf(constraint), "enable novalidate": when(isUnchecked) });
            if (constraint.type === "R") {
                // The catalog links a foreign key to the other table's key, not to its columns.
                // The table and columns are those of that key, and its columns pair with the own
                // ones by position.
                const target = targets.get(`${constraint.targetOwner} ${constraint.targetConstraint}`) ?? [];
                owner.foreignKeys.push({
                    name: constraint.name,
                    named,
                    columns: (columns.get(constraint.name) ?? []).map(({ column }) => column),
                    targetSchema: constraint.targetOwner,
                    // Without rights to the other table, its name can't be read.
                    targetTable: target[0]?.table ?? "",
                    targetColumns: target.map(({ column }) => column),
                    onDelete: constraint.onDelete === "NO ACTION" ? "" : constraint.onDelete.toLowerCase(),
                    onUpdate: "",
                    options,
                });
                continue;
            }
            // A check whose text can't be found is kept with an empty expression.
            const expression = checks.get(constraint.name) ?? "";
            // The server stores NOT NULL as a check, which may have a name. Without it, the column would allow NULL.
            if (!owner.columns.some((column) => !column.nullable && expression === `${quote(column.name)} IS NOT NULL`)) {
                // A NOT NULL check is left out only if its column is marked as not nullable. If
                // the column still allows NULL, as with a disabled check, it is added like any
                // other.
                owner.checks.push({ name: constraint.name, named, expression, options });
            }
        }
    }

    /**
     * Joins keys with the indexes that serve them. Each index first yields the keys that use it
     * and then itself, unless a key already has exactly its parts. Keys whose index isn't among
     * the rows are added at the end.
     */
    private addIndexes(): void {
        const columns = grouped(this.rows.indexColumns, ({ index }) => index);
        // An index can mix columns and expressions, so each expression is found by index and
        // position.
        const expressions = new Map(
            this.rows.indexExpressions.map(({ index, position, expression }) => [`${index} ${position}`, expression]),
        );
        /** By their index. The server takes any that begins with the columns of the key, even if it has others. */
        const keys = grouped(
            this.rows.constraints.filter(({ type }) => type === "P" || type === "U"),
            (key) => key.index || key.name,
        );
        const keyColumns = grouped(this.rows.constraintColumns, ({ constraint }) => constraint);
        // A key takes over the options of its index and adds its own state. Its parts come from
        // the constraint, not from the index, which may have more columns.
        const keyOf = (key: Rows["constraints"][number], options: Options): Index => ({
            name: key.name,
            named: key.generated !== "GENERATED NAME",
            role: key.type === "P" ? "primary key" : "unique key",
            parts: (keyColumns.get(key.name) ?? []).map(({ column }) => plainPart(column)),
            options: { ...options, ...stateOf(key) },
        });
        // The server itself creates the others with its materialized views.
        for (const row of this.rows.indexes.filter(({ name }) => !name.startsWith("I_SNAP$_"))) {
            // The role is "unique index" even if a key uses it, because the keys become entries of
            // their own. Ordinary index types are not mentioned, but BITMAP, for example, gives
            // the option using with "bitmap".
            const index: Index = {
                name: row.name,
                named: true,
                role: row.uniqueness === "UNIQUE" ? "unique index" : "index",
                parts: (columns.get(row.name) ?? []).map(({ position, column, direction }) => {
                    // Three cases follow: UPPER("NAME") stays an expression, "BOSS" in quotes
                    // becomes the plain column BOSS, and without an expression the name in the
                    // column's row is used.
                    const expression = expressions.get(`${row.name} ${position}`);
                    // The catalog stores a descending column as an expression that consists of its quoted name.
                    const [, plain] = /^"([^"]+)"$/.exec(expression ?? "") ?? [];
                    return {
                        ...plainPart(plain ?? expression ?? column),
                        isExpression: expression !== undefined && plain === undefined,
                        descending: direction === "DESC",
                    };
                }),
                options: optionsOf({
                    using: when(!/^(?:FUNCTION-BASED )?NORMAL$/.test(row.type), row.type.toLowerCase()),
                    invisible: when(row.visibility === "INVISIBLE"),
                    partitioned: when(row.isPartitioned === "YES"),
                    // Indexes for words in texts, for shapes and others.
                    "indextype is": when(
                        row.domain !== "",
                        row.domain + (row.settings && ` PARAMETERS (${quotedText("oracle", row.settings)})`),
                    ),
                }),
            };
            const own = (keys.get(row.name) ?? []).map((key) => keyOf(key, index.options));
            // What remains in the map after the loop are the keys without a listed index. Without
            // this line, keys would be added twice.
            keys.delete(row.name);
            // A key on NAME served by an index on NAME makes the index redundant. If the index has
            // NAME and BOSS, or a descending part, the parts differ and both are listed.
            const isOnlyForKey = own.some(({ parts }) => isDeepStrictEqual(parts, index.parts));
            // Keys come right before their index. If the table or view isn't known, neither is
            // added.
            this.relations.get(row.table)?.indexes.push(...own, ...(isOnlyForKey ? [] : [index]));
        }
        // A disabled key usually has no index.
        for (const key of [...keys.values()].flat()) {
            // Keys without an index name were filed under their own name, so they end up here as
            // well, with no index options to take over.
            const owner = this.relations.get(key.table);
            if (owner?.kind === "table") {
                owner.indexes.push(keyOf(key, noOptions));
            }
        }
    }

    private addSequences(): void {
        // The numbers stay text, since Oracle's default largest value has 28 digits, more than a
        // JavaScript number can hold exactly. An increment of 1 is the default and isn't
        // mentioned.
        for (const { name, smallest, largest, increment, isCycling, isOrdered, cache } of this.rows.sequences) {
            const options = optionsOf({
                minvalue: smallest,
                maxvalue: largest,
                "increment by": when(increment !== "1", increment),
                cycle: when(isCycling === "Y"),
                order: when(isOrdered === "Y"),
                cache,
            });
            this.add({ ...describe("sequence", this.schema, name, { options }), type: "NUMBER" });
        }
    }

    private programText(type: string, name: string): string {
        // Calls the function of the same name outside the class, not this method. Without source
        // lines, the result is empty text.
        return programText((this.programs.get(`${type} ${name}`) ?? []).map((line) => line.text));
    }

    /** Packages and types may have a body. */
    private textWithBody(type: "PACKAGE" | "TYPE", name: string): string {
        // The slash on a line of its own ends the first statement, as in SQL*Plus scripts. A
        // missing part is dropped before joining, so no separator is left over.
        return [this.programText(type, name), this.programText(`${type} BODY`, name)].filter(Boolean).join("\n/\n");
    }

    /** Adds all objects that the catalog stores as text, and synonyms. */
    private addPrograms(): void {
        const parameters = grouped(this.rows.parameters, ({ routine }) => routine);
        const synonyms = new Map(this.rows.synonyms.map((synonym) => [synonym.name, synonym]));
        const triggers = new Map(this.rows.triggers.map((trigger) => [trigger.name, trigger]));
        // These rows decide which objects exist; the maps above only add details. A kind without a
        // case below, such as one already read as a relation, adds nothing.
        for (const { kind, name, status } of this.rows.names) {
            const options = optionsOf({ invalid: when(status === "INVALID") });
            switch (kind) {
                case "PROCEDURE":
                case "FUNCTION":
                    this.addRoutine(kind, name, options, parameters.get(name) ?? []);
                    break;
                case "PACKAGE":
                    this.add({ ...describe("package", this.schema, name, { options }), definition: this.textWithBody(kind, name) });
                    break;
                case "TYPE": {
                    const body = { form: "other", definition: this.textWithBody(kind, name) } as const;
                    this.add({ ...describe("type", this.schema, name, { options }), body });
                    break;
                }
                case "TRIGGER": {
                    // A trigger without a details row is still listed, with an empty table and no
                    // mention of being disabled.
                    const { table = "", status: state = "" } = triggers.get(name) ?? {};
                    const described = {
                        options: optionsOf({ ...options, enabled: when(state === "DISABLED", "disable") }),
                        signature: table,
                    };
                    this.add({ ...describe("trigger", this.schema, name, described), table, definition: this.programText(kind, name) });
                    break;
                }
                case "SYNONYM": {
                    const { targetOwner = "", target = "", link = "" } = synonyms.get(name) ?? {};
                    const path = [targetOwner, target].filter(Boolean).map(quote).join(".");
                    const definition = `CREATE OR REPLACE SYNONYM ${quote(this.schema)}.${quote(name)} FOR ${path}${link && `@${link}`}`;
                    this.add({ ...describe("synonym", this.schema, name), definition });
                    break;
                }
                default:
            }
        }
    }

    /**
     * Oracle lists a function's result at position 0, among its parameters. That row supplies the
     * return type and is filtered from the parameters; a procedure has none, so its return type is
     * empty. A mode other than OUT or IN/OUT counts as "in".
     */
    private addRoutine(kind: "FUNCTION" | "PROCEDURE", name: string, options: Options, own: Rows["parameters"]): void {
        this.add({
            ...describe(kind === "FUNCTION" ? "function" : "procedure", this.schema, name, { options }),
            parameters: own
                .filter(({ position }) => position !== "0")
                .map((parameter): Parameter => ({
                    name: parameter.name,
                    type: parameter.type,
                    mode: ({ OUT: "out", "IN/OUT": "inout" } as const)[parameter.mode] ?? "in",
                    optional: parameter.isOptional === "Y",
                })),
            returns: own.find(({ position }) => position === "0")?.type ?? "",
            definition: this.programText(kind, name),
        });
    }
}

/** Reads the current text of a view or program. Returns undefined if there is none, or the login may not see it. */
export async function readOracleText(
    ask: (statement: Statement) => Promise<readonly Cell[][]>,
    { kind, schema, name }: ObjectName,
): Promise<string | undefined> {
    if (kind === "view") {
        const parameters = [schema, name];
        // The defaults cover an answer without rows: the query is then undefined, and the function
        // stops before asking for anything else.
        const [[query, isEditioning, rights] = []] = await ask({ text: oracleViewSql.text, parameters });
        if (!query) {
            return undefined;
        }
        const columns = (await ask({ text: oracleViewSql.columns, parameters })).map(([column]) => String(column));
        const view = { name, isEditioning: String(isEditioning), rights: String(rights), text: String(query) };
        // Only the first CREATE is replaced, the one that begins the statement, so the same word
        // inside the query isn't touched.
        const texts = [plainViewText(schema, view, columns).replace("CREATE", "CREATE OR REPLACE")];
        // The server drops the old view's comments and triggers.
        for (const [column, comment] of await ask({ text: oracleViewSql.comments, parameters })) {
            // A null column marks the comment of the view itself.
            texts.push(commentText({ schema, name }, column === null ? undefined : String(column), String(comment)));
        }
        for (const [owner, trigger] of await ask({ text: oracleViewTriggersSql, parameters })) {
            // Calls this function again for the trigger, which goes past the branch for views and
            // so ends after one step. It also brings along the statement that keeps a disabled
            // trigger disabled.
            const text = await readOracleText(ask, { kind: "trigger", schema: String(owner), name: String(trigger), signature: "" });
            // A trigger whose text can't be read leaves a remark in the script, so that its loss
            // doesn't go unnoticed.
            texts.push(text ?? `-- The trigger ${String(trigger)} will be dropped, and your login can't read its text.`);
        }
        return texts.join("\n/\n");
    }
    // The remaining kinds, such as tables and sequences, have no source lines in the catalog.
    if (!["function", "procedure", "package", "trigger", "type"].includes(kind)) {
        return undefined;
    }
    const type = kind.toUpperCase();
    // The body is asked for whatever the kind. For those without one, such as functions, no lines
    // have that type.
    const lines = await ask({ text: oracleProgramSql, parameters: [schema, name, type, `${type} BODY`] });
    // The statements follow the order in which the types first appear, so the rows of a package
    // must come before those of its body.
    const texts = grouped(lines, ([of]) => String(of));
    const statements = Array.from(texts.values(), (own) => programText(own.map(([, text]) => String(text ?? ""))));
    if (kind === "trigger" && statements.length > 0) {
        // Asked only if there is a text, since a status alone can't recreate the trigger.
        const [[status] = []] = await ask({ text: oracleTriggerStatusSql, parameters: [schema, name] });
        // Otherwise, replacing a disabled trigger would enable it.
        statements.push(...(status === "DISABLED" ? [`ALTER TRIGGER ${quote(schema)}.${quote(name)} DISABLE`] : []));
    }
    // With no statements, the joined text is empty and becomes undefined, which tells the caller
    // that there is nothing to compare.
    return statements.join("\n/\n") || undefined;
}

/** Reads the complete structure of the session's current schema. */
export async function readOracleSchema(ask: AskRows): Promise<DatabaseSchema> {
    const rows = await askAll(ask);
    // The defaults apply when no database row arrives, so the result then has empty texts here
    // instead of failing.
    const [{ schema = "", service = "", version = "" } = {}] = rows.database;
    return { engine: "oracle", version, options: { schema, service }, objects: new OracleStructure(rows).read() };
}
