// Finds out from PostgreSQL itself what runs as part of a query.
import { StatementError, type BackendSession } from "../../sessions/backendSession.ts";
import type { Cell } from "../../sessions/engineSession.ts";

/** Objects with smaller ids belong to PostgreSQL itself. */
export const firstOwn = 16_384;

/** Quotes a text so that backslashes are read the same way whatever the server's settings. */
export const inText = (text: string): string => `E'${text.replaceAll(/['\\]/g, "$&$&")}'`;

/**
 * Finds the extension of a function. Any login can add functions to an extension that it has created, but only superusers can write them
 * in C, and the extension's own functions belong to a superuser. Superusers are members of every role, including the first one, 10.
 */
const extension = `select e.extname from pg_catalog.pg_depend d join pg_catalog.pg_extension e on e.oid = d.refobjid
        where d.classid = 'pg_catalog.pg_proc'::regclass and d.objid = p.oid and d.deptype = 'e'
        and (l.lanname in ('c', 'internal') or pg_has_role(p.proowner, 10, 'member'))`;

/** Finds the ids of objects in a parse tree. A value that already has a type is treated differently from one that is converted to it. */
const numbers = [
    String.raw`:(?:vartype|casetype|coalescetype) (\d+)`,
    String.raw`:(?:funcid|opfuncid|aggfnoid|winfnoid) (\d+)`,
    String.raw`:relid (\d+)`,
    String.raw`\m(\d{5,10})\M`,
].join("|");

/** Finds the columns that a query reads from a relation, as a bitmap. Behind a TABLESAMPLE, some versions have them too far away. */
const readColumns = String.raw`:relid (\d+)[^{}]*(?::selectedCols \(b ([ \d]+)\)|:tablesample {)`;

/** Matches a part of a parse tree without columns, which appear there as VAR. */
const constantPart = (depth: number): string => (depth === 0 ? "{[^V{}][^{}]*}" : `{[^V{}][^{}]*(?:${constantPart(depth - 1)}[^{}]*)*}`);

/** Matches calls with constant arguments. They run when a query is planned, even if they are only part of an index or of statistics. */
const constantCalls = `((?!{CONST )${constantPart(20)})`;

/** Only functions that don't belong to the server matter here. This search is quick. */
const ownCall = String.raw`:(?:funcid|opfuncid) \d{5}`;

/**
 * Goes from a view, or from the names in a text, to everything that may run as part of it. The server stores views, policies, checks and
 * some functions as parse trees. The classes are "c" for relations, "p" for procedures, "o" for operators, "t" for types, "v" for the types
 * of existing values, and "f" for foreign tables that inherit from others. The checks of an existing value have already run, but comparing
 * it or converting it to JSON calls functions of its type. A table may have thousands of partitions, all of which are planned, so what they
 * have in common is examined only once.
 */
const walk = `
with recursive heir(of, tree, class, id) as (
    select i.inhparent, part.tree, part.class, part.id from (
            select coalesce(i.indrelid, k.conrelid, s.stxrelid, d.objid),
                    concat(i.indexprs, i.indpred, k.conbin, t.partexprs, to_jsonb(s) ->> 'stxexprs'), null::"char", null::oid
                from (select distinct d.classid, d.objid from pg_catalog.pg_depend d where d.refobjid >= ${firstOwn}
                    and d.refclassid in ('pg_catalog.pg_proc'::regclass, 'pg_catalog.pg_operator'::regclass)
                    and d.classid in ('pg_catalog.pg_class'::regclass, 'pg_catalog.pg_constraint'::regclass, 'pg_catalog.pg_statistic_ext'::regclass)) d
                left join pg_catalog.pg_index i on d.classid = 'pg_catalog.pg_class'::regclass and i.indexrelid = d.objid
                left join pg_catalog.pg_partitioned_table t on d.classid = 'pg_catalog.pg_class'::regclass and t.partrelid = d.objid
                left join pg_catalog.pg_constraint k on d.classid = 'pg_catalog.pg_constraint'::regclass and k.oid = d.objid
                left join pg_catalog.pg_statistic_ext s on d.classid = 'pg_catalog.pg_statistic_ext'::regclass and s.oid = d.objid
            union all select coalesce(i.indrelid, d.objid), null, 'p', p.oid from pg_catalog.pg_depend d
                left join pg_catalog.pg_index i on i.indexrelid = d.objid
                join pg_catalog.pg_opclass o on o.oid = d.refobjid join pg_catalog.pg_amproc f on f.amprocfamily = o.opcfamily
                join pg_catalog.pg_proc p on p.oid = f.amproc join pg_catalog.pg_language l on l.oid = p.prolang
                where d.refclassid = 'pg_catalog.pg_opclass'::regclass and d.refobjid >= ${firstOwn} and d.classid = 'pg_catalog.pg_class'::regclass
                    and l.lanname not in ('c', 'internal')
            union all select ftrelid, null, 'f', ftrelid from pg_catalog.pg_foreign_table
        ) part(relation, tree, class, id) join pg_catalog.pg_inherits i on i.inhrelid = part.relation
    union select i.inhparent, h.tree, h.class, h.id from heir h join pg_catalog.pg_inherits i on i.inhrelid = h.of
), sorting(family, type, routine) as (
    select a.amopfamily, a.amoplefttype, p.oid from pg_catalog.pg_amop a join pg_catalog.pg_operator o on o.oid = a.amopopr
        join pg_catalog.pg_proc p on p.oid = o.oprcode join pg_catalog.pg_language l on l.oid = p.prolang
        where a.amopopr >= ${firstOwn} and l.lanname not in ('c', 'internal')
), used(class, id) as (
    (select 'c'::"char", to_regclass($1)::oid where $1 is not null
    union all select 'p', p.oid from pg_catalog.pg_proc p
        where p.proname = any ($2) and p.prorettype not in ('trigger'::regtype, 'event_trigger'::regtype)
    union all select 'c', c.oid from pg_catalog.pg_class c where c.relname = any ($3)
    union all select 't', t.oid from pg_catalog.pg_type t where t.typname = any ($3)
    union all select 'o', o.oid from pg_catalog.pg_operator o
        where o.oid >= ${firstOwn} and exists (select from unnest($4) signs where strpos(signs, o.oprname) > 0)
    union all select 'p', c.castfunc from pg_catalog.pg_cast c where $1 is null and c.castfunc >= ${firstOwn} and greatest(c.castsource, c.casttarget) < ${firstOwn})
  union
    select next.class, next.id from used u cross join lateral (
        select found.class, found.id from (
            select r.ev_action::text from pg_catalog.pg_rewrite r join pg_catalog.pg_class v on v.oid = r.ev_class
                where u.class = 'c' and r.ev_class = u.id and r.ev_type = '1' and v.relkind = 'v'
            union all select p.polqual::text from pg_catalog.pg_policy p join pg_catalog.pg_class c on c.oid = p.polrelid
                where u.class = 'c' and p.polrelid = u.id and p.polcmd in ('r', '*') and c.relrowsecurity
            union all select k.conbin::text from pg_catalog.pg_constraint k where u.class = 't' and k.contypid = u.id
            union all select concat(to_jsonb(f) ->> 'prosqlbody', f.proargdefaults) from pg_catalog.pg_proc f where u.class = 'p' and f.oid = u.id
            union all select call[1] from (
                select concat(i.indexprs, i.indpred) from pg_catalog.pg_index i
                    where i.indrelid = u.id and (i.indexprs is not null or i.indpred is not null)
                union all select k.conbin::text from pg_catalog.pg_constraint k where k.conrelid = u.id and k.contype = 'c'
                union all select t.partexprs::text from pg_catalog.pg_partitioned_table t where t.partrelid = u.id
                union all select to_jsonb(s) ->> 'stxexprs' from pg_catalog.pg_statistic_ext s where s.stxrelid = u.id
                union all select h.tree from heir h where h.of = u.id and h.tree is not null
            ) planned(tree) cross join lateral regexp_matches(planned.tree, ${inText(constantCalls)}, 'g') call
                where u.class = 'c' and planned.tree ~ ${inText(ownCall)}
        ) kept(tree)
        cross join lateral (select distinct n[1]::oid, n[2]::oid, n[3]::oid, n[4]::oid from regexp_matches(kept.tree, ${inText(numbers)}, 'g') n)
            number(of_value, routine, relation, other)
        cross join lateral (
            select 'v'::"char", number.of_value where number.of_value is not null
            union all select 'p', number.routine where number.routine is not null
            union all select 'c', number.relation where number.relation is not null
            union all select 'p', p.oid from pg_catalog.pg_proc p where p.oid = number.other
            union all select 't', t.oid from pg_catalog.pg_type t where t.oid = number.other
            union all select 'o', o.oid from pg_catalog.pg_operator o where o.oid = number.other
        ) found(class, id)
        union all select h.class, h.id from heir h where u.class = 'c' and h.of = u.id and h.id is not null
        union all select 'p', o.oprcode from pg_catalog.pg_operator o where u.class = 'o' and o.oid = u.id
        union all select u.class, part.id from pg_catalog.pg_type t cross join lateral unnest(array[t.typbasetype, t.typelem]) part(id)
            where u.class in ('t', 'v') and t.oid = u.id
        union all select u.class, a.atttypid from pg_catalog.pg_type t join pg_catalog.pg_attribute a on a.attrelid = t.typrelid
            where u.class in ('t', 'v') and t.oid = u.id and t.typrelid <> 0
        union all select part.class, part.id from pg_catalog.pg_range r cross join lateral (
                select u.class, r.rngsubtype
                union all select 'p', r.rngcanonical
                union all select 'p', f.amproc::oid from pg_catalog.pg_opclass o join pg_catalog.pg_amproc f on f.amprocfamily = o.opcfamily
                    where o.oid = r.rngsubopc
            ) part(class, id) where u.class in ('t', 'v') and u.id in (r.rngtypid, (to_jsonb(r) ->> 'rngmultitypid')::oid)
        union all select 'p', c.castfunc from pg_catalog.pg_cast c
            where u.class in ('t', 'v') and c.castsource = u.id and c.casttarget = 'json'::regtype
        union all select 'p', c.castfunc from pg_catalog.pg_cast c
            where $1 is null and u.class = 't' and u.id in (c.castsource, c.casttarget) and (c.castcontext <> 'e' or '::' = any ($4) or 'cast' = any ($3))
        union all select 't', unnest(p.prorettype || coalesce(p.proallargtypes, p.proargtypes::oid[]))
            from pg_catalog.pg_proc p where $1 is null and u.class = 'p' and p.oid = u.id
        union all select 'p', p.oid from pg_catalog.pg_amproc f
            join pg_catalog.pg_proc p on p.oid = f.amproc join pg_catalog.pg_language l on l.oid = p.prolang
            where l.lanname not in ('c', 'internal')
            and (u.class = 'o' and f.amprocfamily in (select a.amopfamily from pg_catalog.pg_amop a where a.amopopr = u.id)
                or u.class in ('t', 'v') and f.amproclefttype = u.id)
        union all select 'p', s.routine from sorting s where u.class in ('t', 'v') and s.type = u.id
            or u.class = 'o' and s.family in (select a.amopfamily from pg_catalog.pg_amop a where a.amopopr = u.id)
        union all select 'p', p.oid from (
                select unnest(i.indclass::oid[]) from pg_catalog.pg_index i where i.indrelid = u.id
                union select unnest(t.partclass::oid[]) from pg_catalog.pg_partitioned_table t where t.partrelid = u.id
            ) sorted(by) join pg_catalog.pg_opclass o on o.oid = sorted.by join pg_catalog.pg_amproc f on f.amprocfamily = o.opcfamily
            join pg_catalog.pg_proc p on p.oid = f.amproc join pg_catalog.pg_language l on l.oid = p.prolang
            where u.class = 'c' and sorted.by >= ${firstOwn} and l.lanname not in ('c', 'internal')
        union all select 'p', part.id from pg_catalog.pg_aggregate a
            cross join lateral unnest(array[a.aggtransfn, a.aggfinalfn, a.aggcombinefn, a.aggserialfn, a.aggdeserialfn, a.aggmtransfn,
                a.aggminvtransfn, a.aggmfinalfn]::oid[]) part(id)
            where u.class = 'p' and a.aggfnoid = u.id
    ) next(class, id) where u.id >= ${firstOwn}
)
select 'routine', p.oid, n.nspname, p.proname, case when 'internal'::regtype = any (p.proargtypes) then 'i' else p.provolatile end, l.lanname || case when exists (select from unnest(p.proconfig) own
        where own like 'standard_conforming_strings=%' and own not like '%=on') then ' with old texts' else '' end, (${extension}),
        case when not exists (select from pg_catalog.pg_aggregate a where a.aggfnoid = p.oid) and to_jsonb(p) ->> 'prosqlbody' is null then p.prosrc end
    from used u join pg_catalog.pg_proc p on p.oid = u.id join pg_catalog.pg_namespace n on n.oid = p.pronamespace
    join pg_catalog.pg_language l on l.oid = p.prolang where u.class = 'p'
union all select 'relation', c.oid, n.nspname, c.relname, c.relkind, null, null, null
    from used u join pg_catalog.pg_class c on c.oid = u.id join pg_catalog.pg_namespace n on n.oid = c.relnamespace
    where u.class in ('c', 'f')
union all select 'column', relation.id, null, a.attname, null, null, null, null
    from used u join pg_catalog.pg_rewrite r on r.ev_class = u.id
    cross join lateral regexp_matches(r.ev_action::text, ${inText(readColumns)}, 'g') m
    cross join lateral (select m[1]::oid) relation(id)
    cross join lateral regexp_split_to_table(coalesce(m[2], '0'), ' +') bit
    left join pg_catalog.pg_attribute a on a.attrelid = relation.id
        and a.attnum = bit::int - case when current_setting('server_version_num')::int < 120000 then 8 else 7 end
    where u.class = 'c' and u.id >= ${firstOwn} and exists (select from used s join pg_catalog.pg_class c on c.oid = s.id
        where s.class = 'c' and c.relname = any ($5))`;

export interface Routine {
    id: number;
    schema: string;
    name: string;
    /**
     * Whether the function may return a different result each time. Parts of aggregates and indexes, which only the server can call, are
     * rarely declared, and never count.
     */
    isVolatile: boolean;
    language: string;
    extension?: string;
    /** Missing if the server stores the function as a parse tree, which the search has already followed. */
    source?: string;
}

export interface Relation {
    id: number;
    schema: string;
    name: string;
    /** "v" for a view, "f" for a foreign table. */
    kind: string;
}

export interface Things {
    routines: Routine[];
    relations: Relation[];
    /** The columns that views read from watched relations, by the relations' ids. An empty name stands for a complete row. */
    columns: Map<number, string[]>;
}

export interface Names {
    routines: Set<string>;
    others: Set<string>;
    operators: Set<string>;
}

const listOf = (texts: Iterable<string>): string =>
    inText(`{${[...texts].map((text) => `"${text.replaceAll(/["\\]/g, String.raw`\$&`)}"`).join(",")}}`);

const view = "asked_by_assistant";

/** Fails unless temporary views can be created without an event trigger noticing. Those of pgaudit only write to the server's log. */
const isPossible = `
    select (case when pg_catalog.has_database_privilege(pg_catalog.current_database(), 'TEMP')
        and not exists (select from pg_catalog.pg_event_trigger t where t.evtenabled in ('O', 'A') and not exists (
            select from pg_catalog.pg_depend d join pg_catalog.pg_extension e on e.oid = d.refobjid
            where d.classid = 'pg_event_trigger'::regclass and d.objid = t.oid and d.deptype = 'e' and e.extname = 'pgaudit')) then '1' else 'no' end)::int;`;

function thingsOf(rows: (string | null)[][]): Things {
    const things: Things = { routines: [], relations: [], columns: new Map() };
    for (const [what, given, schema, name, kind, language, extension, source] of rows) {
        const id = Number(given);
        if (what === "relation") {
            things.relations.push({ id, schema: schema!, name: name!, kind: kind! });
        } else if (what === "column") {
            things.columns.set(id, [...(things.columns.get(id) ?? []), name ?? ""]);
        } else {
            things.routines.push({
                id,
                schema: schema!,
                name: name!,
                isVolatile: kind === "v",
                language: language!,
                extension: extension ?? undefined,
                source: source ?? undefined,
            });
        }
    }
    return things;
}

/**
 * For the judge's own queries. Functions or operators in the database's schemas could match them better than PostgreSQL's own, so these
 * schemas are excluded. Settings last only for one transaction, because a connection pooler may give the same connection to others.
 */
const ownPath = "set local search_path = pg_catalog;";
const ownPlans = `set local enable_hashjoin = off; set local enable_mergejoin = off; set local lock_timeout = '1s';
select set_config(wanted.name, wanted.value, true) from (values ('jit', 'off'), ('plan_cache_mode', 'force_generic_plan')) wanted(name, value)
    where current_setting(wanted.name, true) is not null;`;

/** Returns the rows of the last query in a transaction, and ends the transaction in any case. */
async function inTransaction(session: BackendSession, text: string, signal: AbortSignal): Promise<Cell[][]> {
    try {
        return (await session.query(text, { signal })).results.at(-1)?.rows ?? [];
    } finally {
        if (session.transaction() !== "none") {
            await session.query("rollback");
        }
    }
}

export const askCatalog = (session: BackendSession, question: string, signal: AbortSignal): Promise<Cell[][]> =>
    inTransaction(session, `begin; ${ownPath} ${question}; commit`, signal);

/** Whether the search is prepared in a session. Planning it takes longer than running it. */
const prepared = new WeakMap<BackendSession, boolean>();
const argumentTypes = ["text", "name[]", "name[]", "text[]", "name[]"];

/**
 * Creates the first temporary view, for which the server creates the session's temporary schema. Otherwise each query would have to do
 * that.
 */
const firstView = `begin read write; ${ownPath} ${isPossible} create temp view ${view} as select 1; drop view ${view}; commit`;

/** `before` runs first, in the same transaction. */
async function search(session: BackendSession, given: string[], signal: AbortSignal, before = "begin;"): Promise<Things> {
    if (!prepared.has(session)) {
        await inTransaction(session, firstView, signal).catch(() => {});
        const prepare = askCatalog(session, `prepare asked_uses (${argumentTypes.join(", ")}) as ${walk}`, signal);
        prepared.set(
            session,
            await prepare.then(
                () => true,
                () => false,
            ),
        );
    }
    const execute = prepared.get(session)
        ? `execute asked_uses (${given.join(", ")})`
        : walk.replaceAll(/\$([1-5])/g, (_, at: string) => `(${given[Number(at) - 1]}::${argumentTypes[Number(at) - 1]})`);
    try {
        const rows = await inTransaction(session, `${before} ${ownPath} ${ownPlans} ${execute}; rollback`, signal);
        return thingsOf(rows as (string | null)[][]);
    } catch (error) {
        // A connection pooler has switched to another connection, where the search isn't prepared.
        if (error instanceof StatementError && error.code === "26000" && prepared.get(session)) {
            prepared.set(session, false);
            return search(session, given, signal, before);
        }
        throw error;
    }
}

/** Returns everything used by objects that have one of these names. */
export const usedByNames = (session: BackendSession, { routines, others, operators }: Names, signal: AbortSignal): Promise<Things> =>
    search(session, ["null", listOf(routines), listOf(others), listOf(operators), "'{}'"], signal);

/**
 * Returns everything that a query uses. The server parses it as a view, which resolves all names, casts and operators without running any
 * of them. Returns undefined if that isn't possible: on a standby, without the necessary rights, or for an invalid query. `watched` are the
 * relations whose columns matter.
 */
export async function usedByQuery(
    session: BackendSession,
    query: string,
    watched: readonly string[],
    signal: AbortSignal,
): Promise<Things | undefined> {
    const before = `begin read write; ${ownPath} ${isPossible} reset search_path;
        set local lock_timeout = '1s'; create temp view ${view} as select 1 as n from (\n${query}\n) asked;`;
    try {
        return await search(session, [`'pg_temp.${view}'`, "'{}'", "'{}'", "'{}'", listOf(watched)], signal, before);
    } catch (error) {
        if (error instanceof StatementError) {
            return undefined;
        }
        throw error;
    }
}
