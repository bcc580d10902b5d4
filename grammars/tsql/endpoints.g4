// Column master keys, credentials, endpoints, event notifications and event sessions.
parser grammar endpoints;

create_column_master_key
    : CREATE COLUMN MASTER KEY key_name=id_ WITH LR_BRACKET KEY_STORE_PROVIDER_NAME EQUAL key_store_provider_name=STRING COMMA
        KEY_PATH EQUAL key_path=STRING RR_BRACKET
    ;

alter_credential
    : ALTER CREDENTIAL credential_name=id_ WITH IDENTITY EQUAL identity_name=STRING (COMMA SECRET EQUAL secret=STRING)?
    ;

create_credential
    : CREATE CREDENTIAL credential_name=id_ WITH IDENTITY EQUAL identity_name=STRING (COMMA SECRET EQUAL secret=STRING)?
        (FOR CRYPTOGRAPHIC PROVIDER cryptographic_provider_name=id_)?
    ;

alter_cryptographic_provider
    : ALTER CRYPTOGRAPHIC PROVIDER provider_name=id_ (FROM FILE EQUAL crypto_provider_ddl_file=STRING)? (ENABLE | DISABLE)?
    ;

create_cryptographic_provider
    : CREATE CRYPTOGRAPHIC PROVIDER provider_name=id_ FROM FILE EQUAL path_of_DLL=STRING
    ;

create_endpoint
    : CREATE ENDPOINT endpointname=id_
        (AUTHORIZATION login=id_)?
        (STATE EQUAL state=(DISABLED | STARTED | STOPPED))?
        AS TCP LR_BRACKET endpoint_listener_clause RR_BRACKET
        (
            FOR TSQL LR_BRACKET RR_BRACKET
            | FOR SERVICE_BROKER LR_BRACKET endpoint_authentication_clause
                (COMMA? endpoint_encryption_alogorithm_clause)?
                (COMMA? MESSAGE_FORWARDING EQUAL (DISABLED | ENABLED))?
                (COMMA? MESSAGE_FORWARD_SIZE EQUAL DECIMAL)? RR_BRACKET
            | FOR DATABASE_MIRRORING LR_BRACKET endpoint_authentication_clause
                (COMMA? endpoint_encryption_alogorithm_clause)?
                COMMA? ROLE EQUAL (ALL | PARTNER | WITNESS) RR_BRACKET
        )
    ;

endpoint_encryption_alogorithm_clause
    : ENCRYPTION EQUAL (DISABLED | REQUIRED | SUPPORTED) (ALGORITHM (AES RC4? | RC4 AES?))?
    ;

endpoint_authentication_clause
    : AUTHENTICATION EQUAL (
            WINDOWS (KERBEROS | NEGOTIATE | NTLM)? (CERTIFICATE cert_name=id_)?
            | CERTIFICATE cert_name=id_ WINDOWS? (KERBEROS | NEGOTIATE | NTLM)?
        )
    ;

endpoint_listener_clause
    : LISTENER_PORT EQUAL port=DECIMAL (COMMA LISTENER_IP EQUAL (ALL | LR_BRACKET (ipv4=IPV4_ADDR | ipv6=STRING) RR_BRACKET))?
    ;

create_event_notification
    : CREATE EVENT NOTIFICATION event_notification_name=id_ ON (SERVER | DATABASE | QUEUE queue_name=id_)
        (WITH FAN_IN)?
        FOR
        (COMMA? event_type_or_group=id_)+
        TO SERVICE broker_service=STRING COMMA broker_service_specifier_or_current_database=STRING
    ;

create_or_alter_event_session
    : (ALTER | CREATE) EVENT SESSION event_session_name=id_ ON SERVER
        (
            COMMA? ADD EVENT (event_module_guid=id_ DOT)? event_package_name=id_ DOT event_name=id_
                (
                    LR_BRACKET
                        (SET (COMMA? event_customizable_attributue=id_ EQUAL (DECIMAL | STRING))*)?
                        (
                            ACTION LR_BRACKET
                                (COMMA? (event_module_guid=id_ DOT)? event_package_name=id_ DOT action_name=id_)+ RR_BRACKET
                        )+
                        (WHERE event_session_predicate_expression)? RR_BRACKET
                )*
        )*
        (COMMA? DROP EVENT (event_module_guid=id_ DOT)? event_package_name=id_ DOT event_name=id_)*
        (
            ADD TARGET (event_module_guid=id_ DOT)? event_package_name=id_ DOT target_name=id_
                (
                    LR_BRACKET SET
                        (COMMA? target_parameter_name=id_ EQUAL (LR_BRACKET? DECIMAL RR_BRACKET? | STRING))+ RR_BRACKET
                )*
        )*
        (DROP TARGET (event_module_guid=id_ DOT)? event_package_name=id_ DOT target_name=id_)*
        (
            WITH LR_BRACKET
                (COMMA? MAX_MEMORY EQUAL max_memory=DECIMAL (KB | MB))?
                (COMMA? EVENT_RETENTION_MODE EQUAL (ALLOW_MULTIPLE_EVENT_LOSS | ALLOW_SINGLE_EVENT_LOSS | NO_EVENT_LOSS))?
                (COMMA? MAX_DISPATCH_LATENCY EQUAL (max_dispatch_latency_seconds=DECIMAL SECONDS | INFINITE))?
                (COMMA? MAX_EVENT_SIZE EQUAL max_event_size=DECIMAL (KB | MB))?
                (COMMA? MEMORY_PARTITION_MODE EQUAL (NONE | PER_CPU | PER_NODE))?
                (COMMA? TRACK_CAUSALITY EQUAL (OFF | ON))?
                (COMMA? STARTUP_STATE EQUAL (OFF | ON))? RR_BRACKET
        )?
        (STATE EQUAL (START | STOP))?
    ;

// AND and OR don't nest: a predicate is a flat list of terms.
event_session_predicate_expression
    : (COMMA? (AND | OR)? NOT? (event_session_predicate_factor | LR_BRACKET event_session_predicate_expression RR_BRACKET))+
    ;

event_session_predicate_factor
    : event_session_predicate_leaf
    | LR_BRACKET event_session_predicate_expression RR_BRACKET
    ;

event_session_predicate_leaf
    : (
        event_field_name=id_
        | (event_field_name=id_ | (event_module_guid=id_ DOT)? event_package_name=id_ DOT predicate_source_name=id_)
            (EQUAL | LESS GREATER | EXCLAMATION EQUAL | GREATER | GREATER EQUAL | LESS | LESS EQUAL) (DECIMAL | STRING)
    )
    | (event_module_guid=id_ DOT)? event_package_name=id_ DOT predicate_compare_name=id_ LR_BRACKET
        (
            event_field_name=id_
            | (event_module_guid=id_ DOT)? event_package_name=id_ DOT predicate_source_name=id_ COMMA (DECIMAL | STRING)
        ) RR_BRACKET
    ;
