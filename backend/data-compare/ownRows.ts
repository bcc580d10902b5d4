import type { EngineId } from "../../language/engines.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";

const heirs = `select 1 from pg_inherits i join pg_class c on c.oid = i.inhparent where c.oid = $1::regclass and c.relkind = 'r' limit 1`;

/**
 * The word before a table's name that leaves out the rows of tables that inherit from it: they are compared and changed where they
 * are. Those of partitions are the table's own.
 */
export async function onlyOwnRows(engine: EngineId, ask: AskRows, { schema, name }: { schema: string; name: string }): Promise<string> {
    if (engine !== "pgsql") {
        return "";
    }
    const found = await ask({ text: heirs, parameters: [pathInSql("pgsql", schema, name)] });
    return found.length > 0 ? "ONLY " : "";
}
