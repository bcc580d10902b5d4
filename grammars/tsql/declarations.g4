// Local variables, table types, columns and their constraints, cursors and SET options.
parser grammar declarations;

execute_clause
    : EXECUTE AS clause=(CALLER | SELF | OWNER | STRING)
    ;

declare_local
    : LOCAL_ID AS? data_type (EQUAL expression)?
    ;

// The constraints before the first INDEX are part of the column list. Those after it are matched here.
table_type_definition
    : TABLE LR_BRACKET column_def_table_constraints (COMMA? table_type_indices)* RR_BRACKET
    ;

table_type_indices
    : ((PRIMARY KEY | INDEX id_) (CLUSTERED | NONCLUSTERED)? | UNIQUE) LR_BRACKET column_name_list_with_order RR_BRACKET
    | CHECK LR_BRACKET search_condition RR_BRACKET
    ;

xml_type_definition
    : XML LR_BRACKET (CONTENT | DOCUMENT)? xml_schema_collection RR_BRACKET
    ;

xml_schema_collection
    : ID DOT ID
    ;

column_def_table_constraints
    : column_def_table_constraint (COMMA? column_def_table_constraint)*
    ;

column_def_table_constraint
    : column_definition
    | materialized_column_definition
    | table_constraint
    ;

column_definition
    : id_ (data_type | AS expression PERSISTED?) column_definition_element* column_index?
    ;

column_definition_element
    : FILESTREAM
    | COLLATE collation_name=id_
    | SPARSE
    | MASKED WITH LR_BRACKET FUNCTION EQUAL mask_function=STRING RR_BRACKET
    | (CONSTRAINT constraint=id_)? DEFAULT constant_expr=expression
    | IDENTITY (LR_BRACKET seed=DECIMAL COMMA increment=DECIMAL RR_BRACKET)?
    | NOT FOR REPLICATION
    | GENERATED ALWAYS AS (ROW | SEQUENCE_NUMBER | TRANSACTION_ID) (END | START) HIDDEN_KEYWORD?
    | ROWGUIDCOL
    | ENCRYPTED WITH LR_BRACKET COLUMN_ENCRYPTION_KEY EQUAL key_name=STRING COMMA ENCRYPTION_TYPE EQUAL
        (DETERMINISTIC | RANDOMIZED) COMMA ALGORITHM EQUAL algo=STRING RR_BRACKET
    | column_constraint
    ;

column_modifier
    : id_ (ADD | DROP)
        (
            ROWGUIDCOL
            | PERSISTED
            | NOT FOR REPLICATION
            | SPARSE
            | HIDDEN_KEYWORD
            | MASKED (WITH (FUNCTION EQUAL STRING | LR_BRACKET FUNCTION EQUAL STRING RR_BRACKET))?
        )
    ;

materialized_column_definition
    : id_ (AS | COMPUTE) expression (MATERIALIZED | NOT MATERIALIZED)?
    ;

column_constraint
    : (CONSTRAINT constraint=id_)?
        (
            null_notnull
            | (PRIMARY KEY | UNIQUE) clustered? primary_key_options
            | (FOREIGN KEY)? foreign_key_options
            | check_constraint
        )
    ;

column_index
    : INDEX index_name=id_ clustered? create_table_index_options? on_partition_or_filegroup?
        (FILESTREAM_ON (filestream_filegroup_or_partition_schema_name=id_ | NULL_DOUBLE_QUOTE))?
    ;

on_partition_or_filegroup
    : ON (partition_scheme_name=id_ LR_BRACKET partition_column_name=id_ RR_BRACKET | filegroup=id_ | DEFAULT_DOUBLE_QUOTE)
    ;

table_constraint
    : (CONSTRAINT constraint=id_)?
        (
            (PRIMARY KEY | UNIQUE) clustered? LR_BRACKET column_name_list_with_order RR_BRACKET primary_key_options
            | FOREIGN KEY LR_BRACKET fk=column_name_list RR_BRACKET foreign_key_options
            | CONNECTION LR_BRACKET connection_node (COMMA connection_node)* RR_BRACKET
            | DEFAULT constant_expr=expression FOR column=id_ (WITH VALUES)?
            | check_constraint
        )
    ;

connection_node
    : from_node_table=id_ TO to_node_table=id_
    ;

// Can be empty.
primary_key_options
    : (WITH FILLFACTOR EQUAL DECIMAL)? alter_table_index_options? on_partition_or_filegroup?
    ;

foreign_key_options
    : REFERENCES table_name LR_BRACKET pk=column_name_list RR_BRACKET (on_delete | on_update)* (NOT FOR REPLICATION)?
    ;

check_constraint
    : CHECK (NOT FOR REPLICATION)? LR_BRACKET search_condition RR_BRACKET
    ;

on_delete
    : ON DELETE (NO ACTION | CASCADE | SET NULL_ | SET DEFAULT)
    ;

on_update
    : ON UPDATE (NO ACTION | CASCADE | SET NULL_ | SET DEFAULT)
    ;

alter_table_index_options
    : WITH LR_BRACKET alter_table_index_option (COMMA alter_table_index_option)* RR_BRACKET
    ;

alter_table_index_option
    : PAD_INDEX EQUAL on_off
    | FILLFACTOR EQUAL DECIMAL
    | IGNORE_DUP_KEY EQUAL on_off
    | STATISTICS_NORECOMPUTE EQUAL on_off
    | ALLOW_ROW_LOCKS EQUAL on_off
    | ALLOW_PAGE_LOCKS EQUAL on_off
    | OPTIMIZE_FOR_SEQUENTIAL_KEY EQUAL on_off
    | SORT_IN_TEMPDB EQUAL on_off
    | MAXDOP EQUAL max_degree_of_parallelism=DECIMAL
    | DATA_COMPRESSION EQUAL (COLUMNSTORE | COLUMNSTORE_ARCHIVE | NONE | PAGE | ROW) on_partitions?
    | XML_COMPRESSION EQUAL on_off on_partitions?
    | DISTRIBUTION EQUAL HASH LR_BRACKET id_ RR_BRACKET
    | CLUSTERED INDEX LR_BRACKET id_ (ASC | DESC)? (COMMA id_ (ASC | DESC)?)* RR_BRACKET
    | ONLINE EQUAL (ON (LR_BRACKET low_priority_lock_wait RR_BRACKET)? | OFF)
    | RESUMABLE EQUAL on_off
    | MAX_DURATION EQUAL times=DECIMAL MINUTES?
    ;

// Options come after CURSOR or, in the ISO form, before it.
declare_cursor
    : DECLARE cursor_name (
            CURSOR (declare_set_cursor_common (FOR UPDATE (OF column_name_list)?)?)?
            | (INSENSITIVE | SEMI_SENSITIVE)? SCROLL? CURSOR FOR select_statement_standalone
                (FOR (READ ONLY | UPDATE | OF column_name_list))?
        ) SEMI?
    ;

declare_set_cursor_common
    : declare_set_cursor_common_partial* FOR select_statement_standalone
    ;

declare_set_cursor_common_partial
    : (GLOBAL | LOCAL)
    | (FORWARD_ONLY | SCROLL)
    | (DYNAMIC | FAST_FORWARD | KEYSET | STATIC)
    | (OPTIMISTIC | READ_ONLY | SCROLL_LOCKS)
    | TYPE_WARNING
    ;

fetch_cursor
    : FETCH
        ((NEXT | PRIOR | FIRST | LAST | (ABSOLUTE | RELATIVE) expression)? FROM)?
        GLOBAL? cursor_name
        (INTO LOCAL_ID (COMMA LOCAL_ID)*)? SEMI?
    ;

set_special
    : SET id_ (id_ | constant_LOCAL_ID | on_off) SEMI?
    | SET STATISTICS (IO | PROFILE | TIME | XML) on_off SEMI?
    | SET ROWCOUNT (LOCAL_ID | DECIMAL) SEMI?
    | SET TEXTSIZE DECIMAL SEMI?
    | SET TRANSACTION ISOLATION LEVEL (READ UNCOMMITTED | READ COMMITTED | REPEATABLE READ | SNAPSHOT | SERIALIZABLE | DECIMAL)
        SEMI?
    | SET IDENTITY_INSERT table_name on_off SEMI?
    | SET special_list (COMMA special_list)* on_off
    | SET modify_method
    ;

special_list
    : ANSI_DEFAULTS
    | ANSI_NULLS
    | ANSI_NULL_DFLT_OFF
    | ANSI_NULL_DFLT_ON
    | ANSI_PADDING
    | ANSI_WARNINGS
    | ARITHABORT
    | ARITHIGNORE
    | CONCAT_NULL_YIELDS_NULL
    | CURSOR_CLOSE_ON_COMMIT
    | FMTONLY
    | FORCEPLAN
    | IMPLICIT_TRANSACTIONS
    | NOCOUNT
    | NOEXEC
    | NUMERIC_ROUNDABORT
    | PARSEONLY
    | QUOTED_IDENTIFIER
    | REMOTE_PROC_TRANSACTIONS
    | SHOWPLAN_ALL
    | SHOWPLAN_TEXT
    | SHOWPLAN_XML
    | XACT_ABORT
    ;

constant_LOCAL_ID
    : constant
    | LOCAL_ID
    ;
