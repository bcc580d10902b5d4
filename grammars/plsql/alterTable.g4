// ALTER TABLE and its partitions.
parser grammar alterTable;

// If two changes fit the same text, the first one wins: `ADD PARTITION p` adds a column named PARTITION.
alter_table
    : ALTER TABLE tableview_name memoptimize_read_write_clause* (
        | alter_table_properties
        | constraint_clauses
        | column_clauses
        | alter_table_partitioning
        | move_table_clause
    ) ((enable_disable_clause | enable_or_disable (TABLE LOCK | ALL TRIGGERS))+)?
    ;

memoptimize_read_write_clause
    : NO? MEMOPTIMIZE FOR (READ | WRITE)
    ;

alter_table_properties
    : alter_table_properties_1
    | RENAME TO tableview_name
    | shrink_clause
    | READ ONLY
    | READ WRITE
    | REKEY CHAR_STRING
    | NO? ROW ARCHIVAL
    | annotations_clause
    ;

alter_table_partitioning
    : add_table_partition
    | drop_table_partition
    | merge_table_partition
    | modify_table_partition
    | split_table_partition
    | truncate_table_partition
    | exchange_table_partition
    | coalesce_table_partition
    | alter_interval_partition
    | move_table_partition
    | rename_table_partition
    ;

add_table_partition
    : ADD (
        range_partition_desc
        | list_partition_desc
        | PARTITION partition_name? (TABLESPACE tablespace)? key_compression? UNUSABLE?
    )
    ;

drop_table_partition
    : DROP (partition_extended_names | subpartition_extended_names) (update_index_clauses parallel_clause?)?
    ;

merge_table_partition
    : MERGE PARTITION partition_name AND partition_name INTO PARTITION partition_name
    ;

modify_table_partition
    : MODIFY (
        (PARTITION | SUBPARTITION) partition_name ((ADD | DROP) list_values_clause)? (ADD range_subpartition_desc)?
            (REBUILD? UNUSABLE LOCAL INDEXES)? shrink_clause?
        | range_partitions
    )
    ;

split_table_partition
    : SPLIT partition_extended_names (
        AT LEFT_PAREN literal (COMMA literal)* RIGHT_PAREN INTO
            LEFT_PAREN range_partition_desc (COMMA range_partition_desc)* RIGHT_PAREN
        | INTO LEFT_PAREN
            (range_partition_desc (COMMA range_partition_desc)* | list_partition_desc (COMMA list_partition_desc)*)
            RIGHT_PAREN
    ) (update_global_index_clause | update_index_clauses | ONLINE)?
    ;

truncate_table_partition
    : TRUNCATE (partition_extended_names | subpartition_extended_names) ((DROP ALL? | REUSE)? STORAGE)? CASCADE?
        (update_index_clauses parallel_clause?)?
    ;

exchange_table_partition
    : EXCHANGE PARTITION partition_name WITH TABLE tableview_name ((INCLUDING | EXCLUDING) INDEXES)?
        ((WITH | WITHOUT) VALIDATION)?
    ;

coalesce_table_partition
    : COALESCE PARTITION parallel_clause? (allow_or_disallow CLUSTERING)?
    ;

alter_interval_partition
    : SET INTERVAL LEFT_PAREN (constant | expression) RIGHT_PAREN
    ;

move_table_partition
    : MOVE (
        partition_extended_names (MAPPING TABLE)? table_partition_description
        | subpartition_extended_names indexing_clause? partitioning_storage_clause?
    ) (filter_condition | update_index_clauses | parallel_clause | allow_or_disallow CLUSTERING | ONLINE)*
    ;

filter_condition
    : INCLUDING ROWS where_clause
    ;

rename_table_partition
    : RENAME (partition_extended_names | subpartition_extended_names) TO partition_name
    ;

partition_extended_names
    : (PARTITION | PARTITIONS) (partition_name | FOR LEFT_PAREN expressions_ RIGHT_PAREN)
        (COMMA (partition_name | FOR LEFT_PAREN expressions_ RIGHT_PAREN))*
    ;

subpartition_extended_names
    : (SUBPARTITION | SUBPARTITIONS) (subpartition_name | FOR LEFT_PAREN expressions_ RIGHT_PAREN)
        (COMMA (subpartition_name | FOR LEFT_PAREN expressions_ RIGHT_PAREN))*
    ;

alter_table_properties_1
    : (
        physical_attributes_clause
        | logging_clause
        | table_compression
        | inmemory_table_clause
        | supplemental_table_logging
        | allocate_extent_clause
        | deallocate_unused_clause
        | (CACHE | NOCACHE)
        | RESULT_CACHE LEFT_PAREN MODE (DEFAULT | FORCE) RIGHT_PAREN
        | upgrade_table_clause
        | records_per_block_clause
        | parallel_clause
        | row_movement_clause
        | logical_replication_clause
        | flashback_archive_clause
    )+ alter_iot_clauses?
    ;

alter_iot_clauses
    : index_org_table_clause
    | alter_overflow_clause
    | alter_mapping_table_clause
    | COALESCE
    ;

alter_mapping_table_clause
    : MAPPING TABLE (allocate_extent_clause | deallocate_unused_clause)
    ;

alter_overflow_clause
    : add_overflow_clause
    | OVERFLOW_ (segment_attributes_clause | allocate_extent_clause | shrink_clause | deallocate_unused_clause)+
    ;

add_overflow_clause
    : ADD OVERFLOW_ segment_attributes_clause?
        (LEFT_PAREN PARTITION segment_attributes_clause? (COMMA PARTITION segment_attributes_clause?)* RIGHT_PAREN)?
    ;

update_index_clauses
    : update_global_index_clause
    | update_all_indexes_clause
    ;

update_global_index_clause
    : (UPDATE | INVALIDATE) GLOBAL INDEXES
    ;

update_all_indexes_clause
    : UPDATE INDEXES (LEFT_PAREN update_all_indexes_index_clause RIGHT_PAREN)?
    ;

// This rule and the next two contain the rest of their list after a comma.
update_all_indexes_index_clause
    : index_name
        LEFT_PAREN (update_index_partition | update_index_subpartition) RIGHT_PAREN (COMMA update_all_indexes_index_clause)*
    ;

update_index_partition
    : index_partition_description index_subpartition_clause? (COMMA update_index_partition)*
    ;

update_index_subpartition
    : SUBPARTITION subpartition_name? (TABLESPACE tablespace)? (COMMA update_index_subpartition)*
    ;

enable_disable_clause
    : (DISABLE | ENABLE) (NOVALIDATE | VALIDATE)?
        (UNIQUE LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN | PRIMARY KEY | CONSTRAINT constraint_name)
        using_index_clause? exceptions_clause? CASCADE? ((DROP | KEEP) INDEX)?
    ;

using_index_clause
    : USING INDEX (index_name | LEFT_PAREN create_index RIGHT_PAREN | index_properties)
    ;

index_attributes
    : (
        physical_attributes_clause
        | logging_clause
        | TABLESPACE (tablespace | DEFAULT)
        | key_compression
        | COMPRESS ADVANCED (LOW | HIGH)?
        | sort_or_nosort
        | REVERSE
        | visible_or_invisible
        | parallel_clause
    )+
    ;

sort_or_nosort
    : SORT
    | NOSORT
    ;

exceptions_clause
    : EXCEPTIONS INTO tableview_name
    ;

move_table_clause
    : MOVE ONLINE? segment_attributes_clause? table_compression? index_org_table_clause?
        (lob_storage_clause | varray_col_properties)* parallel_clause?
    ;

index_org_table_clause
    : (mapping_table_clause | PCTTHRESHOLD UNSIGNED_INTEGER | key_compression)+ index_org_overflow_clause?
    | index_org_overflow_clause
    ;

mapping_table_clause
    : MAPPING TABLE
    | NOMAPPING
    ;

key_compression
    : NOCOMPRESS
    | COMPRESS UNSIGNED_INTEGER
    ;

index_org_overflow_clause
    : (INCLUDING column_name)? OVERFLOW_ segment_attributes_clause?
    ;
