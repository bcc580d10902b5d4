// Application roles, XML schema collections and assemblies.
parser grammar assemblies;

alter_application_role
    : ALTER APPLICATION ROLE appliction_role=id_ WITH
        (COMMA? NAME EQUAL new_application_role_name=id_)?
        (COMMA? PASSWORD EQUAL application_role_password=STRING)?
        (COMMA? DEFAULT_SCHEMA EQUAL app_role_default_schema=id_)?
    ;

alter_xml_schema_collection
    : ALTER XML SCHEMA COLLECTION (id_ DOT)? id_ ADD STRING
    ;

create_application_role
    : CREATE APPLICATION ROLE appliction_role=id_ WITH
        (COMMA? PASSWORD EQUAL application_role_password=STRING)?
        (COMMA? DEFAULT_SCHEMA EQUAL app_role_default_schema=id_)?
    ;

drop_aggregate
    : DROP AGGREGATE (IF EXISTS)? (schema_name=id_ DOT)? aggregate_name=id_
    ;

drop_application_role
    : DROP APPLICATION ROLE rolename=id_
    ;

alter_assembly
    : alter_assembly_start assembly_name=id_ alter_assembly_clause
    ;

alter_assembly_start
    : ALTER ASSEMBLY
    ;

// WITH belongs to the clause only if an option follows: `ALTER ASSEMBLY a WITH x AS (...) SELECT ...` is two statements.
alter_assembly_clause
    : alter_assembly_from_clause? alter_assembly_with_clause? alter_assembly_drop_clause? alter_assembly_add_clause?
    ;

alter_assembly_from_clause
    : alter_assembly_from_clause_start (client_assembly_specifier | alter_assembly_file_bits)
    ;

alter_assembly_from_clause_start
    : FROM
    ;

alter_assembly_drop_clause
    : alter_assembly_drop alter_assembly_drop_multiple_files
    ;

alter_assembly_drop_multiple_files
    : ALL
    | multiple_local_files
    ;

alter_assembly_drop
    : DROP
    ;

alter_assembly_add_clause
    : alter_asssembly_add_clause_start alter_assembly_client_file_clause
    ;

alter_asssembly_add_clause_start
    : ADD FILE FROM
    ;

alter_assembly_client_file_clause
    : alter_assembly_file_name (alter_assembly_as id_)?
    ;

alter_assembly_file_name
    : STRING
    ;

alter_assembly_file_bits
    : alter_assembly_as id_
    ;

alter_assembly_as
    : AS
    ;

alter_assembly_with_clause
    : alter_assembly_with assembly_option
    ;

alter_assembly_with
    : WITH
    ;

client_assembly_specifier
    : network_file_share
    | local_file
    | STRING
    ;

assembly_option
    : PERMISSION_SET EQUAL (SAFE | EXTERNAL_ACCESS | UNSAFE)
    | VISIBILITY EQUAL on_off
    | UNCHECKED DATA
    | assembly_option COMMA
    ;

network_file_share
    : network_file_start network_computer file_path
    ;

network_computer
    : computer_name=id_
    ;

network_file_start
    : DOUBLE_BACK_SLASH
    ;

// Any number of backslashes, then one name.
file_path
    : file_directory_path_separator file_path
    | id_
    ;

file_directory_path_separator
    : BACKSLASH
    ;

local_file
    : local_drive file_path
    ;

local_drive
    : DISK_DRIVE
    ;

multiple_local_files
    : multiple_local_file_start local_file SINGLE_QUOTE COMMA
    | local_file
    ;

multiple_local_file_start
    : SINGLE_QUOTE
    ;

create_assembly
    : CREATE ASSEMBLY assembly_name=id_
        (AUTHORIZATION owner_name=id_)?
        FROM
        (COMMA? (STRING | BINARY))+
        (WITH PERMISSION_SET EQUAL (SAFE | EXTERNAL_ACCESS | UNSAFE))?
    ;

drop_assembly
    : DROP ASSEMBLY (IF EXISTS)? (COMMA? assembly_name=id_)+ (WITH NO DEPENDENTS)?
    ;
