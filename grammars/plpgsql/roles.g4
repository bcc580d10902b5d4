// Roles, users and groups.
parser grammar roles;

createrolestmt
    : CREATE ROLE roleid with_? optrolelist
    ;

with_
    : WITH
    ;

optrolelist
    : createoptroleelem*
    ;

alteroptrolelist
    : alteroptroleelem*
    ;

alteroptroleelem
    : PASSWORD (sconst | NULL_P)
    | (ENCRYPTED | UNENCRYPTED) PASSWORD sconst
    | INHERIT
    | CONNECTION LIMIT signediconst
    | VALID UNTIL sconst
    | USER role_list
    | identifier
    ;

createoptroleelem
    : alteroptroleelem
    | SYSID iconst
    | ADMIN role_list
    | ROLE role_list
    | IN_P (GROUP_P | ROLE) role_list
    ;

createuserstmt
    : CREATE USER roleid with_? optrolelist
    ;

alterrolestmt
    : ALTER (USER | ROLE) rolespec with_? alteroptrolelist
    ;

in_database_
    : IN_P DATABASE name
    ;

alterrolesetstmt
    : ALTER (USER | ROLE) ALL? rolespec in_database_? setresetclause
    ;

droprolestmt
    : DROP (GROUP_P | USER | ROLE) (IF_P EXISTS)? role_list
    ;

creategroupstmt
    : CREATE GROUP_P roleid with_? optrolelist
    ;

altergroupstmt
    : ALTER GROUP_P rolespec add_drop USER role_list
    ;

add_drop
    : ADD_P
    | DROP
    ;
