// Statistics, CREATE and ALTER TABLE, and views.
parser grammar tables;

create_statistics
    : CREATE STATISTICS id_ ON table_name LR_BRACKET column_name_list RR_BRACKET
        (
            WITH (FULLSCAN | SAMPLE DECIMAL (PERCENT | ROWS) | STATS_STREAM) (COMMA NORECOMPUTE)?
                (COMMA INCREMENTAL EQUAL on_off)?
        )? SEMI?
    ;

update_statistics
    : UPDATE STATISTICS full_table_name (id_ | LR_BRACKET id_ (COMMA id_)* RR_BRACKET)? update_statistics_options?
    ;

update_statistics_options
    : WITH update_statistics_option (COMMA update_statistics_option)*
    ;

update_statistics_option
    : FULLSCAN (COMMA? PERSIST_SAMPLE_PERCENT EQUAL on_off)?
    | SAMPLE number_=DECIMAL (PERCENT | ROWS) (COMMA? PERSIST_SAMPLE_PERCENT EQUAL on_off)?
    | RESAMPLE on_partitions?
    | STATS_STREAM EQUAL stats_stream_=expression
    | ROWCOUNT EQUAL DECIMAL
    | PAGECOUNT EQUAL DECIMAL
    | ALL
    | COLUMNS
    | INDEX
    | NORECOMPUTE
    | INCREMENTAL EQUAL on_off
    | MAXDOP EQUAL max_dregree_of_parallelism=DECIMAL
    | AUTO_DROP EQUAL on_off
    ;

create_table
    : CREATE TABLE table_name LR_BRACKET column_def_table_constraints
        (COMMA? table_indices)*
        COMMA? RR_BRACKET
        (LOCK simple_id)?
        table_options*
        (ON id_ | DEFAULT | on_partition_or_filegroup)?
        (TEXTIMAGE_ON id_ | DEFAULT)? SEMI?
    ;

table_indices
    : INDEX id_ UNIQUE? clustered? LR_BRACKET column_name_list_with_order RR_BRACKET
    | INDEX id_ CLUSTERED COLUMNSTORE
    | INDEX id_ NONCLUSTERED? COLUMNSTORE LR_BRACKET column_name_list RR_BRACKET create_table_index_options? (ON id_)?
    ;

table_options
    : WITH (LR_BRACKET table_option (COMMA table_option)* RR_BRACKET | table_option (COMMA table_option)*)
    ;

// The last alternative matches every setting of the form name = value, with further settings after it:
// SYSTEM_VERSIONING = ON (HISTORY_TABLE = dbo.h, HISTORY_RETENTION_PERIOD = 6 MONTHS).
table_option
    : HEAP
    | CLUSTERED INDEX LR_BRACKET column_name_list_with_order RR_BRACKET
    | CLUSTERED COLUMNSTORE INDEX (ORDER LR_BRACKET column_name_list RR_BRACKET)?
    | DISTRIBUTION EQUAL HASH LR_BRACKET column_name_list RR_BRACKET
    | PARTITION LR_BRACKET id_ RANGE (LEFT | RIGHT)? FOR VALUES LR_BRACKET (expression (COMMA expression)*)? RR_BRACKET
        RR_BRACKET
    | FILLFACTOR EQUAL DECIMAL
    | low_priority_lock_wait
    | (simple_id | keyword) EQUAL (on_off | DECIMAL (ID | DAY | DAYS | WEEK | MONTH | YEAR | MINUTES)? | STRING | table_name)
        (LR_BRACKET table_option (COMMA table_option)* RR_BRACKET)? on_partitions?
    ;

create_table_index_options
    : WITH LR_BRACKET create_table_index_option (COMMA create_table_index_option)* RR_BRACKET
    ;

create_table_index_option
    : PAD_INDEX EQUAL on_off
    | FILLFACTOR EQUAL DECIMAL
    | IGNORE_DUP_KEY EQUAL on_off
    | STATISTICS_NORECOMPUTE EQUAL on_off
    | STATISTICS_INCREMENTAL EQUAL on_off
    | ALLOW_ROW_LOCKS EQUAL on_off
    | ALLOW_PAGE_LOCKS EQUAL on_off
    | OPTIMIZE_FOR_SEQUENTIAL_KEY EQUAL on_off
    | DATA_COMPRESSION EQUAL (NONE | ROW | PAGE | COLUMNSTORE | COLUMNSTORE_ARCHIVE) on_partitions?
    | XML_COMPRESSION EQUAL on_off on_partitions?
    ;

create_view
    : (CREATE (OR ALTER)? | ALTER) VIEW simple_name
        (LR_BRACKET column_name_list RR_BRACKET)?
        (WITH view_attribute (COMMA view_attribute)*)?
        AS select_statement_standalone
        (WITH CHECK OPTION)? SEMI?
    ;

view_attribute
    : ENCRYPTION
    | SCHEMABINDING
    | VIEW_METADATA
    ;

// ALTER COLUMN c ADD SPARSE is read as a column of the type ADD, since a column definition is tried first.
alter_table
    : ALTER TABLE table_name (
            SET LR_BRACKET LOCK_ESCALATION EQUAL (AUTO | TABLE | DISABLE) RR_BRACKET
            | ADD column_def_table_constraints
            | ALTER COLUMN (column_definition | column_modifier)
            | DROP COLUMN id_ (COMMA id_)*
            | DROP CONSTRAINT constraint=id_
            | WITH (CHECK | NOCHECK) ADD
                (CONSTRAINT constraint=id_)?
                (
                    FOREIGN KEY LR_BRACKET fk=column_name_list RR_BRACKET REFERENCES table_name
                        (LR_BRACKET pk=column_name_list RR_BRACKET)?
                        (on_delete | on_update)*
                    | CHECK LR_BRACKET search_condition RR_BRACKET
                )
            | (CHECK | NOCHECK) CONSTRAINT constraint=id_
            | (ENABLE | DISABLE) TRIGGER id_?
            | REBUILD table_options
            | SWITCH switch_partition
        ) SEMI?
    ;

switch_partition
    : (PARTITION? source_partition_number_expression=expression)?
        TO target_table=table_name
        (PARTITION target_partition_number_expression=expression)?
        (WITH low_priority_lock_wait)?
    ;

low_priority_lock_wait
    : WAIT_AT_LOW_PRIORITY LR_BRACKET MAX_DURATION EQUAL max_duration=time MINUTES? COMMA ABORT_AFTER_WAIT EQUAL
        abort_after_wait=(NONE | SELF | BLOCKERS) RR_BRACKET
    ;
