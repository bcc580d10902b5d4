// Audit policies, control files, disk groups, editions and flashback archives.
parser grammar auditPolicies;

create_audit_policy
    : CREATE AUDIT POLICY p=id_expression privilege_audit_clause? action_audit_clause? role_audit_clause?
        (WHEN quoted_string EVALUATE PER (INSTANCE | SESSION | STATEMENT))? (ONLY TOPLEVEL)? container_clause?
    ;

privilege_audit_clause
    : PRIVILEGES system_privilege (COMMA system_privilege)*
    ;

action_audit_clause
    : (standard_actions | component_actions | system_actions)+
    ;

system_actions
    : ACTIONS system_privilege (COMMA system_privilege)*
    ;

standard_actions
    : ACTIONS actions_clause (COMMA actions_clause)*
    ;

actions_clause
    : (object_action | ALL) (ON (DIRECTORY id_expression | MINING MODEL model_name | object_name))?
    | system_action
    | (ALTER | CREATE | DROP) (
        (
            CLUSTER | DATABASE | DIMENSION | DIRECTORY | EDITION | FUNCTION | INDEX | INDEXTYPE | LIBRARY | OPERATOR
            | OUTLINE | PACKAGE | PROCEDURE | PROFILE | ROLE | SEQUENCE | SESSION | SYNONYM | SYSTEM | TABLE
            | TABLESPACE | TRIGGER | TYPE | USER | VIEW
        )
        | AUDIT POLICY
        | PUBLIC? DATABASE LINK
        | MATERIALIZED VIEW LOG?
        | (PACKAGE | TYPE) BODY
        | PLUGGABLE DATABASE
        | PUBLIC SYNONYM
        | ROLLBACK SEGMENT
    )
    | REVOKE
    | SET ROLE
    | TRUNCATE TABLE
    ;

object_action
    : (
        ALTER | AUDIT | COMMENT | DELETE | EXECUTE | FLASHBACK | GRANT | INDEX | INSERT | LOCK | READ | RENAME
        | SELECT | UPDATE
    )
    ;

system_action
    : id_expression
    | (ALTER | CREATE | DROP) JAVA
    | LOCK TABLE
    | (EXECUTE | READ | WRITE) DIRECTORY
    ;

component_actions
    : ACTIONS COMPONENT EQUALS_OP (
        (DATAPUMP | DIRECT_LOAD | OLS | XS) component_action (COMMA component_action)*
        | DV component_action ON id_expression (COMMA component_action ON id_expression)*
        | PROTOCOL (AUTHENTICATION | FTP | HTTP)
    )
    ;

component_action
    : id_expression
    | ALL
    | (REALM | RULE SET | FACTOR) id_expression
    ;

role_audit_clause
    : ROLES role_name (COMMA role_name)*
    ;

create_controlfile
    : CREATE CONTROLFILE REUSE? SET? DATABASE d=id_expression logfile_clause? (RESETLOGS | NORESETLOGS)
        (DATAFILE file_specification (COMMA file_specification)*)? controlfile_options* character_set_clause?
    ;

controlfile_options
    : MAXLOGFILES numeric
    | MAXLOGMEMBERS numeric
    | MAXLOGHISTORY numeric
    | MAXDATAFILES numeric
    | MAXINSTANCES numeric
    | ARCHIVELOG
    | NOARCHIVELOG
    | FORCE LOGGING
    | SET STANDBY NOLOGGING FOR (DATA AVAILABILITY | LOAD PERFORMANCE)
    ;

logfile_clause
    : LOGFILE (GROUP? numeric)? file_specification (COMMA (GROUP? numeric)? file_specification)*
    ;

character_set_clause
    : CHARACTER SET cs=id_expression
    ;

file_specification
    : datafile_tempfile_spec
    | redo_log_file_spec
    ;

create_diskgroup
    : CREATE DISKGROUP id_expression
        ((HIGH | NORMAL | FLEX | EXTENDED (SITE sn=id_expression)? | EXTERNAL) REDUNDANCY)?
        (quorum_regular? (FAILGROUP fg=id_expression)? DISK qualified_disk_clause (COMMA qualified_disk_clause)*)+
        (ATTRIBUTE an=CHAR_STRING EQUALS_OP av=CHAR_STRING (COMMA CHAR_STRING EQUALS_OP CHAR_STRING)*)?
    ;

qualified_disk_clause
    : ss=CHAR_STRING (NAME dn=id_expression)? (SIZE size_clause)? force_noforce?
    ;

create_edition
    : CREATE EDITION e=id_expression (AS CHILD OF pe=id_expression)?
    ;

create_flashback_archive
    : CREATE FLASHBACK ARCHIVE DEFAULT? fa=id_expression TABLESPACE ts=id_expression flashback_archive_quota?
        (NO? OPTIMIZE DATA)? flashback_archive_retention
    ;

flashback_archive_quota
    : QUOTA UNSIGNED_INTEGER (E_LETTER | G_LETTER | M_LETTER | P_LETTER | T_LETTER)
    ;

flashback_archive_retention
    : RETENTION UNSIGNED_INTEGER (DAY | MONTH | YEAR)
    ;
