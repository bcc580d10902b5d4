import { countsBy, createSchemaExportProvider } from "./schemaExportProvider.ts";

/** A table that was never analysed has no number. A partitioned table has the total of its partitions. */
export const pgsqlSchemaExportProvider = createSchemaExportProvider(
    "pgsql",
    countsBy(`select n.nspname, c.relname, case when c.relkind = 'p'
            then (select sum(p.reltuples)::bigint from pg_partition_tree(c.oid) t join pg_class p on p.oid = t.relid where t.isleaf and p.reltuples >= 0)
            else c.reltuples::bigint end
        from pg_class c join pg_namespace n on n.oid = c.relnamespace
        where c.relkind in ('r', 'p', 'm') and (c.relkind = 'p' or c.reltuples >= 0) and c.oid >= 16384`),
);
