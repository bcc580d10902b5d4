import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Statement } from "../sessions/engineSession.ts";

type Named = { schema: string; name: string };

/** Queries for the tables that lose rows or values when rows of a table are deleted, each with the rule of its foreign key. */
const questions: Record<EngineId, (table: Named) => Statement> = {
    pgsql: ({ schema, name }) => ({
        text: `select distinct c.relname, case f.confdeltype when 'c' then 'CASCADE' else 'SET' end from pg_constraint f
            join pg_class c on c.oid = f.conrelid join pg_class t on t.oid = f.confrelid join pg_namespace n on n.oid = t.relnamespace
            where f.contype = 'f' and f.confdeltype in ('c', 'n', 'd') and n.nspname = $1 and t.relname = $2`,
        parameters: [schema, name],
    }),
    mysql: ({ name }) => ({
        text: `select distinct table_name, delete_rule from information_schema.referential_constraints
            where unique_constraint_schema = database() and referenced_table_name = ? and delete_rule in ('CASCADE', 'SET NULL', 'SET DEFAULT')`,
        parameters: [name],
    }),
    mssql: ({ schema, name }) => ({
        text: `select distinct object_name(parent_object_id), delete_referential_action_desc from sys.foreign_keys
            where delete_referential_action > 0 and referenced_object_id = object_id(quotename(@p1) + '.' + quotename(@p2))`,
        parameters: [schema, name],
    }),
    oracle: ({ name }) => ({
        text: `select distinct f.table_name, f.delete_rule from user_constraints f join user_constraints k on k.constraint_name = f.r_constraint_name
            where f.constraint_type = 'R' and f.delete_rule <> 'NO ACTION' and k.table_name = :1`,
        parameters: [name],
    }),
    sqlite: ({ name }) => ({
        text: `select distinct t.name, f.on_delete from sqlite_schema t join pragma_foreign_key_list(t.name) f
            where t.type = 'table' and lower(f."table") = lower(?) and f.on_delete in ('CASCADE', 'SET NULL', 'SET DEFAULT')`,
        parameters: [name],
    }),
};

/** Returns warnings about rows that change or disappear when rows of a table are deleted, as sentences. */
export async function followingRows(engine: EngineId, ask: AskRows, table: Named): Promise<string[]> {
    const found = await ask(questions[engine](table));
    return found.map(([other, rule]) =>
        String(rule).startsWith("CASCADE")
            ? `Loses data: rows of ${String(other)} that refer to deleted rows of ${table.name} are deleted, too.`
            : `Loses data: rows of ${String(other)} that refer to deleted rows of ${table.name} lose that value.`,
    );
}
