/**
 * Builds a query that counts the objects of each listed kind and names up to three of them. `path`
 * writes the subquery for a catalog whose columns share a prefix: "pg_operator" with "opr" reads
 * oprnamespace and oprname. The branches must return the same columns, because the outer filter
 * looks up oid and class in pg_depend. Large objects have the class 0 and so pass whatever their
 * oid.
 */
const path = (catalog: string, prefix: string, name = `${prefix}name`): string =>
    `select oid, '${catalog}'::regclass as class, (${prefix}namespace::regnamespace)::text || '.' || ${name} from ${catalog}`;

/** Objects that a database can contain but the schema model can't. Those that belong to an extension or a type come with it. */
export const pgsqlUnwritten = `
    select what, count(*), array_to_string((array_agg(name order by name))[1:3], ', ') from (
        select 'Large objects' as what, oid, 0::oid as class, oid::text as name from pg_largeobject_metadata
        union all select 'Casts', oid, 'pg_cast'::regclass, format('%s to %s', format_type(castsource, null), format_type(casttarget, null)) from pg_cast
        union all select 'Operators', * from (${path("pg_operator", "opr")}) o
        union all select 'Operator classes', * from (${path("pg_opclass", "opc")}) o
        union all select 'Event triggers', oid, 'pg_event_trigger'::regclass, evtname from pg_event_trigger
        union all select 'Publications', oid, 'pg_publication'::regclass, pubname from pg_publication
        union all select 'Foreign servers', oid, 'pg_foreign_server'::regclass, srvname from pg_foreign_server
    ) o where (oid >= 16384 or class = 0) and not exists (select from pg_depend e where e.classid = o.class and e.objid = o.oid and e.deptype in ('e', 'i'))
    group by what order by what`;
