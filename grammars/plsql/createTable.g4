// CREATE TABLE.
parser grammar createTable;

create_table
    : CREATE ((GLOBAL | PRIVATE) TEMPORARY | SHARDED | DUPLICATED | IMMUTABLE? BLOCKCHAIN | IMMUTABLE)? TABLE
        (schema_name PERIOD)? table_name (IF NOT EXISTS)? (SHARING EQUALS_OP (METADATA | EXTENDED? DATA | NONE))?
        (relational_table | xmltype_table | object_table) memoptimize_read_write_clause? (PARENT tableview_name)?
        (USAGE QUEUE)?
    ;

xmltype_table
    : OF XMLTYPE (LEFT_PAREN object_properties RIGHT_PAREN)? (XMLTYPE xmltype_storage)? xmlschema_spec?
        xmltype_virtual_columns? (ON COMMIT (DELETE | PRESERVE) ROWS)? oid_clause? oid_index_clause? physical_properties?
        table_properties?
    ;

xmltype_virtual_columns
    : VIRTUAL COLUMNS LEFT_PAREN column_name AS
        LEFT_PAREN expression RIGHT_PAREN (COMMA column_name AS LEFT_PAREN expression RIGHT_PAREN)* RIGHT_PAREN
    ;

xmltype_column_properties
    : XMLTYPE COLUMN? column_name xmltype_storage? xmlschema_spec?
    ;

xmltype_storage
    : STORE AS (
        OBJECT RELATIONAL
        | (SECUREFILE | BASICFILE)? (CLOB | BINARY XML)
            (lob_segname (LEFT_PAREN lob_parameters RIGHT_PAREN)? | LEFT_PAREN lob_parameters RIGHT_PAREN)?
    )
    | STORE VARRAYS AS (LOBS | TABLES)
    ;

xmlschema_spec
    : (XMLSCHEMA DELIMITED_ID)? ELEMENT DELIMITED_ID (allow_or_disallow NONSCHEMA)? (allow_or_disallow ANYSCHEMA)?
    ;

object_table
    : OF (schema_name PERIOD)? object_type object_table_substitution?
        (LEFT_PAREN object_properties (COMMA object_properties)* RIGHT_PAREN)? (ON COMMIT (DELETE | PRESERVE) ROWS)?
        oid_clause? oid_index_clause? physical_properties? table_properties?
    ;

object_type
    : id_expression
    ;

oid_index_clause
    : OIDINDEX index_name? LEFT_PAREN (physical_attributes_clause | TABLESPACE tablespace)+ RIGHT_PAREN
    ;

oid_clause
    : OBJECT IDENTIFIER IS (SYSTEM GENERATED | PRIMARY KEY)
    ;

// A CHECK after a comma still belongs to the column before it.
object_properties
    : (column_name | attribute_name) (DEFAULT expression)?
        (inline_constraint (COMMA inline_constraint)* | inline_ref_constraint)?
    | out_of_line_constraint
    | out_of_line_ref_constraint
    | supplemental_logging_props
    ;

object_table_substitution
    : NOT? SUBSTITUTABLE AT ALL LEVELS
    ;

relational_table
    : (LEFT_PAREN relational_property (COMMA relational_property)* RIGHT_PAREN)? relational_table_properties?
    ;

relational_table_properties
    : relational_table_property+
    ;

// The last two both include physical properties, so those never reach table_properties from here.
relational_table_property
    : immutable_table_clauses
    | blockchain_table_clauses
    | DEFAULT COLLATION collation_name
    | ON COMMIT ((DROP | PRESERVE) DEFINITION | (DELETE | PRESERVE) ROWS)
    | physical_properties
    | table_properties
    ;

immutable_table_clauses
    : immutable_table_no_drop_clause
    | immutable_table_no_delete_clause
    ;

immutable_table_no_drop_clause
    : NO DROP (UNTIL numeric DAYS IDLE)?
    ;

immutable_table_no_delete_clause
    : NO DELETE (LOCKED? | UNTIL numeric DAYS AFTER INSERT LOCKED?)
    ;

blockchain_table_clauses
    : blockchain_drop_table_clause blockchain_row_retention_clause blockchain_hash_and_data_format_clause
    ;

blockchain_drop_table_clause
    : NO DROP (UNTIL numeric DAYS IDLE)?
    ;

blockchain_row_retention_clause
    : NO DELETE (LOCKED? | UNTIL numeric DAYS AFTER INSERT LOCKED?)
    ;

blockchain_hash_and_data_format_clause
    : HASHING USING SHA2_512_Q VERSION V1_Q
    ;

collation_name
    : identifier
    ;

table_properties
    : column_properties
    | read_only_clause
    | indexing_clause
    | table_partitioning_clauses
    | attribute_clustering_clause
    | (CACHE | NOCACHE)
    | result_cache_clause
    | parallel_clause
    | monitoring_nomonitoring
    | (ROWDEPENDENCIES | NOROWDEPENDENCIES)
    | enable_disable_clause
    | row_movement_clause
    | logical_replication_clause
    | flashback_archive_clause
    | physical_properties
    | ROW ARCHIVAL
    | AS select_only_statement
    | FOR EXCHANGE WITH TABLE (schema_name PERIOD)? table_name
    | annotations_clause
    ;

read_only_clause
    : READ (ONLY | WRITE)
    ;

indexing_clause
    : INDEXING (ON | OFF)
    ;

attribute_clustering_clause
    : CLUSTERING clustering_join? cluster_clause (yes_no? ON LOAD)? (yes_no? ON DATA MOVEMENT)? zonemap_clause?
    ;

clustering_join
    : (schema_name PERIOD)? table_name clustering_join_item (COMMA clustering_join_item)*
    ;

clustering_join_item
    : JOIN (schema_name PERIOD)? table_name ON LEFT_PAREN equijoin_condition RIGHT_PAREN
    ;

equijoin_condition
    : column_name EQUALS_OP column_name (AND column_name EQUALS_OP column_name)*
    ;

cluster_clause
    : BY (LINEAR | INTERLEAVED)? ORDER clustering_columns
    ;

clustering_columns
    : clustering_column_group
    | LEFT_PAREN clustering_column_group (COMMA clustering_column_group)* RIGHT_PAREN
    ;

clustering_column_group
    : LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
    ;

yes_no
    : YES
    | NO
    ;

zonemap_clause
    : WITH MATERIALIZED ZONEMAP (LEFT_PAREN zonemap_name RIGHT_PAREN)?
    | WITHOUT MATERIALIZED ZONEMAP
    ;

logical_replication_clause
    : DISABLE LOGICAL REPLICATION
    | ENABLE LOGICAL REPLICATION ((ALL | ALLOW NOVALIDATE) KEYS | NO? PARTIAL JSON)?
    ;

table_name
    : identifier
    ;

// CONSTRAINT can also be the name of a column, so constraints are tried first. A definition that fits a plain column isn't a
// virtual one.
relational_property
    : out_of_line_constraint
    | out_of_line_ref_constraint
    | column_definition
    | virtual_column_definition
    | period_definition
    | supplemental_logging_props
    ;
