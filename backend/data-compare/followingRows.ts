import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import { aboutTable, type Named } from "./aboutTable.ts";

/**
 * Queries for the tables that lose rows or values when rows of another one are deleted: the schema and name of that one, the name of the
 * table that refers to it, and the rule of its foreign key.
 */
const questions: Record<EngineId, string> = {
    pgsql: `select distinct n.nspname, t.relname, c.relname, case f.confdeltype when 'c' then 'CASCADE' else 'SET' end from pg_constraint f
        join pg_class c on c.oid = f.conrelid join pg_class t on t.oid = f.confrelid join pg_namespace n on n.oid = t.relnamespace
        where f.contype = 'f' and f.confdeltype in ('c', 'n', 'd')`,
    mysql: `select distinct null, referenced_table_name, table_name, delete_rule from information_schema.referential_constraints
        where unique_constraint_schema = database() and delete_rule in ('CASCADE', 'SET NULL', 'SET DEFAULT')`,
    mssql: `select distinct object_schema_name(referenced_object_id), object_name(referenced_object_id), object_name(parent_object_id),
        delete_referential_action_desc from sys.foreign_keys where delete_referential_action > 0`,
    oracle: `select distinct null, k.table_name, f.table_name, f.delete_rule from all_constraints f
        join all_constraints k on k.owner = f.r_owner and k.constraint_name = f.r_constraint_name
        where f.owner = sys_context('USERENV', 'CURRENT_SCHEMA') and k.owner = sys_context('USERENV', 'CURRENT_SCHEMA')
            and f.constraint_type = 'R' and f.delete_rule <> 'NO ACTION'`,
    sqlite: `select distinct null, f."table", t.name, f.on_delete from sqlite_schema t join pragma_foreign_key_list(t.name) f
        where t.type = 'table' and f.on_delete in ('CASCADE', 'SET NULL', 'SET DEFAULT')`,
};

/** Returns a function with the warnings about rows that change or disappear when rows of a table are deleted, as sentences. */
export async function followingRows(engine: EngineId, ask: AskRows): Promise<(table: Named) => string[]> {
    const found = await ask({ text: questions[engine] });
    return (table) =>
        aboutTable(engine, found, table).map(([other, rule]) =>
            String(rule).startsWith("CASCADE")
                ? `Loses data: rows of ${String(other)} that refer to deleted rows of ${table.name} are deleted, too.`
                : `Loses data: rows of ${String(other)} that refer to deleted rows of ${table.name} lose that value.`,
        );
}
