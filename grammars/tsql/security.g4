// Permissions, keys and certificates, SET, transactions and short server commands.
parser grammar security;

security_statement
    : execute_clause SEMI?
    | GRANT (ALL PRIVILEGES? | grant_permission (LR_BRACKET column_name_list RR_BRACKET)?)
        (ON (class_type_for_grant DOUBLE_COLON)? on_id=table_name)?
        TO to_principal+=principal_id (COMMA to_principal+=principal_id)*
        (WITH GRANT OPTION)?
        (AS as_principal=principal_id)? SEMI?
    | REVERT (WITH COOKIE EQUAL LOCAL_ID)? SEMI?
    | open_key
    | close_key
    | create_key
    | create_certificate
    ;

principal_id
    : id_
    | PUBLIC
    ;

create_certificate
    : CREATE CERTIFICATE certificate_name=id_
        (AUTHORIZATION user_name=id_)?
        (FROM existing_keys | generate_new_keys)
        (ACTIVE FOR BEGIN DIALOG EQUAL on_off)?
    ;

existing_keys
    : ASSEMBLY assembly_name=id_
    | EXECUTABLE? FILE EQUAL path_to_file=STRING (WITH PRIVATE KEY LR_BRACKET private_key_options RR_BRACKET)?
    ;

private_key_options
    : (FILE | BINARY) EQUAL path=STRING (COMMA (DECRYPTION | ENCRYPTION) BY PASSWORD EQUAL password=STRING)?
    ;

generate_new_keys
    : (ENCRYPTION BY PASSWORD EQUAL password=STRING)? WITH SUBJECT EQUAL certificate_subject_name=STRING (COMMA date_options)*
    ;

date_options
    : (EXPIRY_DATE | START_DATE) EQUAL STRING
    ;

open_key
    : OPEN SYMMETRIC KEY key_name=id_ DECRYPTION BY decryption_mechanism
    | OPEN MASTER KEY DECRYPTION BY PASSWORD EQUAL password=STRING
    ;

close_key
    : CLOSE SYMMETRIC KEY key_name=id_
    | CLOSE ALL SYMMETRIC KEYS
    | CLOSE MASTER KEY
    ;

create_key
    : CREATE MASTER KEY ENCRYPTION BY PASSWORD EQUAL password=STRING
    | CREATE SYMMETRIC KEY key_name=id_
        (AUTHORIZATION user_name=id_)?
        (FROM PROVIDER provider_name=id_)?
        WITH
        ((key_options | ENCRYPTION BY encryption_mechanism) COMMA?)+
    ;

key_options
    : KEY_SOURCE EQUAL pass_phrase=STRING
    | ALGORITHM EQUAL algorithm
    | IDENTITY_VALUE EQUAL identity_phrase=STRING
    | PROVIDER_KEY_NAME EQUAL key_name_in_provider=STRING
    | CREATION_DISPOSITION EQUAL (CREATE_NEW | OPEN_EXISTING)
    ;

algorithm
    : (AES_128 | AES_192 | AES_256 | DES | DESX | RC2 | RC4 | RC4_128 | TRIPLE_DES | TRIPLE_DES_3KEY)
    ;

encryption_mechanism
    : CERTIFICATE certificate_name=id_
    | ASYMMETRIC KEY asym_key_name=id_
    | SYMMETRIC KEY decrypting_Key_name=id_
    | PASSWORD EQUAL STRING
    ;

decryption_mechanism
    : CERTIFICATE certificate_name=id_ (WITH PASSWORD EQUAL STRING)?
    | ASYMMETRIC KEY asym_key_name=id_ (WITH PASSWORD EQUAL STRING)?
    | SYMMETRIC KEY decrypting_Key_name=id_
    | PASSWORD EQUAL STRING
    ;

grant_permission
    : ADMINISTER (BULK OPERATIONS | DATABASE BULK OPERATIONS)
    | ALTER (
            ANY (
                APPLICATION ROLE
                | ASSEMBLY
                | ASYMMETRIC KEY
                | AVAILABILITY GROUP
                | CERTIFICATE
                | COLUMN (ENCRYPTION KEY | MASTER KEY)
                | CONNECTION
                | CONTRACT
                | CREDENTIAL
                | DATABASE (AUDIT | DDL TRIGGER | EVENT (NOTIFICATION | SESSION) | SCOPED CONFIGURATION)?
                | DATASPACE
                | ENDPOINT
                | EVENT (NOTIFICATION | SESSION)
                | EXTERNAL (DATA SOURCE | FILE FORMAT | LIBRARY)
                | FULLTEXT CATALOG
                | LINKED SERVER
                | LOGIN
                | MASK
                | MESSAGE TYPE
                | REMOTE SERVICE BINDING
                | ROLE
                | ROUTE
                | SCHEMA
                | SECURITY POLICY
                | SERVER (AUDIT | ROLE)
                | SERVICE
                | SYMMETRIC KEY
                | USER
            )
            | RESOURCES
            | SERVER STATE
            | SETTINGS
            | TRACE
        )?
    | AUTHENTICATE SERVER?
    | BACKUP (DATABASE | LOG)
    | CHECKPOINT
    | CONNECT (ANY DATABASE | REPLICATION | SQL)?
    | CONTROL SERVER?
    | CREATE (
            AGGREGATE
            | ANY DATABASE
            | ASSEMBLY
            | ASYMMETRIC KEY
            | AVAILABILITY GROUP
            | CERTIFICATE
            | CONTRACT
            | DATABASE (DDL EVENT NOTIFICATION)?
            | DDL EVENT NOTIFICATION
            | DEFAULT
            | ENDPOINT
            | EXTERNAL LIBRARY
            | FULLTEXT CATALOG
            | FUNCTION
            | MESSAGE TYPE
            | PROCEDURE
            | QUEUE
            | REMOTE SERVICE BINDING
            | ROLE
            | ROUTE
            | RULE
            | SCHEMA
            | SEQUENCE
            | SERVER ROLE
            | SERVICE
            | SYMMETRIC KEY
            | SYNONYM
            | TABLE
            | TRACE EVENT NOTIFICATION
            | TYPE
            | VIEW
            | XML SCHEMA COLLECTION
        )
    | DELETE
    | EXECUTE (ANY EXTERNAL SCRIPT)?
    | EXTERNAL ACCESS ASSEMBLY
    | IMPERSONATE (ANY LOGIN)?
    | INSERT
    | KILL DATABASE CONNECTION
    | RECEIVE
    | REFERENCES
    | SELECT (ALL USER SECURABLES)?
    | SEND
    | SHOWPLAN
    | SHUTDOWN
    | SUBSCRIBE QUERY NOTIFICATIONS
    | TAKE OWNERSHIP
    | UNMASK
    | UNSAFE ASSEMBLY
    | UPDATE
    | VIEW (
            ANY (DATABASE | DEFINITION | COLUMN (ENCRYPTION | MASTER) KEY DEFINITION)
            | CHANGE TRACKING
            | DATABASE STATE
            | DEFINITION
            | SERVER STATE
        )
    ;

set_statement
    : SET LOCAL_ID (DOT member_name=id_)? EQUAL expression
    | SET LOCAL_ID assignment_operator expression
    | SET LOCAL_ID EQUAL CURSOR declare_set_cursor_common (FOR (READ ONLY | UPDATE (OF column_name_list)?))?
    | set_special
    ;

transaction_statement
    : BEGIN DISTRIBUTED? (TRAN | TRANSACTION) ((id_ | LOCAL_ID) (WITH MARK STRING?)?)?
    | COMMIT (WORK | (TRAN | TRANSACTION) (id_ | LOCAL_ID)?)? (WITH LR_BRACKET DELAYED_DURABILITY EQUAL on_off RR_BRACKET)?
    | ROLLBACK (WORK | (TRAN | TRANSACTION) (id_ | LOCAL_ID)?)?
    | SAVE (TRAN | TRANSACTION) (id_ | LOCAL_ID)
    ;

go_statement
    : GO count=DECIMAL?
    ;

use_statement
    : USE database=id_
    ;

setuser_statement
    : SETUSER user=STRING?
    ;

reconfigure_statement
    : RECONFIGURE (WITH OVERRIDE)?
    ;

shutdown_statement
    : SHUTDOWN (WITH NOWAIT)?
    ;

checkpoint_statement
    : CHECKPOINT checkPointDuration=DECIMAL?
    ;
