/*
 * Recreates the rights of a PostgreSQL database in its copy by letting the original's server write
 * the SQL. The queries above read the system catalogs and format one finished statement per row,
 * with names already quoted, so the code here never builds SQL from parts. `pgsqlRights` gathers
 * the statements from the original side and then hands them to `tryEach`, which gets the function
 * that runs them in the copy. The objects must already exist there, and so must the roles, because
 * statements name roles but none creates them.
 */
import type { AskRows } from "../../catalogQuery.ts";
import { tryEach, type Side } from "./cloner.ts";

/** Leaves out objects whose rights come with their extension. */
const isGiven = (catalog: string, rights: string): string =>
    `${rights} is distinct from (select initprivs from pg_init_privs i where i.classoid = '${catalog}'::regclass and i.objoid = ${catalog}.oid and i.objsubid = 0)`;

/** The owner's rights come with the object. A `g.grantee` of 0 means PUBLIC. */
const grants = `
    with objects as (
        select 'schema' as kind, quote_ident(nspname) as path, nspacl as acl, nspowner as owner from pg_namespace
            where nspname !~ '^pg_' and nspname <> 'information_schema'
        union all select case relkind when 'S' then 'sequence' else 'table' end, oid::regclass::text, relacl, relowner from pg_class
            where relkind in ('r', 'p', 'v', 'm', 'f', 'S') and oid >= 16384 and ${isGiven("pg_class", "relacl")}
        union all select 'routine', oid::regprocedure::text, proacl, proowner from pg_proc where oid >= 16384 and ${isGiven("pg_proc", "proacl")}
        union all select 'type', oid::regtype::text, typacl, typowner from pg_type where oid >= 16384 and typacl is not null
    ), columns as (
        select a.attrelid::regclass::text as path, quote_ident(a.attname) as name, a.attacl as acl, c.relowner as owner
        from pg_attribute a join pg_class c on c.oid = a.attrelid where a.attacl is not null and a.attrelid >= 16384
    )
    select format('GRANT %s ON %s %s TO %s%s', string_agg(g.privilege_type, ', ' order by g.privilege_type), o.kind, o.path,
        case g.grantee when 0 then 'PUBLIC' else quote_ident(pg_get_userbyid(g.grantee)) end, case when g.is_grantable then ' WITH GRANT OPTION' else '' end)
    from objects o, aclexplode(o.acl) g where g.grantee <> o.owner group by o.kind, o.path, g.grantee, g.is_grantable
    union all
    select format('GRANT %s (%s) ON %s TO %s%s', g.privilege_type, c.name, c.path,
        case g.grantee when 0 then 'PUBLIC' else quote_ident(pg_get_userbyid(g.grantee)) end, case when g.is_grantable then ' WITH GRANT OPTION' else '' end)
    from columns c, aclexplode(c.acl) g where g.grantee <> c.owner`;

/** Objects on which PUBLIC no longer has its default rights. */
const revokes = `
    select format('REVOKE ALL ON ROUTINE %s FROM PUBLIC', oid::regprocedure) from pg_proc
    where oid >= 16384 and proacl is not null and ${isGiven("pg_proc", "proacl")} and not exists (select from aclexplode(proacl) g where g.grantee = 0)`;

/** The login that created the copy owns it, unless the original has another owner. Parts of a table get the table's owner. */
const owners = `
    select format('ALTER %s %s OWNER TO %I', kind, path, pg_get_userbyid(owner)) from (
        select 'SCHEMA' as kind, quote_ident(nspname) as path, nspowner as owner from pg_namespace
            where nspname !~ '^pg_' and nspname not in ('information_schema', 'public')
        union all select case relkind when 'S' then 'SEQUENCE' when 'v' then 'VIEW' when 'm' then 'MATERIALIZED VIEW' else 'TABLE' end, oid::regclass::text, relowner
            from pg_class c where relkind in ('r', 'p', 'v', 'm', 'f', 'S') and oid >= 16384
            and not exists (select from pg_depend d where d.classid = 'pg_class'::regclass and d.objid = c.oid and (d.deptype = 'e' or d.deptype in ('a', 'i') and d.refobjsubid > 0))
        union all select case prokind when 'a' then 'AGGREGATE' else 'ROUTINE' end, oid::regprocedure::text, proowner from pg_proc
            where oid >= 16384 and not exists (select from pg_depend d where d.classid = 'pg_proc'::regclass and d.objid = pg_proc.oid and d.deptype in ('e', 'i'))
        union all select 'TYPE', oid::regtype::text, typowner from pg_type t where oid >= 16384 and typtype in ('e', 'd', 'r')
            and not exists (select from pg_depend d where d.classid = 'pg_type'::regclass and d.objid = t.oid and d.deptype = 'e')
    ) o where owner <> (select oid from pg_roles where rolname = current_user)`;

/** The default rights for new objects. For the complete database, they start with the usual rights of PUBLIC. */
const defaults = `
    with d as (
        select format('ALTER DEFAULT PRIVILEGES FOR ROLE %I%s', pg_get_userbyid(defaclrole), case when defaclnamespace <> 0 then ' IN SCHEMA ' || defaclnamespace::regnamespace else '' end) as head,
            case defaclobjtype when 'r' then 'TABLES' when 'S' then 'SEQUENCES' when 'f' then 'ROUTINES' when 'T' then 'TYPES' else 'SCHEMAS' end as kind,
            defaclacl as acl, defaclrole as owner, defaclnamespace as place from pg_default_acl where defaclobjtype <> 'L'
    )
    select head || ' REVOKE ALL ON ' || kind || ' FROM PUBLIC' from d where place = 0 and not exists (select from aclexplode(acl) g where g.grantee = 0)
    union all select head || ' GRANT ' || string_agg(g.privilege_type, ', ') || ' ON ' || kind || ' TO ' || case g.grantee when 0 then 'PUBLIC' else quote_ident(pg_get_userbyid(g.grantee)) end
        || case when g.is_grantable then ' WITH GRANT OPTION' else '' end
    from d, aclexplode(acl) g where g.grantee <> owner group by head, kind, g.grantee, g.is_grantable`;

/** Gives the objects of the copy the same owners and rights as in the original. */
export async function pgsqlRights(original: Side, inCopy: AskRows): Promise<string[]> {
    // Collects the statements of all the queries before the first one runs in the copy. If reading
    // the original fails, the copy therefore still has none of these changes.
    const texts: string[] = [];
    // Owners come last because a login that isn't a superuser may lose the power to grant on an
    // object once it belongs to someone else. PostgreSQL rewrites the existing grants when the
    // owner changes, so those made earlier survive. Default rights affect objects created later,
    // so running them after the grants leaves the finished tables and routines alone.
    for (const text of [revokes, grants, defaults, owners]) {
        // A row has one column, the statement. For a table `orders` on the search path, owned by
        // bob, where amy may read and insert, `grants` yields "GRANT INSERT, SELECT ON table
        // orders TO amy". Bob's own entry is skipped, and an access list of null yields no row. A
        // query that fails here isn't caught and ends the whole function.
        texts.push(...(await original.ask({ text })).map(([statement]) => String(statement)));
    }
    // The message quotes the full statement, since the same wording serves revokes, grants,
    // default rights and owners. A role that the copy's server lacks gives, for example, "A right
    // couldn't be granted (ALTER TABLE orders OWNER TO amy)".
    return tryEach(
        texts,
        (text) => inCopy({ text }),
        (text) => `A right couldn't be granted (${text})`,
    );
}
