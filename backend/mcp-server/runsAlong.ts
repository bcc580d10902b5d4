/*
 * Works out what else will happen when tables are changed, as sentences to show to a person. For
 * each table it asks the database's own catalogue for triggers, and if rows are deleted it follows
 * foreign keys from table to table until nothing new turns up. The queries differ by engine but
 * share one calling convention, which the inner helper adapts to each engine's placeholders. A
 * failing query isn't caught here, so it rejects the whole call.
 */
import type { EngineId } from "../../language/engines.ts";
import type { ChangedTable } from "../../language/statementIntent.ts";
import { asName } from "./assistantGate.ts";
import type { BackendSession } from "../sessions/backendSession.ts";

/**
 * Return the names of a table's triggers and rules, and of the tables that lose rows when rows of this one are deleted. The parameters are
 * the table's schema, which may be "", and its name.
 */
const questions: Record<EngineId, { triggers: string; dependents?: string }> = {
    pgsql: {
        triggers: `select t.tgname from pg_catalog.pg_trigger t join pg_catalog.pg_class c on c.oid = t.tgrelid
            join pg_catalog.pg_namespace n on n.oid = c.relnamespace
            where $1::text in ('', n.nspname::text) and c.relname::text = $2::text and not t.tgisinternal and t.tgenabled in ('O', 'A')
            union select r.rulename from pg_catalog.pg_rewrite r join pg_catalog.pg_class c on c.oid = r.ev_class
            join pg_catalog.pg_namespace n on n.oid = c.relnamespace
            where $1::text in ('', n.nspname::text) and c.relname::text = $2::text and r.ev_type <> '1' and r.ev_enabled in ('O', 'A')`,
        dependents: `select k.conrelid::pg_catalog.regclass::text from pg_catalog.pg_constraint k
            join pg_catalog.pg_class c on c.oid = k.confrelid join pg_catalog.pg_namespace n on n.oid = c.relnamespace
            where ($1::text in ('', n.nspname::text) and c.relname::text = $2::text or c.oid::pg_catalog.regclass::text = $2::text)
            and k.contype = 'f' and (k.confdeltype = 'c' or $3::text = 'all')`,
    },
    mysql: {
        triggers: `select trigger_name from information_schema.triggers
            where event_object_schema = if(? = '', database(), ?) and event_object_table = ?`,
        dependents: `select distinct table_name from information_schema.referential_constraints
            where constraint_schema = if(? = '', database(), ?) and referenced_table_name = ? and delete_rule = 'CASCADE'`,
    },
    // These sessions don't enforce foreign keys.
    sqlite: { triggers: "select name from sqlite_schema where type = 'trigger' and tbl_name = ? collate nocase" },
    mssql: {
        triggers: `select name from sys.triggers where is_disabled = 0
            and parent_id = object_id(case @p1 when '' then quotename(@p2) else quotename(@p1) + '.' + quotename(@p2) end)`,
        dependents: `select distinct object_name(parent_object_id) from sys.foreign_keys where delete_referential_action = 1
            and referenced_object_id = object_id(case @p1 when '' then quotename(@p2) else quotename(@p1) + '.' + quotename(@p2) end)`,
    },
    oracle: {
        triggers: `select trigger_name from all_triggers where status = 'ENABLED'
            and table_owner = nvl(upper(:1), sys_context('USERENV', 'CURRENT_SCHEMA')) and table_name in (:2, upper(:2))`,
        dependents: `select distinct k.table_name from all_constraints k join all_constraints p
            on p.owner = k.r_owner and p.constraint_name = k.r_constraint_name where k.delete_rule = 'CASCADE'
            and p.owner = nvl(upper(:1), sys_context('USERENV', 'CURRENT_SCHEMA')) and p.table_name in (:2, upper(:2))`,
    },
};

/** Returns sentences about the side effects of changing these tables. */
export async function runsAlong(
    session: BackendSession,
    engine: EngineId,
    tables: readonly ChangedTable[],
    signal: AbortSignal,
): Promise<string[]> {
    // Only sqlite lacks a query for dependents, so there the walk below starts with an empty list
    // and just the triggers are reported.
    const { triggers, dependents } = questions[engine];
    const sentences: string[] = [];
    for (const { path, deletes, empties } of tables) {
        // The last part of the path is the table and the one before it the schema: ["shop",
        // "orders"] gives "orders" in "shop", while ["orders"] leaves the schema as "". The path
        // must have at least one part.
        const name = path.at(-1)!;
        const schema = path.at(-2) ?? "";
        const ask = async (text: string, table: string, ...more: string[]): Promise<string[]> => {
            // MySQL's placeholders have no numbers, so the schema is passed once for each of its
            // two uses, before the table. SQLite's query takes the table alone.
            const parameters = engine === "mysql" ? [schema, schema, table] : engine === "sqlite" ? [table] : [schema, table];
            return (await session.rows({ text, parameters: [...parameters, ...more] }, { signal })).map(([found]) => String(found));
        };
        const own = (await ask(triggers, name)).map(asName).join(", ");
        // Holds each name once, in the order of discovery, and also ends the walk when foreign
        // keys form a circle.
        const dependent = new Set<string>();
        // Each table that is found is added to the list, since others may depend on its rows.
        const reached = deletes && dependents ? [name] : [];
        // The loop also visits what is pushed while it runs. If a is deleted from, b refers to a
        // and a refers to b, it asks about a, then b, then a once more, finds nothing new and
        // stops. So a table can be among its own dependents.
        for (const table of reached) {
            // The third parameter belongs to PostgreSQL's query alone. "all" counts every foreign
            // key, whatever its delete action, since emptying can reach those tables too; ""
            // leaves just the cascading ones.
            for (const found of await ask(dependents!, table, ...(engine === "pgsql" ? [empties ? "all" : ""] : []))) {
                if (!dependent.has(found)) {
                    dependent.add(found);
                    reached.push(found);
                }
            }
        }
        // The sentences below are left out when these lists are empty, so a table without side
        // effects adds nothing.
        const others = [...dependent].map(asName).join(", ");
        sentences.push(
            ...(own ? [`Triggers of ${asName(name)} will also run: ${own}.`] : []),
            ...(others
                ? [
                      empties
                          ? `All rows of ${others} will also be deleted.`
                          : `Rows of ${others} that belong to deleted ones will also be deleted.`,
                  ]
                : []),
        );
    }
    // Two changed tables can lead to the same sentence, for example when both cascade to one third
    // table. It is kept once, at its first position.
    return [...new Set(sentences)];
}
