// Audits, roles, schemas, sequences, services, symmetric keys, users and workload groups.
parser grammar databaseObjects;

alter_database_audit_specification
    : ALTER DATABASE AUDIT SPECIFICATION audit_specification_name=id_
        (FOR SERVER AUDIT audit_name=id_)?
        (audit_action_spec_group (COMMA audit_action_spec_group)*)?
        (WITH LR_BRACKET STATE EQUAL (ON | OFF) RR_BRACKET)?
    ;

audit_action_spec_group
    : (ADD | DROP) LR_BRACKET (audit_action_specification | audit_action_group_name=id_) RR_BRACKET
    ;

audit_action_specification
    : action_specification (COMMA action_specification)* ON (audit_class_name DOUBLE_COLON)? audit_securable BY principal_id
        (COMMA principal_id)*
    ;

action_specification
    : DELETE
    | EXECUTE
    | INSERT
    | RECEIVE
    | REFERENCES
    | SELECT
    | UPDATE
    ;

audit_class_name
    : OBJECT
    | SCHEMA
    | TABLE
    ;

audit_securable
    : ((id_ DOT)? id_ DOT)? id_
    ;

alter_db_role
    : ALTER ROLE role_name=id_ ((ADD | DROP) MEMBER database_principal=id_ | WITH NAME EQUAL new_role_name=id_)
    ;

create_database_audit_specification
    : CREATE DATABASE AUDIT SPECIFICATION audit_specification_name=id_
        (FOR SERVER AUDIT audit_name=id_)?
        (audit_action_spec_group (COMMA audit_action_spec_group)*)?
        (WITH LR_BRACKET STATE EQUAL (ON | OFF) RR_BRACKET)?
    ;

create_db_role
    : CREATE ROLE role_name=id_ (AUTHORIZATION owner_name=id_)?
    ;

create_route
    : CREATE ROUTE route_name=id_
        (AUTHORIZATION owner_name=id_)?
        WITH
        (COMMA? SERVICE_NAME EQUAL route_service_name=STRING)?
        (COMMA? BROKER_INSTANCE EQUAL broker_instance_identifier=STRING)?
        (COMMA? LIFETIME EQUAL DECIMAL)?
        COMMA? ADDRESS EQUAL STRING (COMMA MIRROR_ADDRESS EQUAL STRING)?
    ;

create_rule
    : CREATE RULE (schema_name=id_ DOT)? rule_name=id_ AS search_condition
    ;

alter_schema_sql
    : ALTER SCHEMA schema_name=id_ TRANSFER ((OBJECT | TYPE | XML SCHEMA COLLECTION) DOUBLE_COLON)? id_ (DOT id_)?
    ;

// The following tables, views and permissions belong to the schema, up to a semicolon after the schema's name or
// after a permission.
create_schema
    : CREATE SCHEMA (schema_name=id_ | AUTHORIZATION owner_name=id_ | schema_name=id_ AUTHORIZATION owner_name=id_)
        (
            create_table
            | create_view
            | (GRANT | DENY) (SELECT | INSERT | DELETE | UPDATE) ON (SCHEMA DOUBLE_COLON)? object_name=id_ TO owner_name=id_
            | REVOKE (SELECT | INSERT | DELETE | UPDATE) ON (SCHEMA DOUBLE_COLON)? object_name=id_ FROM owner_name=id_
        )*
    ;

create_schema_azure_sql_dw_and_pdw
    : CREATE SCHEMA schema_name=id_ (AUTHORIZATION owner_name=id_)?
    ;

alter_schema_azure_sql_dw_and_pdw
    : ALTER SCHEMA schema_name=id_ TRANSFER (OBJECT DOUBLE_COLON)? id_ (DOT ID)?
    ;

create_search_property_list
    : CREATE SEARCH PROPERTY LIST new_list_name=id_
        (FROM (database_name=id_ DOT)? source_list_name=id_)?
        (AUTHORIZATION owner_name=id_)?
    ;

create_security_policy
    : CREATE SECURITY POLICY (schema_name=id_ DOT)? security_policy_name=id_
        (
            COMMA? ADD (BLOCK | FILTER)? PREDICATE tvf_schema_name=id_ DOT security_predicate_function_name=id_ LR_BRACKET
                (COMMA? column_name_or_arguments=id_)+
                RR_BRACKET ON table_schema_name=id_ DOT name=id_
                (COMMA? AFTER (INSERT | UPDATE) | COMMA? BEFORE (DELETE | UPDATE))*
        )+
        (WITH LR_BRACKET STATE EQUAL (ON | OFF) (SCHEMABINDING (ON | OFF))? RR_BRACKET)?
        (NOT FOR REPLICATION)?
    ;

alter_sequence
    : ALTER SEQUENCE (schema_name=id_ DOT)? sequence_name=id_
        (RESTART (WITH DECIMAL)?)?
        (INCREMENT BY sequnce_increment=DECIMAL)?
        (MINVALUE DECIMAL | NO MINVALUE)?
        (MAXVALUE DECIMAL | NO MAXVALUE)?
        (CYCLE | NO CYCLE)?
        (CACHE DECIMAL | NO CACHE)?
    ;

create_sequence
    : CREATE SEQUENCE (schema_name=id_ DOT)? sequence_name=id_
        (AS data_type)?
        (START WITH DECIMAL)?
        (INCREMENT BY MINUS? DECIMAL)?
        (MINVALUE (MINUS? DECIMAL)? | NO MINVALUE)?
        (MAXVALUE (MINUS? DECIMAL)? | NO MAXVALUE)?
        (CYCLE | NO CYCLE)?
        (CACHE DECIMAL? | NO CACHE)?
    ;

alter_server_audit
    : ALTER SERVER AUDIT audit_name=id_ (
            (
                TO (
                    FILE LR_BRACKET (
                        COMMA? FILEPATH EQUAL filepath=STRING
                        | COMMA? MAXSIZE EQUAL (DECIMAL (GB | MB | TB) | UNLIMITED)
                        | COMMA? MAX_ROLLOVER_FILES EQUAL max_rollover_files=(UNLIMITED | DECIMAL)
                        | COMMA? MAX_FILES EQUAL max_files=DECIMAL
                        | COMMA? RESERVE_DISK_SPACE EQUAL (ON | OFF)
                    )* RR_BRACKET
                    | APPLICATION_LOG
                    | SECURITY_LOG
                )
            )?
                (
                    WITH LR_BRACKET (
                        COMMA? QUEUE_DELAY EQUAL queue_delay=DECIMAL
                        | COMMA? ON_FAILURE EQUAL (CONTINUE | FAIL_OPERATION | SHUTDOWN)
                        | COMMA? STATE EQUAL (ON | OFF)
                    )* RR_BRACKET
                )?
                (
                    WHERE (
                        COMMA? NOT? event_field_name=id_
                            (EQUAL | LESS GREATER | EXCLAMATION EQUAL | GREATER | GREATER EQUAL | LESS | LESS EQUAL)
                            (DECIMAL | STRING)
                        | COMMA? (AND | OR) NOT?
                            (EQUAL | LESS GREATER | EXCLAMATION EQUAL | GREATER | GREATER EQUAL | LESS | LESS EQUAL)
                            (DECIMAL | STRING)
                    )
                )?
            | REMOVE WHERE
            | MODIFY NAME EQUAL new_audit_name=id_
        )
    ;

create_server_audit
    : CREATE SERVER AUDIT audit_name=id_ (
            (
                TO (
                    FILE LR_BRACKET (
                        COMMA? FILEPATH EQUAL filepath=STRING
                        | COMMA? MAXSIZE EQUAL (DECIMAL (GB | MB | TB) | UNLIMITED)
                        | COMMA? MAX_ROLLOVER_FILES EQUAL max_rollover_files=(UNLIMITED | DECIMAL)
                        | COMMA? MAX_FILES EQUAL max_files=DECIMAL
                        | COMMA? RESERVE_DISK_SPACE EQUAL (ON | OFF)
                    )* RR_BRACKET
                    | APPLICATION_LOG
                    | SECURITY_LOG
                )
            )?
                (
                    WITH LR_BRACKET (
                        COMMA? QUEUE_DELAY EQUAL queue_delay=DECIMAL
                        | COMMA? ON_FAILURE EQUAL (CONTINUE | FAIL_OPERATION | SHUTDOWN)
                        | COMMA? STATE EQUAL (ON | OFF)
                        | COMMA? AUDIT_GUID EQUAL audit_guid=id_
                    )* RR_BRACKET
                )?
                (
                    WHERE (
                        COMMA? NOT? event_field_name=id_
                            (EQUAL | LESS GREATER | EXCLAMATION EQUAL | GREATER | GREATER EQUAL | LESS | LESS EQUAL)
                            (DECIMAL | STRING)
                        | COMMA? (AND | OR) NOT?
                            (EQUAL | LESS GREATER | EXCLAMATION EQUAL | GREATER | GREATER EQUAL | LESS | LESS EQUAL)
                            (DECIMAL | STRING)
                    )
                )?
            | REMOVE WHERE
            | MODIFY NAME EQUAL new_audit_name=id_
        )
    ;

alter_server_audit_specification
    : ALTER SERVER AUDIT SPECIFICATION audit_specification_name=id_
        (FOR SERVER AUDIT audit_name=id_)?
        ((ADD | DROP) LR_BRACKET audit_action_group_name=id_ RR_BRACKET)*
        (WITH LR_BRACKET STATE EQUAL (ON | OFF) RR_BRACKET)?
    ;

create_server_audit_specification
    : CREATE SERVER AUDIT SPECIFICATION audit_specification_name=id_
        (FOR SERVER AUDIT audit_name=id_)?
        (ADD LR_BRACKET audit_action_group_name=id_ RR_BRACKET)*
        (WITH LR_BRACKET STATE EQUAL (ON | OFF) RR_BRACKET)?
    ;

alter_server_configuration
    : ALTER SERVER CONFIGURATION SET (
            PROCESS AFFINITY (
                CPU EQUAL (AUTO | (COMMA? DECIMAL | COMMA? DECIMAL TO DECIMAL)+)
                | NUMANODE EQUAL (COMMA? DECIMAL | COMMA? DECIMAL TO DECIMAL)+
            )
            | DIAGNOSTICS LOG (
                    ON
                    | OFF
                    | PATH EQUAL (DEFAULT | STRING)
                    | MAX_SIZE EQUAL (DECIMAL MB | DEFAULT)
                    | MAX_FILES EQUAL (DEFAULT | DECIMAL)
                )
            | FAILOVER CLUSTER PROPERTY (
                    VERBOSELOGGING EQUAL (DEFAULT | STRING)
                    | SQLDUMPERFLAGS EQUAL (DEFAULT | STRING)
                    | SQLDUMPERPATH EQUAL (DEFAULT | STRING)
                    | SQLDUMPERTIMEOUT (DEFAULT | STRING)
                    | FAILURECONDITIONLEVEL EQUAL (DEFAULT | STRING)
                    | HEALTHCHECKTIMEOUT EQUAL (DEFAULT | DECIMAL)
                )
            | HADR CLUSTER CONTEXT EQUAL (LOCAL | STRING)
            | BUFFER POOL EXTENSION
                (ON LR_BRACKET FILENAME EQUAL STRING COMMA SIZE EQUAL DECIMAL (GB | KB | MB) RR_BRACKET | OFF)
            | SET SOFTNUMA (ON | OFF)
        )
    ;

alter_server_role
    : ALTER SERVER ROLE server_role_name=id_
        ((ADD | DROP) MEMBER server_principal=id_ | WITH NAME EQUAL new_server_role_name=id_)
    ;

create_server_role
    : CREATE SERVER ROLE server_role=id_ (AUTHORIZATION server_principal=id_)?
    ;

alter_server_role_pdw
    : ALTER SERVER ROLE server_role_name=id_ (ADD | DROP) MEMBER login=id_
    ;

alter_service
    : ALTER SERVICE modified_service_name=id_
        (ON QUEUE (schema_name=id_ DOT)? queue_name=id_)?
        (LR_BRACKET opt_arg_clause (COMMA opt_arg_clause)* RR_BRACKET)?
    ;

opt_arg_clause
    : (ADD | DROP) CONTRACT modified_contract_name=id_
    ;

create_service
    : CREATE SERVICE create_service_name=id_
        (AUTHORIZATION owner_name=id_)?
        ON QUEUE (schema_name=id_ DOT)? queue_name=id_
        (LR_BRACKET (COMMA? (id_ | DEFAULT))+ RR_BRACKET)?
    ;

alter_service_master_key
    : ALTER SERVICE MASTER KEY (
            FORCE? REGENERATE
            | WITH (
                    OLD_ACCOUNT EQUAL acold_account_name=STRING COMMA OLD_PASSWORD EQUAL old_password=STRING
                    | NEW_ACCOUNT EQUAL new_account_name=STRING COMMA NEW_PASSWORD EQUAL new_password=STRING
                )?
        )
    ;

alter_symmetric_key
    : ALTER SYMMETRIC KEY key_name=id_ (ADD | DROP) ENCRYPTION BY
        (
            CERTIFICATE certificate_name=id_
            | PASSWORD EQUAL password=STRING
            | SYMMETRIC KEY symmetric_key_name=id_
            | ASYMMETRIC KEY Asym_key_name=id_
        )
    ;

// The second form accepts names that end in a dot, as they do while someone is typing them.
create_synonym
    : CREATE SYNONYM (schema_name_1=id_ DOT)? synonym_name=id_ FOR
        (
            (server_name=id_ DOT)? (database_name=id_ DOT)? (schema_name_2=id_ DOT)? object_name=id_
            | (database_or_schema2=id_ DOT)? (schema_id_2_or_object_name=id_ DOT)?
        )
    ;

alter_user
    : ALTER USER username=id_ WITH (
            COMMA? NAME EQUAL newusername=id_
            | COMMA? DEFAULT_SCHEMA EQUAL (schema_name=id_ | NULL_)
            | COMMA? LOGIN EQUAL loginame=id_
            | COMMA? PASSWORD EQUAL STRING (OLD_PASSWORD EQUAL STRING)+
            | COMMA? DEFAULT_LANGUAGE EQUAL (NONE | lcid=DECIMAL | language_name_or_alias=id_)
            | COMMA? ALLOW_ENCRYPTED_VALUE_MODIFICATIONS EQUAL (OFF | ON)
        )+
    ;

create_user
    : CREATE USER user_name=id_
        ((FOR | FROM) LOGIN login_name=id_)?
        (WITH (COMMA? DEFAULT_SCHEMA EQUAL schema_name=id_ | COMMA? ALLOW_ENCRYPTED_VALUE_MODIFICATIONS EQUAL (OFF | ON))*)?
    | CREATE USER (
            windows_principal=id_ (
                WITH (
                    COMMA? DEFAULT_SCHEMA EQUAL schema_name=id_
                    | COMMA? DEFAULT_LANGUAGE EQUAL (NONE | DECIMAL | language_name_or_alias=id_)
                    | COMMA? SID EQUAL BINARY
                    | COMMA? ALLOW_ENCRYPTED_VALUE_MODIFICATIONS EQUAL (OFF | ON)
                )*
            )?
            | user_name=id_ WITH PASSWORD EQUAL password=STRING
                (
                    COMMA? DEFAULT_SCHEMA EQUAL schema_name=id_
                    | COMMA? DEFAULT_LANGUAGE EQUAL (NONE | DECIMAL | language_name_or_alias=id_)
                    | COMMA? SID EQUAL BINARY
                    | COMMA? ALLOW_ENCRYPTED_VALUE_MODIFICATIONS EQUAL (OFF | ON)
                )*
            | Azure_Active_Directory_principal=id_ FROM EXTERNAL PROVIDER
        )
    | CREATE USER user_name=id_ (
            WITHOUT LOGIN
                (COMMA? DEFAULT_SCHEMA EQUAL schema_name=id_ | COMMA? ALLOW_ENCRYPTED_VALUE_MODIFICATIONS EQUAL (OFF | ON))*
            | (FOR | FROM) CERTIFICATE cert_name=id_
            | (FOR | FROM) ASYMMETRIC KEY asym_key_name=id_
        )
    ;

// Matches only what create_user doesn't.
create_user_azure_sql_dw
    : CREATE USER user_name=id_
        ((FOR | FROM) LOGIN login_name=id_ | WITHOUT LOGIN)?
        (WITH DEFAULT_SCHEMA EQUAL schema_name=id_)?
    | CREATE USER Azure_Active_Directory_principal=id_ FROM EXTERNAL PROVIDER (WITH DEFAULT_SCHEMA EQUAL schema_name=id_)?
    ;

// In a script, alter_user matches every ALTER USER.
alter_user_azure_sql
    : ALTER USER username=id_ WITH (
            COMMA? NAME EQUAL newusername=id_
            | COMMA? DEFAULT_SCHEMA EQUAL schema_name=id_
            | COMMA? LOGIN EQUAL loginame=id_
            | COMMA? ALLOW_ENCRYPTED_VALUE_MODIFICATIONS EQUAL (OFF | ON)
        )+
    ;

// Commas are allowed before only two of the options.
alter_workload_group
    : ALTER WORKLOAD GROUP workload_group_group_name=id_
        (
            WITH LR_BRACKET (
                IMPORTANCE EQUAL (HIGH | LOW | MEDIUM)
                | COMMA? REQUEST_MAX_MEMORY_GRANT_PERCENT EQUAL request_max_memory_grant=DECIMAL
                | COMMA? REQUEST_MAX_CPU_TIME_SEC EQUAL request_max_cpu_time_sec=DECIMAL
                | REQUEST_MEMORY_GRANT_TIMEOUT_SEC EQUAL request_memory_grant_timeout_sec=DECIMAL
                | MAX_DOP EQUAL max_dop=DECIMAL
                | GROUP_MAX_REQUESTS EQUAL group_max_requests=DECIMAL
            )+ RR_BRACKET
        )?
        (USING workload_group_pool_name=id_)?
    ;

create_workload_group
    : CREATE WORKLOAD GROUP workload_group_group_name=id_
        (
            WITH LR_BRACKET (
                IMPORTANCE EQUAL (HIGH | LOW | MEDIUM)
                | COMMA? REQUEST_MAX_MEMORY_GRANT_PERCENT EQUAL request_max_memory_grant=DECIMAL
                | COMMA? REQUEST_MAX_CPU_TIME_SEC EQUAL request_max_cpu_time_sec=DECIMAL
                | REQUEST_MEMORY_GRANT_TIMEOUT_SEC EQUAL request_memory_grant_timeout_sec=DECIMAL
                | MAX_DOP EQUAL max_dop=DECIMAL
                | GROUP_MAX_REQUESTS EQUAL group_max_requests=DECIMAL
            )+ RR_BRACKET
        )?
        (USING workload_group_pool_name=id_ (COMMA? EXTERNAL external_pool_name=id_ | DEFAULT_DOUBLE_QUOTE)?)?
    ;

create_xml_schema_collection
    : CREATE XML SCHEMA COLLECTION (relational_schema=id_ DOT)? sql_identifier=id_ AS (STRING | id_ | LOCAL_ID)
    ;
