// Queries for the structure of the session's database, for MySQL and MariaDB. A login with few permissions gets fewer rows and empty texts,
// but no error. The complete text of views, routines, triggers and events is only available from `SHOW CREATE`.
import { catalogQuery } from "./catalogQuery.ts";

const indexColumns = "table name column isNotUnique order length method comment isIgnored expression";

const checkColumns = "table name expression level";

/** Queries for tables, their columns, indexes and constraints; `only` is an additional condition. */
const tableQueries = (only: string) => {
    /** `isIgnored` and `expression` are columns that only exist in MySQL or MariaDB. */
    const indexes = (isIgnored: string, expression: string): string =>
        `select table_name, index_name, column_name, non_unique, collation, sub_part, index_type, index_comment, ${isIgnored}, ${expression}
        from information_schema.statistics where table_schema = database()${only} order by table_name, index_name, seq_in_index`;
    return {
        tables: catalogQuery(
            "name type engine collation options comment",
            `select table_name, table_type, engine, table_collation, create_options, table_comment
            from information_schema.tables where table_schema = database()${only} order by table_name`,
        ),
        columns: catalogQuery(
            "table name type hasDefault default isNullable extra expression comment collation characterSet plainType",
            `select table_name, column_name, column_type, column_default is not null, column_default, is_nullable, extra, generation_expression,
                column_comment, collation_name, character_set_name, data_type
            from information_schema.columns where table_schema = database()${only} order by table_name, ordinal_position`,
        ),
        indexes: catalogQuery(indexColumns, indexes("if(is_visible = 'YES', 'NO', 'YES')", "expression")),
        mariadbIndexes: catalogQuery(indexColumns, indexes("ignored", "null")),
        foreignKeys: catalogQuery(
            "table name column otherDatabase target targetColumn",
            `select table_name, constraint_name, column_name, nullif(referenced_table_schema, database()), referenced_table_name, referenced_column_name
            from information_schema.key_column_usage where table_schema = database()${only} and referenced_table_name is not null
            order by table_name, constraint_name, ordinal_position`,
        ),
        /** The rules of the foreign keys. A login with few permissions sees the keys without them. */
        references: catalogQuery(
            "table name onDelete onUpdate",
            `select table_name, constraint_name, delete_rule, update_rule
            from information_schema.referential_constraints where constraint_schema = database()${only}`,
        ),
        checks: catalogQuery(
            checkColumns,
            `select t.table_name, c.constraint_name, c.check_clause, 'Table' from information_schema.check_constraints c
            join information_schema.table_constraints t on t.constraint_schema = c.constraint_schema and t.constraint_name = c.constraint_name
            where c.constraint_schema = database()${only} and t.constraint_type = 'CHECK'`,
        ),
        mariadbChecks: catalogQuery(
            checkColumns,
            `select table_name, constraint_name, check_clause, level from information_schema.check_constraints where constraint_schema = database()${only}`,
        ),
    } as const;
};

/** The queries of `mysqlQueries` for a single table, whose name is the parameter. */
export const mysqlPerTableQuery = tableQueries(" and table_name = ?");

export const mysqlQueries = {
    database: catalogQuery("name version collation", "select database(), version(), @@collation_database"),
    databases: catalogQuery(
        "name mayOpen",
        `select schema_name, 1 from information_schema.schemata
        where schema_name not in ('information_schema', 'performance_schema', 'mysql', 'sys') order by schema_name`,
    ),
    /** Enough to show the tree. */
    names: catalogQuery(
        "kind schema name",
        `select table_type, '', table_name from information_schema.tables where table_schema = database()
        union all select routine_type, '', routine_name from information_schema.routines where routine_schema = database() order by 3`,
    ),
    ...tableQueries(""),
    routines: catalogQuery(
        "name type comment",
        `select routine_name, routine_type, routine_comment from information_schema.routines
        where routine_schema = database() and routine_type in ('FUNCTION', 'PROCEDURE') order by routine_name`,
    ),
    /** A function's return value has the position 0. */
    parameters: catalogQuery(
        "routine routineType name mode type position",
        `select specific_name, routine_type, parameter_name, parameter_mode, dtd_identifier, ordinal_position
        from information_schema.parameters where specific_schema = database() order by specific_name, ordinal_position`,
    ),
    /** Triggers of the same event fire in this order. */
    triggers: catalogQuery(
        "name table",
        `select trigger_name, event_object_table from information_schema.triggers where trigger_schema = database()
        order by event_object_table, event_manipulation, action_timing, action_order`,
    ),
    events: catalogQuery("name", "select event_name from information_schema.events where event_schema = database() order by event_name"),
} as const;

/** The indexes of a table in the session's database, by its name. */
export const mysqlTableIndexesSql = `select index_name, non_unique = 0 as is_unique, index_type,
    group_concat(column_name order by seq_in_index separator ', ') as columns, max(cardinality) as cardinality
from information_schema.statistics where table_schema = database() and table_name = ? group by index_name, non_unique, index_type order by index_name`;
