/*
 * Collects what the designer starts from: the table as it stands, what the engine offers, and the
 * server's estimated number of rows. The table is read first, because the estimate is only asked
 * for once a table was found. The table then becomes a design in which each column carries its
 * current name a second time, as `was`.
 */
import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Table } from "../metaInfo/schemaModel.ts";
import { readTable } from "../metaInfo/tableReader.ts";
import type { Statement } from "../sessions/engineSession.ts";
import type { TablePlace } from "../table-explorer/requests.ts";
import { designerOffers } from "./designerOffers.ts";
import type { TableDesign } from "./designTypes.ts";
import type { ReadDesign } from "./requests.ts";

type Named = Pick<TablePlace, "schema" | "name">;

/** Each server's own estimate of the number of rows. Counting them would take too long. */
const estimates: Partial<Record<EngineId, (table: Named) => Statement>> = {
    // PostgreSQL stores -1 in `reltuples` while it has no estimate, so the condition returns no
    // row then.
    pgsql: ({ schema, name }) => ({
        text: `select c.reltuples::bigint from pg_class c join pg_namespace n on n.oid = c.relnamespace
            where n.nspname = $1 and c.relname = $2 and c.reltuples >= 0`,
        parameters: [schema, name],
    }),
    mysql: ({ name }) => ({
        text: "select table_rows from information_schema.tables where table_schema = database() and table_name = ?",
        parameters: [name],
    }),
    // Index 0 is the heap and 1 the clustered index. Other indexes would count the same rows
    // again.
    mssql: ({ schema, name }) => ({
        text: `SELECT SUM(p.rows) FROM sys.partitions AS p JOIN sys.objects AS o ON o.object_id = p.object_id JOIN sys.schemas AS s ON s.schema_id = o.schema_id
            WHERE p.index_id IN (0, 1) AND s.name = @p1 AND o.name = @p2`,
        parameters: [schema, name],
    }),
    oracle: ({ schema, name }) => ({
        text: "select t.num_rows from all_tables t where t.owner = :1 and t.table_name = :2",
        parameters: [schema, name],
    }),
};

/**
 * A later rename changes `name` and leaves `was`, while a column without `was` counts as new.
 */
export const designOf = (table: Table): TableDesign => ({
    ...table,
    needs: [],
    columns: table.columns.map((column) => ({ ...column, was: column.name })),
});

export async function readDesign(engine: EngineId, ask: AskRows, place: Named): Promise<ReadDesign> {
    const table = place.name === "" ? undefined : await readTable(engine, ask, place);
    // The defaults cover an engine without an estimate, such as SQLite, and an answer without
    // rows.
    const [[rows] = []] = table && estimates[engine] ? await ask(estimates[engine](place)) : [];
    // A NULL estimate isn't a string, so `rows` is left out. `Number(null)` would claim 0 rows.
    return {
        ...(table && { design: designOf(table) }),
        offers: await designerOffers(engine, ask),
        ...(typeof rows === "string" && { rows: Number(rows) }),
    };
}
