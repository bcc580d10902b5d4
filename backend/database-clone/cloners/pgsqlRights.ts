import type { AskRows } from "../../catalogQuery.ts";
import { tryEach, type Side } from "./cloner.ts";

/** The owner's own rights come with the object. `g.grantee` 0 is everybody. */
const grants = `
    with objects as (
        select 'schema' as kind, quote_ident(nspname) as path, nspacl as acl, nspowner as owner from pg_namespace
            where nspname !~ '^pg_' and nspname <> 'information_schema'
        union all select case relkind when 'S' then 'sequence' else 'table' end, oid::regclass::text, relacl, relowner from pg_class
            where relkind in ('r', 'p', 'v', 'm', 'f', 'S') and oid >= 16384
        union all select 'routine', oid::regprocedure::text, proacl, proowner from pg_proc where oid >= 16384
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

/** Whoever isn't among these has lost what everybody has at first. */
const revokes = `
    select format('REVOKE ALL ON ROUTINE %s FROM PUBLIC', oid::regprocedure) from pg_proc
    where oid >= 16384 and proacl is not null and not exists (select from aclexplode(proacl) g where g.grantee = 0)`;

/** Gives the objects of the copy to those who have them in the original. */
export async function pgsqlRights(original: Side, inCopy: AskRows): Promise<string[]> {
    const texts = [...(await original.ask({ text: revokes })), ...(await original.ask({ text: grants }))].map(([text]) => String(text));
    return tryEach(
        texts,
        (text) => inCopy({ text }),
        (text) => `A right couldn't be given (${text})`,
    );
}
