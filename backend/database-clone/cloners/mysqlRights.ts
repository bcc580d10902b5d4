import { nameInSql } from "../../../language/sqlNames.ts";
import type { AskRows } from "../../catalogQuery.ts";
import type { Cell } from "../../sessions/engineSession.ts";
import { tryEach, type Side } from "./cloner.ts";

/**
 * Rights on the database, on tables, and on columns. These views only show a login its own rights, unless it may read the `mysql` database.
 */
const rights = `
    select grantee, privilege_type, is_grantable, null, null from information_schema.schema_privileges
        where table_schema in (database(), replace(replace(database(), '_', '\\\\_'), '%', '\\\\%'))
    union all select grantee, privilege_type, is_grantable, table_name, null from information_schema.table_privileges where table_schema = database()
    union all select grantee, privilege_type, is_grantable, table_name, column_name from information_schema.column_privileges where table_schema = database()`;

const routineRights = `
    select concat(quote(user), '@', quote(host)), routine_type, routine_name, replace(replace(proc_priv, ',Grant', ''), 'Grant', 'Usage'),
        find_in_set('Grant', proc_priv) > 0
    from mysql.procs_priv where db = database() and routine_type in ('FUNCTION', 'PROCEDURE')
    order by routine_type, routine_name, user, host`;

const name = (text: string): string => nameInSql("mysql", text);

/** The catalog writes "'shop'@'%'", exactly as the statement needs it, but a role of MariaDB as "'reader'@''", which names nobody. */
const nameOf = (grantee: Cell | undefined): string => String(grantee).replace(/@''$/, "");

/**
 * Returns the statements that grant the rights on single routines. Only one table of the server lists them, which not every login may read.
 * `before` is written before the routines' names.
 */
export async function routineGrants(ask: AskRows, before = ""): Promise<{ kind: string; routine: string; sql: string }[]> {
    const rows = await ask({ text: routineRights }).catch((): Cell[][] => []);
    return rows.map(([grantee, type, routine, privileges, isGrantable]) => {
        const where = `${String(type)} ${before}${name(String(routine))}`;
        return {
            kind: String(type).toLowerCase(),
            routine: String(routine),
            sql: `grant ${String(privileges)} on ${where} to ${nameOf(grantee)}${isGrantable === "1" ? " with grant option" : ""}`,
        };
    });
}

/** Grants the rights on the original also on the copy. */
export async function mysqlRights(original: Side, inCopy: AskRows, database: string): Promise<string[]> {
    const isWhole = await original.ask({ text: "select 1 from mysql.user limit 1" }).then(
        () => true,
        () => false,
    );
    if (!isWhole) {
        // It already has all rights that it needs on the copy, since it has just created it.
        return ["Your login can only see its own rights, so the rights of others are missing in the copy."];
    }
    const texts = (await original.ask({ text: rights })).map(([grantee, privilege, isGrantable, table, column]) => {
        const what = column === null ? String(privilege) : `${String(privilege)} (${name(String(column))})`;
        const where = `${name(database)}.${table === null ? "*" : name(String(table))}`;
        return `grant ${what} on ${where} to ${nameOf(grantee)}${isGrantable === "YES" ? " with grant option" : ""}`;
    });
    texts.push(...(await routineGrants(original.ask, `${name(database)}.`)).map(({ sql }) => sql));
    return tryEach(
        texts,
        (text) => inCopy({ text }),
        (text) => `A right couldn't be granted (${text})`,
    );
}
