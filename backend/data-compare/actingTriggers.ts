import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Statement } from "../sessions/engineSession.ts";

type Named = { schema: string; name: string };

/** Queries for the names of the enabled triggers that run when rows of a table change. */
const questions: Record<EngineId, (table: Named) => Statement> = {
    pgsql: ({ schema, name }) => ({
        text: `select t.tgname from pg_trigger t join pg_class c on c.oid = t.tgrelid join pg_namespace n on n.oid = c.relnamespace
            where not t.tgisinternal and t.tgenabled in ('O', 'A') and n.nspname = $1 and c.relname = $2 order by 1`,
        parameters: [schema, name],
    }),
    mysql: ({ name }) => ({
        text: `select trigger_name from information_schema.triggers
            where event_object_schema = database() and event_object_table = ? order by 1`,
        parameters: [name],
    }),
    mssql: ({ schema, name }) => ({
        text: `select name from sys.triggers where is_disabled = 0 and parent_id = object_id(quotename(@p1) + '.' + quotename(@p2)) order by 1`,
        parameters: [schema, name],
    }),
    oracle: ({ name }) => ({
        text: "select trigger_name from user_triggers where status = 'ENABLED' and table_name = :1 order by 1",
        parameters: [name],
    }),
    sqlite: ({ name }) => ({
        text: "select name from sqlite_schema where type = 'trigger' and lower(tbl_name) = lower(?) order by 1",
        parameters: [name],
    }),
};

/** Returns warnings about triggers that may change what is written, as sentences. */
export async function actingTriggers(engine: EngineId, ask: AskRows, table: Named): Promise<string[]> {
    const names = (await ask(questions[engine](table))).map(([name]) => String(name));
    return names.length === 0
        ? []
        : [
              names.length === 1
                  ? `The trigger ${names[0]!} of ${table.name} runs for each change and may alter what is written, here or elsewhere.`
                  : `The triggers ${names.join(", ")} of ${table.name} run for each change and may alter what is written, here or elsewhere.`,
          ];
}
