/*
 * Reads the rights that one login, user or role has and opens them as a script of statements that
 * grant them again. Each engine has a query whose first column is a whole statement, so composing
 * the text is left to the server. The rows are then tidied into lines that end in a semicolon,
 * without password clauses. If no line remains or reading fails, a message appears and no script
 * is opened.
 */
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { RightsQueries } from "../../backend/security-management/scriptGenerator/rightsScriptTypes.ts";
import { accountInSql, quotedText } from "../../language/sqlTexts.ts";
import { tell } from "../pieces/toasts.tsx";
import { opensLater } from "../workspace/openLater.ts";
import { openScript } from "./openObject.ts";
import { rowsOf } from "./serverLists.ts";

/** Accounts are written as 'name'@'host' and roles as 'name'. Names can contain any character. */
function quotedAccount(account: string): string {
    // The first group is greedy, so the split is at the last '@' between quotes, and quotes within
    // the name survive: 'it's one'@'localhost' gives the user it's one and the host localhost. A
    // role such as 'clerks' doesn't match, which leaves the host undefined.
    const [, user, host] = /^'(.*)'@'(.*)'$/s.exec(account) ?? [];
    // Compares with undefined, since a host can also be an empty text and still belongs to an
    // account. For a role, the slice takes off the outer quotes before the name is quoted for SQL.
    return host === undefined ? quotedText("mysql", account.slice(1, -1)) : accountInSql(`${user}@${host}`);
}

/** The rights of a role on objects of one kind, with one statement for each object. */
const pgsqlRights = (what: string, rights: string, path: string, from: string): string =>
    `select format('GRANT %s ON ${what} %s TO %I%s;', string_agg(x.privilege_type, ', ' order by x.privilege_type), ${path}, r.rolname,
        case when x.is_grantable then ' WITH GRANT OPTION' else '' end) as line
    from ${from} cross join lateral aclexplode(${rights}) x join pg_roles r on r.oid = x.grantee where r.rolname = $1 group by ${path}, r.rolname, x.is_grantable`;

export const rightsQueries: RightsQueries = {
    // The last ELSE of the class is right for schemas only because the WHERE clause admits no
    // classes but 0, 1, 3 and 6; another class needs its own branch. For a right on a whole
    // object, `minor_id` is 0, NULLIF makes it null, and COALESCE turns the missing column list
    // into an empty text. State W is a grant that can be passed on.
    mssql: (name) => ({
        text: `SELECT N'ALTER ROLE ' + QUOTENAME(r.name) + N' ADD MEMBER ' + QUOTENAME(u.name) + N';' AS line
            FROM sys.database_role_members AS m JOIN sys.database_principals AS r ON r.principal_id = m.role_principal_id
            JOIN sys.database_principals AS u ON u.principal_id = m.member_principal_id WHERE u.name = @p1
            UNION ALL
            SELECT CASE p.state WHEN 'D' THEN N'DENY ' WHEN 'R' THEN N'REVOKE ' ELSE N'GRANT ' END + p.permission_name COLLATE DATABASE_DEFAULT
                + CASE p.class WHEN 0 THEN N'' WHEN 1 THEN N' ON OBJECT::' + QUOTENAME(OBJECT_SCHEMA_NAME(p.major_id)) + N'.' + QUOTENAME(OBJECT_NAME(p.major_id))
                    + COALESCE(N' (' + QUOTENAME(COL_NAME(p.major_id, NULLIF(p.minor_id, 0))) + N')', N'')
                    WHEN 6 THEN N' ON TYPE::' + (SELECT QUOTENAME(SCHEMA_NAME(y.schema_id)) + N'.' + QUOTENAME(y.name) FROM sys.types AS y WHERE y.user_type_id = p.major_id)
                    ELSE N' ON SCHEMA::' + QUOTENAME(SCHEMA_NAME(p.major_id)) END
                + N' TO ' + QUOTENAME(u.name) + CASE p.state WHEN 'W' THEN N' WITH GRANT OPTION;' ELSE N';' END
            FROM sys.database_permissions AS p JOIN sys.database_principals AS u ON u.principal_id = p.grantee_principal_id
            WHERE u.name = @p1 AND p.class IN (0, 1, 3, 6)`,
        parameters: [name],
    }),
    // SHOW GRANTS takes the account as part of its syntax, not as a value, so the name is quoted
    // into the text instead of being a parameter. Its rows have no semicolon.
    mysql: (name) => ({ text: `show grants for ${quotedAccount(name)}` }),
    // Each of the four parts has a placeholder of its own, so the name is passed four times, and a
    // further part needs it once more. A `case` without a match gives null, which Oracle joins to
    // a text as nothing. Directories are written without their owner.
    oracle: (name) => ({
        text: `select 'grant ' || p.privilege || ' to "' || p.grantee || '"' || case p.admin_option when 'YES' then ' with admin option' end || ';' line
            from dba_sys_privs p where p.grantee = :1
            union all select 'grant "' || r.granted_role || '" to "' || r.grantee || '"' || case r.admin_option when 'YES' then ' with admin option' end || ';'
            from dba_role_privs r where r.grantee = :2
            union all select 'grant ' || t.privilege || ' on ' || case t.type when 'DIRECTORY' then 'directory ' else '"' || t.owner || '".' end || '"' || t.table_name
                || '" to "' || t.grantee || '"' || case t.grantable when 'YES' then ' with grant option' end || ';'
            from dba_tab_privs t where t.grantee = :3 and t.type <> 'USER'
            union all select 'grant ' || c.privilege || ' ("' || c.column_name || '") on "' || c.owner || '"."' || c.table_name || '" to "' || c.grantee || '"'
                || case c.grantable when 'YES' then ' with grant option' end || ';'
            from dba_col_privs c where c.grantee = :4`,
        parameters: [name, name, name, name],
    }),
    // The parts form one statement, so they can share $1 and a single parameter. Rights that can
    // be passed on are grouped apart from the others: SELECT and UPDATE on a table plus INSERT
    // with grant option give two lines. An object whose access list is null has no rows, so
    // default rights don't appear. Rights on columns carry the column each time, as in SELECT
    // (id), UPDATE (id).
    pgsql: (name) => ({
        text: [
            `select format('GRANT %I TO %I%s;', g.rolname, r.rolname, case when m.admin_option then ' WITH ADMIN OPTION' else '' end) as line
            from pg_auth_members m join pg_roles g on g.oid = m.roleid join pg_roles r on r.oid = m.member where r.rolname = $1`,
            pgsqlRights("DATABASE", "d.datacl", "quote_ident(d.datname)", "pg_database d"),
            pgsqlRights("SCHEMA", "n.nspacl", "quote_ident(n.nspname)", "pg_namespace n"),
            pgsqlRights(
                "TABLE",
                "c.relacl",
                "format('%I.%I', n.nspname, c.relname)",
                "(select * from pg_class where relkind in ('r', 'p', 'v', 'm', 'f')) c join pg_namespace n on n.oid = c.relnamespace",
            ),
            `select format('GRANT %s ON TABLE %I.%I TO %I%s;', string_agg(format('%s (%I)', x.privilege_type, a.attname), ', ' order by a.attnum, x.privilege_type),
                n.nspname, c.relname, r.rolname, case when x.is_grantable then ' WITH GRANT OPTION' else '' end)
            from pg_attribute a join pg_class c on c.oid = a.attrelid join pg_namespace n on n.oid = c.relnamespace
            cross join lateral aclexplode(a.attacl) x join pg_roles r on r.oid = x.grantee
            where r.rolname = $1 and not a.attisdropped group by n.nspname, c.relname, r.rolname, x.is_grantable`,
            pgsqlRights(
                "SEQUENCE",
                "c.relacl",
                "format('%I.%I', n.nspname, c.relname)",
                "(select * from pg_class where relkind = 'S') c join pg_namespace n on n.oid = c.relnamespace",
            ),
            pgsqlRights("ROUTINE", "f.proacl", "f.oid::regprocedure::text", "pg_proc f"),
            pgsqlRights("TYPE", "t.typacl", "t.oid::regtype::text", "pg_type t"),
        ].join("\nunion all\n"),
        parameters: [name],
    }),
};

/** MariaDB includes the password's hash, which must not be shown. */
const secret = / IDENTIFIED (?:BY|VIA|WITH) .*?(?= REQUIRE | WITH |$)/s;

/**
 * Uses only the first column. The password clause is cut up to the next REQUIRE or WITH, so that
 * TLS conditions and the grant option stay. A final semicolon is removed and added again, since
 * some engines' rows have one and others don't.
 */
export const rightsLines = (rows: readonly (readonly unknown[])[]): string[] =>
    rows
        // Objects whose names the login may not see have no statement.
        .filter(([line]) => Boolean(line))
        .map(([line]) => `${String(line).replace(secret, "").replace(/;$/, "")};`);

/** Writes a script that grants a login or role its current rights, for another server or for a project's files. */
export async function openRights(connection: SavedConnection, database: string | undefined, name: string): Promise<void> {
    const openNow = opensLater();
    try {
        // The engine needs an entry in `rightsQueries`; the assertion doesn't check that. `rowsOf`
        // turns NULL into an empty text, which `rightsLines` drops.
        const lines = rightsLines(await rowsOf(connection, database, rightsQueries[connection.engine]!(name)));
        if (lines.length === 0) {
            tell(`${name} has no rights of its own here, or this login can't see them.`);
        } else {
            openNow(() => openScript({ connection, database }, `${lines.join("\n")}\n`, `Rights of ${name}`));
        }
    } catch (error) {
        tell(`The rights of ${name} could not be read: ${(error as Error).message}`, { failed: true });
    }
}
