import { isDeepStrictEqual } from "node:util";
import { quotedName } from "../../language/sqlNames.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import { askCatalog, askCatalogAll, type AskRows } from "../catalogQuery.ts";
import { pgsqlQueries } from "../pgsqlQueries.ts";
import {
    describe,
    noOptions,
    objectKey,
    optionsOf,
    type Check,
    type Column,
    type ColumnValue,
    type DatabaseSchema,
    type Index,
    type IndexPart,
    type Options,
    type Parameter,
    type SchemaObject,
    type Sequence,
    type Table,
    type UserType,
    type View,
} from "./schemaModel.ts";

/** The database's own collation. */
const databaseCollation = "100";
const actions: Record<string, string> = { a: "", r: "restrict", c: "cascade", n: "set null", d: "set default" };
const parameterModes: Record<string, Parameter["mode"]> = { i: "in", o: "out", b: "inout", v: "variadic", t: "table" };
const commands: Record<string, string> = { r: "select", a: "insert", w: "update", d: "delete", "*": "all" };
const largest: Record<string, string> = { smallint: "32767", integer: "2147483647", bigint: "9223372036854775807" };
const smallest: Record<string, string> = { smallint: "-32768", integer: "-2147483648", bigint: "-9223372036854775808" };

const isTrue = (text: string): boolean => text === "true";
const when = (condition: boolean, text = ""): string | false => condition && text;
const quote = (name: string): string => quotedName("pgsql", name);
const fromJson = <Value = string>(text: string): Value[] => (text ? (JSON.parse(text) as Value[]) : []);
/** "{1,2}" and "1 2". */
const numbers = (text: string): string[] => text.match(/\d+/g) ?? [];
/** "fillfactor=70". */
const storageOf = (json: string): Record<string, string> =>
    Object.fromEntries(fromJson(json).map((entry) => [entry.slice(0, entry.indexOf("=")), entry.slice(entry.indexOf("=") + 1)]));

/** Notes of columns that come from another table or a type what this one has otherwise: its value, or that there must be one. */
function markOwn(relations: Rows["relations"], columnsOf: (relation: string) => Column[]): void {
    const ids = new Map(relations.map(({ id, schema, name }) => [JSON.stringify([schema, name]), id]));
    for (const { id, parents, of } of relations.filter((relation) => relation.parents !== "" || relation.of !== "")) {
        const given = fromJson(parents).flatMap((parent) => columnsOf(ids.get(JSON.stringify(parent)) ?? ""));
        for (const column of columnsOf(id).filter(({ options }) => "inherited" in options || of !== "")) {
            // A type says nothing but the column's own type.
            const plain = { value: { from: "nothing" }, nullable: true } as const;
            const sources = of === "" ? given.filter(({ name }) => name === column.name) : [plain];
            const word = column.value.from === "expression" ? "expression" : "default";
            const isOther = sources.some(({ value }) => !isDeepStrictEqual(value, column.value));
            const isRequired = !column.nullable && sources.length > 0 && sources.every(({ nullable }) => nullable);
            const own = [...(isOther ? [word] : []), ...(isRequired ? ["not null"] : [])].join(", ");
            column.options = { ...column.options, inherited: own };
        }
    }
}

type Rows = Awaited<ReturnType<typeof askAll>>;
const askAll = (ask: AskRows) => {
    const { session: _session, databases: _databases, names: _names, ...structure } = pgsqlQueries;
    return askCatalogAll(ask, structure);
};

function sequenceOptions({ type, start, increment, smallest: least, largest: most, cache, isCycling }: Rows["sequences"][number]): Options {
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

/** All that the server tells of a database. The session's search path is empty afterwards. */
export async function readPgsqlSchema(ask: AskRows): Promise<DatabaseSchema> {
    await askCatalog(ask, pgsqlQueries.session);
    const rows = await askAll(ask);
    const objects: SchemaObject[] = [];
    const byId = new Map<string, SchemaObject>();
    const add = <Kind extends SchemaObject>(id: string, object: Kind): Kind => {
        objects.push(object);
        byId.set(id, object);
        return object;
    };
    const comments = new Map(rows.comments.map(({ id, part, text, catalog }) => [`${catalog} ${id} ${part}`, text]));
    const commentOf = (catalog: string, id: string, part = "0"): string => comments.get(`${catalog} ${id} ${part}`) ?? "";
    const types = new Map(rows.types.map((type) => [`${type.id} ${type.modifier}`, type]));
    const collations = new Map(rows.collations.map(({ id, written }) => [id, written]));
    const operatorClasses = new Map(rows.operatorClasses.map(({ id, written }) => [id, written]));

    const identities = new Map(
        rows.sequences
            .filter(({ dependency }) => dependency === "i")
            .map((sequence) => [`${sequence.relation} ${sequence.column}`, sequence]),
    );
    /** By relation and number; an index names columns by these. */
    const columns = new Map<string, Map<string, Column>>();
    const columnCollations = new Map<string, string>();
    for (const column of rows.columns) {
        const place = `${column.relation} ${column.number}`;
        const type = types.get(`${column.type} ${column.modifier}`)!;
        let value: ColumnValue = column.expression ? { from: "default", expression: column.expression } : { from: "nothing" };
        if (column.identity) {
            // Its numbers end where the column's type does, whatever the sequence itself could hold.
            const sequence = identities.get(place);
            const options = sequence ? sequenceOptions({ ...sequence, type: type.name }) : noOptions;
            value = { from: "identity", always: column.identity === "a", options };
        } else if (column.generated) {
            value = { from: "expression", expression: column.expression, stored: column.generated === "s" };
        }
        columnCollations.set(place, column.collation);
        const known = columns.get(column.relation) ?? new Map<string, Column>();
        columns.set(column.relation, known);
        known.set(column.number, {
            name: column.name,
            type: type.name,
            nullable: !isTrue(column.isRequired),
            value,
            comment: commentOf("pg_class", column.relation, column.number),
            options: optionsOf({
                collate: column.collation !== type.collation && collations.get(column.collation),
                inherited: when(!isTrue(column.isLocal)),
                compression: { p: "pglz", l: "lz4" }[column.compression],
                storage: { p: "plain", e: "external", m: "main", x: "extended" }[column.storage],
                statistics: column.statistics || undefined,
                // The server keeps some of its own there, too.
                settings:
                    fromJson(column.settings)
                        .filter((setting) => setting.startsWith("n_distinct"))
                        .join(", ") || undefined,
            }),
        });
    }
    const columnsOf = (relation: string): Column[] => [...(columns.get(relation)?.values() ?? [])];
    const columnNames = (relation: string, list: string): string[] =>
        numbers(list).map((number) => columns.get(relation)!.get(number)!.name);

    for (const { id, name } of rows.schemas) {
        const definition = `create schema if not exists ${quote(name)}`;
        add(id, { ...describe("schema", "", name, { comment: commentOf("pg_namespace", id) }), definition });
    }
    for (const { id, schema, name } of rows.extensions) {
        const definition = `create extension if not exists ${quote(name)} with schema ${quote(schema)}`;
        add(id, { ...describe("extension", schema, name), definition });
    }
    for (const { id, written, schema, name, provider, isDeterministic, locale, isOwn } of rows.collations) {
        if (isTrue(isOwn)) {
            const providers: Record<string, string> = { i: "icu", b: "builtin", c: "libc" };
            const definition = `create collation ${written} (provider = ${providers[provider]}, locale = ${quotedText("pgsql", locale)}, deterministic = ${isDeterministic})`;
            add(id, { ...describe("collation", schema, name, { comment: commentOf("pg_collation", id) }), definition });
        }
    }

    for (const relation of rows.relations) {
        const { id, kind, schema, name, bound, view } = relation;
        if (kind === "c") {
            continue;
        }
        const storage = storageOf(relation.storage);
        const parents = fromJson<[schema: string, name: string]>(relation.parents);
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
        const described = { comment: commentOf("pg_class", id), options };
        let object: Table | View;
        if (kind === "v" || kind === "m") {
            const viewKind = kind === "m" ? "materialized view" : "view";
            const settings = Object.entries(storage).map((entry) => entry.join("="));
            const withSettings = settings.length > 0 ? ` with (${settings.join(", ")})` : "";
            const definition = `create ${viewKind} ${quote(schema)}.${quote(name)}${withSettings} as\n${view.trim().replace(/;$/, "")}`;
            object = { ...describe(viewKind, schema, name, described), columns: columnsOf(id), indexes: [], definition };
        } else {
            object = { ...describe("table", schema, name, described), columns: columnsOf(id), indexes: [], foreignKeys: [], checks: [] };
        }
        object.needs.push(...parents.map(([of, parent]) => objectKey({ kind: "table", schema: of, name: parent, signature: "" })));
        byId.set(relation.rowType, add(id, object));
    }

    markOwn(rows.relations, columnsOf);

    const keys = new Map(rows.constraints.filter(({ kind }) => "pux".includes(kind)).map((constraint) => [constraint.index, constraint]));
    const roles: Record<string, Index["role"]> = { p: "primary key", u: "unique key", x: "exclusion" };
    for (const row of rows.indexes) {
        const owner = byId.get(row.relation);
        if (!owner || !("indexes" in owner)) {
            continue;
        }
        const [flags, classes, collated] = [row.flags.split(" "), numbers(row.operatorClasses), numbers(row.collations)];
        const expressions = fromJson(row.expressions);
        const parts = numbers(row.columns).map((number, at): IndexPart => {
            const column = columns.get(row.relation)!.get(number);
            const isKey = at < Number(row.keyColumns);
            // Two bits: descending, and NULLs first, which is usual for descending ones.
            const flag = Number(flags[at] ?? 0);
            const usual = columnCollations.get(`${row.relation} ${number}`) ?? databaseCollation;
            const isCollated = isKey && collated[at] !== "0" && collated[at] !== usual;
            return {
                column: column?.name ?? expressions[at]!,
                isExpression: !column,
                descending: (flag & 1) > 0,
                options: optionsOf({
                    include: when(!isKey),
                    opclass: operatorClasses.get(classes[at]!) || undefined,
                    collate: isCollated && collations.get(collated[at]!),
                    nulls: flag === 2 ? "first" : when(flag === 1, "last"),
                }),
            };
        });
        const key = keys.get(row.id);
        const role = key ? roles[key.kind]! : isTrue(row.isUnique) ? "unique index" : "index";
        // The server calls an expression by its function, if it has one.
        const words = [owner.name, ...parts.map(({ column, isExpression }) => (isExpression ? "" : column))].map((word) =>
            word ? word.replaceAll(/\W/g, ".") : String.raw`\w+`,
        );
        const madeUp = role === "primary key" ? `${words[0]}_pkey` : String.raw`${words.join("_")}_(?:key|idx|excl)\d*`;
        owner.indexes.push({
            name: row.name,
            named: !new RegExp(`^${madeUp}$`).test(row.name),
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
                comment: commentOf("pg_class", row.id) || commentOf("pg_constraint", key?.id ?? "") || undefined,
            }),
        });
    }

    const domainChecks = new Map<string, Check[]>();
    for (const row of rows.constraints) {
        const owner = byId.get(row.relation);
        const isEnforced = row.isEnforced !== "false";
        const common = {
            "not valid": when(isEnforced && !isTrue(row.isValid)),
            "not enforced": when(!isEnforced),
            comment: commentOf("pg_constraint", row.id) || undefined,
        };
        if (row.kind === "c") {
            const check: Check = {
                name: row.name,
                named: !/_check\d*$/.test(row.name),
                expression: row.definition.replaceAll(/^CHECK \(|\)(?: NO INHERIT)?(?: NOT VALID)?(?: NOT ENFORCED)?$/g, ""),
                options: optionsOf({ "no inherit": when(isTrue(row.isNotInherited)), ...common }),
            };
            if (row.domain !== "0") {
                domainChecks.set(row.domain, [...(domainChecks.get(row.domain) ?? []), check]);
            } else if (owner?.kind === "table") {
                owner.checks.push(check);
            }
        } else if (row.kind === "f" && owner?.kind === "table") {
            const target = byId.get(row.target);
            owner.foreignKeys.push({
                name: row.name,
                named: !/_fkey\d*$/.test(row.name),
                columns: columnNames(row.relation, row.columns),
                targetSchema: target?.schema ?? "",
                targetTable: target?.name ?? "",
                targetColumns: target ? columnNames(row.target, row.targetColumns) : [],
                onDelete: actions[row.onDelete]!,
                onUpdate: actions[row.onUpdate]!,
                options: optionsOf({
                    match: when(row.match === "f", "full"),
                    deferrable: when(isTrue(row.isDeferrable), isTrue(row.isDeferred) ? "initially deferred" : ""),
                    "set columns": columnNames(row.relation, row.setColumns).map(quote).join(", ") || undefined,
                    period: when(isTrue(row.isOfPeriods)),
                    ...common,
                }),
            });
        }
    }

    for (const sequence of rows.sequences) {
        const { id, schema, name, type, dependency, relation, column } = sequence;
        // Those of identity columns belong to them.
        if (dependency !== "i") {
            const owner = byId.get(relation);
            const ownedBy = owner && [owner.schema, owner.name, columns.get(relation)!.get(column)!.name].map(quote).join(".");
            const options = optionsOf({ ...sequenceOptions(sequence), "owned by": ownedBy });
            const object: Sequence = { ...describe("sequence", schema, name, { comment: commentOf("pg_class", id), options }), type };
            add(id, object);
        }
    }

    for (const row of rows.routines) {
        const [names, modes, parameterTypes] = [fromJson(row.parameters), fromJson(row.modes), fromJson(row.parameterTypes)];
        const inputs = parameterTypes.filter((_, at) => "ibv".includes(modes[at] ?? "i")).length;
        const parameters = parameterTypes.map((type, at): Parameter => ({
            name: names[at] ?? "",
            type,
            mode: parameterModes[modes[at] ?? "i"]!,
            optional: at >= inputs - Number(row.optional) && at < inputs,
        }));
        const settings = fromJson<string | null>(row.aggregate).filter((setting) => setting !== null);
        const aggregate = `create aggregate ${quote(row.schema)}.${quote(row.name)}(${row.signature}) (${settings.join(", ")})`;
        const kind = ({ p: "procedure", a: "aggregate" } as const)[row.kind] ?? "function";
        add(row.id, {
            ...describe(kind, row.schema, row.name, { comment: commentOf("pg_proc", row.id), signature: row.signature }),
            parameters,
            returns: row.returns,
            definition: row.definition.trim() || aggregate,
        });
    }

    for (const row of rows.userTypes) {
        const [subtype, difference] = fromJson<string | null>(row.range);
        const settings = [`subtype = ${subtype}`, ...(difference ? [`subtype_diff = ${difference}`] : [])].join(", ");
        const bodies: Record<string, () => UserType["body"]> = {
            e: () => ({ form: "enum", values: fromJson(row.values) }),
            c: () => ({ form: "composite", columns: columnsOf(row.relation) }),
            d: () => ({
                form: "domain",
                base: row.base,
                nullable: !isTrue(row.isRequired),
                expression: row.expression,
                checks: domainChecks.get(row.id) ?? [],
            }),
            r: () => ({ form: "other", definition: `create type ${quote(row.schema)}.${quote(row.name)} as range (${settings})` }),
        };
        const isCollated = row.kind === "d" && row.collation !== row.baseCollation;
        const options = optionsOf({ collate: isCollated && collations.get(row.collation) });
        const object = add(row.id, {
            ...describe("type", row.schema, row.name, { comment: commentOf("pg_type", row.id), options }),
            body: bodies[row.kind]!(),
        });
        if (row.relation !== "0") {
            byId.set(row.relation, object);
        }
    }

    const states: Record<string, string> = { D: "disable", R: "enable replica", A: "enable always" };
    for (const { id, schema, name, table, definition, enabled } of rows.triggers) {
        const options = optionsOf({ enabled: states[enabled] });
        add(id, {
            ...describe("trigger", schema, name, { comment: commentOf("pg_trigger", id), options, signature: table }),
            table,
            definition,
        });
    }
    for (const { id, schema, name, table, definition } of rows.rules) {
        const described = { comment: commentOf("pg_rewrite", id), signature: table };
        add(id, { ...describe("rule", schema, name, described), definition: definition.replace(/;$/, "") });
    }
    for (const { id, schema, name, table, command, isPermissive, roles, condition, check } of rows.policies) {
        const way = isTrue(isPermissive) ? "permissive" : "restrictive";
        const conditions = `${condition && ` using (${condition})`}${check && ` with check (${check})`}`;
        const definition = `create policy ${quote(name)} on ${quote(schema)}.${quote(table)} as ${way} for ${commands[command]} to ${roles || "public"}${conditions}`;
        add(id, { ...describe("policy", schema, name, { comment: commentOf("pg_policy", id), signature: table }), definition });
    }
    for (const { id, schema, name, definition } of rows.statistics) {
        add(id, { ...describe("statistics", schema, name, { comment: commentOf("pg_statistic_ext", id) }), definition });
    }

    for (const { from, to, toItself } of rows.needs) {
        const object = byId.get(from);
        const needed = byId.get(to) ?? byId.get(toItself);
        if (object && needed && object !== needed) {
            object.needs.push(objectKey(needed));
        }
    }
    for (const object of objects) {
        object.needs = [...new Set(object.needs)].toSorted();
    }
    const [{ version = "", encoding = "", collation = "" } = {}] = rows.database;
    return { engine: "pgsql", version, options: { encoding, collate: collation }, objects };
}
