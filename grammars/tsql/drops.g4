// DROP of most kinds of objects, enabling and disabling triggers, LOCK TABLE and TRUNCATE TABLE.
parser grammar drops;

drop_certificate
    : DROP CERTIFICATE certificate_name=id_
    ;

drop_column_encryption_key
    : DROP COLUMN ENCRYPTION KEY key_name=id_
    ;

drop_column_master_key
    : DROP COLUMN MASTER KEY key_name=id_
    ;

drop_contract
    : DROP CONTRACT dropped_contract_name=id_
    ;

drop_credential
    : DROP CREDENTIAL credential_name=id_
    ;

drop_cryptograhic_provider
    : DROP CRYPTOGRAPHIC PROVIDER provider_name=id_
    ;

// Commas are optional, so this also matches DROP DATABASE AUDIT SPECIFICATION s, as three names.
drop_database
    : DROP DATABASE (IF EXISTS)? (COMMA? database_name_or_database_snapshot_name=id_)+
    ;

drop_database_audit_specification
    : DROP DATABASE AUDIT SPECIFICATION audit_specification_name=id_
    ;

drop_database_encryption_key
    : DROP DATABASE ENCRYPTION KEY
    ;

drop_database_scoped_credential
    : DROP DATABASE SCOPED CREDENTIAL credential_name=id_
    ;

drop_default
    : DROP DEFAULT (IF EXISTS)? COMMA? (schema_name=id_ DOT)? default_name=id_
    ;

drop_endpoint
    : DROP ENDPOINT endPointName=id_
    ;

drop_external_data_source
    : DROP EXTERNAL DATA SOURCE external_data_source_name=id_
    ;

drop_external_file_format
    : DROP EXTERNAL FILE FORMAT external_file_format_name=id_
    ;

drop_external_library
    : DROP EXTERNAL LIBRARY library_name=id_ (AUTHORIZATION owner_name=id_)?
    ;

drop_external_resource_pool
    : DROP EXTERNAL RESOURCE POOL pool_name=id_
    ;

drop_external_table
    : DROP EXTERNAL TABLE (database_name=id_ DOT)? (schema_name=id_ DOT)? table=id_
    ;

drop_event_notifications
    : DROP EVENT NOTIFICATION (COMMA? notification_name=id_)+ ON (SERVER | DATABASE | QUEUE queue_name=id_)
    ;

drop_event_session
    : DROP EVENT SESSION event_session_name=id_ ON SERVER
    ;

drop_fulltext_catalog
    : DROP FULLTEXT CATALOG catalog_name=id_
    ;

drop_fulltext_index
    : DROP FULLTEXT INDEX ON (schema=id_ DOT)? table=id_
    ;

drop_fulltext_stoplist
    : DROP FULLTEXT STOPLIST stoplist_name=id_
    ;

drop_login
    : DROP LOGIN login_name=id_
    ;

drop_master_key
    : DROP MASTER KEY
    ;

drop_message_type
    : DROP MESSAGE TYPE message_type_name=id_
    ;

drop_partition_function
    : DROP PARTITION FUNCTION partition_function_name=id_
    ;

drop_partition_scheme
    : DROP PARTITION SCHEME partition_scheme_name=id_
    ;

// The first part of a two-part name is read as the database.
drop_queue
    : DROP QUEUE (database_name=id_ DOT)? (schema_name=id_ DOT)? queue_name=id_
    ;

drop_remote_service_binding
    : DROP REMOTE SERVICE BINDING binding_name=id_
    ;

drop_resource_pool
    : DROP RESOURCE POOL pool_name=id_
    ;

drop_db_role
    : DROP ROLE (IF EXISTS)? role_name=id_
    ;

drop_route
    : DROP ROUTE route_name=id_
    ;

drop_rule
    : DROP RULE (IF EXISTS)? (COMMA? (schema_name=id_ DOT)? rule_name=id_)?
    ;

drop_schema
    : DROP SCHEMA (IF EXISTS)? schema_name=id_
    ;

drop_search_property_list
    : DROP SEARCH PROPERTY LIST property_list_name=id_
    ;

drop_security_policy
    : DROP SECURITY POLICY (IF EXISTS)? (schema_name=id_ DOT)? security_policy_name=id_
    ;

drop_sequence
    : DROP SEQUENCE (IF EXISTS)? (COMMA? (database_name=id_ DOT)? (schema_name=id_ DOT)? sequence_name=id_)?
    ;

drop_server_audit
    : DROP SERVER AUDIT audit_name=id_
    ;

drop_server_audit_specification
    : DROP SERVER AUDIT SPECIFICATION audit_specification_name=id_
    ;

drop_server_role
    : DROP SERVER ROLE role_name=id_
    ;

drop_service
    : DROP SERVICE dropped_service_name=id_
    ;

drop_signature
    : DROP COUNTER? SIGNATURE FROM (schema_name=id_ DOT)? module_name=id_ BY
        ((COMMA? CERTIFICATE cert_name=id_ | COMMA? ASYMMETRIC KEY Asym_key_name=id_))+
    ;

drop_statistics_name_azure_dw_and_pdw
    : DROP STATISTICS (schema_name=id_ DOT)? object_name=id_ DOT statistics_name=id_
    ;

drop_symmetric_key
    : DROP SYMMETRIC KEY symmetric_key_name=id_ (REMOVE PROVIDER KEY)?
    ;

drop_synonym
    : DROP SYNONYM (IF EXISTS)? (schema=id_ DOT)? synonym_name=id_
    ;

drop_user
    : DROP USER (IF EXISTS)? user_name=id_
    ;

drop_workload_group
    : DROP WORKLOAD GROUP group_name=id_
    ;

drop_xml_schema_collection
    : DROP XML SCHEMA COLLECTION (relational_schema=id_ DOT)? sql_identifier=id_
    ;

disable_trigger
    : DISABLE TRIGGER ((schema_name=id_ DOT)? trigger_name=id_ (COMMA (schema_name=id_ DOT)? trigger_name=id_)* | ALL) ON
        ((object_schema_name=id_ DOT)? object_name=id_ | DATABASE | ALL SERVER)
    ;

enable_trigger
    : ENABLE TRIGGER ((schema_name=id_ DOT)? trigger_name=id_ (COMMA (schema_name=id_ DOT)? trigger_name=id_)* | ALL) ON
        ((object_schema_name=id_ DOT)? object_name=id_ | DATABASE | ALL SERVER)
    ;

lock_table
    : LOCK TABLE table_name IN (SHARE | EXCLUSIVE) MODE (WAIT seconds=DECIMAL | NOWAIT)? SEMI?
    ;

truncate_table
    : TRUNCATE TABLE table_name
        (WITH LR_BRACKET PARTITIONS LR_BRACKET (COMMA? (DECIMAL | DECIMAL TO DECIMAL))+ RR_BRACKET RR_BRACKET)?
    ;
