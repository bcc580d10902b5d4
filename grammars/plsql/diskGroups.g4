// ALTER DISKGROUP.
parser grammar diskGroups;

alter_diskgroup
    : ALTER DISKGROUP (
        id_expression (
            ((add_disk_clause | drop_disk_clause)+ | resize_disk_clause) rebalance_diskgroup_clause?
            | (
                replace_disk_clause
                | rename_disk_clause
                | disk_online_clause
                | disk_offline_clause
                | rebalance_diskgroup_clause
                | check_diskgroup_clause
                | diskgroup_template_clauses
                | diskgroup_directory_clauses
                | diskgroup_alias_clauses
                | diskgroup_volume_clauses
                | diskgroup_attributes
                | drop_diskgroup_file_clause
                | convert_redundancy_clause
                | usergroup_clauses
                | user_clauses
                | file_permissions_clause
                | file_owner_clause
                | scrub_clause
                | quotagroup_clauses
                | filegroup_clauses
            )
        )
        | (id_expression (COMMA id_expression)* | ALL) (
            undrop_disk_clause
            | diskgroup_availability
            | enable_disable_volume
        )
    )
    ;

add_disk_clause
    : ADD (
        (SITE sn=id_expression)? quorum_regular? (FAILGROUP fgn=id_expression)?
            DISK qualified_disk_clause (COMMA qualified_disk_clause)*
    )+
    ;

drop_disk_clause
    : DROP (
        quorum_regular? DISK id_expression force_noforce? (COMMA id_expression force_noforce?)*
        | DISKS IN quorum_regular? FAILGROUP id_expression force_noforce? (COMMA id_expression force_noforce?)*
    )
    ;

resize_disk_clause
    : RESIZE ALL (SIZE size_clause)?
    ;

replace_disk_clause
    : REPLACE DISK id_expression WITH CHAR_STRING force_noforce?
        (COMMA id_expression WITH CHAR_STRING force_noforce?)* (POWER numeric)? wait_nowait?
    ;

wait_nowait
    : (WAIT | NOWAIT)
    ;

rename_disk_clause
    : RENAME (DISK id_expression TO id_expression (COMMA id_expression TO id_expression)* | DISKS ALL)
    ;

disk_online_clause
    : ONLINE (
        (
            quorum_regular? DISK id_expression (COMMA id_expression)*
            | DISKS IN quorum_regular? FAILGROUP id_expression (COMMA id_expression)*
        )+
        | ALL
    ) (POWER numeric)? wait_nowait?
    ;

disk_offline_clause
    : OFFLINE (
        quorum_regular? DISK id_expression (COMMA id_expression)*
        | DISKS IN quorum_regular? FAILGROUP id_expression (COMMA id_expression)*
    ) timeout_clause?
    ;

timeout_clause
    : DROP AFTER numeric (H_LETTER | M_LETTER)
    ;

rebalance_diskgroup_clause
    : REBALANCE (((WITH | WITHOUT) phase+)? POWER numeric (WAIT | NOWAIT)? | MODIFY POWER numeric?)
    ;

// RESTORE, BALANCE, PREPARE or COMPACT.
phase
    : id_expression
    ;

check_diskgroup_clause
    : CHECK ALL? (REPAIR | NOREPAIR)?
    ;

diskgroup_template_clauses
    : (ADD | MODIFY) TEMPLATE id_expression qualified_template_clause (COMMA id_expression qualified_template_clause)*
    | DROP TEMPLATE id_expression (COMMA id_expression)*
    ;

qualified_template_clause
    : ATTRIBUTES LEFT_PAREN redundancy_clause? striping_clause? RIGHT_PAREN
    ;

redundancy_clause
    : (DOUBLE | HIGH | MIRROR | PARITY | UNPROTECTED)
    ;

striping_clause
    : (COARSE | FINE)
    ;

force_noforce
    : (FORCE | NOFORCE)
    ;

diskgroup_directory_clauses
    : ADD DIRECTORY filename (COMMA filename)*
    | DROP DIRECTORY filename force_noforce? (COMMA filename force_noforce?)*
    | RENAME DIRECTORY dir_name TO dir_name (COMMA dir_name TO dir_name)*
    ;

dir_name
    : CHAR_STRING
    ;

diskgroup_alias_clauses
    : ADD ALIAS CHAR_STRING FOR CHAR_STRING (COMMA CHAR_STRING FOR CHAR_STRING)*
    | DROP ALIAS CHAR_STRING (COMMA CHAR_STRING)*
    | RENAME ALIAS CHAR_STRING TO CHAR_STRING (COMMA CHAR_STRING TO CHAR_STRING)*
    ;

diskgroup_volume_clauses
    : add_volume_clause
    | modify_volume_clause
    | RESIZE VOLUME id_expression SIZE size_clause
    | DROP VOLUME id_expression
    ;

add_volume_clause
    : ADD VOLUME id_expression SIZE size_clause redundancy_clause? (STRIPE_WIDTH numeric (K_LETTER | M_LETTER))?
        (STRIPE_COLUMNS numeric)?
    ;

modify_volume_clause
    : MODIFY VOLUME id_expression (MOUNTPATH CHAR_STRING)? (USAGE CHAR_STRING)?
    ;

diskgroup_attributes
    : SET ATTRIBUTE CHAR_STRING EQUALS_OP CHAR_STRING
    ;

drop_diskgroup_file_clause
    : DROP FILE filename (COMMA filename)*
    ;

convert_redundancy_clause
    : CONVERT REDUNDANCY TO FLEX
    ;

usergroup_clauses
    : ADD USERGROUP CHAR_STRING WITH MEMBER CHAR_STRING (COMMA CHAR_STRING)*
    | MODIFY USERGROUP CHAR_STRING (ADD | DROP) MEMBER CHAR_STRING (COMMA CHAR_STRING)*
    | DROP USERGROUP CHAR_STRING
    ;

user_clauses
    : ADD USER CHAR_STRING (COMMA CHAR_STRING)*
    | DROP USER CHAR_STRING (COMMA CHAR_STRING)* CASCADE?
    | REPLACE USER CHAR_STRING WITH CHAR_STRING (COMMA CHAR_STRING WITH CHAR_STRING)*
    ;

file_permissions_clause
    : SET PERMISSION (GROUP | OTHER | OWNER) EQUALS_OP (NONE | READ (ONLY | WRITE))
        (COMMA (GROUP | OTHER | OWNER) EQUALS_OP (NONE | READ (ONLY | WRITE)))* FOR FILE CHAR_STRING
        (COMMA CHAR_STRING)*
    ;

file_owner_clause
    : SET OWNERSHIP (GROUP | OWNER) EQUALS_OP CHAR_STRING (COMMA (GROUP | OWNER) EQUALS_OP CHAR_STRING)* FOR FILE
        CHAR_STRING (COMMA CHAR_STRING)*
    ;

scrub_clause
    : SCRUB (FILE CHAR_STRING | DISK id_expression)? (NOREPAIR | REPAIR)? (POWER (AUTO | HIGH | LOW | MAX))?
        wait_nowait? force_noforce? STOP?
    ;

quotagroup_clauses
    : ADD QUOTAGROUP id_expression (SET property_name EQUALS_OP property_value)?
    | MODIFY QUOTAGROUP id_expression SET property_name EQUALS_OP property_value
    | MOVE QUOTAGROUP id_expression TO id_expression
    | DROP QUOTAGROUP id_expression
    ;

property_name
    : id_expression
    | CHAR_STRING
    ;

property_value
    : size_clause
    | UNLIMITED
    | CHAR_STRING
    ;

filegroup_clauses
    : add_filegroup_clause
    | modify_filegroup_clause
    | move_to_filegroup_clause
    | drop_filegroup_clause
    ;

add_filegroup_clause
    : ADD FILEGROUP id_expression (
        (CLUSTER | DATABASE | VOLUME) id_expression
        | TEMPLATE
    ) (FROM TEMPLATE id_expression)? (SET CHAR_STRING EQUALS_OP CHAR_STRING)?
    ;

modify_filegroup_clause
    : MODIFY FILEGROUP id_expression SET CHAR_STRING EQUALS_OP CHAR_STRING
    ;

move_to_filegroup_clause
    : MOVE FILE CHAR_STRING TO FILEGROUP id_expression
    ;

drop_filegroup_clause
    : DROP FILEGROUP id_expression CASCADE?
    ;

quorum_regular
    : (QUORUM | REGULAR)
    ;

undrop_disk_clause
    : UNDROP DISKS
    ;

diskgroup_availability
    : MOUNT (RESTRICTED | NORMAL)? (FORCE | NOFORCE)?
    | DISMOUNT (FORCE | NOFORCE)?
    ;

enable_disable_volume
    : (ENABLE | DISABLE) VOLUME (id_expression (COMMA id_expression)* | ALL)
    ;
