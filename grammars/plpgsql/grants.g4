// GRANT, REVOKE and default privileges.
parser grammar grants;

grantstmt
    : GRANT privileges ON privilege_target TO grantee_list grant_grant_option_?
    ;

revokestmt
    : REVOKE privileges ON privilege_target FROM grantee_list drop_behavior_?
    | REVOKE GRANT OPTION FOR privileges ON privilege_target FROM grantee_list drop_behavior_?
    ;

privileges
    : privilege_list
    | ALL
    | ALL PRIVILEGES
    | ALL OPEN_PAREN columnlist CLOSE_PAREN
    | ALL PRIVILEGES OPEN_PAREN columnlist CLOSE_PAREN
    ;

privilege_list
    : privilege (COMMA privilege)*
    ;

privilege
    : SELECT column_list_?
    | REFERENCES column_list_?
    | CREATE column_list_?
    | colid column_list_?
    ;

privilege_target
    : qualified_name_list
    | TABLE qualified_name_list
    | SEQUENCE qualified_name_list
    | FOREIGN DATA_P WRAPPER name_list
    | FOREIGN SERVER name_list
    | FUNCTION function_with_argtypes_list
    | PROCEDURE function_with_argtypes_list
    | ROUTINE function_with_argtypes_list
    | DATABASE name_list
    | DOMAIN_P any_name_list_
    | LANGUAGE name_list
    | LARGE_P OBJECT_P numericonly_list
    | SCHEMA name_list
    | TABLESPACE name_list
    | TYPE_P any_name_list_
    | ALL TABLES IN_P SCHEMA name_list
    | ALL SEQUENCES IN_P SCHEMA name_list
    | ALL FUNCTIONS IN_P SCHEMA name_list
    | ALL PROCEDURES IN_P SCHEMA name_list
    | ALL ROUTINES IN_P SCHEMA name_list
    ;

grantee_list
    : grantee (COMMA grantee)*
    ;

grantee
    : rolespec
    | GROUP_P rolespec
    ;

grant_grant_option_
    : WITH GRANT OPTION
    ;

grantrolestmt
    : GRANT privilege_list TO role_list grant_admin_option_? granted_by_?
    ;

revokerolestmt
    : REVOKE privilege_list FROM role_list granted_by_? drop_behavior_?
    | REVOKE ADMIN OPTION FOR privilege_list FROM role_list granted_by_? drop_behavior_?
    ;

grant_admin_option_
    : WITH ADMIN OPTION
    ;

granted_by_
    : GRANTED BY rolespec
    ;

alterdefaultprivilegesstmt
    : ALTER DEFAULT PRIVILEGES defacloptionlist defaclaction
    ;

defacloptionlist
    : defacloption*
    ;

defacloption
    : IN_P SCHEMA name_list
    | FOR ROLE role_list
    | FOR USER role_list
    ;

defaclaction
    : GRANT privileges ON defacl_privilege_target TO grantee_list grant_grant_option_?
    | REVOKE privileges ON defacl_privilege_target FROM grantee_list drop_behavior_?
    | REVOKE GRANT OPTION FOR privileges ON defacl_privilege_target FROM grantee_list drop_behavior_?
    ;

defacl_privilege_target
    : FUNCTIONS
    | SEQUENCES
    | TABLES
    | TYPES_P
    | ROUTINES
    | SCHEMAS
    ;
