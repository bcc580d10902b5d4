import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import { aboutTable, type Named } from "./aboutTable.ts";

/** The tables that others inherit from, but not those with partitions. */
const parents = `select distinct n.nspname, c.relname from pg_inherits i join pg_class c on c.oid = i.inhparent
    join pg_namespace n on n.oid = c.relnamespace where c.relkind = 'r'`;

/**
 * Returns a function with the word before a table's name that excludes rows of tables that inherit from it, since these are compared and
 * changed in their own table. Rows of partitions belong to the table itself.
 */
export async function onlyOwnRows(engine: EngineId, ask: AskRows): Promise<(table: Named) => string> {
    const found = engine === "pgsql" ? await ask({ text: parents }) : [];
    return (table) => (aboutTable(engine, found, table).length > 0 ? "ONLY " : "");
}
