// Queries for the structure of the session's current schema, for Oracle 12.1 and later. A login only sees the objects it may access, and
// gets no error for the rest. LONG columns have separate queries, since SQL can't filter or join them, and each query reads a single view,
// since joins between these views are slow.
import { catalogQuery } from "./catalogQuery.ts";

const here = "sys_context('USERENV', 'CURRENT_SCHEMA')";

/** Queries for tables, their columns, indexes and constraints. `only` returns an additional condition for the view with the given alias. */
const tableQueries = (only: (view: string) => string) =>
    ({
        tables: catalogQuery(
            "name isPartitioned isTemporary duration organization isReadOnly tablespace",
            `select t.table_name, t.partitioned, t.temporary, t.duration, t.iot_type, t.read_only, t.tablespace_name from all_tables t
            where t.owner = ${here}${only("t")} and t.nested = 'NO' and t.secondary = 'N' and nvl(t.dropped, 'NO') = 'NO' and t.iot_name is null order by t.table_name`,
        ),
        /** Includes the columns of views. A hidden column created by a user is an invisible one. */
        columns: catalogQuery(
            "table name type typeOwner length characters isInCharacters precision scale isNullable isVirtual isHidden isIdentity isOnNull",
            `select c.table_name, c.column_name, c.data_type, c.data_type_owner, c.data_length, c.char_length, c.char_used, c.data_precision, c.data_scale,
                c.nullable, c.virtual_column, c.hidden_column, c.identity_column, c.default_on_null
            from all_tab_cols c where c.owner = ${here}${only("c")} and (c.hidden_column = 'NO' or c.user_generated = 'YES') order by c.table_name, c.internal_column_id`,
        ),
        /** For virtual columns, the default is their expression. */
        defaults: catalogQuery(
            "table column expression",
            `select c.table_name, c.column_name, c.data_default from all_tab_cols c where c.owner = ${here}${only("c")} and c.default_length > 0`,
        ),
        identities: catalogQuery(
            "table column generation",
            `select i.table_name, i.column_name, i.generation_type from all_tab_identity_cols i where i.owner = ${here}${only("i")}`,
        ),
        constraints: catalogQuery(
            "table name type targetOwner targetConstraint onDelete status deferrable deferred generated index validated",
            `select c.table_name, c.constraint_name, c.constraint_type, c.r_owner, c.r_constraint_name, c.delete_rule, c.status, c.deferrable, c.deferred,
                c.generated, c.index_name, c.validated
            from all_constraints c where c.owner = ${here}${only("c")} and c.constraint_type in ('P', 'U', 'R', 'C') order by c.table_name, c.constraint_name`,
        ),
        checks: catalogQuery(
            "constraint expression",
            `select c.constraint_name, c.search_condition from all_constraints c where c.owner = ${here}${only("c")} and c.constraint_type = 'C'`,
        ),
        constraintColumns: catalogQuery(
            "constraint column",
            `select k.constraint_name, k.column_name from all_cons_columns k where k.owner = ${here}${only("k")} order by k.constraint_name, k.position`,
        ),
        /** The columns that the foreign keys refer to, including those in other schemas. */
        foreignTargets: catalogQuery(
            "owner constraint table column",
            `select k.owner, k.constraint_name, k.table_name, k.column_name from all_cons_columns k where (k.owner, k.constraint_name) in
                (select c.r_owner, c.r_constraint_name from all_constraints c where c.owner = ${here}${only("c")} and c.constraint_type = 'R')
            order by k.owner, k.constraint_name, k.position`,
        ),
        indexes: catalogQuery(
            "name table type uniqueness visibility isPartitioned domain settings",
            `select x.index_name, x.table_name, x.index_type, x.uniqueness, x.visibility, x.partitioned,
                nvl2(x.ityp_name, x.ityp_owner || '.' || x.ityp_name, null), x.parameters
            from all_indexes x
            where x.owner = ${here}${only("x")} and x.table_owner = ${here} and x.index_type <> 'LOB' and nvl(x.dropped, 'NO') = 'NO' order by x.table_name, x.index_name`,
        ),
        indexColumns: catalogQuery(
            "index position column direction",
            `select i.index_name, i.column_position, i.column_name, i.descend from all_ind_columns i
            where i.index_owner = ${here}${only("i")} order by i.index_name, i.column_position`,
        ),
        /** An expression replaces the column with the same position. */
        indexExpressions: catalogQuery(
            "index position expression",
            `select e.index_name, e.column_position, e.column_expression from all_ind_expressions e where e.index_owner = ${here}${only("e")}`,
        ),
        comments: catalogQuery(
            "table column text",
            `select m.table_name, null, m.comments from all_tab_comments m where m.owner = ${here}${only("m")} and m.comments is not null
            union all select m.table_name, m.column_name, m.comments from all_col_comments m where m.owner = ${here}${only("m")} and m.comments is not null`,
        ),
    }) as const;

/** The queries of `oracleQueries` for a single table, whose name is the parameter. */
export const oraclePerTableQuery = tableQueries((view) => ` and ${view}.table_name = :1`);

export const oracleQueries = {
    database: catalogQuery(
        "schema service version",
        `select ${here}, sys_context('USERENV', 'SERVICE_NAME'),
            (select max(p.version) from product_component_version p) from dual`,
    ),
    /**
     * The schemas of which the login sees at least one object, and its own, which comes first. Those of Oracle itself are left out. With the
     * hint, the server stops at the first object of each schema instead of reading the rights to all objects.
     */
    schemas: catalogQuery(
        "name mayOpen",
        `select u.username, 1 from all_users u where u.username = sys_context('USERENV', 'SESSION_USER') or (u.oracle_maintained = 'N'
            and exists (select /*+ no_unnest */ null from all_objects o where o.owner = u.username))
        order by case u.username when sys_context('USERENV', 'SESSION_USER') then 0 else 1 end, u.username`,
    ),
    /**
     * Enough to show the tree. A materialized view is also listed as the table that stores its rows. Left out are the triggers of tables in
     * the recycle bin, and the sequences of identity columns.
     */
    names: catalogQuery(
        "kind schema name status",
        `select o.object_type, o.owner, o.object_name, o.status from all_objects o
        where o.owner = ${here} and o.generated = 'N' and o.secondary = 'N' and o.subobject_name is null
            and o.object_type in ('TABLE', 'VIEW', 'MATERIALIZED VIEW', 'SEQUENCE', 'PROCEDURE', 'FUNCTION', 'PACKAGE', 'TRIGGER', 'TYPE', 'SYNONYM')
            and o.object_name not like 'BIN$%' and o.object_name not like 'ISEQ$$%'
        order by o.object_name`,
    ),
    ...tableQueries(() => ""),
    views: catalogQuery(
        "name isEditioning rights text",
        `select v.view_name, v.editioning_view, v.bequeath, v.text from all_views v where v.owner = ${here}`,
    ),
    materializedViews: catalogQuery(
        "name container mode method usedByQueries query",
        `select m.mview_name, m.container_name, m.refresh_mode, m.refresh_method, m.rewrite_enabled, m.query from all_mviews m where m.owner = ${here}`,
    ),
    /** Materialized views that are refreshed regularly, and the expression for the next time. */
    refreshes: catalogQuery(
        "name interval",
        `select r.name, r.interval from all_refresh_children r where r.owner = ${here} and r.interval is not null`,
    ),
    /** The text of all programs, line by line and without "create or replace". */
    source: catalogQuery(
        "name type text",
        `select s.name, s.type, s.text from all_source s where s.owner = ${here} order by s.name, s.type, s.line`,
    ),
    /** The parameters of standalone routines. A function's return value has the position 0. */
    parameters: catalogQuery(
        "routine position name mode type isOptional",
        `select a.object_name, a.position, a.argument_name, a.in_out, a.data_type, a.defaulted from all_arguments a
        where a.owner = ${here} and a.data_level = 0 and a.package_name is null order by a.object_name, a.sequence`,
    ),
    triggers: catalogQuery(
        "name table status",
        `select g.trigger_name, g.table_name, g.status from all_triggers g where g.owner = ${here}`,
    ),
    /** Those of identity columns belong to their columns. They stay while a dropped table is in the recycle bin. */
    sequences: catalogQuery(
        "name smallest largest increment isCycling isOrdered cache",
        `select q.sequence_name, q.min_value, q.max_value, q.increment_by, q.cycle_flag, q.order_flag, q.cache_size from all_sequences q
        where q.sequence_owner = ${here} and q.sequence_name not like 'ISEQ$$%'`,
    ),
    synonyms: catalogQuery(
        "name targetOwner target link",
        `select s.synonym_name, s.table_owner, s.table_name, s.db_link from all_synonyms s where s.owner = ${here}`,
    ),
    /** Dependencies between objects. SQL that a program builds as text isn't included. */
    needs: catalogQuery(
        "type name targetType target",
        `select d.type, d.name, d.referenced_type, d.referenced_name from all_dependencies d
        where d.owner = ${here} and d.referenced_owner = ${here} and d.referenced_link_name is null`,
    ),
} as const;

/** The text of a program, including the body of a package or type. The parameters are its schema, name and type. */
export const oracleProgramSql =
    "select s.type, s.text from all_source s where s.owner = :1 and s.name = :2 and s.type in (:3, :4) order by s.type, s.line";

/** The parameters are the trigger's schema and name. */
export const oracleTriggerStatusSql = "select g.status from all_triggers g where g.owner = :1 and g.trigger_name = :2";

/** The triggers of a view, which are dropped when it is replaced. The parameters are the view's schema and name. */
export const oracleViewTriggersSql =
    "select g.owner, g.trigger_name from all_triggers g where g.table_owner = :1 and g.table_name = :2 order by g.owner, g.trigger_name";

/** The column names, the comments and the query of a view. The parameters are its schema and name. */
export const oracleViewSql = {
    columns: "select c.column_name from all_tab_cols c where c.owner = :1 and c.table_name = :2 order by c.internal_column_id",
    /** The view's own comment has no column. */
    comments: `select null, m.comments from all_tab_comments m where m.owner = :1 and m.table_name = :2 and m.comments is not null
        union all select m.column_name, m.comments from all_col_comments m where m.owner = :1 and m.table_name = :2 and m.comments is not null`,
    text: "select v.text, v.editioning_view, v.bequeath from all_views v where v.owner = :1 and v.view_name = :2",
};

/** The indexes of a table in the current schema, by its name. */
export const oracleTableIndexesSql = `select x.index_name, x.index_type, x.uniqueness, x.status, i.column_position, i.column_name, i.descend, e.column_expression
from all_indexes x join all_ind_columns i on i.index_owner = x.owner and i.index_name = x.index_name
left join all_ind_expressions e on e.index_owner = i.index_owner and e.index_name = i.index_name and e.column_position = i.column_position
where x.table_owner = ${here} and x.table_name = :1 order by x.index_name, i.column_position`;
