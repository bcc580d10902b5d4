// DROP of indexes, modules, statistics, tables and types, CREATE TYPE, and pass-through row sets.
parser grammar dropsOfTables;

drop_index
    : DROP INDEX
        (IF EXISTS)?
        (
            drop_relational_or_xml_or_spatial_index (COMMA drop_relational_or_xml_or_spatial_index)*
            | drop_backward_compatible_index (COMMA drop_backward_compatible_index)*
        ) SEMI?
    ;

drop_relational_or_xml_or_spatial_index
    : index_name=id_ ON full_table_name
    ;

drop_backward_compatible_index
    : (owner_name=id_ DOT)? table_or_view_name=id_ DOT index_name=id_
    ;

drop_procedure
    : DROP proc=(PROC | PROCEDURE) (IF EXISTS)? func_proc_name_schema (COMMA func_proc_name_schema)* SEMI?
    ;

drop_trigger
    : drop_dml_trigger
    | drop_ddl_trigger
    ;

drop_dml_trigger
    : DROP TRIGGER (IF EXISTS)? simple_name (COMMA simple_name)* SEMI?
    ;

drop_ddl_trigger
    : DROP TRIGGER (IF EXISTS)? simple_name (COMMA simple_name)* ON (DATABASE | ALL SERVER) SEMI?
    ;

drop_function
    : DROP FUNCTION (IF EXISTS)? func_proc_name_schema (COMMA func_proc_name_schema)* SEMI?
    ;

// Without a semicolon, a single name matches drop_statistics_name_azure_dw_and_pdw.
drop_statistics
    : DROP STATISTICS (COMMA? (table_name DOT)? name=id_)+ SEMI
    ;

drop_table
    : DROP TABLE (IF EXISTS)? table_name (COMMA table_name)* SEMI?
    ;

drop_view
    : DROP VIEW (IF EXISTS)? simple_name (COMMA simple_name)* SEMI?
    ;

create_type
    : CREATE TYPE name=simple_name
        (FROM data_type null_notnull?)?
        (AS TABLE LR_BRACKET column_def_table_constraints RR_BRACKET)?
    ;

drop_type
    : DROP TYPE (IF EXISTS)? name=simple_name
    ;

// OPENQUERY and OPENDATASOURCE as the target of a statement. A FROM clause accepts neither.
rowset_function_limited
    : openquery
    | opendatasource
    ;

openquery
    : OPENQUERY LR_BRACKET linked_server=id_ COMMA query=STRING RR_BRACKET
    ;

opendatasource
    : OPENDATASOURCE LR_BRACKET provider=STRING COMMA init=STRING RR_BRACKET DOT database=id_? DOT scheme=id_? DOT table=id_
    ;
