// How tables are partitioned.
parser grammar partitions;

table_partitioning_clauses
    : range_partitions
    | list_partitions
    | hash_partitions
    | composite_range_partitions
    | composite_list_partitions
    | composite_hash_partitions
    | reference_partitioning
    | system_partitioning
    ;

range_partitions
    : PARTITION BY RANGE LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
        (INTERVAL LEFT_PAREN expression RIGHT_PAREN (STORE IN LEFT_PAREN tablespace (COMMA tablespace)* RIGHT_PAREN)?)?
        LEFT_PAREN PARTITION partition_name? range_values_clause table_partition_description
        (COMMA PARTITION partition_name? range_values_clause table_partition_description)* RIGHT_PAREN
    ;

list_partitions
    : PARTITION BY LIST LEFT_PAREN column_name RIGHT_PAREN
        (AUTOMATIC (STORE IN LEFT_PAREN tablespace (COMMA tablespace)* RIGHT_PAREN)?)? (
        LEFT_PAREN PARTITION partition_name? list_values_clause table_partition_description
            (COMMA PARTITION partition_name? list_values_clause table_partition_description)* RIGHT_PAREN
    )?
    ;

hash_partitions
    : PARTITION BY HASH LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
        (individual_hash_partitions | hash_partitions_by_quantity)
    ;

individual_hash_partitions
    : LEFT_PAREN PARTITION partition_name?
        partitioning_storage_clause? (COMMA PARTITION partition_name? partitioning_storage_clause?)* RIGHT_PAREN
    ;

hash_partitions_by_quantity
    : PARTITIONS hash_partition_quantity (STORE IN LEFT_PAREN tablespace (COMMA tablespace)* RIGHT_PAREN)?
        (table_compression | key_compression)? (OVERFLOW_ STORE IN LEFT_PAREN tablespace (COMMA tablespace)* RIGHT_PAREN)?
    ;

hash_partition_quantity
    : UNSIGNED_INTEGER
    ;

composite_range_partitions
    : PARTITION BY RANGE LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
        (INTERVAL LEFT_PAREN expression RIGHT_PAREN (STORE IN LEFT_PAREN tablespace (COMMA tablespace)* RIGHT_PAREN)?)?
        (subpartition_by_range | subpartition_by_list | subpartition_by_hash)
        LEFT_PAREN range_partition_desc (COMMA range_partition_desc)* RIGHT_PAREN
    ;

composite_list_partitions
    : PARTITION BY LIST LEFT_PAREN column_name RIGHT_PAREN
        (subpartition_by_range | subpartition_by_list | subpartition_by_hash)
        LEFT_PAREN list_partition_desc (COMMA list_partition_desc)* RIGHT_PAREN
    ;

composite_hash_partitions
    : PARTITION BY HASH LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
        (subpartition_by_range | subpartition_by_list | subpartition_by_hash)
        (individual_hash_partitions | hash_partitions_by_quantity)
    ;

reference_partitioning
    : PARTITION BY REFERENCE LEFT_PAREN constraint_name RIGHT_PAREN
        (LEFT_PAREN reference_partition_desc (COMMA reference_partition_desc)* RIGHT_PAREN)?
    ;

reference_partition_desc
    : PARTITION partition_name? table_partition_description
    ;

system_partitioning
    : PARTITION BY SYSTEM (PARTITIONS UNSIGNED_INTEGER | reference_partition_desc (COMMA reference_partition_desc)*)?
    ;

range_partition_desc
    : PARTITION partition_name? range_values_clause? table_partition_description (
        LEFT_PAREN (
            range_subpartition_desc (COMMA range_subpartition_desc)*
            | list_subpartition_desc (COMMA list_subpartition_desc)*
            | individual_hash_subparts (COMMA individual_hash_subparts)*
        ) RIGHT_PAREN
        | hash_subparts_by_quantity
    )?
    ;

list_partition_desc
    : PARTITION partition_name? list_values_clause? table_partition_description (
        LEFT_PAREN (
            range_subpartition_desc (COMMA range_subpartition_desc)*
            | list_subpartition_desc (COMMA list_subpartition_desc)*
            | individual_hash_subparts (COMMA individual_hash_subparts)*
        ) RIGHT_PAREN
        | hash_subparts_by_quantity
    )?
    ;

subpartition_template
    : SUBPARTITION TEMPLATE (
        LEFT_PAREN (
            range_subpartition_desc (COMMA range_subpartition_desc)*
            | list_subpartition_desc (COMMA list_subpartition_desc)*
            | individual_hash_subparts (COMMA individual_hash_subparts)*
        ) RIGHT_PAREN
        | hash_subpartition_quantity
    )
    ;

hash_subpartition_quantity
    : UNSIGNED_INTEGER
    ;

subpartition_by_range
    : SUBPARTITION BY RANGE LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN subpartition_template?
    ;

subpartition_by_list
    : SUBPARTITION BY LIST LEFT_PAREN column_name RIGHT_PAREN subpartition_template?
    ;

subpartition_by_hash
    : SUBPARTITION BY HASH LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN (
        SUBPARTITIONS UNSIGNED_INTEGER (STORE IN LEFT_PAREN tablespace (COMMA tablespace)* RIGHT_PAREN)?
        | subpartition_template
    )?
    ;

subpartition_name
    : id_expression
    ;

range_subpartition_desc
    : SUBPARTITION subpartition_name? range_values_clause partitioning_storage_clause?
    ;

list_subpartition_desc
    : SUBPARTITION subpartition_name? list_values_clause partitioning_storage_clause?
    ;

individual_hash_subparts
    : SUBPARTITION subpartition_name? partitioning_storage_clause?
    ;

hash_subparts_by_quantity
    : SUBPARTITIONS UNSIGNED_INTEGER (STORE IN LEFT_PAREN tablespace (COMMA tablespace)* RIGHT_PAREN)?
    ;

range_values_clause
    : VALUES LESS THAN LEFT_PAREN range_values_list RIGHT_PAREN
    ;

range_values_list
    : literal (COMMA literal)*
    | TIMESTAMP literal (COMMA TIMESTAMP literal)*
    ;

list_values_clause
    : VALUES LEFT_PAREN (literal (COMMA literal)* | TIMESTAMP literal (COMMA TIMESTAMP literal)* | DEFAULT) RIGHT_PAREN
    ;

table_partition_description
    : (EXTERNAL | INTERNAL)? deferred_segment_creation? read_only_clause? indexing_clause? segment_attributes_clause?
        (table_compression | key_compression)? inmemory_table_clause? ilm_clause? (OVERFLOW_ segment_attributes_clause?)?
        (lob_storage_clause | varray_col_properties | nested_table_col_properties)*
    ;

partitioning_storage_clause
    : (
        TABLESPACE tablespace
        | OVERFLOW_ (TABLESPACE tablespace)?
        | table_compression
        | key_compression
        | inmemory_table_clause
        | lob_partitioning_storage
        | VARRAY varray_item STORE AS (BASICFILE | SECUREFILE)? LOB lob_segname
    )+
    ;

lob_partitioning_storage
    : LOB LEFT_PAREN lob_item RIGHT_PAREN STORE AS (BASICFILE | SECUREFILE)?
        (lob_segname (LEFT_PAREN TABLESPACE tablespace RIGHT_PAREN)? | LEFT_PAREN TABLESPACE tablespace RIGHT_PAREN)
    ;

size_clause
    : UNSIGNED_INTEGER (K_LETTER | M_LETTER | G_LETTER | T_LETTER | P_LETTER | E_LETTER)?
    ;
