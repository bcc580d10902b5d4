// SQL Server and Oracle have no read-only sessions. The login itself must be unable to do anything but read.
import { quotedText } from "../../../language/sqlTexts.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import type { Judge } from "./judge.ts";

/**
 * Returns the login's rights beyond reading. Running a type only means using it for a parameter. The server's tools add procedures for
 * diagrams, which everybody may run and which change nothing else. Not every login sees the rights of its roles, so tables are asked about them.
 */
export const mssqlRights = `
select top (3) p.name from (
    select permission_name collate database_default as name from sys.fn_my_permissions(null, 'SERVER')
    union select permission_name collate database_default from sys.fn_my_permissions(null, 'DATABASE')
    union select p.permission_name collate database_default from sys.database_permissions p
        join sys.database_principals r on r.principal_id = p.grantee_principal_id
        where p.class in (1, 3, 6, 10) and p.major_id > 0 and p.state in ('G', 'W')
            and (p.permission_name <> 'EXECUTE' or p.class = 3 or (p.class = 1 and not exists (select 1 from sys.extended_properties d
                where d.class = 1 and d.major_id = p.major_id and d.name = 'microsoft_database_tools_support')))
            and (r.name = user_name() or r.name = 'public' or is_member(r.name) = 1)
    union select w.name from (values ('INSERT'), ('UPDATE'), ('DELETE')) w (name)
        where exists (select 1 from sys.database_principals r where r.type = 'R' and r.is_fixed_role = 0 and r.name <> 'public' and is_member(r.name) = 1)
            and exists (select 1 from sys.objects o where o.type in ('U', 'V')
                and has_perms_by_name(quotename(schema_name(o.schema_id)) + '.' + quotename(o.name), 'OBJECT', w.name) = 1)
    union select 'CONTROL of the schema ' + s.name collate database_default from sys.schemas s where s.principal_id = user_id()
) p
where (p.name not like 'VIEW %' or p.name like '%CRYPTOGRAPHICALLY%') and p.name not in ('CONNECT', 'CONNECT SQL', 'CONNECT ANY DATABASE', 'SELECT', 'SELECT ALL USER SECURABLES',
    'SHOWPLAN', 'REFERENCES', 'UNMASK')
order by p.name`;

/**
 * The role CONNECT, which most logins have, includes SET CONTAINER. Without "sys", a view in the current schema could take the place of
 * Oracle's own and hide rights.
 */
export const oracleRights = `
select p.name from (
    select privilege name from sys.session_privs
    union select t.privilege || ' on ' || t.owner || '.' || t.table_name from sys.user_tab_privs_recd t
    union select t.privilege || ' on ' || t.owner || '.' || t.table_name from sys.role_tab_privs t where t.role in (select role from sys.session_roles)
        and t.owner not in (select username from sys.all_users where oracle_maintained = 'Y')
    union select 'owner of ' || o.object_name from sys.user_objects o where o.object_type in ('TABLE', 'FUNCTION', 'PACKAGE', 'PROCEDURE')
) p
where p.name not in ('CREATE SESSION', 'SET CONTAINER', 'FLASHBACK ANY TABLE', 'READ ANY TABLE', 'SELECT ANY TABLE', 'SELECT ANY DICTIONARY', 'SELECT ANY SEQUENCE')
    and p.name not like 'READ on %' and p.name not like 'SELECT on %' and p.name not like 'FLASHBACK on %' and rownum <= 3`;

/** Since version 23, a right such as EXECUTE ANY PROCEDURE can be limited to a schema, and is only listed here, with that schema. */
const oracleSchemaRights = "select * from sys.session_schema_privs";
const firstWithSchemaRights = 23;
const readsSchema = /^(?:READ ANY TABLE|(?:SELECT|FLASHBACK) ANY \w+)$/;

async function schemaRights({ session, signal }: Parameters<Judge>[1]): Promise<string[]> {
    if (Number.parseInt(session.server.replace(/\D*/, "")) < firstWithSchemaRights) {
        return [];
    }
    try {
        const rights = (await session.rows(oracleSchemaRights, { signal })).filter(
            (row) => !row.some((value) => readsSchema.test(String(value))),
        );
        return rights.slice(0, 1).map((row) => `The assistant's login can do more than read: ${row.join(" on ")}.`);
    } catch (error) {
        if (error instanceof StatementError) {
            return ["The rights of the assistant's login on schemas can't be read."];
        }
        throw error;
    }
}

const judgeLogin =
    (rights: string): Judge =>
    async (_, { session, signal }) => {
        const found = await session.rows(rights, { signal });
        return found.length === 0
            ? []
            : [`The assistant's login can do more than read: ${found.map(([right]) => String(right)).join(", ")}.`];
    };

export const judgeMssql = judgeLogin(mssqlRights);

/** Programs with these names that everybody may run. Nobody can take such a right from a single login. */
export const oraclePublicPrograms = (names: readonly string[]): string => `
select t.table_schema || '.' || t.table_name from sys.all_tab_privs t
where t.grantee = 'PUBLIC' and t.privilege = 'EXECUTE' and t.table_name in (${names.map((name) => quotedText("oracle", name)).join(", ")})
    and t.table_schema not in (select username from sys.all_users where oracle_maintained = 'Y') and rownum <= 3`;

export const judgeOracle: Judge = async (query, surroundings) => {
    const reasons = [...(await judgeLogin(oracleRights)(query, surroundings)), ...(await schemaRights(surroundings))];
    const names = new Set(query.names.flatMap(({ path }) => path).flatMap((name) => (name ? [name, name.toUpperCase()] : [])));
    const { session, signal } = surroundings;
    const found = reasons.length > 0 || names.size === 0 ? [] : await session.rows(oraclePublicPrograms([...names]), { signal });
    return [...reasons, ...found.map(([name]) => `It may call ${String(name)}, which can change something.`)];
};
