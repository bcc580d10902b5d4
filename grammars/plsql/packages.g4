// Lockdown profiles, packages, procedures, rollback segments and PMEM file stores.
parser grammar packages;

alter_lockdown_profile
    : ALTER LOCKDOWN PROFILE id_expression (
        lockdown_feature
        | lockdown_options
        | lockdown_statements
    ) (USERS EQUALS_OP (ALL | COMMON | LOCAL))?
    ;

lockdown_feature
    : disable_enable FEATURE (
        EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN
        | ALL (EXCEPT EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN)?
    )
    ;

lockdown_options
    : disable_enable OPTION (
        EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN
        | ALL (EXCEPT EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN)?
    )
    ;

lockdown_statements
    : disable_enable STATEMENT (
        EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN
        | EQUALS_OP LEFT_PAREN CHAR_STRING RIGHT_PAREN statement_clauses
        | ALL (EXCEPT EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN)?
    )
    ;

statement_clauses
    : CLAUSE (
        EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN
        | EQUALS_OP LEFT_PAREN CHAR_STRING RIGHT_PAREN clause_options
        | ALL (EXCEPT EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN)?
    )
    ;

clause_options
    : OPTION (
        EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN
        | EQUALS_OP LEFT_PAREN CHAR_STRING RIGHT_PAREN option_values+
        | ALL (EXCEPT EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN)?
    )
    ;

option_values
    : VALUE EQUALS_OP LEFT_PAREN string_list RIGHT_PAREN
    | (MAXVALUE | MINVALUE) EQUALS_OP CHAR_STRING
    ;

string_list
    : CHAR_STRING (COMMA CHAR_STRING)*
    ;

disable_enable
    : (DISABLE | ENABLE)
    ;

drop_lockdown_profile
    : DROP LOCKDOWN PROFILE p=id_expression
    ;

drop_package
    : DROP PACKAGE BODY? (schema_object_name PERIOD)? package_name
    ;

alter_package
    : ALTER PACKAGE package_name COMPILE DEBUG? (PACKAGE | SPECIFICATION | BODY)? compiler_parameters_clause* (REUSE SETTINGS)?
    ;

create_package
    : CREATE (OR REPLACE)? (EDITIONABLE | NONEDITIONABLE)? PACKAGE (schema_object_name PERIOD)? package_name
        invoker_rights_clause? (IS | AS) package_obj_spec* END package_name?
    ;

// The members end as early as possible, as declarations do: `BEGIN total := 0; END` has no variable.
create_package_body
    : CREATE (OR REPLACE)? (EDITIONABLE | NONEDITIONABLE)? PACKAGE BODY (schema_object_name PERIOD)? package_name
        (IS | AS) package_obj_body*? (BEGIN seq_of_statements (EXCEPTION exception_handler+)?)? END package_name?
    ;

package_obj_spec
    : pragma_declaration
    | exception_declaration
    | procedure_spec
    | function_spec
    | variable_declaration
    | subtype_declaration
    | cursor_declaration
    | type_declaration
    ;

procedure_spec
    : PROCEDURE identifier (LEFT_PAREN parameter (COMMA parameter)* RIGHT_PAREN)?
        (accessible_by_clause | PARALLEL_ENABLE | DETERMINISTIC)* (AS call_spec)? SEMICOLON
    ;

function_spec
    : FUNCTION identifier (LEFT_PAREN parameter (COMMA parameter)* RIGHT_PAREN)? RETURN type_spec
        (DETERMINISTIC | PIPELINED | parallel_enable_clause | RESULT_CACHE | streaming_clause)* (AS call_spec)? SEMICOLON
    ;

// Unlike a specification, a body tries cursors and subtypes before variables: `CURSOR c;` declares a cursor here.
package_obj_body
    : pragma_declaration
    | exception_declaration
    | procedure_spec
    | function_spec
    | subtype_declaration
    | cursor_declaration
    | variable_declaration
    | type_declaration
    | procedure_body
    | function_body
    | selection_directive
    ;

alter_pmem_filestore
    : ALTER PMEM FILESTORE fsn=id_expression (
        RESIZE size_clause
        | autoextend_clause
        | MOUNT (MOUNTPOINT file_path)? (BACKINGFILE filename)? FORCE?
        | DISMOUNT
    )
    ;

drop_pmem_filestore
    : DROP PMEM FILESTORE fsn=id_expression ((FORCE? INCLUDING | EXCLUDING) CONTENTS)?
    ;

drop_procedure
    : DROP PROCEDURE procedure_name
    ;

alter_procedure
    : ALTER PROCEDURE procedure_name COMPILE DEBUG? compiler_parameters_clause* (REUSE SETTINGS)?
    ;

function_body
    : FUNCTION identifier (LEFT_PAREN parameter (COMMA parameter)* RIGHT_PAREN)? RETURN type_spec (
            PIPELINED
            | DETERMINISTIC
            | invoker_rights_clause
            | parallel_enable_clause
            | result_cache_clause
            | streaming_clause
        )* (
            (IS | AS) (DECLARE? seq_of_declare_specs?? body | call_spec)
            | (AGGREGATE | PIPELINED) USING implementation_type_name
        ) SEMICOLON
    ;

procedure_body
    : PROCEDURE identifier (LEFT_PAREN parameter (COMMA parameter)* RIGHT_PAREN)?
        (accessible_by_clause | PARALLEL_ENABLE | DETERMINISTIC)*
        (IS | AS) (DECLARE? seq_of_declare_specs?? body | call_spec | EXTERNAL) SEMICOLON
    ;

create_procedure_body
    : CREATE (OR REPLACE)? (EDITIONABLE | NONEDITIONABLE)? PROCEDURE procedure_name
        (LEFT_PAREN parameter (COMMA parameter)* RIGHT_PAREN)? invoker_rights_clause? (DETERMINISTIC | PARALLEL_ENABLE)*
        (IS | AS) (DECLARE? seq_of_declare_specs?? body | call_spec | EXTERNAL)
    ;

alter_resource_cost
    : ALTER RESOURCE COST
        ((CONNECT_TIME | CPU_PER_SESSION | LOGICAL_READS_PER_SESSION | PRIVATE_SGA) UNSIGNED_INTEGER)+
    ;

drop_outline
    : DROP OUTLINE o=id_expression
    ;

alter_rollback_segment
    : ALTER ROLLBACK SEGMENT rollback_segment_name (ONLINE | OFFLINE | storage_clause | SHRINK (TO size_clause)?)
    ;

drop_restore_point
    : DROP RESTORE POINT rp=id_expression (FOR PLUGGABLE DATABASE pdb=id_expression)?
    ;

drop_rollback_segment
    : DROP ROLLBACK SEGMENT rollback_segment_name
    ;

drop_role
    : DROP ROLE role_name
    ;

create_pmem_filestore
    : CREATE PMEM FILESTORE fsn=id_expression pmem_filestore_options+
    ;

pmem_filestore_options
    : MOUNTPOINT file_path
    | BACKINGFILE filename REUSE?
    | (BLOCKSIZE | SIZE) size_clause
    | autoextend_clause
    ;

file_path
    : CHAR_STRING
    ;

create_rollback_segment
    : CREATE PUBLIC? ROLLBACK SEGMENT rollback_segment_name (TABLESPACE tablespace | storage_clause)*
    ;
