// Procedures, triggers and functions.
parser grammar modules;

// The body includes every statement up to the next GO or the next definition of a module. Either parenthesis of the
// parameter list can be missing.
create_or_alter_procedure
    : (CREATE (OR ALTER)? | ALTER) proc=(PROC | PROCEDURE) procName=func_proc_name_schema
        (SEMI DECIMAL)?
        (LR_BRACKET? procedure_param (COMMA procedure_param)* RR_BRACKET?)?
        (WITH procedure_option (COMMA procedure_option)*)?
        (FOR REPLICATION)?
        AS (as_external_name | sql_clauses*)
    ;

as_external_name
    : EXTERNAL NAME assembly_name=id_ DOT class_name=id_ DOT method_name=id_
    ;

create_or_alter_trigger
    : create_or_alter_dml_trigger
    | create_or_alter_ddl_trigger
    ;

create_or_alter_dml_trigger
    : (CREATE (OR ALTER)? | ALTER) TRIGGER simple_name ON table_name
        (WITH dml_trigger_option (COMMA dml_trigger_option)*)?
        (FOR | AFTER | INSTEAD OF) dml_trigger_operation (COMMA dml_trigger_operation)*
        (WITH APPEND)?
        (NOT FOR REPLICATION)?
        AS sql_clauses+
    ;

dml_trigger_option
    : ENCRYPTION
    | execute_clause
    ;

dml_trigger_operation
    : INSERT
    | UPDATE
    | DELETE
    ;

create_or_alter_ddl_trigger
    : (CREATE (OR ALTER)? | ALTER) TRIGGER simple_name ON (ALL SERVER | DATABASE)
        (WITH dml_trigger_option (COMMA dml_trigger_option)*)?
        (FOR | AFTER) ddl_trigger_operation (COMMA ddl_trigger_operation)* AS sql_clauses+
    ;

// An event or a group of events: CREATE_TABLE, DDL_TABLE_EVENTS, LOGON.
ddl_trigger_operation
    : simple_id
    ;

create_or_alter_function
    : (CREATE (OR ALTER)? | ALTER) FUNCTION funcName=func_proc_name_schema
        (LR_BRACKET procedure_param (COMMA procedure_param)* RR_BRACKET | LR_BRACKET RR_BRACKET)
        (func_body_returns_select | func_body_returns_table | func_body_returns_scalar) SEMI?
    ;

func_body_returns_select
    : RETURNS TABLE
        (WITH function_option (COMMA function_option)*)?
        AS? (as_external_name | RETURN (LR_BRACKET select_statement_standalone RR_BRACKET | select_statement_standalone))
    ;

func_body_returns_table
    : RETURNS LOCAL_ID table_type_definition
        (WITH function_option (COMMA function_option)*)?
        AS? (as_external_name | BEGIN sql_clauses* RETURN SEMI? END SEMI?)
    ;

func_body_returns_scalar
    : RETURNS data_type
        (WITH function_option (COMMA function_option)*)?
        AS? (as_external_name | BEGIN (ATOMIC atomic_block_options?)? sql_clauses* RETURN ret=expression SEMI? END)
    ;

procedure_param_default_value
    : NULL_
    | DEFAULT
    | constant
    | LOCAL_ID
    ;

procedure_param
    : LOCAL_ID AS? (type_schema=id_ DOT)? data_type VARYING?
        (EQUAL default_val=procedure_param_default_value)?
        (OUT | OUTPUT | READONLY)?
    ;

procedure_option
    : ENCRYPTION
    | RECOMPILE
    | NATIVE_COMPILATION
    | SCHEMABINDING
    | execute_clause
    ;

function_option
    : ENCRYPTION
    | SCHEMABINDING
    | RETURNS NULL_ ON NULL_ INPUT
    | CALLED ON NULL_ INPUT
    | INLINE EQUAL on_off
    | NATIVE_COMPILATION
    | execute_clause
    ;
