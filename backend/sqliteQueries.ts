// Queries for the structure of an SQLite database. They use pragmas as functions, so that one query reads all tables. `cross join` fixes
// the order of the joins, which the planner might otherwise change.
import { catalogQuery } from "./catalogQuery.ts";

const isOwn = String.raw`t.schema = 'main' and t.name not like 'sqlite\_%' escape '\' and t.type <> 'shadow'`;

/** Queries for tables and views, limited by a condition on `t`. */
const tableQueries = (isMeant: string) =>
    ({
        tables: catalogQuery(
            "name type isWithoutRowid isStrict definition",
            `select t.name, t.type, t.wr, t.strict, m.sql from pragma_table_list t
            left join sqlite_schema m on m.name = t.name and m.type in ('table', 'view') where ${isMeant} order by t.name`,
        ),
        columns: catalogQuery(
            "table name type isRequired hasDefault default keyPosition hidden",
            `select t.name, c.name, c.type, c."notnull", c.dflt_value is not null, c.dflt_value, c.pk, c.hidden
            from pragma_table_list t cross join pragma_table_xinfo(t.name) c where ${isMeant} and t.type <> 'view' and c.hidden <> 1
            order by t.name, c.cid`,
        ),
        indexes: catalogQuery(
            "table name isUnique origin columnNumber column isDescending collation definition",
            `select t.name, i.name, i."unique", i.origin, x.cid, x.name, x."desc", x.coll, m.sql
            from pragma_table_list t cross join pragma_index_list(t.name) i cross join pragma_index_xinfo(i.name) x
            left join sqlite_schema m on m.name = i.name and m.type = 'index' where ${isMeant} and x.key = 1 order by t.name, i.seq desc, x.seqno`,
        ),
        /** The pragma returns the target's names as they were typed, which may be in another case. */
        foreignKeys: catalogQuery(
            "table number target column targetColumn onUpdate onDelete",
            `select t.name, f.id, coalesce((select o.name from pragma_table_list(f."table") o where o.schema = 'main'), f."table"), f."from",
                coalesce((select c.name from pragma_table_info(f."table") c where c.name = f."to" collate nocase), f."to"), f.on_update, f.on_delete
            from pragma_table_list t cross join pragma_foreign_key_list(t.name) f where ${isMeant} order by t.name, f.id desc, f.seq`,
        ),
    }) as const;

/** The queries of `sqliteQueries` for a single table, whose name is the parameter. */
export const sqlitePerTableQuery = tableQueries("t.schema = 'main' and t.name = ?");

export const sqliteQueries = {
    database: catalogQuery("version encoding", "select sqlite_version(), (select encoding from pragma_encoding)"),
    /** Enough to show the tree. */
    names: catalogQuery("kind schema name", `select t.type, '', t.name from pragma_table_list t where ${isOwn} order by t.name`),
    ...tableQueries(isOwn),
    triggers: catalogQuery("name table definition", "select name, tbl_name, sql from sqlite_schema where type = 'trigger' order by rowid"),
} as const;

/** The columns of a single view. A view of a missing table causes an error, so a query for all views would fail too. */
export const sqliteViewColumns = catalogQuery("name type", "select name, type from pragma_table_info(?)");
