// Queries for the structure of a database, for PostgreSQL 12 and later. Run them with `readsCatalog`. Each query reads the whole database:
// 10,000 tables take about two seconds in total.
import { catalogQuery, type CatalogQuery } from "./catalogQuery.ts";

/**
 * This is a condition on the alias `n`, so a query that embeds it has to join `pg_namespace` under
 * that name. PostgreSQL reserves names that begin with `pg_` for itself, which rules out
 * `pg_catalog`, `pg_toast` and `pg_temp_3` at once; `information_schema` lacks the prefix and
 * needs its own test. `pgsqlWithSystemSchemas` finds this exact text, so a query that words the
 * condition differently would keep its filter there. After the replacement, `pg_catalog` and
 * `information_schema` pass, while `pg_toast` and `pg_temp_3` stay out. The `and` has no
 * parentheses, so add them before combining it with `or`.
 */
const isOwnSchema = "n.nspname !~ '^pg_' and n.nspname <> 'information_schema'";

/** Extends a query to the built-in schemas. */
export const pgsqlWithSystemSchemas = (text: string): string => text.replaceAll(isOwnSchema, "n.nspname !~ '^pg_(toast|temp)'");

/**
 * Excludes objects that belong to an extension, since they are recreated with it, and the functions of range types ("i"), which are
 * recreated with the type.
 */
const isOwn = (catalog: string, id: string): string =>
    `not exists (select from pg_depend e where e.classid = '${catalog}'::regclass and e.objid = ${id}
        and e.deptype in ('e'${catalog === "pg_proc" ? ", 'i'" : ""}))`;

/** The types of columns, with an optional condition on `a`. */
const types = (condition = "") =>
    catalogQuery(
        "id modifier name collation",
        `select t.oid, m.modifier, format_type(t.oid, m.modifier), t.typcollation
        from (select distinct a.atttypid, a.atttypmod as modifier from pg_attribute a where a.attnum > 0 and not a.attisdropped ${condition}) m
        join pg_type t on t.oid = m.atttypid`,
    );

/**
 * Builds the SQL for a setting that names a function. `name` is an SQL expression, such as
 * `a.aggfinalfn`, and not the function's name. The catalog holds 0 where an aggregate has no such
 * function. `nullif` turns that into null, and `||` with null gives null, so the whole entry
 * disappears; without it, the cast would print "-" and the result would be "finalfunc = -". The
 * cast binds more tightly than `||`, so it applies to the id alone. `regproc` adds the schema only
 * if the function wouldn't be found by its bare name through the session's search path.
 */
const named = (word: string, name: string): string => `'${word} = ' || nullif(${name}, 0)::regproc`;
/**
 * Works like `named`, but for any SQL expression, and relies on the same rule that `||` with null
 * gives null. It doesn't recognize defaults itself, so the caller has to turn them into null: with
 * `nullif(a.aggtransspace, 0)`, 64 becomes "sspace = 64" and 0 becomes null. For `mstype`, the
 * `nullif` has to be inside `format_type`, which returns "-" for the id 0 but null for null. Texts
 * need `quote_literal`, since the value is added as it is. `value` isn't put in parentheses, so an
 * expression with an operator that binds less tightly than `||` must bring its own.
 */
const given = (word: string, value: string): string => `'${word} = ' || ${value}`;
/**
 * A `case` without `else` gives null, so the setting is missing if the condition is false or null.
 * Here `word` is the complete setting, either a bare flag such as "hypothetical" or a pair such as
 * "parallel = safe". The two entries for `parallel` exclude each other, and an aggregate with the
 * default, `proparallel` = 'u', gets null from both. `word` goes between single quotes without
 * escaping, so it mustn't contain one. The conditions use the aliases `a` for `pg_aggregate` and
 * `p` for `pg_proc`, which the `routines` query provides; `json_build_array` keeps the nulls, so
 * each setting has a fixed position.
 */
const when = (word: string, condition: string): string => `case when ${condition} then '${word}' end`;
/** How the final function may modify the state. The default is different for ordered-set aggregates. */
const lastStep = (word: string, value: string): string =>
    `case when ${value} <> case a.aggkind when 'n' then 'r' else 'w' end then '${word} = ' || case ${value} when 'r' then 'read_only' when 's' then 'shareable' else 'read_write' end end`;

/** The settings of an aggregate; null for defaults. */
const aggregateSettings = [
    named("sfunc", "a.aggtransfn"),
    given("stype", "format_type(a.aggtranstype, null)"),
    named("finalfunc", "a.aggfinalfn"),
    given("initcond", "quote_literal(a.agginitval)"),
    given("sspace", "nullif(a.aggtransspace, 0)"),
    when("finalfunc_extra", "a.aggfinalextra"),
    lastStep("finalfunc_modify", "a.aggfinalmodify"),
    named("combinefunc", "a.aggcombinefn"),
    named("serialfunc", "a.aggserialfn"),
    named("deserialfunc", "a.aggdeserialfn"),
    named("msfunc", "a.aggmtransfn"),
    named("minvfunc", "a.aggminvtransfn"),
    given("mstype", "format_type(nullif(a.aggmtranstype, 0), null)"),
    given("msspace", "nullif(a.aggmtransspace, 0)"),
    named("mfinalfunc", "a.aggmfinalfn"),
    when("mfinalfunc_extra", "a.aggmfinalextra"),
    `case when a.aggmtransfn <> 0 then ${lastStep("mfinalfunc_modify", "a.aggmfinalmodify")} end`,
    given("minitcond", "quote_literal(a.aggminitval)"),
    given(
        "sortop",
        "(select format('operator(%I.%s)', n.nspname, o.oprname) from pg_operator o join pg_namespace n on n.oid = o.oprnamespace where o.oid = a.aggsortop)",
    ),
    when("parallel = safe", "p.proparallel = 's'"),
    when("parallel = restricted", "p.proparallel = 'r'"),
    when("hypothetical", "a.aggkind = 'h'"),
];

/**
 * The names in the first argument belong to the selected expressions by position: `only` uses them
 * as the column names of a subquery, so a swapped pair would put values under the wrong names
 * without an error. Expressions such as `to_jsonb(a) ->> 'attcompression'` read catalog columns
 * that some supported servers lack. The missing key gives null there, whereas naming the column
 * directly would make the whole query fail. Rows refer to each other by object id, as `relation`
 * in `columns` does to `id` in `relations`. Such ids are only unique within one catalog of one
 * database, which is why `comments` also returns the catalog.
 */
export const pgsqlQueries = {
    database: catalogQuery(
        "version encoding collation",
        "select current_setting('server_version'), pg_encoding_to_char(encoding), datcollate from pg_database where datname = current_database()",
    ),
    databases: catalogQuery(
        "name mayOpen",
        "select datname, has_database_privilege(oid, 'connect') from pg_database where not datistemplate and datallowconn order by datname",
    ),
    /** Enough to show the tree. The kinds are the values of `relkind` and `prokind`. */
    names: catalogQuery(
        "kind schema name",
        `select c.relkind::text, n.nspname, c.relname from pg_class c join pg_namespace n on n.oid = c.relnamespace
        where ${isOwnSchema} and c.relkind in ('r', 'p', 'v', 'm', 'f', 'S') and not c.relispartition
        union all select 'routine ' || p.prokind::text, n.nspname, p.proname from pg_proc p join pg_namespace n on n.oid = p.pronamespace
        where ${isOwnSchema} and ${isOwn("pg_proc", "p.oid")} order by 2, 3`,
    ),
    schemas: catalogQuery(
        "id name",
        `select n.oid, n.nspname from pg_namespace n where ${isOwnSchema} and ${isOwn("pg_namespace", "n.oid")} order by n.nspname`,
    ),
    /** In the order of their creation, since some need others. */
    extensions: catalogQuery(
        "id schema name",
        `select e.oid, n.nspname, e.extname from pg_extension e join pg_namespace n on n.oid = e.extnamespace
        where e.extname <> 'plpgsql' order by e.oid`,
    ),
    /** Tables, views and composite types. */
    relations: catalogQuery(
        "id kind schema name persistence storage partitionKey bound parents isSecured isSecuredForOwner rowType view identity of",
        `select c.oid, c.relkind, n.nspname, c.relname, c.relpersistence, array_to_json(c.reloptions), pg_get_partkeydef(c.oid),
            pg_get_expr(c.relpartbound, c.oid), (select json_agg(json_build_array(pn.nspname, p.relname) order by i.inhseqno)
                from pg_inherits i join pg_class p on p.oid = i.inhparent join pg_namespace pn on pn.oid = p.relnamespace where i.inhrelid = c.oid),
            c.relrowsecurity, c.relforcerowsecurity, c.reltype, case when c.relkind in ('v', 'm') then pg_get_viewdef(c.oid) end,
            c.relreplident, nullif(c.reloftype, 0)::regtype
        from pg_class c join pg_namespace n on n.oid = c.relnamespace
        where ${isOwnSchema} and c.relkind in ('r', 'p', 'f', 'v', 'm', 'c') and ${isOwn("pg_class", "c.oid")} order by n.nspname, c.relname`,
    ),
    /** The names of the types are in a separate query, since the server's function for them is slow. */
    columns: catalogQuery(
        "relation number name type modifier isRequired identity generated expression collation isLocal compression storage statistics settings",
        `select a.attrelid, a.attnum, a.attname, a.atttypid, a.atttypmod, a.attnotnull, a.attidentity, a.attgenerated,
            case when a.atthasdef then (select pg_get_expr(d.adbin, d.adrelid) from pg_attrdef d where d.adrelid = a.attrelid and d.adnum = a.attnum) end,
            a.attcollation, a.attislocal, to_jsonb(a) ->> 'attcompression',
            case when c.relkind in ('r', 'p', 'm') and a.attstorage <> t.typstorage then a.attstorage end, nullif(a.attstattarget, -1),
            array_to_json(a.attoptions)
        from pg_attribute a join pg_class c on c.oid = a.attrelid join pg_namespace n on n.oid = c.relnamespace
        left join pg_type t on t.oid = a.atttypid
        where ${isOwnSchema} and c.relkind in ('r', 'p', 'f', 'v', 'm', 'c') and a.attnum > 0 and not a.attisdropped order by a.attrelid, a.attnum`,
    ),
    types: types(),
    collations: catalogQuery(
        "id written schema name provider isDeterministic locale isOwn",
        `select c.oid, quote_ident(n.nspname) || '.' || quote_ident(c.collname), n.nspname, c.collname, c.collprovider, c.collisdeterministic,
            coalesce(to_jsonb(c) ->> 'colllocale', to_jsonb(c) ->> 'colliculocale', c.collcollate), ${isOwnSchema} and ${isOwn("pg_collation", "c.oid")}
        from pg_collation c join pg_namespace n on n.oid = c.collnamespace`,
    ),
    /** Dictionaries and configurations, each with its catalog and all its statements. */
    textSearch: catalogQuery(
        "id catalog kind schema name definition",
        `select d.oid, 'pg_ts_dict', 'text search dictionary', n.nspname, d.dictname,
            format('create text search dictionary %I.%I (template = %I.%I%s)', n.nspname, d.dictname, o.nspname, t.tmplname, ', ' || d.dictinitoption)
        from pg_ts_dict d join pg_namespace n on n.oid = d.dictnamespace join pg_ts_template t on t.oid = d.dicttemplate
        join pg_namespace o on o.oid = t.tmplnamespace where ${isOwnSchema} and ${isOwn("pg_ts_dict", "d.oid")}
        union all select c.oid, 'pg_ts_config', 'text search configuration', n.nspname, c.cfgname,
            format('create text search configuration %I.%I (parser = %I.%I)', n.nspname, c.cfgname, o.nspname, p.prsname) || coalesce((
                select string_agg(format(E';\\nalter text search configuration %I.%I add mapping for %I with %s', n.nspname, c.cfgname, k.alias, m.dictionaries), '' order by k.tokid)
                from (select maptokentype, string_agg(mapdict::regdictionary::text, ', ' order by mapseqno) as dictionaries
                    from pg_ts_config_map where mapcfg = c.oid group by 1) m join ts_token_type(c.cfgparser) k on k.tokid = m.maptokentype), '')
        from pg_ts_config c join pg_namespace n on n.oid = c.cfgnamespace join pg_ts_parser p on p.oid = c.cfgparser
        join pg_namespace o on o.oid = p.prsnamespace where ${isOwnSchema} and ${isOwn("pg_ts_config", "c.oid")}`,
    ),
    /** Operator classes of indexes; "" for default ones. */
    operatorClasses: catalogQuery(
        "id written",
        `select o.oid, case when o.opcdefault then '' else quote_ident(n.nspname) || '.' || quote_ident(o.opcname) end
        from pg_opclass o join pg_namespace n on n.oid = o.opcnamespace`,
    ),
    /** Excludes the indexes of partitions that are recreated with the parent's. */
    indexes: catalogQuery(
        "relation id name isUnique method columns keyColumns flags operatorClasses collations condition expressions storage hasEqualNulls isClustered isIdentity",
        `select i.indrelid, i.indexrelid, x.relname, i.indisunique, am.amname, i.indkey::text, i.indnkeyatts, i.indoption::text, i.indclass::text,
            i.indcollation::text, pg_get_expr(i.indpred, i.indrelid), case when i.indexprs is not null then
                (select json_agg(pg_get_indexdef(i.indexrelid, k, false) order by k) from generate_series(1, i.indnkeyatts) k) end,
            array_to_json(x.reloptions), to_jsonb(i) ->> 'indnullsnotdistinct', i.indisclustered, i.indisreplident
        from pg_index i join pg_class x on x.oid = i.indexrelid join pg_am am on am.oid = x.relam join pg_namespace n on n.oid = x.relnamespace
        where ${isOwnSchema} and not x.relispartition order by x.relname`,
    ),
    /**
     * Excludes inherited constraints, and NOT NULL constraints, which are shown with the column, unless they aren't validated for existing
     * rows.
     */
    constraints: catalogQuery(
        "relation domain id name kind index columns target targetColumns onUpdate onDelete setColumns match isDeferrable isDeferred isValid isNotInherited isOfPeriods isEnforced definition",
        `select c.conrelid, c.contypid, c.oid, c.conname, c.contype, c.conindid, c.conkey::int[]::text, c.confrelid, c.confkey::int[]::text, c.confupdtype,
            c.confdeltype, to_jsonb(c) ->> 'confdelsetcols', c.confmatchtype, c.condeferrable, c.condeferred, c.convalidated, c.connoinherit,
            to_jsonb(c) ->> 'conperiod', to_jsonb(c) ->> 'conenforced',
            case when c.contype in ('c', 'x') then pg_get_constraintdef(c.oid) end
        from pg_constraint c join pg_namespace n on n.oid = c.connamespace
        where ${isOwnSchema} and (c.contype in ('p', 'u', 'f', 'c', 'x') or (c.contype = 'n' and not c.convalidated)) and c.conparentid = 0 and (c.conislocal or c.contypid <> 0) order by c.conname`,
    ),
    sequences: catalogQuery(
        "id schema name type start increment smallest largest cache isCycling dependency relation column",
        `select c.oid, n.nspname, c.relname, format_type(s.seqtypid, null), s.seqstart, s.seqincrement, s.seqmin, s.seqmax, s.seqcache, s.seqcycle,
            d.deptype, d.refobjid, d.refobjsubid
        from pg_sequence s join pg_class c on c.oid = s.seqrelid join pg_namespace n on n.oid = c.relnamespace
        left join pg_depend d on d.classid = 'pg_class'::regclass and d.objid = c.oid and d.refclassid = 'pg_class'::regclass and d.deptype in ('a', 'i')
        where ${isOwnSchema} and ${isOwn("pg_class", "c.oid")}`,
    ),
    routines: catalogQuery(
        "id kind schema name signature returns definition parameters modes parameterTypes optional aggregate",
        `select p.oid, p.prokind, n.nspname, p.proname, pg_get_function_identity_arguments(p.oid), pg_get_function_result(p.oid),
            case when p.prokind <> 'a' then pg_get_functiondef(p.oid) end, array_to_json(p.proargnames), array_to_json(p.proargmodes),
            (select json_agg(format_type(t, null) order by o) from unnest(coalesce(p.proallargtypes, p.proargtypes::oid[])) with ordinality u(t, o)),
            p.pronargdefaults, (select json_build_array(${aggregateSettings.join(", ")})
                from pg_aggregate a where a.aggfnoid = p.oid)
        from pg_proc p join pg_namespace n on n.oid = p.pronamespace where ${isOwnSchema} and ${isOwn("pg_proc", "p.oid")} order by 3, 4, 5`,
    ),
    triggers: catalogQuery(
        "id schema name table definition enabled",
        `select t.oid, n.nspname, t.tgname, c.relname, pg_get_triggerdef(t.oid), t.tgenabled
        from pg_trigger t join pg_class c on c.oid = t.tgrelid join pg_namespace n on n.oid = c.relnamespace
        where ${isOwnSchema} and ${isOwn("pg_class", "c.oid")} and not t.tgisinternal
            and coalesce(to_jsonb(t) ->> 'tgparentid', '0') = '0'`,
    ),
    rules: catalogQuery(
        "id schema name table definition",
        `select r.oid, n.nspname, r.rulename, c.relname, pg_get_ruledef(r.oid)
        from pg_rewrite r join pg_class c on c.oid = r.ev_class join pg_namespace n on n.oid = c.relnamespace
        where ${isOwnSchema} and ${isOwn("pg_class", "c.oid")} and r.rulename <> '_RETURN'`,
    ),
    policies: catalogQuery(
        "id schema name table command isPermissive roles condition check",
        `select p.oid, n.nspname, p.polname, c.relname, p.polcmd, p.polpermissive,
            (select string_agg(quote_ident(r.rolname), ', ') from pg_roles r where r.oid = any(p.polroles)),
            pg_get_expr(p.polqual, p.polrelid), pg_get_expr(p.polwithcheck, p.polrelid)
        from pg_policy p join pg_class c on c.oid = p.polrelid join pg_namespace n on n.oid = c.relnamespace where ${isOwnSchema} and ${isOwn("pg_class", "c.oid")}`,
    ),
    statistics: catalogQuery(
        "id schema name definition",
        `select s.oid, n.nspname, s.stxname, pg_get_statisticsobjdef(s.oid) from pg_statistic_ext s
        join pg_namespace n on n.oid = s.stxnamespace where ${isOwnSchema} and ${isOwn("pg_class", "s.stxrelid")}`,
    ),
    userTypes: catalogQuery(
        "id schema name kind values relation base isRequired expression collation baseCollation range",
        `select t.oid, n.nspname, t.typname, t.typtype, (select json_agg(e.enumlabel order by e.enumsortorder) from pg_enum e where e.enumtypid = t.oid),
            t.typrelid, format_type(t.typbasetype, t.typtypmod), t.typnotnull, pg_get_expr(t.typdefaultbin, 0), t.typcollation, b.typcollation,
            (select json_build_array(format_type(r.rngsubtype, null), nullif(r.rngsubdiff, 0)::regproc) from pg_range r where r.rngtypid = t.oid)
        from pg_type t join pg_namespace n on n.oid = t.typnamespace left join pg_type b on b.oid = t.typbasetype left join pg_class c on c.oid = t.typrelid
        where ${isOwnSchema} and (t.typtype in ('e', 'd', 'r') or t.typtype = 'c' and c.relkind = 'c') and ${isOwn("pg_type", "t.oid")}`,
    ),
    /** Built-in objects have lower ids. */
    comments: catalogQuery(
        "id part text catalog",
        "select d.objoid, d.objsubid, d.description, d.classoid::regclass from pg_description d where d.objoid >= 16384",
    ),
    /**
     * Dependencies between objects. A table's own columns, foreign keys and sequences are left out, since they are always created with it.
     */
    needs: catalogQuery(
        "from to toItself",
        `select coalesce(r.ev_class, a.adrelid, nullif(k.conrelid, 0), k.contypid, i.indrelid, d.objid), coalesce(nullif(t.typrelid, 0), nullif(t.typelem, 0), d.refobjid),
            d.refobjid
        from pg_depend d left join pg_rewrite r on d.classid = 'pg_rewrite'::regclass and r.oid = d.objid and r.rulename = '_RETURN'
        left join pg_attrdef a on d.classid = 'pg_attrdef'::regclass and a.oid = d.objid
        left join pg_constraint k on d.classid = 'pg_constraint'::regclass and k.oid = d.objid
        left join pg_index i on d.classid = 'pg_class'::regclass and i.indexrelid = d.objid
        left join pg_type t on d.refclassid = 'pg_type'::regclass and t.oid = d.refobjid and (t.typrelid <> 0 or t.typcategory = 'A')
        where d.refobjid >= 16384 and d.deptype in ('n', 'a') and d.classid <> 'pg_trigger'::regclass
            and (d.refclassid in ('pg_proc'::regclass, 'pg_type'::regclass)
                or d.refclassid = 'pg_class'::regclass and d.classid in ('pg_rewrite'::regclass, 'pg_proc'::regclass, 'pg_type'::regclass))
        group by 1, 2, 3`,
    ),
} as const;

/** The indexes of a table, by its schema and name. */
export const pgsqlTableIndexesSql = `select x.relname as name, pg_get_indexdef(x.oid) as definition, i.indisprimary as is_primary, i.indisunique as is_unique,
    pg_relation_size(x.oid) as size
from pg_index i join pg_class x on x.oid = i.indexrelid join pg_class c on c.oid = i.indrelid join pg_namespace n on n.oid = c.relnamespace
where n.nspname = $1 and c.relname = $2 order by i.indisprimary desc, x.relname`;

/**
 * The id of the table whose schema is `$1` and whose name is `$2`. A schema can't have two
 * relations of the same name, so this yields one id at most; if there is none, it is null,
 * comparisons with it match nothing, and the queries return no rows instead of failing. The names
 * are compared exactly, with case and without quotes, so "Orders" doesn't find "orders". The
 * parentheses make it usable as a single value. Its aliases `c` and `n` are only visible inside,
 * so it can stand in queries that use the same ones. However often it is repeated, there are still
 * just two parameters.
 */
const ownTable = `(select c.oid from pg_class c join pg_namespace n on n.oid = c.relnamespace where n.nspname = $1 and c.relname = $2)`;
/** As an array, so that the server evaluates it once, before it reads the catalog. */
const withTargets = `any(array(select ${ownTable} union select i.inhparent from pg_inherits i where i.inhrelid = ${ownTable}
    union select c.confrelid from pg_constraint c where c.contype = 'f' and c.conrelid = ${ownTable}))`;

/**
 * The ids under which comments on the table can be stored: its own, and those of its indexes and
 * constraints. Columns need no entry, since a comment on one has the table's id and the column's
 * number as `part`. For a table 16400 with a primary key, the array may hold 16400, 16405 for the
 * index and 16406 for the constraint, which can each have a comment; one on the third column
 * matches as 16400 with part 3. Unlike `withTargets`, this leaves out parents and referenced
 * tables. Another kind of object with its own id, such as a trigger, would need another `union`.
 */
const withParts = `any(array(select ${ownTable} union select i.indexrelid from pg_index i where i.indrelid = ${ownTable}
    union select c.oid from pg_constraint c where c.conrelid = ${ownTable}))`;

/** Adds a condition to a query. The server then only reads the matching rows. */
const only = <Column extends string>({ text, columns }: CatalogQuery<Column>, condition: string): CatalogQuery<Column> => ({
    columns,
    text: `select * from (${text}) q (${columns.map((column) => `"${column}"`).join(", ")}) where ${condition}`,
});

/** People also read and change the tables of an extension, such as its settings. */
const alsoOfExtensions = <Column extends string>({ text, columns }: CatalogQuery<Column>): CatalogQuery<Column> => ({
    columns,
    text: text.replace(` and ${isOwn("pg_class", "c.oid")}`, ""),
});

/**
 * The queries of `pgsqlQueries` for a single table, with the tables that its foreign keys refer to and those it inherits from. Its schema
 * and name are the parameters.
 */
export const pgsqlPerTableQuery = {
    relations: only(alsoOfExtensions(pgsqlQueries.relations), `q.id = ${withTargets}`),
    columns: only(pgsqlQueries.columns, `q.relation = ${withTargets}`),
    types: types(`and a.attrelid = ${withTargets}`),
    indexes: only(pgsqlQueries.indexes, `q.relation = ${ownTable}`),
    constraints: only(pgsqlQueries.constraints, `q.relation = ${ownTable}`),
    sequences: only(alsoOfExtensions(pgsqlQueries.sequences), `q.relation = ${ownTable}`),
    comments: only(pgsqlQueries.comments, `q.id = ${withParts}`),
} as const;
