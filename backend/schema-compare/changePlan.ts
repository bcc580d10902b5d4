/*
 * Turns a compared pair of schemas and a set of ticked keys into one ordered list of SQL steps,
 * with notes on what is lost, lacking or left out. If some ticks turn out to be impossible, the
 * planner calls itself with the rest. Otherwise it derives one scope that all later phases share.
 * Steps then go out in dependency order: obstacles are dropped, objects are created and changed,
 * foreign keys come back, and whatever needs the tables in their new form follows. The order in
 * which steps are pushed is the order in which they run, so moving a block can break the script.
 * Only at the end are definer checks, grants and session settings worked into the list.
 */
import type { EngineId } from "../../language/engines.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import { counted } from "../counted.ts";
import { isInCircle, orderByNeeds } from "../ddl/orderByNeeds.ts";
import { schemaDdl } from "../ddl/schemaDdl.ts";
import { objectKey, type SchemaObject, type Table } from "../metaInfo/schemaModel.ts";
import type { DesignStep } from "../table-designer/designTypes.ts";
import type { PlanServer } from "../table-designer/planServer.ts";
import { designOf } from "../table-designer/readDesign.ts";
import { rowsAgainst } from "../table-designer/rowsAgainst.ts";
import { tableChanges } from "../table-designer/tableChanges.ts";
import { changeScope, isTable, type ChangeScope, type ComparedPair } from "./changeScope.ts";
import type { ChangePlan, ChangeStep } from "./compareTypes.ts";
import { addForeignKey, dropForeignKey, foreignKeyMoves, type ForeignKeyMoves } from "./foreignKeyMoves.ts";
import { dropOrder, lateKinds } from "./dropOrder.ts";
import { keptDefaults } from "./keptDefaults.ts";
import type { ObjectWords } from "./objectWords.ts";
import { mssqlObjectWords, mysqlObjectWords, oracleObjectWords, sqliteObjectWords } from "./otherObjectWords.ts";
import { partitionMoves } from "./partitionMoves.ts";
import { mssqlGrants, mssqlHidesRights } from "./mssqlGrants.ts";
import { definerChecks, withOldDefiners } from "./mysqlDefiners.ts";
import { refusedPrograms } from "./mysqlRefusals.ts";
import { mysqlGrants, withGrants } from "./mysqlGrants.ts";
import { oracleGrants, oracleHidesRights } from "./oracleGrants.ts";
import { pgsqlGrants } from "./pgsqlGrants.ts";
import { domainRule, ownerOfSequence, pgsqlObjectWords } from "./pgsqlObjectWords.ts";
import { outdatedViews, rowsWithGoneValues, rowsWithoutTarget, tooManyLocks } from "./foretoldRefusals.ts";
import { sequenceMoves } from "./sequenceMoves.ts";
import { tablePlans, withTheirParents } from "./tablePlans.ts";
import { historyTable, unseenRules } from "./schemaReading.ts";

/**
 * A new engine doesn't type-check until it has an entry here. The two partial records below are
 * looser: an engine that is absent there gets no grants restored and no warning about them.
 */
const objectWords = {
    mssql: mssqlObjectWords,
    mysql: mysqlObjectWords,
    oracle: oracleObjectWords,
    pgsql: pgsqlObjectWords,
    sqlite: sqliteObjectWords,
} as const satisfies Record<EngineId, ObjectWords>;

/** Return the statements that restore the rights on objects that are dropped and recreated. */
export const grantsOn: Partial<Record<EngineId, typeof pgsqlGrants>> = {
    mssql: mssqlGrants,
    mysql: mysqlGrants,
    oracle: oracleGrants,
    pgsql: pgsqlGrants,
};
/**
 * An engine without an entry gets no warning about rights that the login can't see.
 */
const hidesRights: Partial<Record<EngineId, typeof mssqlHidesRights>> = { mssql: mssqlHidesRights, oracle: oracleHidesRights };

/** Whether an object can only be created or changed once the tables have their new form. */
function lateness(
    { created, altered, changes, needsOf }: ChangeScope,
    keyOf: (object: SchemaObject) => string,
): (object: SchemaObject) => boolean {
    // Only created objects are followed further through their needs. For a need that exists
    // already, it is enough to know whether its table is altered or its change disturbs its users.
    const byKey = new Map(created.map((object) => [keyOf(object), object]));
    const known = new Map<SchemaObject, boolean>();
    const needsLate = (need: string): boolean =>
        altered.has(need) || changes.get(need)?.disturbsUsers === true || (byKey.has(need) && isLate(byKey.get(need)!));
    function isLate(object: SchemaObject): boolean {
        // Each answer is remembered. The provisional false ends the recursion when a chain of
        // needs leads back to an object that is still being judged, and the real answer replaces
        // it below.
        if (!known.has(object)) {
            // Functions may call each other.
            known.set(object, false);
            const isRoutine = "parameters" in object || object.kind === "package" || object.kind === "synonym";
            // No table needs a procedure, and not every login may see what a procedure needs.
            const isLast = lateKinds.has(object.kind) || object.kind === "procedure";
            // Lateness passes through created objects: if a new function calls a second new
            // function, and that one reads an altered table, the second is late because of the
            // table and the first because of the second.
            known.set(object, isLast || (isRoutine && needsOf(object).some(needsLate)));
        }
        return known.get(object)!;
    }
    return isLate;
}

/**
 * Objects with columns are matched by schema and name whatever their kind, so a view can stand in
 * for a table. JSON keeps schema "a.b" with name "c" apart from schema "a" with name "b.c", which
 * joining with a dot would not.
 */
const relationName = (object: SchemaObject | undefined): string =>
    object && "columns" in object ? JSON.stringify([object.schema, object.name]) : "";

/** The objects that would miss something afterwards. */
function missingNeeds(scope: ChangeScope, taken: ReadonlySet<string>, keyOf: (object: SchemaObject) => string): ChangePlan["lacking"] {
    const { have, want, gone, withTables, needsOf } = scope;
    // This becomes the target as it will be after the plan: what it has now, without what goes,
    // overlaid with the source's form of each ticked object. A ticked key that the source lacks
    // adds nothing.
    const result = new Map([...have].filter(([key]) => !gone.has(key) && !withTables.has(key)));
    [...taken].forEach((key) => want.has(key) && result.set(key, want.get(key)!));
    // To anything that reads it, a view is as good as the table that it replaces.
    const relations = new Set([...result.values()].map(relationName));
    // A need is met by its own key or by a relation of the same name. The empty name must not
    // count, since objects without columns put it into the set and would then satisfy each other.
    const isThere = (need: string): boolean => {
        const name = relationName(have.get(need) ?? want.get(need));
        return result.has(need) || (name !== "" && relations.has(name));
    };
    return [...result].flatMap(([key, object]) => {
        const schema = objectKey({ kind: "schema", schema: "", name: object.schema, signature: "" });
        const targets = isTable(object)
            ? object.foreignKeys.map((other) => keyOf({ ...object, schema: other.targetSchema, name: other.targetTable }))
            : [];
        // For a ticked object, a need is reported if the source has it. For one that stays as it
        // is, only a need that this plan removes is reported, so gaps that the target had before
        // aren't blamed on the plan. The set merges repeats, such as two foreign keys to the same
        // table.
        return [...new Set([...needsOf(object), schema, ...targets])]
            .filter((need) => !isThere(need) && (taken.has(key) ? want.has(need) : gone.has(need)))
            .map((need) => ({ key, need }));
    });
}

/** Everything that a plan has read from the target and writes again, whether it is ticked or only in the way. */
function touchedKeys(
    { have, gone, altered, away }: ChangeScope,
    taken: ReadonlySet<string>,
    moves: readonly ForeignKeyMoves[],
    keyOf: (object: SchemaObject) => string,
): string[] {
    const written = new Set([...taken, ...away, ...altered.keys()]);
    // A table that only gains foreign keys isn't counted here. One that loses some is, even if it
    // isn't ticked, because the plan rewrites what it has read from it.
    moves.filter(({ dropped }) => dropped.length > 0).forEach(({ table }) => written.add(keyOf(table)));
    // Ticked keys that the target doesn't have yet vanish here, because `?? []` gives flatMap
    // nothing to add.
    const owners = [...written].flatMap((key) => have.get(key) ?? []).filter((object) => "columns" in object && !gone.has(keyOf(object)));
    const names = new Set(owners.map(({ schema, name }) => JSON.stringify([schema, name])));
    // A recreated table gets its triggers back as they were.
    const followers = [...have].filter(([, object]) => "table" in object && names.has(JSON.stringify([object.schema, object.table])));
    return [...written, ...followers.map(([key]) => key)];
}

/** Stops the server from keeping a table's old rows, so that the table and its history can be dropped in any order. */
const endVersioning = ({ schema, name, options }: Table): string[] =>
    historyTable in options ? [`ALTER TABLE ${pathInSql("mssql", schema, name)} SET (SYSTEM_VERSIONING = OFF)`] : [];

/**
 * A table's defaults and checks may call functions that need the table in turn, so neither could be dropped first. This removes the
 * defaults and checks.
 */
function openCircle({ schema, name, checks, columns }: Table): string[] {
    // Only real defaults are removed; columns whose value comes from elsewhere are passed over. A
    // table with one check and two defaults gives three clauses in a single ALTER TABLE, and a
    // table with neither gives no statement at all, as ALTER TABLE needs at least one action.
    const clauses = [
        ...checks.map((check) => `DROP CONSTRAINT ${pathInSql("pgsql", check.name)}`),
        ...columns.flatMap((column) =>
            column.value.from === "default" ? [`ALTER COLUMN ${pathInSql("pgsql", column.name)} DROP DEFAULT`] : [],
        ),
    ];
    return clauses.length > 0 ? [`ALTER TABLE ${pathInSql("pgsql", schema, name)} ${clauses.join(", ")}`] : [];
}

async function dropTable(engine: EngineId, { schema, name, options }: Table, server: PlanServer): Promise<[string, Partial<DesignStep>]> {
    const path = pathInSql(engine, schema, name);
    const isElsewhere = "foreign" in options || "definition" in options;
    // The rows are counted while planning, so the number may have changed when the script runs. A
    // failed count gives undefined and leads to the general warning that all rows are lost, while
    // 0 means no warning. Tables with one of the two options above are never counted and also pass
    // as 0.
    const rows = isElsewhere ? 0 : await server.count(`SELECT COUNT(*) FROM ${path}`).catch(() => undefined);
    const loses = rows === undefined ? "All its rows are lost." : `${counted(rows)} ${rows === 1 ? "is" : "are"} deleted with it.`;
    return [`DROP TABLE ${path}`, rows === 0 ? {} : { loses }];
}

/**
 * The empty `about` and `key` mark a step that belongs to no particular object.
 */
const setting = (sql: string): ChangeStep => ({ sql, does: "change", about: "", key: "" });

/** Several statements may need the same setting. It is changed once for all of them, and restored for whatever the session does next. */
function withSettings(engine: EngineId, steps: readonly ChangeStep[]): ChangeStep[] {
    const off = "SET check_function_bodies = off";
    // Copies of the setting are taken out wherever they stand, so that one at the very front
    // covers all routines.
    const rest = steps.filter(({ sql }) => sql !== off);
    // With the setting off, PostgreSQL creates a routine without validating its body, so the body
    // may name objects that only a later step makes. Other engines, and plans that create no
    // routine, get neither the setting nor the reset.
    const makesRoutines = engine === "pgsql" && rest.some(({ sql }) => /^create or replace (?:function|procedure)/i.test(sql));
    return makesRoutines ? [setting(off), ...rest, setting("RESET check_function_bodies")] : rest;
}

/**
 * Plans the statements that make the ticked objects of the target like those of the source, and change nothing else, in an order that runs.
 */
export async function planChanges(
    engine: EngineId,
    compared: ComparedPair,
    taken: ReadonlySet<string>,
    server: PlanServer,
): Promise<ChangePlan> {
    /** `impossible` has the reasons. */
    async function planWithout(impossible: ReadonlyMap<string, string>): Promise<ChangePlan> {
        // Planning starts afresh with fewer ticks, because the scope, the foreign key moves and
        // the lacking needs all depend on them. The impossible keys must be among the ticked ones,
        // or the same set would be planned again without end. Reasons from nested calls add up in
        // `left`.
        const others = await planChanges(engine, compared, new Set([...taken].filter((key) => !impossible.has(key))), server);
        return { ...others, left: [...[...impossible].map(([key, why]) => ({ key, why })), ...others.left] };
    }
    const refused = engine === "mysql" ? await refusedPrograms(compared, taken, server.ask) : new Map<string, string>();
    if (refused.size > 0) {
        return planWithout(refused);
    }
    const partitions = engine === "pgsql" ? await partitionMoves(compared, taken, server.ask) : { pair: compared, first: [], last: [] };
    // Partition moves and definers may each hand on another pair, so everything below must read
    // `pair` and not `compared`. `lost` has the keys whose definer can't be kept, and is empty
    // outside MySQL.
    const { pair, lost } =
        engine === "mysql" ? await withOldDefiners(partitions.pair, server.ask) : { pair: partitions.pair, lost: new Set<string>() };
    const { target, source, sameness } = pair;
    const { keyOf } = sameness;
    const words: ObjectWords = objectWords[engine];
    const scope = changeScope(engine, pair, taken, words);
    const { have, want, gone, altered, changes, away, comesBack, created } = scope;
    const isLate = lateness(scope, keyOf);
    // In SQLite, foreign keys are part of the table's text and are only checked when rows change.
    const moves = engine === "sqlite" ? [] : foreignKeyMoves(scope, sameness);

    // `includes` compares by identity: an added foreign key that is one of the table's own was
    // read from the target and is only being put back. If its rules are unknown, putting it back
    // could silently change it, so planning stops with an error.
    const blind = moves.find(({ table, added }) => added.some((foreignKey) => table.foreignKeys.includes(foreignKey)));
    if (blind && unseenRules in target.options) {
        throw new Error(
            `A foreign key of ${blind.table.name} is in the way. Your login may not read its ON DELETE and ON UPDATE rules, so it couldn't be created again.`,
        );
    }

    const [isMariadb, likeMariadb] = [target, source].map(({ version }) => /mariadb/i.test(version));
    // MySQL drops and recreates changed routines.
    const replaced = engine === "mysql" && !isMariadb ? changes.keys() : [];
    // An object that is both in the way and changed appears once. Each key must exist in the
    // target, because its object is looked up below without a check.
    const madeAgain = [...new Set([...comesBack, ...replaced])];
    const plan: ChangePlan = {
        ahead: [],
        steps: [],
        left: [],
        lacking: missingNeeds(scope, taken, keyOf),
        touched: touchedKeys(scope, taken, moves, keyOf),
        madeAgain,
        grants: [],
    };
    if (isMariadb !== likeMariadb) {
        const why =
            "MySQL and MariaDB write types, expressions and collations differently. Much of this may be equal already, or be refused.";
        plan.left.push({ key: "", why });
    }
    if (unseenRules in source.options) {
        const made = [...created.filter(isTable), ...moves.filter(({ added }) => added.length > 0).map(({ table }) => table)];
        const why = "Its foreign keys are created without ON DELETE and ON UPDATE rules, which the other login may not read.";
        plan.left.push(...made.filter(({ foreignKeys }) => foreignKeys.length > 0).map((table) => ({ key: keyOf(table), why })));
    }
    // An empty list of statements adds no step, which many callers rely on. With three statements
    // and a warning in `told`, only the third step carries the warning. The empty key finds no
    // object, so such steps have an empty name as well.
    const add = (key: string, statements: readonly string[], does: DesignStep["does"], told: Partial<DesignStep> = {}): void => {
        const about = (have.get(key) ?? want.get(key))?.name ?? "";
        // Warnings about a change belong to its last statement.
        plan.steps.push(...statements.map((sql, at): ChangeStep => ({ sql, does, about, key, ...(at === statements.length - 1 && told) })));
    };

    const tables = await tablePlans(engine, scope, taken, moves, server);
    // The plan built so far is simply abandoned here, as the new call makes its own notes and
    // steps.
    if (tables.impossible.size > 0) {
        return planWithout(withTheirParents(tables.impossible, scope, keyOf));
    }
    const recreated = madeAgain.map((key) => have.get(key)!);
    // Rights have to be read now, while the objects still exist, since dropping an object also
    // removes the rights on it.
    plan.grants = (await grantsOn[engine]?.(server.ask, recreated)) ?? [];
    if (recreated.length > 0 && (await hidesRights[engine]?.(server.ask))) {
        const why = "It must be dropped and created again. Your login can't see the rights that others have on it, so they will lose them.";
        plan.left.push(...recreated.map((object) => ({ key: keyOf(object), why })));
    }

    const sequences = engine === "pgsql" ? sequenceMoves(scope, taken, keyOf) : undefined;
    partitions.first.forEach(({ table, sql }) => add(keyOf(table), [sql], "change"));
    // Everything that is in the way is dropped, dependent objects first.
    for (const { table, dropped } of moves) {
        const statements = dropped.map((foreignKey) => dropForeignKey(engine, table, foreignKey));
        // Foreign keys go first, because a table can't simply be dropped while another one still
        // refers to it.
        add(keyOf(table), statements, "drop");
    }
    const { outermostFirst, dropped, first, rules } = dropOrder(engine, target, scope, sequences, keyOf);
    const byRawKey = new Map(target.objects.map((object) => [objectKey(object), object]));
    const goneTables = outermostFirst.filter(isTable).filter((table) => gone.has(keyOf(table)));
    // Only tables that go for good are prepared here. It has to happen before the drops below,
    // since a function that a check or default calls can't be dropped while the table still uses
    // it.
    for (const table of goneTables) {
        add(keyOf(table), engine === "pgsql" && isInCircle(table, byRawKey) ? openCircle(table) : endVersioning(table), "drop");
    }
    rules.forEach(({ key, domain, check }) => add(key, [domainRule(domain, check, "DROP")], "drop"));
    for (const object of outermostFirst) {
        plan.steps.push(...(isTable(object) ? (tables.loosening.get(object) ?? []) : []));
        // Drops that aren't in `first` wait until the tables have been changed.
        if (first.has(object)) {
            add(keyOf(object), [words.drop(object)], "drop");
        }
    }
    // PostgreSQL drops a sequence together with the table that owns it, so the tie must be cut
    // before the loop below drops the tables.
    sequences?.freed.forEach((sequence) => add(keyOf(sequence), [ownerOfSequence(sequence, undefined)], "change"));
    for (const table of goneTables) {
        // Waiting for one count at a time keeps the statements in the drop order. Parallel counts
        // would push them in the order in which the answers arrive.
        const [statement, told] = await dropTable(engine, table, server);
        add(keyOf(table), [statement], "drop", told);
    }

    // Then everything is created, dependent objects last.
    const create = (objects: readonly SchemaObject[]): void => {
        if (objects.length === 0) {
            return;
        }
        // Tables are created without foreign keys, so that they can refer to tables that come
        // later or to each other. SQLite can't add a foreign key to an existing table, so there
        // they stay in. A sequence likewise loses its owner, whose table may not exist yet;
        // ownership is set near the end.
        const bare = objects.map((object): SchemaObject => {
            if (isTable(object) && engine !== "sqlite") {
                return { ...object, foreignKeys: [] };
            }
            const { "owned by": _owner, ...options } = object.options;
            return object.kind === "sequence" ? { ...object, options } : object;
        });
        const { statements, missing } = schemaDdl(engine, bare);
        // A view that is only recreated exists in the target under the same key, so it doesn't set
        // off the note about rights.
        const hasNew = objects.some((object) => "columns" in object && !have.has(keyOf(object)));
        add("", statements, "add", engine === "pgsql" && hasNew ? { costs: "Rights on new tables and views aren't copied." } : {});
        plan.left.push(...missing.map((why) => ({ key: "", why })));
    };
    create(created.filter((object) => !isLate(object)));
    const changed = orderByNeeds(source.objects).flatMap((to) => {
        // Objects that had to be dropped are recreated in their new form.
        const change = away.has(keyOf(to)) ? undefined : changes.get(keyOf(to));
        // For an object that only the source has, this is undefined in spite of the assertion. It
        // is only used where there is a change, which takes an object on both sides.
        const from = have.get(keyOf(to))!;
        // The new text may use other tables than the old one.
        return change ? [{ key: keyOf(to), from, to, change, isLast: isLate(from) || isLate(to) }] : [];
    });
    for (const { key, from, to, change, isLast } of changed) {
        // `disturbsUsers` is taken out because it steers the plan and isn't part of a step. The
        // `ahead` statements are collected here for late changes too, which is why the loop over
        // late objects discards them.
        const { statements, ahead = [], disturbsUsers, ...known } = change;
        const told = { ...known, ...(disturbsUsers && (await rowsWithGoneValues(scope, from, to, server))) };
        plan.ahead.push(...ahead.map((sql): ChangeStep => ({ sql, does: "add", about: from.name, key })));
        if (!isLast) {
            add(key, statements, "change", told);
        }
    }
    // Recreating a SQLite table would also restore triggers that have just been dropped.
    const droppedTriggers = new Set(dropped.flatMap((object) => (object.kind === "trigger" ? object.definition : [])));
    for (const table of orderByNeeds(target.objects.filter(isTable))) {
        // A trigger is recognised by its complete text, so a step is only left out if it equals
        // the dropped trigger's definition exactly.
        plan.steps.push(...(tables.steps.get(table) ?? []).filter(({ sql }) => !droppedTriggers.has(sql)));
    }
    // A domain check that was dropped above returns only if the final domain still has it with the
    // same name and expression. The final domain is the source's if ticked, otherwise the
    // target's. If a ticked domain goes from `VALUE > 0` to `VALUE > 1`, the old check isn't added
    // again.
    for (const { key, domain, check } of rules) {
        const wanted = taken.has(key) ? want.get(key) : domain;
        const checks = wanted?.kind === "type" && wanted.body.form === "domain" ? wanted.body.checks : [];
        const isKept = checks.some(({ name, expression }) => name === check.name && expression === check.expression);
        add(key, isKept ? [domainRule(domain, check, "ADD")] : [], "add");
    }
    for (const { table, statements } of engine === "pgsql" ? keptDefaults(scope, taken, keyOf) : []) {
        add(keyOf(table), statements, "change");
    }
    // These are the drops that had to wait for the table changes above.
    for (const object of dropped.filter((other) => !first.has(other))) {
        add(keyOf(object), [words.drop(object)], "drop");
    }
    for (const { table, added } of moves) {
        for (const foreignKey of added) {
            // An altered table is described by its new design, so that the foreign key is matched
            // with the columns and indexes it will have by then.
            const design = altered.get(keyOf(table))?.to ?? designOf(table);
            const isNew = !table.foreignKeys.includes(foreignKey);
            const isThere = have.has(keyOf({ ...table, schema: foreignKey.targetSchema, name: foreignKey.targetTable }));
            // Leaving out the table's other foreign keys on both sides makes this one the only
            // foreign key in the difference, so the rows are counted for it alone.
            const change = tableChanges(engine, { ...table, foreignKeys: [] }, { ...design, foreignKeys: [foreignKey] });
            const emptied = await rowsWithoutTarget(engine, scope, keyOf, table, foreignKey, server);
            // A foretold refusal takes precedence. Otherwise rows are only counted for a new
            // foreign key whose target table exists already: one that is put back isn't counted,
            // and a table that the script has yet to create can't be queried.
            const told = emptied ?? (isNew && isThere ? await rowsAgainst(engine, change, foreignKey, server.count) : {});
            const costs = "All rows are read to check whether they satisfy it.";
            add(keyOf(table), addForeignKey(engine, table, foreignKey, design.indexes), "add", { ...told, costs });
        }
    }
    for (const table of created.filter(isTable)) {
        // The new tables exist by now, so two that refer to each other can both get their foreign
        // keys. SQLite's tables were created with theirs.
        const foreignKeys = engine === "sqlite" ? [] : table.foreignKeys;
        add(
            keyOf(table),
            foreignKeys.flatMap((foreignKey) => addForeignKey(engine, table, foreignKey)),
            "add",
        );
    }
    partitions.last.forEach(({ table, sql }) =>
        add(keyOf(table), [sql], "change", { costs: "All its rows are read to check whether they fit." }),
    );
    // New objects may need changed ones, and vice versa.
    const lateChanges = new Map(changed.filter(({ isLast }) => isLast).map(({ key, to, change }) => [to, { key, change }]));
    // New objects are collected so that they can be created together, but a changed object in
    // between forces out those collected before it. In the order new A, new B, changed C, new D,
    // the calls are: create A and B, change C, create D.
    let fresh: SchemaObject[] = [];
    for (const object of orderByNeeds([...created.filter(isLate), ...lateChanges.keys()])) {
        const late = lateChanges.get(object);
        if (late) {
            create(fresh);
            fresh = [];
            const { statements, ahead: _ahead, disturbsUsers: _disturbs, ...told } = late.change;
            add(late.key, statements, "change", told);
        } else {
            fresh.push(object);
        }
    }
    create(fresh);
    // Ownership comes this late because PostgreSQL needs both the sequence and the owning column
    // to exist.
    for (const { sequence, statements } of sequences?.owned() ?? []) {
        add(keyOf(sequence), statements, "change");
    }
    if (engine === "mysql") {
        const others = plan.touched.flatMap((key) => (lost.has(key) && !isMariadb ? [[key, have.get(key)!] as const] : []));
        // This replaces the list, so that the definer checks run before anything is changed. Later
        // calls of `add` read `plan.steps` anew and append to the new list.
        plan.steps = [...definerChecks(others), ...withGrants(plan.steps, plan.grants, have)];
    }
    // Grants that already stand among the steps are recognised by their text and not repeated. The
    // others run here, once the objects have been recreated.
    add(
        "",
        plan.grants.filter((grant) => !plan.steps.some(({ sql }) => sql === grant)),
        "change",
    );
    // Only objects that are changed or recreated take on the new definer. Those that go for good
    // need no note.
    const redefined = [...new Set([...changes.keys(), ...away])].filter((key) => lost.has(key) && !gone.has(key));
    plan.left.push(...redefined.map((key) => ({ key, why: "Your login becomes its definer, since it may not choose another one." })));
    for (const { key, from, to, change } of changed) {
        // Comments wait until the late objects have their new form too. A statement that the
        // change itself contains isn't run twice.
        const comments = words.comments(from, to).filter((sql) => !change.statements.includes(sql));
        add(key, comments, "change");
    }
    const locks = engine === "pgsql" ? await tooManyLocks(scope, server) : undefined;
    const outdated = engine === "mssql" ? outdatedViews(scope) : [];
    // `flat` makes an absent lock warning disappear, where it would otherwise become a note
    // without a reason.
    plan.left.push(...[locks ?? [], outdated].flat().map((why) => ({ key: "", why })));
    return { ...plan, steps: withSettings(engine, plan.steps) };
}
