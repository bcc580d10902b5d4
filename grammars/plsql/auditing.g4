// ANALYZE, statistics associations, AUDIT, GRANT and REVOKE.
parser grammar auditing;

analyze
    : (
        ANALYZE (TABLE tableview_name | INDEX index_name) partition_extention_clause?
        | ANALYZE CLUSTER cluster_name
    ) (
        validation_clauses
        | compute_clauses
        | ESTIMATE SYSTEM? STATISTICS for_clause? (SAMPLE UNSIGNED_INTEGER (ROWS | PERCENT_KEYWORD))?
        | LIST CHAINED ROWS into_clause1?
        | DELETE SYSTEM? STATISTICS
    )
    ;

partition_extention_clause
    : PARTITION (
        LEFT_PAREN partition_name RIGHT_PAREN
        | FOR LEFT_PAREN partition_key_value (COMMA partition_key_value)* RIGHT_PAREN
    )
    | SUBPARTITION (
        LEFT_PAREN subpartition_name RIGHT_PAREN
        | FOR LEFT_PAREN subpartition_key_value (COMMA subpartition_key_value)* RIGHT_PAREN
    )
    ;

validation_clauses
    : VALIDATE REF UPDATE (SET DANGLING TO NULL_)?
    | VALIDATE STRUCTURE (CASCADE FAST | CASCADE online_or_offline? into_clause? | CASCADE)? online_or_offline? into_clause?
    ;

compute_clauses
    : COMPUTE SYSTEM? STATISTICS for_clause?
    ;

for_clause
    : FOR (
        TABLE for_clause*
        | ALL (INDEXED? COLUMNS (SIZE UNSIGNED_INTEGER)? for_clause* | LOCAL? INDEXES)
        | COLUMNS (SIZE UNSIGNED_INTEGER)? (column_name SIZE UNSIGNED_INTEGER)+ for_clause*
    )
    ;

online_or_offline
    : OFFLINE
    | ONLINE
    ;

into_clause1
    : INTO tableview_name?
    ;

partition_key_value
    : literal
    | TIMESTAMP quoted_string
    ;

subpartition_key_value
    : literal
    | TIMESTAMP quoted_string
    ;

associate_statistics
    : ASSOCIATE STATISTICS WITH (column_association | function_association) storage_table_clause?
    ;

column_association
    : COLUMNS tableview_name PERIOD column_name (COMMA tableview_name PERIOD column_name)* using_statistics_type
    ;

function_association
    : (
        FUNCTIONS function_name (COMMA function_name)*
        | PACKAGES package_name (COMMA package_name)*
        | TYPES type_name (COMMA type_name)*
        | INDEXES index_name (COMMA index_name)*
        | INDEXTYPES indextype_name (COMMA indextype_name)*
    ) (
        using_statistics_type
        | default_cost_clause (COMMA default_selectivity_clause)?
        | default_selectivity_clause (COMMA default_cost_clause)?
    )
    ;

indextype_name
    : (id_expression PERIOD)? id_expression
    ;

using_statistics_type
    : USING (statistics_type_name | NULL_)
    ;

statistics_type_name
    : (regular_id PERIOD)? regular_id
    ;

default_cost_clause
    : DEFAULT COST LEFT_PAREN cpu_cost COMMA io_cost COMMA network_cost RIGHT_PAREN
    ;

cpu_cost
    : UNSIGNED_INTEGER
    ;

io_cost
    : UNSIGNED_INTEGER
    ;

network_cost
    : UNSIGNED_INTEGER
    ;

default_selectivity_clause
    : DEFAULT SELECTIVITY default_selectivity
    ;

default_selectivity
    : UNSIGNED_INTEGER
    ;

storage_table_clause
    : WITH (SYSTEM | USER) MANAGED STORAGE TABLES
    ;

unified_auditing
    : {this.isVersion12()}? AUDIT (
        POLICY policy_name ((BY | EXCEPT) audit_user (COMMA audit_user)*)? (WHENEVER NOT? SUCCESSFUL)?
        | CONTEXT NAMESPACE oracle_namespace ATTRIBUTES attribute_name (COMMA attribute_name)*
            (BY audit_user (COMMA audit_user)*)?
    )
    ;

policy_name
    : id_expression
    ;

audit_traditional
    : AUDIT (
        audit_operation_clause (auditing_by_clause | IN SESSION CURRENT)?
        | audit_schema_object_clause
        | NETWORK
        | audit_direct_path
    ) (BY (ACCESS | SESSION))? (WHENEVER NOT? SUCCESSFUL)? audit_container_clause?
    ;

audit_direct_path
    : {this.isVersion12()}? DIRECT_PATH auditing_by_clause
    ;

audit_container_clause
    : {this.isVersion12()}? CONTAINER EQUALS_OP (ALL | CURRENT)
    ;

audit_operation_clause
    : (sql_statement_shortcut | ALL STATEMENTS?) (COMMA (sql_statement_shortcut | ALL STATEMENTS?))*
    | (system_privilege | ALL PRIVILEGES) (COMMA (system_privilege | ALL PRIVILEGES))*
    ;

auditing_by_clause
    : BY audit_user (COMMA audit_user)*
    ;

audit_user
    : id_expression
    ;

audit_schema_object_clause
    : (sql_operation (COMMA sql_operation)* | ALL) auditing_on_clause
    ;

sql_operation
    : (
        ALTER | AUDIT | COMMENT | DELETE | EXECUTE | FLASHBACK | GRANT | INDEX | INSERT | LOCK | READ | RENAME
        | SELECT | UPDATE
    )
    ;

auditing_on_clause
    : ON (
        object_name
        | DIRECTORY regular_id
        | MINING MODEL model_name
        | {this.isVersion12()}? SQL TRANSLATION PROFILE profile_name
        | DEFAULT
    )
    ;

model_name
    : (id_expression PERIOD)? id_expression
    ;

object_name
    : (id_expression PERIOD)? id_expression
    ;

profile_name
    : (id_expression PERIOD)? id_expression
    ;

sql_statement_shortcut
    : ALTER SYSTEM
    | CLUSTER
    | CONTEXT
    | DATABASE LINK
    | DIMENSION
    | DIRECTORY
    | INDEX
    | MATERIALIZED VIEW
    | NOT EXISTS
    | OUTLINE
    | {this.isVersion12()}? PLUGGABLE DATABASE
    | PROCEDURE
    | PROFILE
    | PUBLIC DATABASE LINK
    | PUBLIC SYNONYM
    | ROLE
    | ROLLBACK SEGMENT
    | SEQUENCE
    | SESSION
    | SYNONYM
    | SYSTEM AUDIT
    | SYSTEM GRANT
    | TABLE
    | TABLESPACE
    | TRIGGER
    | TYPE
    | USER
    | VIEW
    | ALTER SEQUENCE
    | ALTER TABLE
    | COMMENT TABLE
    | DELETE TABLE
    | EXECUTE PROCEDURE
    | GRANT DIRECTORY
    | GRANT PROCEDURE
    | GRANT SEQUENCE
    | GRANT TABLE
    | GRANT TYPE
    | INSERT TABLE
    | LOCK TABLE
    | SELECT SEQUENCE
    | SELECT TABLE
    | UPDATE TABLE
    ;

drop_index
    : DROP INDEX index_name (IF EXISTS)?
    ;

disassociate_statistics
    : DISASSOCIATE STATISTICS FROM (
        COLUMNS (schema_name PERIOD)? tb=id_expression PERIOD c=id_expression
            (COMMA (schema_name PERIOD)? tb=id_expression PERIOD c=id_expression)*
        | FUNCTIONS (schema_name PERIOD)? fn=id_expression (COMMA (schema_name PERIOD)? fn=id_expression)*
        | PACKAGES (schema_name PERIOD)? pkg=id_expression (COMMA (schema_name PERIOD)? pkg=id_expression)*
        | TYPES (schema_name PERIOD)? t=id_expression (COMMA (schema_name PERIOD)? t=id_expression)*
        | INDEXES (schema_name PERIOD)? ix=id_expression (COMMA (schema_name PERIOD)? ix=id_expression)*
        | INDEXTYPES (schema_name PERIOD)? it=id_expression (COMMA (schema_name PERIOD)? it=id_expression)*
    ) FORCE?
    ;

drop_indextype
    : DROP INDEXTYPE (schema_name PERIOD)? it=id_expression FORCE?
    ;

drop_inmemory_join_group
    : DROP INMEMORY JOIN GROUP (schema_name PERIOD)? jg=id_expression
    ;

flashback_table
    : FLASHBACK TABLE tableview_name (COMMA tableview_name)* TO (
        ((SCN | TIMESTAMP) expression | RESTORE POINT restore_point) ((DISABLE | ENABLE) TRIGGERS)?
        | BEFORE DROP (RENAME TO tableview_name)?
    )
    ;

restore_point
    : identifier (PERIOD id_expression)*
    ;

purge_statement
    : PURGE (
        (TABLE | INDEX) id_expression
        | TABLESPACE SET? ts=id_expression (USER u=id_expression)?
        | RECYCLEBIN
        | DBA_RECYCLEBIN
    )
    ;

noaudit_statement
    : NOAUDIT (
        audit_operation_clause auditing_by_clause?
        | audit_schema_object_clause
        | NETWORK
        | DIRECT_PATH LOAD auditing_by_clause?
    ) (WHENEVER NOT? SUCCESSFUL)? container_clause?
    ;

rename_object
    : RENAME object_name TO object_name
    ;

grant_statement
    : GRANT (COMMA? (role_name | system_privilege | object_privilege paren_column_list?))+ (ON grant_object_name)?
        TO (grantee_name | PUBLIC) (COMMA (grantee_name | PUBLIC))*
        (WITH (ADMIN | DELEGATE) OPTION)? (WITH HIERARCHY OPTION)? (WITH GRANT OPTION)? container_clause?
    ;

container_clause
    : CONTAINER EQUALS_OP (ALL | CURRENT)
    ;

revoke_statement
    : REVOKE ((revoke_system_privilege | revoke_object_privileges) container_clause? | revoke_roles_from_programs)
    ;

revoke_system_privilege
    : (system_privilege | role_name | ALL PRIVILEGES) FROM revokee_clause
    ;

revokee_clause
    : (id_expression | PUBLIC) (COMMA (id_expression | PUBLIC))*
    ;

revoke_object_privileges
    : (object_privilege | ALL PRIVILEGES?) (COMMA (object_privilege | ALL PRIVILEGES?))* on_object_clause
        FROM revokee_clause (CASCADE CONSTRAINTS | FORCE)?
    ;

on_object_clause
    : ON (
        (schema_name PERIOD)? o=id_expression
        | USER id_expression (COMMA id_expression)*
        | DIRECTORY directory_name
        | EDITION edition_name
        | MINING MODEL (schema_name PERIOD)? mmn=id_expression
        | JAVA (RESOURCE | SOURCE) (schema_name PERIOD)? o2=id_expression
        | SQL TRANSLATION PROFILE (schema_name PERIOD)? p=id_expression
    )
    ;

// Several privileges or roles at once don't fit the rule for a single one, so revoking them from users is handled here too.
revoke_roles_from_programs
    : (role_name (COMMA role_name)* | ALL) FROM program_unit (COMMA program_unit)*
    | (system_privilege | role_name) (COMMA (system_privilege | role_name))+ FROM revokee_clause
    ;

program_unit
    : (FUNCTION | PACKAGE | PROCEDURE) (schema_name PERIOD)? id_expression
    ;
