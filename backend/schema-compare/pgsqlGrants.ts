/*
 * Reads owners and rights from PostgreSQL's catalog and turns them into REVOKE, GRANT and ALTER
 * OWNER statements. Both queries return the same columns, one row for each right, so that
 * relations and routines share the code that follows. The catalog must be read while the old
 * objects still exist, because their rights vanish with them.
 */
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { askCatalogAll, catalogQuery, type AskRows } from "../catalogQuery.ts";
import { calledInDdl } from "../ddl/pgsqlSchemaDdl.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";

/**
 * The left joins keep a row for an object without granted rights, so that its owner is still
 * known; its privilege is empty and gives no GRANT. Entries of the owner are left out, and grantee
 * 0, which means PUBLIC, becomes ''. Rights on single columns come as "SELECT (price)", which fits
 * into a GRANT as it is.
 */
const queries = {
    relations: catalogQuery(
        "schema name signature owner isOwn isSet grantee privilege isGrantable",
        `select n.nspname, c.relname, '', pg_get_userbyid(c.relowner), c.relowner = (select oid from pg_roles where rolname = current_user),
            c.relacl is not null, case a.grantee when 0 then '' else pg_get_userbyid(a.grantee) end, a.privilege_type, a.is_grantable
            from pg_class c join pg_namespace n on n.oid = c.relnamespace left join lateral aclexplode(c.relacl) a on a.grantee <> c.relowner
            where c.relkind in ('v', 'm') and n.nspname !~ '^pg_' and n.nspname <> 'information_schema'
        union all select n.nspname, c.relname, '', pg_get_userbyid(c.relowner), c.relowner = (select oid from pg_roles where rolname = current_user),
            true, case a.grantee when 0 then '' else pg_get_userbyid(a.grantee) end, format('%s (%I)', a.privilege_type, t.attname), a.is_grantable
            from pg_attribute t join pg_class c on c.oid = t.attrelid join pg_namespace n on n.oid = c.relnamespace, aclexplode(t.attacl) a
            where c.relkind in ('v', 'm') and a.grantee <> c.relowner and n.nspname !~ '^pg_' and n.nspname <> 'information_schema'`,
    ),
    routines: catalogQuery(
        "schema name signature owner isOwn isSet grantee privilege isGrantable",
        `select n.nspname, p.proname, pg_get_function_identity_arguments(p.oid), pg_get_userbyid(p.proowner),
            p.proowner = (select oid from pg_roles where rolname = current_user), p.proacl is not null,
            case a.grantee when 0 then '' else pg_get_userbyid(a.grantee) end, a.privilege_type, a.is_grantable
            from pg_proc p join pg_namespace n on n.oid = p.pronamespace left join lateral aclexplode(p.proacl) a on a.grantee <> p.proowner
            where n.nspname !~ '^pg_' and n.nspname <> 'information_schema'`,
    ),
};

/** Returns the statements that restore the owners and rights of objects that are dropped and recreated. */
export async function pgsqlGrants(ask: AskRows, objects: readonly SchemaObject[]): Promise<string[]> {
    const owned = objects.filter((object) => "parameters" in object || object.kind === "view" || object.kind === "materialized view");
    if (owned.length === 0) {
        return [];
    }
    const { relations, routines } = await askCatalogAll((statement) => ask({ ...statement, readsCatalog: true }), queries);
    return owned.flatMap((object) => {
        // The signature keeps overloaded routines apart, such as f(integer) and f(text).
        const rows = ("parameters" in object ? routines : relations).filter(
            ({ schema, name, signature }) => schema === object.schema && name === object.name && signature === object.signature,
        );
        const [first] = rows;
        if (!first) {
            return [];
        }
        const called = calledInDdl(object);
        // GRANT has no keyword AGGREGATE and treats aggregates as functions, while ALTER needs the
        // real kind. Views are granted by their path alone.
        const granted = "parameters" in object ? called.replace(/^AGGREGATE/, "FUNCTION") : pathInSql("pgsql", object.schema, object.name);
        // PostgreSQL lets PUBLIC execute new routines. If the old one had an explicit list without
        // PUBLIC, say only EXECUTE for bob, that default must be revoked before bob gets his
        // right. Without a list, the default was in force and stays.
        const isPublic = rows.some(({ grantee, privilege }) => grantee === "" && privilege === "EXECUTE");
        // The owner changes last, since the login may no longer grant rights on an object that it
        // has given away.
        return [
            ...("parameters" in object && first.isSet === "true" && !isPublic ? [`REVOKE ALL ON ${granted} FROM PUBLIC`] : []),
            ...rows
                .filter(({ privilege }) => privilege !== "")
                .map(({ grantee, privilege, isGrantable }) => {
                    const to = grantee === "" ? "PUBLIC" : nameInSql("pgsql", grantee);
                    return `GRANT ${privilege} ON ${granted} TO ${to}${isGrantable === "true" ? " WITH GRANT OPTION" : ""}`;
                }),
            ...(first.isOwn === "true" ? [] : [`ALTER ${called} OWNER TO ${nameInSql("pgsql", first.owner)}`]),
        ];
    });
}
