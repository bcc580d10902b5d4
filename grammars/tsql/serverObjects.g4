// External resources, full-text catalogs, logins, master keys and resource pools.
parser grammar serverObjects;

alter_external_data_source
    : ALTER EXTERNAL DATA SOURCE data_source_name=id_ SET
        (
            LOCATION EQUAL location=STRING COMMA?
            | RESOURCE_MANAGER_LOCATION EQUAL resource_manager_location=STRING COMMA?
            | CREDENTIAL EQUAL credential_name=id_
        )+
    | ALTER EXTERNAL DATA SOURCE data_source_name=id_ WITH LR_BRACKET TYPE EQUAL BLOB_STORAGE COMMA LOCATION EQUAL
        location=STRING (COMMA CREDENTIAL EQUAL credential_name=id_)? RR_BRACKET
    ;

alter_external_library
    : ALTER EXTERNAL LIBRARY library_name=id_
        (AUTHORIZATION owner_name=id_)?
        (SET | ADD) LR_BRACKET CONTENT EQUAL (client_library=STRING | BINARY | NONE) COMMA PLATFORM EQUAL (WINDOWS | LINUX)?
        RR_BRACKET WITH LR_BRACKET
        (COMMA? LANGUAGE EQUAL (R | PYTHON) | DATA_SOURCE EQUAL external_data_source_name=id_)+ RR_BRACKET
    ;

// A closing bracket is accepted even without an opening one.
create_external_library
    : CREATE EXTERNAL LIBRARY library_name=id_
        (AUTHORIZATION owner_name=id_)?
        FROM COMMA? LR_BRACKET?
        (CONTENT EQUAL)?
        (client_library=STRING | BINARY | NONE) (COMMA PLATFORM EQUAL (WINDOWS | LINUX)? RR_BRACKET | RR_BRACKET)?
        (WITH LR_BRACKET (COMMA? LANGUAGE EQUAL (R | PYTHON) | DATA_SOURCE EQUAL external_data_source_name=id_)+ RR_BRACKET)?
    ;

alter_external_resource_pool
    : ALTER EXTERNAL RESOURCE POOL (pool_name=id_ | DEFAULT_DOUBLE_QUOTE) WITH LR_BRACKET MAX_CPU_PERCENT EQUAL
        max_cpu_percent=DECIMAL (
            COMMA? AFFINITY CPU EQUAL (AUTO | (COMMA? DECIMAL TO DECIMAL | COMMA DECIMAL)+)
            | NUMANODE EQUAL (COMMA? DECIMAL TO DECIMAL | COMMA? DECIMAL)+
        )
        (COMMA? MAX_MEMORY_PERCENT EQUAL max_memory_percent=DECIMAL)?
        (COMMA? MAX_PROCESSES EQUAL max_processes=DECIMAL)? RR_BRACKET
    ;

create_external_resource_pool
    : CREATE EXTERNAL RESOURCE POOL pool_name=id_ WITH LR_BRACKET MAX_CPU_PERCENT EQUAL max_cpu_percent=DECIMAL
        (
            COMMA? AFFINITY CPU EQUAL (AUTO | (COMMA? DECIMAL TO DECIMAL | COMMA DECIMAL)+)
            | NUMANODE EQUAL (COMMA? DECIMAL TO DECIMAL | COMMA? DECIMAL)+
        )
        (COMMA? MAX_MEMORY_PERCENT EQUAL max_memory_percent=DECIMAL)?
        (COMMA? MAX_PROCESSES EQUAL max_processes=DECIMAL)? RR_BRACKET
    ;

alter_fulltext_catalog
    : ALTER FULLTEXT CATALOG catalog_name=id_ (REBUILD (WITH ACCENT_SENSITIVITY EQUAL (ON | OFF))? | REORGANIZE | AS DEFAULT)
    ;

create_fulltext_catalog
    : CREATE FULLTEXT CATALOG catalog_name=id_
        (ON FILEGROUP filegroup=id_)?
        (IN PATH rootpath=STRING)?
        (WITH ACCENT_SENSITIVITY EQUAL (ON | OFF))?
        (AS DEFAULT)?
        (AUTHORIZATION owner_name=id_)?
    ;

alter_fulltext_stoplist
    : ALTER FULLTEXT STOPLIST stoplist_name=id_
        (
            ADD stopword=STRING LANGUAGE (STRING | DECIMAL | BINARY)
            | DROP (stopword=STRING LANGUAGE (STRING | DECIMAL | BINARY) | ALL (STRING | DECIMAL | BINARY) | ALL)
        )
    ;

create_fulltext_stoplist
    : CREATE FULLTEXT STOPLIST stoplist_name=id_
        (FROM ((database_name=id_ DOT)? source_stoplist_name=id_ | SYSTEM STOPLIST))?
        (AUTHORIZATION owner_name=id_)?
    ;

// Logins and master keys have a rule for each platform. The rules overlap: the first one in `ddl_clause` that fits
// the complete statement wins.
alter_login_sql_server
    : ALTER LOGIN login_name=id_ (
            (ENABLE | DISABLE)?
            | WITH
                (PASSWORD EQUAL (password=STRING | password_hash=BINARY HASHED) (MUST_CHANGE | UNLOCK)*)?
                (OLD_PASSWORD EQUAL old_password=STRING (MUST_CHANGE | UNLOCK)*)?
                (DEFAULT_DATABASE EQUAL default_database=id_)?
                (DEFAULT_LANGUAGE EQUAL default_laguage=id_)?
                (NAME EQUAL login_name=id_)?
                (CHECK_POLICY EQUAL (ON | OFF))?
                (CHECK_EXPIRATION EQUAL (ON | OFF))?
                (CREDENTIAL EQUAL credential_name=id_)?
                (NO CREDENTIAL)?
            | (ADD | DROP) CREDENTIAL credential_name=id_
        )
    ;

create_login_sql_server
    : CREATE LOGIN login_name=id_ (
            WITH
                (PASSWORD EQUAL (password=STRING | password_hash=BINARY HASHED) (MUST_CHANGE | UNLOCK)*)?
                (COMMA? SID EQUAL sid=BINARY)?
                (COMMA? DEFAULT_DATABASE EQUAL default_database=id_)?
                (COMMA? DEFAULT_LANGUAGE EQUAL default_laguage=id_)?
                (COMMA? CHECK_EXPIRATION EQUAL (ON | OFF))?
                (COMMA? CHECK_POLICY EQUAL (ON | OFF))?
                (COMMA? CREDENTIAL EQUAL credential_name=id_)?
            | FROM (
                    WINDOWS WITH
                        (COMMA? DEFAULT_DATABASE EQUAL default_database=id_)?
                        (COMMA? DEFAULT_LANGUAGE EQUAL default_language=STRING)?
                    | CERTIFICATE certname=id_
                    | ASYMMETRIC KEY asym_key_name=id_
                )
        )
    ;

alter_login_azure_sql
    : ALTER LOGIN login_name=id_ (
            (ENABLE | DISABLE)?
            | WITH (PASSWORD EQUAL password=STRING (OLD_PASSWORD EQUAL old_password=STRING)? | NAME EQUAL login_name=id_)
        )
    ;

create_login_azure_sql
    : CREATE LOGIN login_name=id_ WITH PASSWORD EQUAL STRING (SID EQUAL sid=BINARY)?
    ;

alter_login_azure_sql_dw_and_pdw
    : ALTER LOGIN login_name=id_ (
            (ENABLE | DISABLE)?
            | WITH (
                    PASSWORD EQUAL password=STRING (OLD_PASSWORD EQUAL old_password=STRING (MUST_CHANGE | UNLOCK)*)?
                    | NAME EQUAL login_name=id_
                )
        )
    ;

create_login_pdw
    : CREATE LOGIN loginName=id_
        (WITH PASSWORD EQUAL password=STRING MUST_CHANGE? (CHECK_POLICY EQUAL (ON | OFF)?)? | FROM WINDOWS)
    ;

alter_master_key_sql_server
    : ALTER MASTER KEY (
            FORCE? REGENERATE WITH ENCRYPTION BY PASSWORD EQUAL password=STRING
            | (ADD | DROP) ENCRYPTION BY (SERVICE MASTER KEY | PASSWORD EQUAL encryption_password=STRING)
        )
    ;

create_master_key_sql_server
    : CREATE MASTER KEY ENCRYPTION BY PASSWORD EQUAL password=STRING
    ;

alter_master_key_azure_sql
    : ALTER MASTER KEY (
            FORCE? REGENERATE WITH ENCRYPTION BY PASSWORD EQUAL password=STRING
            | ADD ENCRYPTION BY (SERVICE MASTER KEY | PASSWORD EQUAL encryption_password=STRING)
            | DROP ENCRYPTION BY PASSWORD EQUAL encryption_password=STRING
        )
    ;

create_master_key_azure_sql
    : CREATE MASTER KEY (ENCRYPTION BY PASSWORD EQUAL password=STRING)?
    ;

alter_message_type
    : ALTER MESSAGE TYPE message_type_name=id_ VALIDATION EQUAL
        (NONE | EMPTY | WELL_FORMED_XML | VALID_XML WITH SCHEMA COLLECTION schema_collection_name=id_)
    ;

alter_partition_function
    : ALTER PARTITION FUNCTION partition_function_name=id_ LR_BRACKET RR_BRACKET (MERGE | SPLIT) RANGE LR_BRACKET DECIMAL
        RR_BRACKET
    ;

alter_partition_scheme
    : ALTER PARTITION SCHEME partition_scheme_name=id_ NEXT USED file_group_name=id_?
    ;

alter_remote_service_binding
    : ALTER REMOTE SERVICE BINDING binding_name=id_ WITH (USER EQUAL user_name=id_)? (COMMA ANONYMOUS EQUAL (ON | OFF))?
    ;

create_remote_service_binding
    : CREATE REMOTE SERVICE BINDING binding_name=id_
        (AUTHORIZATION owner_name=id_)?
        TO SERVICE remote_service_name=STRING WITH
        (USER EQUAL user_name=id_)?
        (COMMA ANONYMOUS EQUAL (ON | OFF))?
    ;

create_resource_pool
    : CREATE RESOURCE POOL pool_name=id_ (
            WITH LR_BRACKET
                (COMMA? MIN_CPU_PERCENT EQUAL DECIMAL)?
                (COMMA? MAX_CPU_PERCENT EQUAL DECIMAL)?
                (COMMA? CAP_CPU_PERCENT EQUAL DECIMAL)?
                (
                    COMMA? AFFINITY SCHEDULER EQUAL (
                        AUTO
                        | LR_BRACKET (COMMA? (DECIMAL | DECIMAL TO DECIMAL))+ RR_BRACKET
                        | NUMANODE EQUAL LR_BRACKET (COMMA? (DECIMAL | DECIMAL TO DECIMAL))+ RR_BRACKET
                    )
                )?
                (COMMA? MIN_MEMORY_PERCENT EQUAL DECIMAL)?
                (COMMA? MAX_MEMORY_PERCENT EQUAL DECIMAL)?
                (COMMA? MIN_IOPS_PER_VOLUME EQUAL DECIMAL)?
                (COMMA? MAX_IOPS_PER_VOLUME EQUAL DECIMAL)? RR_BRACKET
        )?
    ;

alter_resource_governor
    : ALTER RESOURCE GOVERNOR (
            (DISABLE | RECONFIGURE)
            | WITH LR_BRACKET CLASSIFIER_FUNCTION EQUAL (schema_name=id_ DOT function_name=id_ | NULL_) RR_BRACKET
            | RESET STATISTICS
            | WITH LR_BRACKET MAX_OUTSTANDING_IO_PER_VOLUME EQUAL max_outstanding_io_per_volume=DECIMAL RR_BRACKET
        )
    ;
