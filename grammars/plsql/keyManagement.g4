// ADMINISTER KEY MANAGEMENT.
parser grammar keyManagement;

administer_key_management
    : ADMINISTER KEY MANAGEMENT (
        keystore_management_clauses
        | key_management_clauses
        | secret_management_clauses
        | zero_downtime_software_patching_clauses
    )
    ;

keystore_management_clauses
    : create_keystore
    | open_keystore
    | close_keystore
    | backup_keystore
    | alter_keystore_password
    | merge_into_new_keystore
    | merge_into_existing_keystore
    | isolate_keystore
    | unite_keystore
    ;

create_keystore
    : CREATE (
        KEYSTORE ksl=CHAR_STRING
        | LOCAL? AUTO_LOGIN KEYSTORE FROM KEYSTORE ksl=CHAR_STRING
    ) IDENTIFIED BY keystore_password
    ;

open_keystore
    : SET KEYSTORE OPEN force_keystore? identified_by_store container_clause?
    ;

force_keystore
    : FORCE KEYSTORE
    ;

close_keystore
    : SET KEYSTORE CLOSE identified_by_store? container_clause?
    ;

backup_keystore
    : BACKUP KEYSTORE (USING bi=CHAR_STRING)? force_keystore? identified_by_store (TO ksl=CHAR_STRING)?
    ;

alter_keystore_password
    : ALTER KEYSTORE PASSWORD force_keystore? IDENTIFIED BY o=keystore_password SET n=keystore_password
        with_backup_clause?
    ;

merge_into_new_keystore
    : MERGE KEYSTORE ksl1=CHAR_STRING identified_by_password_clause? AND KEYSTORE ksl2=CHAR_STRING
        identified_by_password_clause? INTO NEW KEYSTORE ksl2=CHAR_STRING identified_by_password_clause
    ;

merge_into_existing_keystore
    : MERGE KEYSTORE ksl1=CHAR_STRING identified_by_password_clause? INTO EXISTING KEYSTORE ksl2=CHAR_STRING
        identified_by_password_clause with_backup_clause?
    ;

isolate_keystore
    : FORCE? ISOLATE KEYSTORE IDENTIFIED BY i=keystore_password FROM ROOT KEYSTORE force_keystore? identified_by_store
        with_backup_clause?
    ;

unite_keystore
    : UNITE KEYSTORE IDENTIFIED BY i=keystore_password WITH ROOT KEYSTORE force_keystore? identified_by_store
        with_backup_clause?
    ;

key_management_clauses
    : set_key
    | create_key
    | use_key
    | set_key_tag
    | export_keys
    | import_keys
    | migrate_keys
    | reverse_migrate_keys
    | move_keys
    ;

set_key
    : SET ENCRYPTION? KEY ((mkid COLON)? mk)? using_tag_clause? using_algorithm_clause? force_keystore?
        identified_by_store with_backup_clause? container_clause?
    ;

create_key
    : CREATE ENCRYPTION? KEY ((mkid COLON)? mk)? using_tag_clause? using_algorithm_clause? force_keystore?
        identified_by_store with_backup_clause? container_clause?
    ;

mkid
    : CHAR_STRING
    ;

mk
    : CHAR_STRING
    ;

use_key
    : USE ENCRYPTION? KEY k=CHAR_STRING using_tag_clause? force_keystore? identified_by_store with_backup_clause?
    ;

set_key_tag
    : SET TAG t=CHAR_STRING FOR k=CHAR_STRING force_keystore? identified_by_store with_backup_clause?
    ;

export_keys
    : EXPORT ENCRYPTION? KEYS WITH SECRET secret TO filename force_keystore? identified_by_store
        (WITH IDENTIFIER IN (CHAR_STRING (COMMA CHAR_STRING)* | LEFT_PAREN subquery RIGHT_PAREN))?
    ;

import_keys
    : IMPORT ENCRYPTION? KEYS WITH SECRET secret FROM filename force_keystore? identified_by_store with_backup_clause?
    ;

migrate_keys
    : SET ENCRYPTION? KEY IDENTIFIED BY hsm=secret force_keystore? MIGRATE USING keystore_password with_backup_clause?
    ;

reverse_migrate_keys
    : SET ENCRYPTION? KEY IDENTIFIED BY s=secret force_keystore? REVERSE MIGRATE USING hsm=secret
    ;

move_keys
    : MOVE ENCRYPTION? KEYS TO NEW KEYSTORE ksl1=CHAR_STRING IDENTIFIED BY ksp1=keystore_password FROM FORCE? KEYSTORE
        IDENTIFIED BY ksp=keystore_password (WITH IDENTIFIER IN (CHAR_STRING (COMMA CHAR_STRING)* | subquery))?
        with_backup_clause?
    ;

identified_by_store
    : IDENTIFIED BY (EXTERNAL STORE | keystore_password)
    ;

using_algorithm_clause
    : USING ALGORITHM ea=CHAR_STRING
    ;

using_tag_clause
    : USING TAG t=CHAR_STRING
    ;

secret_management_clauses
    : add_update_secret
    | delete_secret
    | add_update_secret_seps
    | delete_secret_seps
    ;

add_update_secret
    : (ADD | UPDATE) SECRET s=CHAR_STRING FOR CLIENT ci=CHAR_STRING using_tag_clause? force_keystore?
        identified_by_store? with_backup_clause?
    ;

delete_secret
    : DELETE SECRET FOR CLIENT ci=CHAR_STRING force_keystore? identified_by_store with_backup_clause?
    ;

add_update_secret_seps
    : (ADD | UPDATE) SECRET s=CHAR_STRING FOR CLIENT ci=CHAR_STRING using_tag_clause? TO LOCAL? AUTO_LOGIN KEYSTORE
        directory_path
    ;

// SQ never matches here: with another string after it, a lone quote begins a string itself.
delete_secret_seps
    : DELETE SECRET s=CHAR_STRING SQ? FOR CLIENT ci=CHAR_STRING FROM LOCAL? AUTO_LOGIN KEYSTORE directory_path
    ;

zero_downtime_software_patching_clauses
    : SWITCHOVER TO? LIBRARY path FOR ALL CONTAINERS
    ;

with_backup_clause
    : WITH BACKUP (USING bi=CHAR_STRING)?
    ;

identified_by_password_clause
    : IDENTIFIED BY keystore_password
    ;

keystore_password
    : DELIMITED_ID
    ;

path
    : CHAR_STRING
    ;

secret
    : id_expression
    ;
