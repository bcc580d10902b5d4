// Columns, LOB storage and constraints.
parser grammar columns;

column_clauses
    : add_modify_drop_column_clauses
    | rename_column_clause
    | modify_collection_retrieval
    | modify_lob_storage_clause
    ;

modify_collection_retrieval
    : MODIFY NESTED TABLE collection_item RETURN AS (LOCATOR | VALUE)
    ;

collection_item
    : id_expression (PERIOD id_expression)*
    ;

rename_column_clause
    : RENAME COLUMN old_column_name TO new_column_name
    ;

old_column_name
    : column_name
    ;

new_column_name
    : column_name
    ;

add_modify_drop_column_clauses
    : (constraint_clauses | add_column_clause | modify_column_clauses | drop_column_clause)+
    ;

drop_column_clause
    : SET UNUSED (COLUMN column_name | LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN)
        (CASCADE CONSTRAINTS | INVALIDATE)*
    | DROP (COLUMN column_name | LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN) (CASCADE CONSTRAINTS | INVALIDATE)*
        (CHECKPOINT UNSIGNED_INTEGER)?
    | DROP (UNUSED COLUMNS | COLUMNS CONTINUE) CHECKPOINT UNSIGNED_INTEGER
    ;

modify_column_clauses
    : MODIFY (
        LEFT_PAREN modify_col_properties (COMMA modify_col_properties)* RIGHT_PAREN
        | LEFT_PAREN modify_col_visibility (COMMA modify_col_visibility)* RIGHT_PAREN
        | modify_col_properties
        | modify_col_visibility
        | modify_col_substitutable
    )
    ;

modify_col_properties
    : column_name datatype? (DEFAULT (ON NULL_)? expression)? (ENCRYPT encryption_spec | DECRYPT)? inline_constraint*
        lob_storage_clause? annotations_clause?
    ;

modify_col_visibility
    : column_name (VISIBLE | INVISIBLE)
    ;

modify_col_substitutable
    : COLUMN column_name NOT? SUBSTITUTABLE AT ALL LEVELS FORCE?
    ;

// A list can mix columns and constraints. A list of constraints only is a constraint clause.
add_column_clause
    : ADD (
        LEFT_PAREN (out_of_line_constraint | column_definition | virtual_column_definition | period_definition)
            (COMMA (out_of_line_constraint | column_definition | virtual_column_definition | period_definition))* RIGHT_PAREN
        | column_definition
        | virtual_column_definition
        | period_definition
    ) column_properties?
    ;

varray_col_properties
    : VARRAY varray_item (substitutable_column_clause? varray_storage_clause | substitutable_column_clause)
    ;

varray_storage_clause
    : STORE AS (BASICFILE | SECUREFILE)? LOB (lob_segname? LEFT_PAREN lob_storage_parameters RIGHT_PAREN | lob_segname)
    ;

lob_segname
    : regular_id
    ;

lob_item
    : id_expression (PERIOD id_expression)*
    ;

lob_storage_parameters
    : TABLESPACE tablespace_name=id_expression
    | lob_parameters storage_clause?
    | storage_clause
    ;

lob_storage_clause
    : LOB (
        LEFT_PAREN lob_item (COMMA lob_item)* RIGHT_PAREN STORE AS
            ((BASICFILE | SECUREFILE) | LEFT_PAREN lob_storage_parameters* RIGHT_PAREN)+
        | LEFT_PAREN lob_item RIGHT_PAREN STORE AS
            ((BASICFILE | SECUREFILE) | lob_segname | LEFT_PAREN lob_storage_parameters* RIGHT_PAREN)+
    )
    ;

modify_lob_storage_clause
    : MODIFY LOB LEFT_PAREN lob_item RIGHT_PAREN LEFT_PAREN modify_lob_parameters RIGHT_PAREN
    ;

modify_lob_parameters
    : (
        storage_clause
        | (FREEPOOLS | PCTVERSION) UNSIGNED_INTEGER
        | REBUILD FREEPOOLS
        | lob_retention_clause
        | lob_deduplicate_clause
        | lob_compression_clause
        | ENCRYPT encryption_spec
        | DECRYPT
        | CACHE
        | (CACHE | NOCACHE | CACHE READS) logging_clause?
        | allocate_extent_clause
        | shrink_clause
        | deallocate_unused_clause
    )+
    ;

lob_parameters
    : (
        (ENABLE | DISABLE) STORAGE IN ROW
        | CHUNK UNSIGNED_INTEGER
        | PCTVERSION UNSIGNED_INTEGER
        | FREEPOOLS UNSIGNED_INTEGER
        | lob_retention_clause
        | lob_deduplicate_clause
        | lob_compression_clause
        | ENCRYPT encryption_spec
        | DECRYPT
        | (CACHE | NOCACHE | CACHE READS) logging_clause?
    )+
    ;

lob_deduplicate_clause
    : DEDUPLICATE
    | KEEP_DUPLICATES
    ;

lob_compression_clause
    : NOCOMPRESS
    | COMPRESS (HIGH | MEDIUM | LOW)?
    ;

lob_retention_clause
    : RETENTION (MAX | MIN UNSIGNED_INTEGER | AUTO | NONE)?
    ;

encryption_spec
    : (USING CHAR_STRING)? (IDENTIFIED BY REGULAR_ID)? CHAR_STRING? (NO? SALT)?
    ;

tablespace
    : id_expression
    ;

varray_item
    : (id_expression PERIOD)? (id_expression PERIOD)? id_expression
    ;

column_properties
    : (
        object_type_col_properties
        | nested_table_col_properties
        | (varray_col_properties | lob_storage_clause)
            (LEFT_PAREN lob_partition_storage (COMMA lob_partition_storage)* RIGHT_PAREN)?
        | xmltype_column_properties
    )+
    ;

lob_partition_storage
    : LOB (
        LEFT_PAREN lob_item COMMA lob_item RIGHT_PAREN STORE AS
            ((BASICFILE | SECUREFILE) | LEFT_PAREN lob_storage_parameters RIGHT_PAREN)+
        | LEFT_PAREN lob_item RIGHT_PAREN STORE AS
            ((BASICFILE | SECUREFILE) | lob_segname | LEFT_PAREN lob_storage_parameters RIGHT_PAREN)+
    )
    ;

period_definition
    : {this.isVersion12()}? PERIOD_KEYWORD FOR column_name (LEFT_PAREN start_time_column COMMA end_time_column RIGHT_PAREN)?
    ;

start_time_column
    : column_name
    ;

end_time_column
    : column_name
    ;

column_definition
    : column_name ((datatype | type_name) (COLLATE column_collation_name)?)? SORT? (VISIBLE | INVISIBLE)?
        (DEFAULT (ON NULL_)? expression | identity_clause)? (ENCRYPT encryption_spec)?
        (inline_constraint+ | inline_ref_constraint)? annotations_clause?
    ;

column_collation_name
    : id_expression
    ;

identity_clause
    : GENERATED (ALWAYS | BY DEFAULT (ON NULL_)?)? AS IDENTITY identity_options_parentheses?
    ;

identity_options_parentheses
    : identity_options+
    | LEFT_PAREN identity_options+ RIGHT_PAREN
    ;

identity_options
    : START WITH (numeric | LIMIT VALUE)
    | INCREMENT BY numeric
    | MAXVALUE numeric
    | NOMAXVALUE
    | MINVALUE numeric
    | NOMINVALUE
    | CYCLE
    | NOCYCLE
    | CACHE numeric
    | NOCACHE
    | ORDER
    | NOORDER
    | SCALE (EXTEND | NOEXTEND)
    | NOSCALE
    | KEEP
    | NOKEEP
    ;

virtual_column_definition
    : column_name (datatype (COLLATE column_collation_name)?)? (VISIBLE | INVISIBLE)? virtual_column_expression? VIRTUAL?
        evaluation_edition_clause? (UNUSABLE BEFORE (CURRENT EDITION | EDITION edition_name))?
        (UNUSABLE BEGINNING WITH ((CURRENT | NULL_) EDITION | EDITION edition_name))? inline_constraint*
        by_user_for_statistics_clause?
    ;

virtual_column_expression
    : autogenerated_sequence_definition
    | (GENERATED ALWAYS?)? AS LEFT_PAREN expression RIGHT_PAREN
    ;

autogenerated_sequence_definition
    : GENERATED (ALWAYS | BY DEFAULT (ON NULL_)?)? AS IDENTITY
        (LEFT_PAREN (sequence_start_clause | sequence_spec)* RIGHT_PAREN)?
    ;

by_user_for_statistics_clause
    : BY USER FOR STATISTICS
    ;

evaluation_edition_clause
    : EVALUATE USING ((CURRENT | NULL_) EDITION | EDITION edition_name)
    ;

nested_table_col_properties
    : NESTED TABLE (nested_item | COLUMN_VALUE) substitutable_column_clause? (LOCAL | GLOBAL)? STORE AS tableview_name
        (LEFT_PAREN (LEFT_PAREN object_properties RIGHT_PAREN | physical_properties | column_properties)+ RIGHT_PAREN)?
        (RETURN AS? (LOCATOR | VALUE))?
    ;

nested_item
    : id_expression (PERIOD id_expression)*
    ;

substitutable_column_clause
    : ELEMENT? IS OF TYPE? LEFT_PAREN type_name RIGHT_PAREN
    | NOT? SUBSTITUTABLE AT ALL LEVELS
    ;

partition_name
    : regular_id
    | DELIMITED_ID
    ;

supplemental_logging_props
    : SUPPLEMENTAL LOG (supplemental_log_grp_clause | supplemental_id_key_clause)
    ;

object_type_col_properties
    : COLUMN column=regular_id substitutable_column_clause
    ;

constraint_clauses
    : ADD LEFT_PAREN (out_of_line_constraint (COMMA out_of_line_constraint)* | out_of_line_ref_constraint) RIGHT_PAREN
    | ADD (out_of_line_constraint | out_of_line_ref_constraint)
    | MODIFY (CONSTRAINT constraint_name | PRIMARY KEY | UNIQUE LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN)
        constraint_state CASCADE?
    | RENAME CONSTRAINT old_constraint_name TO new_constraint_name
    | drop_constraint_clause+
    ;

old_constraint_name
    : constraint_name
    ;

new_constraint_name
    : constraint_name
    ;

drop_constraint_clause
    : DROP (PRIMARY KEY | UNIQUE LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN | CONSTRAINT constraint_name)
        CASCADE? ((DROP | KEEP) INDEX)? ONLINE?
    ;

check_constraint
    : CHECK LEFT_PAREN condition RIGHT_PAREN DISABLE?
    ;

// The first ON DELETE belongs to the reference.
foreign_key_clause
    : FOREIGN KEY paren_column_list references_clause on_delete_clause?
    ;

references_clause
    : REFERENCES tableview_name paren_column_list? (ON DELETE (CASCADE | SET NULL_))?
    ;

on_delete_clause
    : ON DELETE (CASCADE | SET NULL_)
    ;
