import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import { aboutTable, type Named } from "./aboutTable.ts";

/** Queries for the enabled triggers that run when rows change: the schema and name of the table, and the name of the trigger. */
const questions: Record<EngineId, string> = {
    pgsql: `select n.nspname, c.relname, t.tgname from pg_trigger t join pg_class c on c.oid = t.tgrelid
        join pg_namespace n on n.oid = c.relnamespace where not t.tgisinternal and t.tgenabled in ('O', 'A') order by 3`,
    mysql: `select null, event_object_table, trigger_name from information_schema.triggers where event_object_schema = database() order by 3`,
    mssql: `select object_schema_name(parent_id), object_name(parent_id), name from sys.triggers
        where is_disabled = 0 and parent_class = 1 order by 3`,
    oracle: `select null, table_name, trigger_name from all_triggers
        where table_owner = sys_context('USERENV', 'CURRENT_SCHEMA') and status = 'ENABLED' and table_name is not null order by 3`,
    sqlite: "select null, tbl_name, name from sqlite_schema where type = 'trigger' order by 3",
};

/** Returns a function with the warnings about a table's triggers, which may change what is written, as sentences. */
export async function actingTriggers(engine: EngineId, ask: AskRows): Promise<(table: Named) => string[]> {
    const found = await ask({ text: questions[engine] });
    return (table) => {
        const names = aboutTable(engine, found, table).map(([name]) => String(name));
        return names.length === 0
            ? []
            : [
                  names.length === 1
                      ? `The trigger ${names[0]!} of ${table.name} runs for each change and may alter what is written, here or elsewhere.`
                      : `The triggers ${names.join(", ")} of ${table.name} run for each change and may alter what is written, here or elsewhere.`,
              ];
    };
}
