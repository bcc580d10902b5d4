// CREATE DATABASE, and indexes of every kind.
parser grammar indexes;

create_database
    : CREATE DATABASE database=id_
        (CONTAINMENT EQUAL (NONE | PARTIAL))?
        (ON PRIMARY? database_file_spec (COMMA database_file_spec)*)?
        (LOG ON database_file_spec (COMMA database_file_spec)*)?
        (COLLATE collation_name=id_)?
        (WITH create_database_option (COMMA create_database_option)*)?
    ;

create_index
    : CREATE UNIQUE? clustered? INDEX id_ ON table_name LR_BRACKET column_name_list_with_order RR_BRACKET
        (INCLUDE LR_BRACKET column_name_list RR_BRACKET)?
        (WHERE where=search_condition)?
        create_index_options?
        (ON id_)? SEMI?
    ;

create_index_options
    : WITH LR_BRACKET relational_index_option (COMMA relational_index_option)* RR_BRACKET
    ;

relational_index_option
    : rebuild_index_option
    | DROP_EXISTING EQUAL on_off
    | OPTIMIZE_FOR_SEQUENTIAL_KEY EQUAL on_off
    ;

alter_index
    : ALTER INDEX (id_ | ALL) ON table_name
        (
            DISABLE
            | PAUSE
            | ABORT
            | RESUME resumable_index_options?
            | reorganize_partition
            | set_index_options
            | rebuild_partition
        )
    ;

resumable_index_options
    : WITH LR_BRACKET resumable_index_option (COMMA resumable_index_option)* RR_BRACKET
    ;

resumable_index_option
    : MAXDOP EQUAL max_degree_of_parallelism=DECIMAL
    | MAX_DURATION EQUAL max_duration=DECIMAL MINUTES?
    | low_priority_lock_wait
    ;

reorganize_partition
    : REORGANIZE (PARTITION EQUAL DECIMAL)? reorganize_options?
    ;

reorganize_options
    : WITH LR_BRACKET reorganize_option (COMMA reorganize_option)* RR_BRACKET
    ;

reorganize_option
    : LOB_COMPACTION EQUAL on_off
    | COMPRESS_ALL_ROW_GROUPS EQUAL on_off
    ;

set_index_options
    : SET LR_BRACKET set_index_option (COMMA set_index_option)* RR_BRACKET
    ;

set_index_option
    : ALLOW_ROW_LOCKS EQUAL on_off
    | ALLOW_PAGE_LOCKS EQUAL on_off
    | OPTIMIZE_FOR_SEQUENTIAL_KEY EQUAL on_off
    | IGNORE_DUP_KEY EQUAL on_off
    | STATISTICS_NORECOMPUTE EQUAL on_off
    | COMPRESSION_DELAY EQUAL delay=DECIMAL MINUTES?
    ;

rebuild_partition
    : REBUILD (PARTITION EQUAL ALL)? rebuild_index_options?
    | REBUILD PARTITION EQUAL DECIMAL single_partition_rebuild_index_options?
    ;

rebuild_index_options
    : WITH LR_BRACKET rebuild_index_option (COMMA rebuild_index_option)* RR_BRACKET
    ;

rebuild_index_option
    : PAD_INDEX EQUAL on_off
    | FILLFACTOR EQUAL DECIMAL
    | SORT_IN_TEMPDB EQUAL on_off
    | IGNORE_DUP_KEY EQUAL on_off
    | STATISTICS_NORECOMPUTE EQUAL on_off
    | STATISTICS_INCREMENTAL EQUAL on_off
    | ONLINE EQUAL (ON (LR_BRACKET low_priority_lock_wait RR_BRACKET)? | OFF)
    | RESUMABLE EQUAL on_off
    | MAX_DURATION EQUAL times=DECIMAL MINUTES?
    | ALLOW_ROW_LOCKS EQUAL on_off
    | ALLOW_PAGE_LOCKS EQUAL on_off
    | MAXDOP EQUAL max_degree_of_parallelism=DECIMAL
    | DATA_COMPRESSION EQUAL (NONE | ROW | PAGE | COLUMNSTORE | COLUMNSTORE_ARCHIVE) on_partitions?
    | XML_COMPRESSION EQUAL on_off on_partitions?
    ;

single_partition_rebuild_index_options
    : WITH LR_BRACKET single_partition_rebuild_index_option (COMMA single_partition_rebuild_index_option)* RR_BRACKET
    ;

single_partition_rebuild_index_option
    : SORT_IN_TEMPDB EQUAL on_off
    | MAXDOP EQUAL max_degree_of_parallelism=DECIMAL
    | RESUMABLE EQUAL on_off
    | DATA_COMPRESSION EQUAL (NONE | ROW | PAGE | COLUMNSTORE | COLUMNSTORE_ARCHIVE) on_partitions?
    | XML_COMPRESSION EQUAL on_off on_partitions?
    | ONLINE EQUAL (ON (LR_BRACKET low_priority_lock_wait RR_BRACKET)? | OFF)
    ;

on_partitions
    : ON PARTITIONS LR_BRACKET partition_number=DECIMAL
        (TO to_partition_number=DECIMAL)?
        (COMMA partition_number=DECIMAL (TO to_partition_number=DECIMAL)?)* RR_BRACKET
    ;

create_columnstore_index
    : CREATE CLUSTERED COLUMNSTORE INDEX id_ ON table_name create_columnstore_index_options? (ON id_)? SEMI?
    ;

create_columnstore_index_options
    : WITH LR_BRACKET columnstore_index_option (COMMA columnstore_index_option)* RR_BRACKET
    ;

columnstore_index_option
    : DROP_EXISTING EQUAL on_off
    | MAXDOP EQUAL max_degree_of_parallelism=DECIMAL
    | ONLINE EQUAL on_off
    | COMPRESSION_DELAY EQUAL delay=DECIMAL MINUTES?
    | DATA_COMPRESSION EQUAL (COLUMNSTORE | COLUMNSTORE_ARCHIVE) on_partitions?
    ;

create_nonclustered_columnstore_index
    : CREATE NONCLUSTERED? COLUMNSTORE INDEX id_ ON table_name LR_BRACKET column_name_list_with_order RR_BRACKET
        (WHERE search_condition)?
        create_columnstore_index_options?
        (ON id_)? SEMI?
    ;

create_xml_index
    : CREATE PRIMARY? XML INDEX id_ ON table_name LR_BRACKET id_ RR_BRACKET
        (USING XML INDEX id_ (FOR (VALUE | PATH | PROPERTY)?)?)?
        xml_index_options? SEMI?
    ;

xml_index_options
    : WITH LR_BRACKET xml_index_option (COMMA xml_index_option)* RR_BRACKET
    ;

xml_index_option
    : PAD_INDEX EQUAL on_off
    | FILLFACTOR EQUAL DECIMAL
    | SORT_IN_TEMPDB EQUAL on_off
    | IGNORE_DUP_KEY EQUAL on_off
    | DROP_EXISTING EQUAL on_off
    | ONLINE EQUAL (ON (LR_BRACKET low_priority_lock_wait RR_BRACKET)? | OFF)
    | ALLOW_ROW_LOCKS EQUAL on_off
    | ALLOW_PAGE_LOCKS EQUAL on_off
    | MAXDOP EQUAL max_degree_of_parallelism=DECIMAL
    | XML_COMPRESSION EQUAL on_off
    ;
