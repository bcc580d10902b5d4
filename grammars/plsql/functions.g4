// Functions, and ALTER of flashback archives, hierarchies, Java objects and outlines.
parser grammar functions;

drop_function
    : DROP FUNCTION function_name
    ;

alter_flashback_archive
    : ALTER FLASHBACK ARCHIVE fa=id_expression (
        SET DEFAULT
        | (ADD | MODIFY) TABLESPACE ts=id_expression flashback_archive_quota?
        | REMOVE TABLESPACE rts=id_expression
        | MODIFY flashback_archive_retention
        | PURGE (ALL | BEFORE (SCN expression | TIMESTAMP expression))
        | NO? OPTIMIZE DATA
    )
    ;

alter_hierarchy
    : ALTER HIERARCHY (schema_name PERIOD)? hn=id_expression (RENAME TO nhn=id_expression | COMPILE)
    ;

alter_function
    : ALTER FUNCTION function_name (
        EDITIONABLE
        | NONEDITIONABLE
        | COMPILE DEBUG? compiler_parameters_clause* (REUSE SETTINGS)?
    )
    ;

alter_java
    : ALTER JAVA (SOURCE | CLASS) (schema_name PERIOD)? id_expression
        (RESOLVER LEFT_PAREN (LEFT_PAREN match_string COMMA? (schema_name | MINUS_SIGN) RIGHT_PAREN)+ RIGHT_PAREN)?
        (COMPILE | RESOLVE | invoker_rights_clause)
    ;

match_string
    : DELIMITED_ID
    | ASTERISK
    ;

create_function_body
    : CREATE (OR REPLACE)? (EDITIONABLE | NONEDITIONABLE)? FUNCTION function_name
        (LEFT_PAREN parameter (COMMA parameter)* RIGHT_PAREN)? RETURN type_spec
        (SHARING EQUALS_OP (METADATA | NONE))? (
            invoker_rights_clause
            | accessible_by_clause
            | default_collation_clause
            | parallel_enable_clause
            | result_cache_clause
            | PIPELINED
            | DETERMINISTIC
        )* (
            (IS | AS) (DECLARE? seq_of_declare_specs?? body | call_spec)
            | aggregate_clause
            | pipelined_using_clause
            | sql_macro_body
        )
    ;

sql_macro_body
    : SQL_MACRO IS BEGIN RETURN quoted_string SEMICOLON END
    ;

parallel_enable_clause
    : PARALLEL_ENABLE partition_by_clause?
    ;

partition_by_clause
    : LEFT_PAREN PARTITION expression BY (ANY | (HASH | LIST | RANGE) paren_column_list) streaming_clause? RIGHT_PAREN
    ;

result_cache_clause
    : RESULT_CACHE relies_on_part? (LEFT_PAREN MODE (DEFAULT | FORCE) RIGHT_PAREN)?
    ;

accessible_by_clause
    : ACCESSIBLE BY LEFT_PAREN accessor (COMMA accessor)* RIGHT_PAREN
    ;

default_collation_clause
    : DEFAULT COLLATION USING_NLS_COMP
    ;

aggregate_clause
    : AGGREGATE USING implementation_type_name
    ;

pipelined_using_clause
    : PIPELINED ((ROW | TABLE) POLYMORPHIC)? USING implementation_type_name
    ;

accessor
    : unitKind=(FUNCTION | PACKAGE | PROCEDURE | TRIGGER | TYPE) function_name
    ;

relies_on_part
    : RELIES_ON LEFT_PAREN tableview_name (COMMA tableview_name)* RIGHT_PAREN
    ;

streaming_clause
    : (CLUSTER | ORDER) expression BY paren_column_list
    ;

alter_outline
    : ALTER OUTLINE (PUBLIC | PRIVATE)? o=id_expression outline_options+
    ;

outline_options
    : REBUILD
    | RENAME TO non=id_expression
    | CHANGE CATEGORY TO ncn=id_expression
    | ENABLE
    | DISABLE
    ;
