// DECLARE, cursors, BACKUP, KILL and EXECUTE.
parser grammar execution;

declare_statement
    : DECLARE LOCAL_ID AS? (data_type | table_type_definition | table_name)
    | DECLARE loc+=declare_local (COMMA loc+=declare_local)*
    | DECLARE LOCAL_ID AS? xml_type_definition
    | WITH XMLNAMESPACES LR_BRACKET xml_dec+=xml_declaration (COMMA xml_dec+=xml_declaration)* RR_BRACKET
    ;

xml_declaration
    : xml_namespace_uri=STRING AS id_
    | DEFAULT STRING
    ;

cursor_statement
    : CLOSE GLOBAL? cursor_name SEMI?
    | DEALLOCATE GLOBAL? CURSOR? cursor_name SEMI?
    | declare_cursor
    | fetch_cursor
    | OPEN GLOBAL? cursor_name SEMI?
    ;

backup_database
    : BACKUP DATABASE (database_name=id_ | LOCAL_ID)
        (
            (READ_WRITE_FILEGROUPS | (FILE | FILEGROUP) EQUAL (id_or_string | LOCAL_ID))
                (COMMA (FILE | FILEGROUP) EQUAL (id_or_string | LOCAL_ID))*
        )?
        TO ((DISK | TAPE | URL) EQUAL (STRING | LOCAL_ID) | logical_device_name=id_ | LOCAL_ID)
        ((COMMA | MIRROR TO) ((DISK | TAPE | URL) EQUAL (STRING | LOCAL_ID) | logical_device_name=id_ | LOCAL_ID))*
        (
            WITH (
                COMMA? DIFFERENTIAL
                | COMMA? COPY_ONLY
                | COMMA? (COMPRESSION | NO_COMPRESSION)
                | COMMA? DESCRIPTION EQUAL (STRING | LOCAL_ID)
                | COMMA? NAME EQUAL (id_or_string | LOCAL_ID)
                | COMMA? CREDENTIAL (EQUAL (id_or_string | LOCAL_ID))?
                | COMMA? FILE_SNAPSHOT
                | COMMA? (EXPIREDATE EQUAL (STRING | LOCAL_ID) | RETAINDAYS EQUAL (DECIMAL | LOCAL_ID))
                | COMMA? (INIT | NOINIT)
                | COMMA? (NOSKIP | SKIP_KEYWORD)
                | COMMA? (FORMAT | NOFORMAT)
                | COMMA? MEDIADESCRIPTION EQUAL (STRING | id_)
                | COMMA? MEDIANAME EQUAL medianame=STRING
                | COMMA? BLOCKSIZE EQUAL (DECIMAL | id_)
                | COMMA? BUFFERCOUNT EQUAL (DECIMAL | id_)
                | COMMA? MAXTRANSFER EQUAL (DECIMAL | id_)
                | COMMA? (CHECKSUM | NO_CHECKSUM)
                | COMMA? (CONTINUE_AFTER_ERROR | STOP_ON_ERROR)
                | COMMA? RESTART
                | COMMA? STATS (EQUAL stats_percent=DECIMAL)?
                | COMMA? (NOREWIND | REWIND)
                | COMMA? (LOAD | NOUNLOAD)
                | COMMA? ENCRYPTION LR_BRACKET ALGORITHM EQUAL (AES_128 | AES_192 | AES_256 | TRIPLE_DES_3KEY) COMMA SERVER
                    CERTIFICATE EQUAL (encryptor_name=id_ | SERVER ASYMMETRIC KEY EQUAL encryptor_name=id_) RR_BRACKET
            )*
        )?
    ;

backup_log
    : BACKUP LOG (database_name=id_ | LOCAL_ID) TO
        ((DISK | TAPE | URL) EQUAL (STRING | LOCAL_ID) | logical_device_name=id_ | LOCAL_ID)
        ((COMMA | MIRROR TO) ((DISK | TAPE | URL) EQUAL (STRING | LOCAL_ID) | logical_device_name=id_ | LOCAL_ID))*
        (
            WITH (
                COMMA? COPY_ONLY
                | COMMA? (COMPRESSION | NO_COMPRESSION)
                | COMMA? DESCRIPTION EQUAL (STRING | LOCAL_ID)
                | COMMA? NAME EQUAL (id_or_string | LOCAL_ID)
                | COMMA? CREDENTIAL (EQUAL (id_or_string | LOCAL_ID))?
                | COMMA? FILE_SNAPSHOT
                | COMMA? EXPIREDATE EQUAL (STRING | LOCAL_ID)
                | COMMA? RETAINDAYS EQUAL (DECIMAL | LOCAL_ID)
                | COMMA? (INIT | NOINIT)
                | COMMA? (NOSKIP | SKIP_KEYWORD)
                | COMMA? (FORMAT | NOFORMAT)
                | COMMA? MEDIADESCRIPTION EQUAL (STRING | id_)
                | COMMA? MEDIANAME EQUAL medianame=STRING
                | COMMA? BLOCKSIZE EQUAL (DECIMAL | id_)
                | COMMA? BUFFERCOUNT EQUAL (DECIMAL | id_)
                | COMMA? MAXTRANSFER EQUAL (DECIMAL | id_)
                | COMMA? (CHECKSUM | NO_CHECKSUM)
                | COMMA? (CONTINUE_AFTER_ERROR | STOP_ON_ERROR)
                | COMMA? RESTART
                | COMMA? STATS (EQUAL stats_percent=DECIMAL)?
                | COMMA? (NOREWIND | REWIND)
                | COMMA? (LOAD | NOUNLOAD)
                | COMMA? (NORECOVERY | STANDBY EQUAL undo_file_name=STRING)
                | COMMA? NO_TRUNCATE
                | COMMA? ENCRYPTION LR_BRACKET ALGORITHM EQUAL (AES_128 | AES_192 | AES_256 | TRIPLE_DES_3KEY) COMMA SERVER
                    CERTIFICATE EQUAL (encryptor_name=id_ | SERVER ASYMMETRIC KEY EQUAL encryptor_name=id_) RR_BRACKET
            )*
        )?
    ;

backup_certificate
    : BACKUP CERTIFICATE certname=id_ TO FILE EQUAL cert_file=STRING
        (
            WITH PRIVATE KEY LR_BRACKET (
                COMMA? FILE EQUAL private_key_file=STRING
                | COMMA? ENCRYPTION BY PASSWORD EQUAL encryption_password=STRING
                | COMMA? DECRYPTION BY PASSWORD EQUAL decryption_pasword=STRING
            )+ RR_BRACKET
        )?
    ;

backup_master_key
    : BACKUP MASTER KEY TO FILE EQUAL master_key_backup_file=STRING ENCRYPTION BY PASSWORD EQUAL encryption_password=STRING
    ;

backup_service_master_key
    : BACKUP SERVICE MASTER KEY TO FILE EQUAL service_master_key_backup_file=STRING ENCRYPTION BY PASSWORD EQUAL
        encryption_password=STRING
    ;

kill_statement
    : KILL (kill_process | kill_query_notification | kill_stats_job)
    ;

kill_process
    : (session_id=(DECIMAL | STRING) | UOW) (WITH STATUSONLY)?
    ;

kill_query_notification
    : QUERY NOTIFICATION SUBSCRIPTION (ALL | subscription_id=DECIMAL)
    ;

kill_stats_job
    : STATS JOB job_id=DECIMAL
    ;

execute_statement
    : EXECUTE execute_body SEMI?
    ;

// A procedure call without EXECUTE. Only the first statement of a batch can be one.
execute_body_batch
    : func_proc_name_server_database_schema (execute_statement_arg (COMMA execute_statement_arg)*)? SEMI?
    ;

execute_body
    : (return_status=LOCAL_ID EQUAL)? (func_proc_name_server_database_schema | execute_var_string) execute_statement_arg?
    | LR_BRACKET execute_var_string (COMMA execute_var_string)* RR_BRACKET
        (AS (LOGIN | USER) EQUAL STRING)?
        (AT_KEYWORD linkedServer=id_)?
    | AS ((LOGIN | USER) EQUAL STRING | CALLER)
    ;

execute_statement_arg
    : execute_statement_arg_unnamed (COMMA execute_statement_arg)*
    | execute_statement_arg_named (COMMA execute_statement_arg_named)*
    ;

execute_statement_arg_named
    : name=LOCAL_ID EQUAL value=execute_parameter
    ;

execute_statement_arg_unnamed
    : value=execute_parameter
    ;

execute_parameter
    : (constant | LOCAL_ID (OUTPUT | OUT)? | id_ | DEFAULT | NULL_)
    ;

// Every second part of the text has to be a variable.
execute_var_string
    : LOCAL_ID (OUTPUT | OUT)? (PLUS LOCAL_ID (PLUS execute_var_string)?)?
    | STRING (PLUS LOCAL_ID (PLUS execute_var_string)?)?
    ;
