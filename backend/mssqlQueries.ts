// Queries for the structure of the session's database, for SQL Server 2012 and later. A login only sees objects that it has some permission
// for: otherwise rows are missing and definitions are empty, without an error.
import { catalogQuery } from "./catalogQuery.ts";

/** Stands for the condition of an index that the login may not read. A script that contains it fails, instead of creating another index. */
export const hiddenCondition = "(/* hidden from this login */)";

/** Without it, most databases refuse statements for tables in memory that are part of a transaction. Those tables have no locks. */
export const inMemoryHint = " WITH (SNAPSHOT)";

/**
 * A catalog view with columns that older servers don't have. There, the names in the inner query refer to the values of `older`, because the
 * server looks for a column in the inner query first.
 */
const withNewerColumns = (view: string, columns: string): string => {
    const names = columns.split(" ");
    return `(SELECT ${names.map((name) => `NULL AS ${name}`).join(", ")}) AS older CROSS APPLY (SELECT *, ${names.map((name) => `${name} AS newer_${name}`).join(", ")} FROM ${view})`;
};

/**
 * The columns of all objects, with `newer_is_hidden`, `newer_generated_always_type`, `newer_is_masked` and `newer_encryption_type`, which
 * are NULL before SQL Server 2016.
 */
export const mssqlColumnsView = withNewerColumns("sys.columns", "is_hidden generated_always_type is_masked encryption_type");

/** Queries for tables, their columns, indexes and constraints, limited by a condition on the object `o`. */
const tableQueries = (condition: string) =>
    ({
        tables: catalogQuery(
            "id isMemoryOptimized durability historyTable compression",
            `SELECT o.object_id, o.newer_is_memory_optimized, o.newer_durability_desc,
                OBJECT_SCHEMA_NAME(o.newer_history_table_id) + '.' + OBJECT_NAME(o.newer_history_table_id),
                (SELECT MAX(p.data_compression_desc) FROM sys.partitions AS p WHERE p.object_id = o.object_id AND p.index_id IN (0, 1))
            FROM ${withNewerColumns("sys.tables", "is_memory_optimized durability_desc history_table_id")} AS o WHERE ${condition}`,
        ),
        /**
         * Also includes the columns of views, functions and table types. The right to read a table doesn't include the users' own types, which
         * the server hides then. Such a column has the type on which its own type is based.
         */
        columns: catalogQuery(
            "object number name typeSchema type isUserType length precision scale collation isNullable isRowGuid isFileStream isSparse isHidden generated seed increment computed isPersisted defaultName default isDefaultNamed",
            `SELECT c.object_id, c.column_id, c.name, ts.name, COALESCE(ty.name, tb.name), ty.is_user_defined, c.max_length, c.precision, c.scale, c.collation_name, c.is_nullable,
                c.is_rowguidcol, c.is_filestream, c.is_sparse, c.newer_is_hidden, c.newer_generated_always_type, CAST(ic.seed_value AS nvarchar(40)),
                CAST(ic.increment_value AS nvarchar(40)), cc.definition, CASE WHEN c.is_computed = 1 THEN COALESCE(cc.is_persisted, 0) END,
                dc.name, dc.definition, CASE WHEN c.default_object_id > 0 THEN COALESCE(1 - dc.is_system_named, 0) END
            FROM ${mssqlColumnsView} AS c JOIN sys.objects AS o ON o.object_id = c.object_id
            LEFT JOIN sys.types AS ty ON ty.user_type_id = c.user_type_id LEFT JOIN sys.schemas AS ts ON ts.schema_id = ty.schema_id
            LEFT JOIN sys.types AS tb ON tb.user_type_id = c.system_type_id
            LEFT JOIN sys.identity_columns AS ic ON ic.object_id = c.object_id AND ic.column_id = c.column_id
            LEFT JOIN sys.computed_columns AS cc ON cc.object_id = c.object_id AND cc.column_id = c.column_id
            LEFT JOIN sys.default_constraints AS dc ON dc.object_id = c.default_object_id
            WHERE ${condition} ORDER BY c.object_id, c.column_id`,
        ),
        /** The view doesn't exist before SQL Server 2016. The server only looks for it when it gets to the query. */
        masks: catalogQuery(
            "object column mask",
            `IF OBJECT_ID(N'sys.masked_columns') IS NOT NULL
            SELECT m.object_id, m.column_id, m.masking_function FROM sys.masked_columns AS m
            JOIN sys.objects AS o ON o.object_id = m.object_id WHERE m.is_masked = 1 AND ${condition}`,
        ),
        /** Excludes heaps, which have no name. */
        indexes: catalogQuery(
            "object number name type isUnique isPrimaryKey isUniqueKey isMadeUp ignoresDuplicates fillFactor isPadded isDisabled condition dataSpace partitionColumn compression xmlIndex boundingBox",
            `SELECT i.object_id, i.index_id, i.name, i.type_desc, i.is_unique, i.is_primary_key, i.is_unique_constraint, k.is_system_named, i.ignore_dup_key,
                i.fill_factor, i.is_padded, i.is_disabled, CASE WHEN i.has_filter = 1 THEN COALESCE(i.filter_definition, N'${hiddenCondition}') END, CASE WHEN ds.is_default = 0 THEN ds.name END,
                (SELECT COL_NAME(pc.object_id, pc.column_id) FROM sys.index_columns AS pc
                    WHERE pc.object_id = i.object_id AND pc.index_id = i.index_id AND pc.partition_ordinal = 1), p.compression,
                (SELECT QUOTENAME(u.name) + CASE x.secondary_type WHEN 'P' THEN N' FOR PATH' WHEN 'V' THEN N' FOR VALUE' ELSE N' FOR PROPERTY' END
                    FROM sys.xml_indexes AS x
                    JOIN sys.indexes AS u ON u.object_id = x.object_id AND u.index_id = x.using_xml_index_id
                    WHERE x.object_id = i.object_id AND x.index_id = i.index_id),
                (SELECT ${["xmin", "ymin", "xmax", "ymax"].map((side) => `CONVERT(nvarchar(40), b.bounding_box_${side}, 2)`).join(" + N' ' + ")}
                    FROM sys.spatial_index_tessellations AS b WHERE b.object_id = i.object_id AND b.index_id = i.index_id)
            FROM sys.indexes AS i JOIN sys.objects AS o ON o.object_id = i.object_id
            LEFT JOIN sys.key_constraints AS k ON k.parent_object_id = i.object_id AND k.unique_index_id = i.index_id
            LEFT JOIN sys.data_spaces AS ds ON ds.data_space_id = i.data_space_id
            LEFT JOIN (SELECT object_id, index_id, MAX(data_compression_desc) AS compression FROM sys.partitions GROUP BY object_id, index_id) AS p
                ON p.object_id = i.object_id AND p.index_id = i.index_id
            WHERE ${condition} AND i.is_hypothetical = 0 AND i.type > 0 ORDER BY i.object_id, i.index_id`,
        ),
        /** Columns of XML and spatial indexes have no place in a key. Others without one only decide about the partition of a row. */
        indexColumns: catalogQuery(
            "object index column isDescending isIncluded",
            `SELECT ic.object_id, ic.index_id, ic.column_id, ic.is_descending_key, ic.is_included_column
            FROM sys.index_columns AS ic JOIN sys.objects AS o ON o.object_id = ic.object_id
            WHERE ${condition} AND (ic.key_ordinal > 0 OR ic.is_included_column = 1 OR ic.partition_ordinal = 0)
            ORDER BY ic.object_id, ic.index_id, ic.is_included_column, ic.key_ordinal, ic.index_column_id`,
        ),
        foreignKeys: catalogQuery(
            "object name target column targetColumn onDelete onUpdate isDisabled isNotTrusted isMadeUp",
            `SELECT f.parent_object_id, f.name, f.referenced_object_id, k.parent_column_id, k.referenced_column_id, f.delete_referential_action_desc,
                f.update_referential_action_desc, f.is_disabled, f.is_not_trusted, f.is_system_named
            FROM sys.foreign_keys AS f JOIN sys.foreign_key_columns AS k ON k.constraint_object_id = f.object_id
            JOIN sys.objects AS o ON o.object_id = f.parent_object_id WHERE ${condition} ORDER BY f.parent_object_id, f.name, k.constraint_column_id`,
        ),
        checks: catalogQuery(
            "object name definition isDisabled isNotTrusted isMadeUp",
            `SELECT c.parent_object_id, c.name, c.definition, c.is_disabled, c.is_not_trusted, c.is_system_named
            FROM sys.check_constraints AS c JOIN sys.objects AS o ON o.object_id = c.parent_object_id WHERE ${condition} ORDER BY c.parent_object_id, c.name`,
        ),
    }) as const;

/** Each of these reads all tables with a single query. */
export const mssqlBulkTableQueries = tableQueries("(o.is_ms_shipped = 0 OR o.type = 'TT')");

/** Read a single table; its name with the schema is the parameter. */
export const perTableQuery = tableQueries("o.object_id = OBJECT_ID(@p1)");

/** Read a single table and those that its foreign keys refer to. */
export const perTableWithTargets = tableQueries(
    `o.object_id IN (SELECT OBJECT_ID(@p1) UNION ALL SELECT r.referenced_object_id FROM sys.foreign_keys AS r WHERE r.parent_object_id = OBJECT_ID(@p1))`,
);

/** Extends a query to the built-in schemas, which are only in the views named "all". */
export const mssqlWithSystemSchemas = (text: string): string =>
    text
        .replaceAll(/\bsys\.(objects|columns|sql_modules|parameters)\b/g, "sys.all_$1")
        .replace("o.schema_id <> 4 AND ", "")
        .replaceAll("o.is_ms_shipped = 0", "(o.is_ms_shipped = 0 OR SCHEMA_NAME(o.schema_id) IN (N'sys', N'INFORMATION_SCHEMA'))");

export const mssqlQueries = {
    database: catalogQuery(
        "name version collation",
        "SELECT DB_NAME(), CAST(SERVERPROPERTY('ProductVersion') AS nvarchar(128)), CAST(DATABASEPROPERTYEX(DB_NAME(), 'Collation') AS nvarchar(128))",
    ),
    /** In Azure, a database only lists itself and `master`. There, `master` may not know which of the others the login can open. */
    databases: catalogQuery(
        "name mayOpen",
        `SELECT d.name, CASE WHEN CAST(SERVERPROPERTY('EngineEdition') AS int) = 5 AND DB_NAME() = N'master' THEN 1 ELSE HAS_DBACCESS(d.name) END
        FROM sys.databases AS d WHERE d.source_database_id IS NULL ORDER BY d.name`,
    ),
    schemas: catalogQuery(
        "id name",
        `SELECT s.schema_id, s.name FROM sys.schemas AS s
        WHERE s.schema_id < 16384 AND s.name NOT IN ('sys', 'INFORMATION_SCHEMA', 'guest') ORDER BY s.name`,
    ),
    /** All named objects, which is enough to show the tree. In Azure, the schema of the system (4) has a view that doesn't count as shipped. */
    names: catalogQuery(
        "id schema name kind parent",
        `SELECT o.object_id, s.name, o.name, RTRIM(o.type), o.parent_object_id FROM sys.objects AS o JOIN sys.schemas AS s ON s.schema_id = o.schema_id
        WHERE o.schema_id <> 4 AND o.is_ms_shipped = 0 AND o.type IN ('U', 'V', 'P', 'PC', 'FN', 'IF', 'TF', 'FS', 'FT', 'AF', 'SN', 'SO', 'SQ', 'TR', 'TA', 'ET')
        ORDER BY s.name, o.name`,
    ),
    /** Definitions stored by the server, with the settings that were active when they were created. */
    modules: catalogQuery(
        "id definition usesAnsiNulls usesQuotedIdentifier",
        "SELECT m.object_id, m.definition, m.uses_ansi_nulls, m.uses_quoted_identifier FROM sys.sql_modules AS m",
    ),
    /** A function's return value has the number 0. */
    parameters: catalogQuery(
        "object number name type length precision scale isOutput",
        `SELECT p.object_id, p.parameter_id, p.name, COALESCE(TYPE_NAME(p.user_type_id), TYPE_NAME(p.system_type_id)), p.max_length, p.precision, p.scale, p.is_output
        FROM sys.parameters AS p ORDER BY p.object_id, p.parameter_id`,
    ),
    /** The table types of parameters. */
    usedTypes: catalogQuery(
        "from to",
        "SELECT p.object_id, t.type_table_object_id FROM sys.parameters AS p JOIN sys.table_types AS t ON t.user_type_id = p.user_type_id",
    ),
    triggers: catalogQuery("id isDisabled", "SELECT t.object_id, t.is_disabled FROM sys.triggers AS t WHERE t.is_ms_shipped = 0"),
    sequences: catalogQuery(
        "id type start increment smallest largest isCycling isCached cache",
        `SELECT q.object_id, TYPE_NAME(q.user_type_id) + CASE WHEN q.system_type_id IN (106, 108) THEN CONCAT('(', q.precision, ')') ELSE '' END,
            CAST(q.start_value AS nvarchar(40)), CAST(q.increment AS nvarchar(40)),
            CAST(q.minimum_value AS nvarchar(40)), CAST(q.maximum_value AS nvarchar(40)), q.is_cycling, q.is_cached, q.cache_size FROM sys.sequences AS q`,
    ),
    userTypes: catalogQuery(
        "schema name base length precision scale isNullable table",
        `SELECT s.name, y.name, TYPE_NAME(y.system_type_id), y.max_length, y.precision, y.scale, y.is_nullable, tt.type_table_object_id
        FROM sys.types AS y JOIN sys.schemas AS s ON s.schema_id = y.schema_id LEFT JOIN sys.table_types AS tt ON tt.user_type_id = y.user_type_id
        WHERE y.is_user_defined = 1 AND y.is_assembly_type = 0 ORDER BY s.name, y.name`,
    ),
    synonyms: catalogQuery("id target", "SELECT n.object_id, n.base_object_name FROM sys.synonyms AS n"),
    /** The users' descriptions of objects and columns. */
    comments: catalogQuery(
        "object column text",
        `SELECT e.major_id, e.minor_id, CAST(e.value AS nvarchar(4000)) FROM sys.extended_properties AS e
        WHERE e.class = 1 AND e.name = 'MS_Description'`,
    ),
    /**
     * Dependencies by name only, as resolved when the referring object was created, also on table types. This query needs more permissions
     * than the others.
     */
    needs: catalogQuery(
        "from to",
        `SELECT d.referencing_id, d.referenced_id FROM sys.sql_expression_dependencies AS d
        WHERE d.referencing_class = 1 AND d.referenced_class = 1 AND d.referenced_id IS NOT NULL AND d.referenced_id <> d.referencing_id
        UNION SELECT d.referencing_id, t.type_table_object_id FROM sys.sql_expression_dependencies AS d
        JOIN sys.table_types AS t ON t.user_type_id = d.referenced_id WHERE d.referencing_class = 1 AND d.referenced_class = 6`,
    ),
} as const;
