import type { EngineId } from "../../language/engines.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";

const heirs = `select 1 from pg_inherits i join pg_class c on c.oid = i.inhparent where c.oid = $1::regclass and c.relkind = 'r' limit 1`;

/**
 * The word before a table's name that excludes rows of tables that inherit from it, since these are compared and changed in their own
 * table. Rows of partitions belong to the table itself.
 */
export async function onlyOwnRows(engine: EngineId, ask: AskRows, { schema, name }: { schema: string; name: string }): Promise<string> {
    if (engine !== "pgsql") {
        return "";
    }
    const found = await ask({ text: heirs, parameters: [pathInSql("pgsql", schema, name)] });
    return found.length > 0 ? "ONLY " : "";
}
