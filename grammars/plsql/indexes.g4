// Hierarchies, and indexes with their partitions.
parser grammar indexes;

create_hierarchy
    : CREATE (OR REPLACE)? (NO? FORCE)? HIERARCHY (schema_name PERIOD)? h=id_expression
        (SHARING EQUALS_OP (METADATA | NONE))? classification_clause* hier_using_clause level_hier_clause hier_attrs_clause?
    ;

hier_using_clause
    : USING (schema_name PERIOD)? ad=id_expression
    ;

level_hier_clause
    : LEFT_PAREN (l=id_expression (CHILD OF)?)+ RIGHT_PAREN
    ;

hier_attrs_clause
    : HIERARCHICAL ATTRIBUTES LEFT_PAREN hier_attr_clause RIGHT_PAREN
    ;

hier_attr_clause
    : hier_attr_name classification_clause*
    ;

hier_attr_name
    : MEMBER_NAME
    | MEMBER_UNIQUE_NAME
    | MEMBER_CAPTION
    | MEMBER_DESCRIPTION
    | LEVEL_NAME
    | HIER_ORDER
    | DEPTH
    | IS_LEAF
    | PARENT_LEVEL_NAME
    | PARENT_UNIQUE_NAME
    ;

create_index
    : CREATE (BITMAP | UNIQUE)? INDEX index_name (IF NOT EXISTS)? ON
        (cluster_index_clause | table_index_clause | bitmap_join_index_clause)
        (USABLE | UNUSABLE)? ((DEFERRED | IMMEDIATE) INVALIDATION)?
    ;

cluster_index_clause
    : CLUSTER cluster_name index_attributes?
    ;

cluster_name
    : (id_expression PERIOD)? id_expression
    ;

table_index_clause
    : tableview_name table_alias? LEFT_PAREN index_expr (ASC | DESC)? (COMMA index_expr (ASC | DESC)?)* RIGHT_PAREN
        ONLINE? index_properties?
    ;

bitmap_join_index_clause
    : tableview_name LEFT_PAREN (tableview_name | table_alias)? column_name (ASC | DESC)?
        (COMMA (tableview_name | table_alias)? column_name (ASC | DESC)?)* RIGHT_PAREN
        FROM tableview_name table_alias (COMMA tableview_name table_alias)* where_clause
        local_partitioned_index? index_attributes?
    ;

index_expr
    : column_name
    | expression
    ;

index_properties
    : (index_attributes | (global_partitioned_index | local_partitioned_index) index_attributes?)
        ((global_partitioned_index | local_partitioned_index | ONLINE) index_attributes?)*
    | INDEXTYPE IS (domain_index_clause | xmlindex_clause)
    ;

domain_index_clause
    : indextype local_domain_index_clause? parallel_clause? (PARAMETERS LEFT_PAREN odci_parameters RIGHT_PAREN)?
    ;

local_domain_index_clause
    : LOCAL (
        LEFT_PAREN PARTITION partition_name (PARAMETERS LEFT_PAREN odci_parameters RIGHT_PAREN)?
            (COMMA PARTITION partition_name (PARAMETERS LEFT_PAREN odci_parameters RIGHT_PAREN)?)* RIGHT_PAREN
    )?
    ;

xmlindex_clause
    : (XDB PERIOD)? XMLINDEX local_xmlindex_clause? parallel_clause?
    ;

local_xmlindex_clause
    : LOCAL (LEFT_PAREN PARTITION partition_name (COMMA PARTITION partition_name)* RIGHT_PAREN)?
    ;

global_partitioned_index
    : GLOBAL PARTITION BY (
        RANGE LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
            LEFT_PAREN index_partitioning_clause (COMMA index_partitioning_clause)* RIGHT_PAREN
        | HASH LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
            (individual_hash_partitions | hash_partitions_by_quantity)
    )
    ;

index_partitioning_clause
    : PARTITION partition_name? VALUES LESS THAN LEFT_PAREN index_partitioning_values_list RIGHT_PAREN
        segment_attributes_clause?
    ;

index_partitioning_values_list
    : literal (COMMA literal)*
    | TIMESTAMP literal (COMMA TIMESTAMP literal)*
    ;

local_partitioned_index
    : LOCAL (on_range_partitioned_table | on_list_partitioned_table | on_hash_partitioned_table | on_comp_partitioned_table)?
    ;

on_range_partitioned_table
    : LEFT_PAREN partitioned_table (COMMA partitioned_table)* RIGHT_PAREN
    ;

// A list of partitions doesn't show how the table is partitioned, so the rule above matches these too.
on_list_partitioned_table
    : LEFT_PAREN partitioned_table (COMMA partitioned_table)* RIGHT_PAREN
    ;

partitioned_table
    : PARTITION partition_name? segment_attributes_clause? (key_compression segment_attributes_clause?)* UNUSABLE?
    ;

on_hash_partitioned_table
    : STORE IN LEFT_PAREN tablespace (COMMA tablespace)* RIGHT_PAREN
    | LEFT_PAREN on_hash_partitioned_clause (COMMA on_hash_partitioned_clause)* RIGHT_PAREN
    ;

on_hash_partitioned_clause
    : PARTITION partition_name? (TABLESPACE tablespace)? key_compression? UNUSABLE?
    ;

on_comp_partitioned_table
    : (STORE IN LEFT_PAREN tablespace (COMMA tablespace)* RIGHT_PAREN)?
        LEFT_PAREN on_comp_partitioned_clause (COMMA on_comp_partitioned_clause)* RIGHT_PAREN
    ;

on_comp_partitioned_clause
    : PARTITION partition_name? segment_attributes_clause? (key_compression segment_attributes_clause?)* UNUSABLE?
        index_subpartition_clause?
    ;

index_subpartition_clause
    : STORE IN LEFT_PAREN tablespace (COMMA tablespace)* RIGHT_PAREN
    | LEFT_PAREN index_subpartition_subclause (COMMA index_subpartition_subclause)* RIGHT_PAREN
    ;

index_subpartition_subclause
    : SUBPARTITION subpartition_name? (TABLESPACE tablespace)? key_compression? UNUSABLE?
    ;

odci_parameters
    : CHAR_STRING
    ;

indextype
    : (id_expression PERIOD)? id_expression
    ;

alter_index
    : ALTER INDEX index_name (alter_index_ops_set1 | alter_index_ops_set2)
    ;

alter_index_ops_set1
    : (
        deallocate_unused_clause
        | allocate_extent_clause
        | shrink_clause
        | parallel_clause
        | physical_attributes_clause
        | logging_clause
    )+
    ;

alter_index_ops_set2
    : rebuild_clause
    | PARAMETERS LEFT_PAREN odci_parameters RIGHT_PAREN
    | COMPILE
    | enable_or_disable
    | UNUSABLE
    | visible_or_invisible
    | RENAME TO new_index_name
    | COALESCE
    | monitoring_nomonitoring USAGE
    | UPDATE BLOCK REFERENCES
    | alter_index_partitioning
    ;

visible_or_invisible
    : VISIBLE
    | INVISIBLE
    ;

monitoring_nomonitoring
    : MONITORING
    | NOMONITORING
    ;

rebuild_clause
    : REBUILD (PARTITION partition_name | SUBPARTITION subpartition_name | REVERSE | NOREVERSE)? (
        parallel_clause
        | TABLESPACE tablespace
        | PARAMETERS LEFT_PAREN odci_parameters RIGHT_PAREN
        | ONLINE
        | physical_attributes_clause
        | key_compression
        | logging_clause
    )*
    ;

alter_index_partitioning
    : modify_index_default_attrs
    | add_hash_index_partition
    | modify_index_partition
    | rename_index_partition
    | drop_index_partition
    | split_index_partition
    | coalesce_index_partition
    | modify_index_subpartition
    ;

modify_index_default_attrs
    : MODIFY DEFAULT ATTRIBUTES (FOR PARTITION partition_name)?
        (physical_attributes_clause | TABLESPACE (tablespace | DEFAULT) | logging_clause)+
    ;

add_hash_index_partition
    : ADD PARTITION partition_name? (TABLESPACE tablespace)? key_compression? parallel_clause?
    ;

coalesce_index_partition
    : COALESCE PARTITION parallel_clause?
    ;

modify_index_partition
    : MODIFY PARTITION partition_name (
        modify_index_partitions_ops+
        | PARAMETERS LEFT_PAREN odci_parameters RIGHT_PAREN
        | COALESCE
        | UPDATE BLOCK REFERENCES
        | UNUSABLE
    )
    ;

modify_index_partitions_ops
    : deallocate_unused_clause
    | allocate_extent_clause
    | physical_attributes_clause
    | logging_clause
    | key_compression
    | shrink_clause
    ;

rename_index_partition
    : RENAME (PARTITION partition_name | SUBPARTITION subpartition_name) TO new_partition_name
    ;

drop_index_partition
    : DROP PARTITION partition_name
    ;

split_index_partition
    : SPLIT PARTITION partition_name_old AT LEFT_PAREN literal (COMMA literal)* RIGHT_PAREN
        (INTO LEFT_PAREN index_partition_description COMMA index_partition_description RIGHT_PAREN)? parallel_clause?
    ;

index_partition_description
    : PARTITION (
        partition_name (
            segment_attributes_clause (key_compression segment_attributes_clause?)*
            | (key_compression segment_attributes_clause?)+
            | PARAMETERS LEFT_PAREN odci_parameters RIGHT_PAREN
        ) UNUSABLE?
    )?
    ;

modify_index_subpartition
    : MODIFY SUBPARTITION subpartition_name (UNUSABLE | modify_index_partitions_ops)
    ;

partition_name_old
    : partition_name
    ;

new_partition_name
    : partition_name
    ;

new_index_name
    : index_name
    ;

alter_inmemory_join_group
    : ALTER INMEMORY JOIN GROUP (schema_name PERIOD)? jg=id_expression (ADD | REMOVE)
        LEFT_PAREN (schema_name PERIOD)? t=id_expression LEFT_PAREN c=id_expression RIGHT_PAREN RIGHT_PAREN
    ;
