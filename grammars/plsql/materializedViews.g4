// Materialized views and their logs, zone maps, operators, contexts and clusters.
parser grammar materializedViews;

build_clause
    : BUILD (IMMEDIATE | DEFERRED)
    ;

parallel_clause
    : NOPARALLEL
    | PARALLEL (
        parallel_count=UNSIGNED_INTEGER parallel_instances_clause?
        | LEFT_PAREN DEGREE parallel_count=UNSIGNED_INTEGER parallel_instances_clause? RIGHT_PAREN
    )?
    ;

parallel_instances_clause
    : INSTANCES (UNSIGNED_INTEGER | DEFAULT)
    ;

alter_materialized_view
    : ALTER MATERIALIZED VIEW tableview_name (
        physical_attributes_clause
        | modify_mv_column_clause
        | table_compression
        | lob_storage_clause (COMMA lob_storage_clause)*
        | modify_lob_storage_clause (COMMA modify_lob_storage_clause)*
        | parallel_clause
        | logging_clause
        | allocate_extent_clause
        | deallocate_unused_clause
        | shrink_clause
        | cache_or_nocache
    )? alter_iot_clauses? (USING INDEX physical_attributes_clause)? alter_mv_option1?
        (enable_or_disable QUERY REWRITE | COMPILE | CONSIDER FRESH)?
    ;

alter_mv_option1
    : alter_mv_refresh
    ;

alter_mv_refresh
    : REFRESH (
        FAST
        | COMPLETE
        | FORCE
        | ON (DEMAND | COMMIT)
        | START WITH expression
        | NEXT expression
        | WITH PRIMARY KEY
        | USING DEFAULT? MASTER ROLLBACK SEGMENT rollback_segment?
        | USING (ENFORCED | TRUSTED) CONSTRAINTS
    )+
    ;

rollback_segment
    : regular_id
    ;

modify_mv_column_clause
    : MODIFY LEFT_PAREN column_name (ENCRYPT encryption_spec | DECRYPT)? RIGHT_PAREN
    ;

// A single column in brackets is a column to add, not the augmentation that can follow.
alter_materialized_view_log
    : ALTER MATERIALIZED VIEW LOG FORCE? ON tableview_name (
        physical_attributes_clause
        | add_mv_log_column_clause
        | parallel_clause
        | logging_clause
        | allocate_extent_clause
        | shrink_clause
        | move_mv_log_clause
        | cache_or_nocache
    )? mv_log_augmentation? mv_log_purge_clause?
    ;

add_mv_log_column_clause
    : ADD LEFT_PAREN column_name RIGHT_PAREN
    ;

move_mv_log_clause
    : MOVE segment_attributes_clause parallel_clause?
    ;

mv_log_augmentation
    : ADD (
        (OBJECT ID | PRIMARY KEY | ROWID | SEQUENCE) (LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN)?
        | LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
    ) new_values_clause?
    ;

create_materialized_view_log
    : CREATE MATERIALIZED VIEW LOG ON tableview_name (
        physical_attributes_clause
        | TABLESPACE tablespace_name=id_expression
        | logging_clause
        | (CACHE | NOCACHE)
    )* parallel_clause? (
        WITH (COMMA? (OBJECT ID | PRIMARY KEY | ROWID | SEQUENCE | COMMIT SCN))*
            (LEFT_PAREN (COMMA? regular_id)+ RIGHT_PAREN)? new_values_clause? mv_log_purge_clause?
    )*
    ;

new_values_clause
    : (INCLUDING | EXCLUDING) NEW VALUES
    ;

mv_log_purge_clause
    : PURGE IMMEDIATE (SYNCHRONOUS | ASYNCHRONOUS)?
    ;

create_materialized_zonemap
    : CREATE MATERIALIZED ZONEMAP zonemap_name (LEFT_PAREN column_list RIGHT_PAREN)? zonemap_attributes?
        zonemap_refresh_clause? ((ENABLE | DISABLE) PRUNING)? (create_zonemap_on_table | create_zonemap_as_subquery)
    ;

alter_materialized_zonemap
    : ALTER MATERIALIZED ZONEMAP zonemap_name (
        zonemap_attributes
        | zonemap_refresh_clause
        | (ENABLE | DISABLE) PRUNING
        | COMPILE
        | REBUILD
        | UNUSABLE
    )
    ;

drop_materialized_zonemap
    : DROP MATERIALIZED ZONEMAP zonemap_name
    ;

zonemap_refresh_clause
    : REFRESH (FAST | COMPLETE | FORCE)? (ON (DEMAND | COMMIT | LOAD | DATA MOVEMENT | LOAD DATA MOVEMENT))?
    ;

zonemap_attributes
    : (PCTFREE numeric | PCTUSED numeric | SCALE numeric | TABLESPACE tablespace | (CACHE | NOCACHE))+
    ;

zonemap_name
    : identifier (PERIOD id_expression)?
    ;

operator_name
    : identifier (PERIOD id_expression)?
    ;

operator_function_name
    : identifier (PERIOD id_expression)*
    ;

create_zonemap_on_table
    : ON tableview_name LEFT_PAREN column_list RIGHT_PAREN
    ;

create_zonemap_as_subquery
    : AS subquery
    ;

alter_operator
    : ALTER OPERATOR operator_name (add_binding_clause | drop_binding_clause | COMPILE)
    ;

drop_operator
    : DROP OPERATOR operator_name FORCE?
    ;

create_operator
    : CREATE (OR REPLACE)? OPERATOR operator_name BINDING binding_clause (COMMA binding_clause)*
        (SHARING EQUALS_OP (METADATA | NONE))?
    ;

binding_clause
    : LEFT_PAREN datatype (COMMA datatype)* RIGHT_PAREN RETURN LEFT_PAREN? datatype RIGHT_PAREN? implementation_clause?
        using_function_clause
    ;

add_binding_clause
    : ADD BINDING binding_clause
    ;

implementation_clause
    : ANCILLARY TO primary_operator_list
    | operator_context_clause
    ;

primary_operator_list
    : primary_operator_item (COMMA primary_operator_item)*
    ;

primary_operator_item
    : schema_object_name LEFT_PAREN datatype (COMMA datatype)* RIGHT_PAREN
    ;

operator_context_clause
    : WITH INDEX CONTEXT COMMA SCAN CONTEXT implementation_type_name (COMPUTE ANCILLARY DATA)? (WITH COLUMN CONTEXT)?
    ;

using_function_clause
    : USING operator_function_name
    ;

drop_binding_clause
    : DROP BINDING LEFT_PAREN datatype (COMMA datatype)* RIGHT_PAREN FORCE?
    ;

create_materialized_view
    : CREATE MATERIALIZED VIEW tableview_name (OF type_name)? (
        LEFT_PAREN (scoped_table_ref_constraint | mv_column_alias)
            (COMMA (scoped_table_ref_constraint | mv_column_alias))* RIGHT_PAREN
    )? (
        ON PREBUILT TABLE ((WITH | WITHOUT) REDUCED PRECISION)?
        | physical_properties? (CACHE | NOCACHE)? parallel_clause? build_clause?
    ) (
        USING INDEX (physical_attributes_clause | TABLESPACE mv_tablespace=id_expression)*
        | USING NO INDEX
    )? create_mv_refresh? (FOR UPDATE)? ((DISABLE | ENABLE) QUERY REWRITE)? AS select_only_statement
    ;

scoped_table_ref_constraint
    : SCOPE FOR LEFT_PAREN ref_column_or_attribute=identifier RIGHT_PAREN IS
        (schema_name PERIOD)? scope_table_name_or_c_alias=identifier
    ;

mv_column_alias
    : identifier (ENCRYPT encryption_spec)?
    ;

create_mv_refresh
    : (
        NEVER REFRESH
        | REFRESH (
            (FAST | COMPLETE | FORCE)
            | ON (DEMAND | COMMIT)
            | (START WITH | NEXT) expression
            | WITH (PRIMARY KEY | ROWID)
            | USING (
                DEFAULT (MASTER | LOCAL)? ROLLBACK SEGMENT
                | (MASTER | LOCAL)? ROLLBACK SEGMENT rb_segment=REGULAR_ID
            )
            | USING (ENFORCED | TRUSTED) CONSTRAINTS
        )+
    )
    ;

drop_materialized_view
    : DROP MATERIALIZED VIEW tableview_name (PRESERVE TABLE)?
    ;

drop_materialized_view_log
    : DROP MATERIALIZED VIEW LOG (IF EXISTS)? ON tableview_name
    ;

create_context
    : CREATE (OR REPLACE)? CONTEXT oracle_namespace USING (schema_object_name PERIOD)? package_name
        (INITIALIZED (EXTERNALLY | GLOBALLY) | ACCESSED GLOBALLY)?
    ;

oracle_namespace
    : id_expression
    ;

create_cluster
    : CREATE CLUSTER cluster_name LEFT_PAREN column_name datatype SORT? (COMMA column_name datatype SORT?)* RIGHT_PAREN (
        physical_attributes_clause
        | SIZE size_clause
        | TABLESPACE tablespace
        | INDEX
        | (SINGLE TABLE)? HASHKEYS UNSIGNED_INTEGER (HASH IS expression)?
    )* parallel_clause? (NOROWDEPENDENCIES | ROWDEPENDENCIES)? (CACHE | NOCACHE)?
    ;
