import type { EngineId } from "../../language/engines.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import { switchedOff } from "../ddl/mssqlTableDdl.ts";
import { isInCircle, orderByNeeds } from "../ddl/orderByNeeds.ts";
import { schemaDdl } from "../ddl/schemaDdl.ts";
import { tableDdl } from "../ddl/tableDdls.ts";
import { objectKey, type DatabaseSchema, type ForeignKey, type SchemaObject, type Table } from "../metaInfo/schemaModel.ts";
import { planDesignerSave } from "../table-designer/designerSavePlan.ts";
import type { DesignStep, TableDesign } from "../table-designer/designTypes.ts";
import { rowsText, type PlanServer } from "../table-designer/planServer.ts";
import { designOf } from "../table-designer/readDesign.ts";
import { rowsAgainst } from "../table-designer/rowsAgainst.ts";
import { mentions, tableChanges } from "../table-designer/tableChanges.ts";
import type { ChangePlan, ChangeStep } from "./compareTypes.ts";
import type { ObjectChange, ObjectWords } from "./objectWords.ts";
import { mssqlObjectWords, mysqlObjectWords, oracleObjectWords, sqliteObjectWords } from "./otherObjectWords.ts";
import { pgsqlGrants } from "./pgsqlGrants.ts";
import { ownerOfSequence, pgsqlObjectWords } from "./pgsqlObjectWords.ts";
import type { Sameness } from "./sameness.ts";
import { tableTowards } from "./tableTowards.ts";

const objectWords = {
    mssql: mssqlObjectWords,
    mysql: mysqlObjectWords,
    oracle: oracleObjectWords,
    pgsql: pgsqlObjectWords,
    sqlite: sqliteObjectWords,
} as const satisfies Record<EngineId, ObjectWords>;

export interface ComparedPair {
    target: DatabaseSchema;
    source: DatabaseSchema;
    sameness: Sameness;
}

type Other = Exclude<SchemaObject, Table>;
const isTable = (object: SchemaObject | undefined): object is Table => object?.kind === "table";

/** What PostgreSQL and others drop and make behind everything that it may need. */
const lateKinds: ReadonlySet<SchemaObject["kind"]> = new Set([
    "view",
    "materialized view",
    "trigger",
    "rule",
    "policy",
    "statistics",
    "event",
]);

const belongsTo = (object: SchemaObject, table: Table): boolean =>
    (object.kind === "trigger" || object.kind === "rule" || object.kind === "policy")
    && object.schema === table.schema
    && object.signature === table.name;

const nameInText = /'(?:[^']|'')*'|"((?:[^"]|"")+)"|`((?:[^`]|``)+)`|\[([^\]]+)\]|([\p{L}_][\p{L}\p{N}_$]*)/gu;

/** SQLite doesn't tell which views and tables a view or a trigger names. */
function needsByName(schemas: readonly DatabaseSchema[], { keyOf, nameOf }: Sameness): Map<SchemaObject, string[]> {
    const needs = new Map<SchemaObject, string[]>();
    for (const { objects } of schemas) {
        const relations = new Map(objects.filter((object) => "columns" in object).map((object) => [nameOf(object.name), object]));
        for (const object of objects) {
            if ("definition" in object) {
                const names = [...object.definition.matchAll(nameInText)].map((found) => found.slice(1).find(Boolean) ?? "");
                const found = new Set(names.flatMap((name) => relations.get(nameOf(name)) ?? []));
                found.delete(object as never);
                needs.set(object, [...found].map(keyOf));
            }
        }
    }
    return needs;
}

/** The columns whose values or types change so much that what uses them is in the way. */
function movedColumns(from: Table, to: TableDesign): string[] {
    const kept = new Map(to.columns.map((column) => [column.was, column]));
    return from.columns
        .filter((column) => {
            const wanted = kept.get(column.name);
            return (
                !wanted
                || wanted.type !== column.type
                || wanted.options.collate !== column.options.collate
                || (wanted.value.from === "expression") !== (column.value.from === "expression")
            );
        })
        .map(({ name }) => name);
}

function dropForeignKey(engine: EngineId, { schema, name }: Table, key: ForeignKey): string {
    return `ALTER TABLE ${pathInSql(engine, schema, name)} DROP ${engine === "mysql" ? "FOREIGN KEY" : "CONSTRAINT"} ${pathInSql(engine, key.name)}`;
}

function addForeignKey(engine: EngineId, table: Table, key: ForeignKey): string[] {
    const unchecked = "not trusted" in key.options ? "WITH NOCHECK " : "";
    return [
        `ALTER TABLE ${pathInSql(engine, table.schema, table.name)} ${engine === "mssql" ? unchecked : ""}ADD ${tableDdl[engine].foreignKey(key)}`,
        ...(engine === "mssql" ? switchedOff(table, key) : []),
    ];
}

interface AlteredTable {
    key: string;
    from: Table;
    to: TableDesign;
    moved: string[];
}

/** The statements that make the objects of the target that are taken like those of the source, and nothing else, in an order that runs. */
export async function planChanges(
    engine: EngineId,
    { target, source, sameness }: ComparedPair,
    taken: ReadonlySet<string>,
    server: PlanServer,
): Promise<ChangePlan> {
    const { keyOf } = sameness;
    const words: ObjectWords = objectWords[engine];
    const have = new Map(target.objects.map((object) => [keyOf(object), object]));
    const want = new Map(source.objects.map((object) => [keyOf(object), object]));
    const keys = new Map([...source.objects, ...target.objects].map((object) => [objectKey(object), keyOf(object)]));
    const neededNames = engine === "sqlite" ? needsByName([target, source], sameness) : new Map<SchemaObject, string[]>();
    const needsOf = (object: SchemaObject): string[] => neededNames.get(object) ?? object.needs.map((need) => keys.get(need) ?? need);
    const tables = target.objects.filter(isTable);

    const gone = new Set([...taken].filter((key) => have.has(key) && !want.has(key)));
    const staying = tables.filter((table) => !gone.has(keyOf(table)));
    const goneTables = [...gone].map((key) => have.get(key)).filter(isTable);
    const both = [...taken].filter((key) => have.has(key) && want.has(key));

    // Whose texts say the same is only described otherwise.
    const undescribed = (object: SchemaObject): SchemaObject =>
        ({
            ...object,
            comment: "",
            ...("columns" in object && !isTable(object) && { columns: object.columns.map((column) => ({ ...column, comment: "" })) }),
        }) as SchemaObject;
    const changes = new Map<string, ObjectChange | undefined>();
    for (const key of both) {
        const [from, to] = [have.get(key)!, want.get(key)!];
        if (!isTable(from)) {
            const isOnlyDescribed = sameness.isSame(undescribed(from), undescribed(to));
            const change = isOnlyDescribed
                ? { statements: [] }
                : words.change(from, to, { sameness, version: target.version, tables: staying });
            changes.set(key, change);
        }
    }

    const relations = new Set(
        target.objects.flatMap((object) => [object.name, ...("indexes" in object ? object.indexes.map(({ name }) => name) : [])]),
    );
    const altered = both.flatMap((key): AlteredTable[] => {
        const [from, to] = [have.get(key)!, want.get(key)!];
        if (!isTable(from) || !isTable(to)) {
            return [];
        }
        const design = tableTowards(engine, from, to, sameness, (name) => engine === "pgsql" && relations.has(name));
        return [{ key, from, to: design, moved: movedColumns(from, design) }];
    });
    for (const [key, change] of changes) {
        if (change?.movesColumns) {
            const type = have.get(key)!;
            const path = pathInSql(engine, type.schema, type.name);
            for (const table of staying) {
                const moved = table.columns.filter((column) => column.type.replace(/\[\]$/, "") === path).map(({ name }) => name);
                const known = altered.find(({ from }) => from === table);
                if (known) {
                    known.moved.push(...moved);
                } else if (moved.length > 0) {
                    altered.push({ key: keyOf(table), from: table, to: designOf(table), moved });
                }
            }
        }
    }

    // What must give way: for good, to be made like the other side's, or to come back as it is.
    const away = new Set<string>([...gone].filter((key) => !isTable(have.get(key))));
    changes.forEach((change, key) => change ?? away.add(key));
    const movedTypes = new Set([...changes].filter(([, change]) => change?.movesColumns).map(([key]) => key));
    const withTables = new Set(target.objects.filter((object) => goneTables.some((table) => belongsTo(object, table))).map(keyOf));
    const isHindering = (object: Other): boolean =>
        words.isInTheWay(object)
        && (needsOf(object).some((need) => away.has(need) || gone.has(need) || movedTypes.has(need))
            || altered.some(
                ({ key, from, moved }) =>
                    (needsOf(object).includes(key) || belongsTo(object, from))
                    && "definition" in object
                    && moved.some((column) => mentions(object.definition, column)),
            ));
    for (let before = -1; before < away.size;) {
        before = away.size;
        for (const [key, object] of have) {
            if (!isTable(object) && !away.has(key) && !withTables.has(key) && isHindering(object)) {
                away.add(key);
            }
        }
    }

    const comesBack = [...away].filter((key) => !gone.has(key));
    const asItWas = comesBack.filter((key) => !changes.has(key)).map((key) => have.get(key)!);
    const unseen = asItWas.find((object) => "definition" in object && object.definition === "");
    if (unseen) {
        throw new Error(
            `The ${unseen.kind} ${unseen.name} is in the way. Your login may not read its text, so it could not be made again.`,
        );
    }
    const places = new Map([...target.objects, ...source.objects].map((object, at) => [object, at]));
    const created = [...[...taken].filter((key) => !have.has(key) && want.has(key)), ...comesBack]
        .map((key) => (taken.has(key) ? want.get(key)! : have.get(key)!))
        .toSorted((a, b) => places.get(a)! - places.get(b)!);

    const late = new Map<string, boolean>();
    const byKey = new Map(created.map((object) => [keyOf(object), object]));
    const isLate = (object: SchemaObject): boolean => {
        const key = keyOf(object);
        const known = late.get(key);
        if (known !== undefined) {
            return known;
        }
        late.set(key, lateKinds.has(object.kind));
        const isRoutine = "parameters" in object || object.kind === "package" || object.kind === "synonym";
        const needs = isRoutine ? needsOf(object) : [];
        const found =
            lateKinds.has(object.kind)
            || needs.some((need) => altered.some(({ key: table }) => table === need) || (byKey.has(need) && isLate(byKey.get(need)!)));
        late.set(key, found);
        return found;
    };

    const plan: ChangePlan = { ahead: [], steps: [], left: [], lacking: lackingNeeds() };
    const add = (key: string, statements: readonly string[], does: DesignStep["does"], told: Partial<DesignStep> = {}): void => {
        const about = (have.get(key) ?? want.get(key))?.name ?? "";
        // What is told of a change belongs to its last statement.
        plan.steps.push(...statements.map((sql, at): ChangeStep => ({ sql, does, about, key, ...(at === statements.length - 1 && told) })));
    };

    /** Who would miss something afterwards. */
    function lackingNeeds(): ChangePlan["lacking"] {
        const result = new Map([...have].filter(([key]) => !gone.has(key) && !withTables.has(key)));
        [...taken].forEach((key) => want.has(key) && result.set(key, want.get(key)!));
        return [...result].flatMap(([key, object]) => {
            const schema = objectKey({ kind: "schema", schema: "", name: object.schema, signature: "" });
            const targets = isTable(object)
                ? object.foreignKeys.map((other) => keyOf({ ...object, schema: other.targetSchema, name: other.targetTable }))
                : [];
            return [...new Set([...needsOf(object), schema, ...targets])]
                .filter((need) => !result.has(need) && (taken.has(key) ? want.has(need) : gone.has(need)))
                .map((need) => ({ key, need }));
        });
    }

    // Foreign keys go first and come last, with all that speak of what changes.
    const movedOf = new Map(altered.map(({ from, moved }) => [from, moved]));
    const targetOf = (key: ForeignKey): Table | undefined =>
        tables.find(
            ({ schema, name }) =>
                sameness.nameOf(name) === sameness.nameOf(key.targetTable) && (schema === key.targetSchema || key.targetSchema === ""),
        );
    const designs = new Map(altered.map(({ from, to }) => [from, to]));
    const isMoved = (table: Table, key: ForeignKey): boolean => {
        const other = targetOf(key);
        const served = other && designs.get(other);
        const isServedNoMore =
            served !== undefined
            && other!.indexes.some(
                (index) =>
                    !served.indexes.includes(index)
                    && index.parts
                        .map(({ column }) => column)
                        .toSorted()
                        .join() === key.targetColumns.toSorted().join(),
            );
        return (
            isServedNoMore
            || key.columns.some((column) => movedOf.get(table)?.includes(column))
            || key.targetColumns.some((column) => other && movedOf.get(other)?.includes(column))
        );
    };
    const keptKeys = new Map<Table, { before: ForeignKey[]; after: ForeignKey[] }>();
    const newKeys: { key: string; table: Table; foreignKey: ForeignKey }[] = [];
    if (engine !== "sqlite") {
        for (const table of tables) {
            const key = keyOf(table);
            if (gone.has(key)) {
                // Tables that go together may point to one another.
                const among = table.foreignKeys.filter((other) =>
                    goneTables.some((partner) => partner !== table && partner === targetOf(other)),
                );
                add(
                    key,
                    among.map((other) => dropForeignKey(engine, table, other)),
                    "drop",
                );
                continue;
            }
            const after = designs.get(table)?.foreignKeys ?? table.foreignKeys;
            const isStaying = (foreignKey: ForeignKey): boolean => table.foreignKeys.includes(foreignKey) && !isMoved(table, foreignKey);
            const kept = after.filter(isStaying);
            const others = table.foreignKeys.filter((foreignKey) => !kept.includes(foreignKey));
            const added = after.filter((foreignKey) => !kept.includes(foreignKey));
            // The planner renames what differs in nothing else.
            const renamed = others.flatMap((from) => {
                const to = added.find((other) => sameness.pairParts([{ ...from, named: false }], [other]).same.length > 0);
                return to && !isMoved(table, from) ? [{ from, to }] : [];
            });
            keptKeys.set(table, {
                before: [...kept, ...renamed.map(({ from }) => from)],
                after: [...kept, ...renamed.map(({ to }) => to)],
            });
            const dropped = others.filter((foreignKey) => !renamed.some(({ from }) => from === foreignKey));
            add(
                key,
                dropped.map((foreignKey) => dropForeignKey(engine, table, foreignKey)),
                "drop",
            );
            newKeys.push(
                ...added
                    .filter((foreignKey) => !renamed.some(({ to }) => to === foreignKey))
                    .map((foreignKey) => ({ key, table, foreignKey })),
            );
        }
    }

    const byRawKey = new Map(target.objects.map((object) => [objectKey(object), object]));
    for (const table of goneTables) {
        // Functions that its defaults and checks call may need the table in turn.
        const clauses =
            engine === "pgsql" && isInCircle(table, byRawKey)
                ? [
                      ...table.checks.map((check) => `DROP CONSTRAINT ${pathInSql(engine, check.name)}`),
                      ...table.columns.flatMap(({ name, value }) =>
                          value.from === "default" ? [`ALTER COLUMN ${pathInSql(engine, name)} DROP DEFAULT`] : [],
                      ),
                  ]
                : [];
        if (clauses.length > 0) {
            add(keyOf(table), [`ALTER TABLE ${pathInSql(engine, table.schema, table.name)} ${clauses.join(", ")}`], "drop");
        }
    }

    const grants =
        engine === "pgsql"
            ? await pgsqlGrants(
                  server.ask,
                  comesBack.map((key) => have.get(key)!),
              )
            : [];
    const outermostFirst = orderByNeeds(target.objects).toReversed();
    const isDroppedFirst = (key: string): boolean => {
        const object = have.get(key)!;
        const hinders = needsOf(object).some((need) => away.has(need) || gone.has(need));
        return (
            away.has(key) && !withTables.has(key) && (!gone.has(key) || lateKinds.has(object.kind) || ("parameters" in object && hinders))
        );
    };
    for (const key of outermostFirst.map(keyOf)) {
        if (isDroppedFirst(key)) {
            add(key, [words.drop(have.get(key)!)], "drop");
        }
    }
    for (const table of outermostFirst.filter((object): object is Table => gone.has(keyOf(object)) && isTable(object))) {
        const path = pathInSql(engine, table.schema, table.name);
        const rows =
            table.options.definition || table.options.foreign
                ? 0
                : await server.count(`SELECT COUNT(*) FROM ${path}`).catch(() => undefined);
        const loses = rows === undefined ? `${table.name} goes with all its rows.` : `${table.name} has ${rowsText(rows)}.`;
        const versions = engine === "mssql" && "system_versioning history_table" in table.options;
        const texts = [...(versions ? [`ALTER TABLE ${path} SET (SYSTEM_VERSIONING = OFF)`] : []), `DROP TABLE ${path}`];
        add(keyOf(table), texts, "drop", rows === 0 ? {} : { loses });
    }

    const bare = (object: SchemaObject): SchemaObject => {
        if (isTable(object) && engine !== "sqlite") {
            return { ...object, foreignKeys: [] };
        }
        const { "owned by": _owner, ...options } = object.options;
        return object.kind === "sequence" ? { ...object, options } : object;
    };
    const create = (objects: readonly SchemaObject[]): void => {
        const { statements, missing } = schemaDdl(engine, objects.map(bare));
        add("", statements, "add");
        plan.left.push(...missing.map((why) => ({ key: "", why })));
    };
    create(created.filter((object) => !isLate(object)));

    for (const key of orderByNeeds(source.objects)
        .map(keyOf)
        .filter((other) => changes.has(other))) {
        const change = changes.get(key);
        if (change) {
            const { statements, ahead = [], ...told } = change;
            plan.ahead.push(...ahead.map((sql): ChangeStep => ({ sql, does: "add", about: have.get(key)!.name, key })));
            if (!isLate(have.get(key)!)) {
                add(key, statements, "change", told);
            }
        }
    }

    const droppedTexts = new Set(
        [...away].map((key) => have.get(key)!).flatMap((object) => (object.kind === "trigger" ? object.definition : [])),
    );
    for (const table of orderByNeeds(tables)) {
        const entry = altered.find(({ from }) => from === table);
        if (!entry || !taken.has(entry.key)) {
            continue;
        }
        const { before = table.foreignKeys, after = entry.to.foreignKeys } = keptKeys.get(table) ?? {};
        try {
            const steps = await planDesignerSave(
                engine,
                designOf({ ...table, foreignKeys: before }),
                { ...entry.to, needs: [], foreignKeys: after },
                { ...server, viewsAreAway: true },
            );
            // A SQLite table that is made anew gets its triggers back, even those that have just been dropped.
            plan.steps.push(...steps.filter(({ sql }) => !droppedTexts.has(sql)).map((step) => ({ ...step, key: entry.key })));
        } catch (error) {
            // All that was made ready for it would be in vain.
            const others = await planChanges(
                engine,
                { target, source, sameness },
                new Set([...taken].filter((key) => key !== entry.key)),
                server,
            );
            return { ...others, left: [{ key: entry.key, why: (error as Error).message }, ...others.left] };
        }
    }

    for (const key of outermostFirst.map(keyOf)) {
        if (gone.has(key) && !isTable(have.get(key)) && !isDroppedFirst(key) && !withTables.has(key)) {
            add(key, [words.drop(have.get(key)!)], "drop");
        }
    }
    for (const { key, table, foreignKey } of newKeys) {
        const design = designs.get(table) ?? designOf(table);
        const changed = tableChanges({ ...table, foreignKeys: [] }, { ...design, foreignKeys: [foreignKey] });
        const isThere = targetOf(foreignKey) !== undefined && !table.foreignKeys.includes(foreignKey);
        const told = isThere ? await rowsAgainst(engine, changed, foreignKey, server.count) : {};
        add(key, addForeignKey(engine, table, foreignKey), "add", { ...told, costs: "All rows are read to see whether they keep to it." });
    }
    for (const table of created.filter(isTable)) {
        if (engine !== "sqlite") {
            add(
                keyOf(table),
                table.foreignKeys.flatMap((foreignKey) => addForeignKey(engine, table, foreignKey)),
                "add",
            );
        }
    }
    for (const [key, change] of changes) {
        if (change && isLate(have.get(key)!)) {
            add(key, change.statements, "change");
        }
    }
    create(created.filter(isLate));
    if (engine === "pgsql") {
        for (const object of [...created, ...[...changes.keys()].map((key) => want.get(key)!)]) {
            const owner = object.options["owned by"];
            if (object.kind === "sequence" && owner !== undefined) {
                add(keyOf(object), [ownerOfSequence(object, owner)], "change");
            }
        }
    }
    add("", grants, "change");
    for (const [key, change] of changes) {
        if (change) {
            add(key, words.comments(have.get(key)!, want.get(key)!), "change");
        }
    }
    return { ...plan, steps: settledFrame(engine, plan.steps) };
}

/** A setting that several statements ask for stands once before them all. */
function settledFrame(engine: EngineId, steps: readonly ChangeStep[]): ChangeStep[] {
    if (engine !== "pgsql") {
        return [...steps];
    }
    const sql = "SET check_function_bodies = off";
    const rest = steps.filter((step) => step.sql !== sql);
    const makesRoutines = rest.some((step) => /^create or replace (?:function|procedure)/i.test(step.sql));
    return makesRoutines ? [{ sql, does: "change", about: "", key: "" }, ...rest] : rest;
}
