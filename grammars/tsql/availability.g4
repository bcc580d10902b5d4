// Availability groups, broker priorities, certificates and column encryption keys.
parser grammar availability;

drop_availability_group
    : DROP AVAILABILITY GROUP group_name=id_
    ;

alter_availability_group
    : alter_availability_group_start alter_availability_group_options
    ;

alter_availability_group_start
    : ALTER AVAILABILITY GROUP group_name=id_
    ;

alter_availability_group_options
    : SET LR_BRACKET (
            AUTOMATED_BACKUP_PREFERENCE EQUAL (NONE | PRIMARY | SECONDARY | SECONDARY_ONLY)
            | FAILURE_CONDITION_LEVEL EQUAL DECIMAL
            | HEALTH_CHECK_TIMEOUT EQUAL milliseconds=DECIMAL
            | DB_FAILOVER EQUAL (OFF | ON)
            | REQUIRED_SYNCHRONIZED_SECONDARIES_TO_COMMIT EQUAL DECIMAL
        ) RR_BRACKET
    | ADD DATABASE database_name=id_
    | REMOVE DATABASE database_name=id_
    | ADD REPLICA ON server_instance=STRING WITH LR_BRACKET
        (ENDPOINT_URL EQUAL STRING)?
        (COMMA? AVAILABILITY_MODE EQUAL (ASYNCHRONOUS_COMMIT | SYNCHRONOUS_COMMIT))?
        (COMMA? FAILOVER_MODE EQUAL (AUTOMATIC | MANUAL))?
        (COMMA? SEEDING_MODE EQUAL (AUTOMATIC | MANUAL))?
        (COMMA? BACKUP_PRIORITY EQUAL DECIMAL)?
        (COMMA? PRIMARY_ROLE LR_BRACKET ALLOW_CONNECTIONS EQUAL (ALL | READ_WRITE) RR_BRACKET)?
        (COMMA? SECONDARY_ROLE LR_BRACKET ALLOW_CONNECTIONS EQUAL READ_ONLY RR_BRACKET)? RR_BRACKET
    | SECONDARY_ROLE LR_BRACKET
        (ALLOW_CONNECTIONS EQUAL (ALL | NO | READ_ONLY) | READ_ONLY_ROUTING_LIST EQUAL LR_BRACKET STRING RR_BRACKET) RR_BRACKET
    | PRIMARY_ROLE LR_BRACKET (
            ALLOW_CONNECTIONS EQUAL (ALL | NO | READ_ONLY)
            | READ_ONLY_ROUTING_LIST EQUAL LR_BRACKET ((COMMA? STRING)* | NONE) RR_BRACKET
            | SESSION_TIMEOUT EQUAL session_timeout=DECIMAL
        ) RR_BRACKET
    | MODIFY REPLICA ON server_instance=STRING
        (
            WITH LR_BRACKET (
                ENDPOINT_URL EQUAL STRING
                | AVAILABILITY_MODE EQUAL (ASYNCHRONOUS_COMMIT | SYNCHRONOUS_COMMIT)
                | FAILOVER_MODE EQUAL (AUTOMATIC | MANUAL)
                | SEEDING_MODE EQUAL (AUTOMATIC | MANUAL)
                | BACKUP_PRIORITY EQUAL DECIMAL
            ) RR_BRACKET
            | SECONDARY_ROLE LR_BRACKET
                (ALLOW_CONNECTIONS EQUAL (ALL | NO | READ_ONLY) | READ_ONLY_ROUTING_LIST EQUAL LR_BRACKET STRING RR_BRACKET)
                RR_BRACKET
            | PRIMARY_ROLE LR_BRACKET (
                    ALLOW_CONNECTIONS EQUAL (ALL | NO | READ_ONLY)
                    | READ_ONLY_ROUTING_LIST EQUAL LR_BRACKET ((COMMA? STRING)* | NONE) RR_BRACKET
                    | SESSION_TIMEOUT EQUAL session_timeout=DECIMAL
                ) RR_BRACKET
        )
    | REMOVE REPLICA ON STRING
    | JOIN
    | JOIN AVAILABILITY GROUP ON (
            COMMA? ag_name=STRING WITH LR_BRACKET LISTENER_URL EQUAL STRING COMMA AVAILABILITY_MODE EQUAL
                (ASYNCHRONOUS_COMMIT | SYNCHRONOUS_COMMIT) COMMA FAILOVER_MODE EQUAL MANUAL COMMA SEEDING_MODE EQUAL
                (AUTOMATIC | MANUAL) RR_BRACKET
        )+
    | MODIFY AVAILABILITY GROUP ON (
            COMMA? ag_name_modified=STRING WITH LR_BRACKET LISTENER_URL EQUAL STRING
                (COMMA? AVAILABILITY_MODE EQUAL (ASYNCHRONOUS_COMMIT | SYNCHRONOUS_COMMIT))?
                (COMMA? FAILOVER_MODE EQUAL MANUAL)?
                (COMMA? SEEDING_MODE EQUAL (AUTOMATIC | MANUAL))? RR_BRACKET
        )+
    | GRANT CREATE ANY DATABASE
    | DENY CREATE ANY DATABASE
    | FAILOVER
    | FORCE_FAILOVER_ALLOW_DATA_LOSS
    | ADD LISTENER listener_name=STRING LR_BRACKET
        (
            WITH DHCP ON LR_BRACKET ip_v4_failover ip_v4_failover RR_BRACKET
            | WITH IP LR_BRACKET
                (COMMA? LR_BRACKET (ip_v4_failover COMMA ip_v4_failover | ip_v6_failover) RR_BRACKET)+
                RR_BRACKET (COMMA PORT EQUAL DECIMAL)?
        ) RR_BRACKET
    | MODIFY LISTENER (ADD IP LR_BRACKET (ip_v4_failover ip_v4_failover | ip_v6_failover) RR_BRACKET | PORT EQUAL DECIMAL)
    | RESTART LISTENER STRING
    | REMOVE LISTENER STRING
    | OFFLINE
    | WITH LR_BRACKET DTC_SUPPORT EQUAL PER_DB RR_BRACKET
    ;

ip_v4_failover
    : STRING
    ;

ip_v6_failover
    : STRING
    ;

create_or_alter_broker_priority
    : (CREATE | ALTER) BROKER PRIORITY ConversationPriorityName=id_ FOR CONVERSATION
        (
            SET LR_BRACKET (
                COMMA? (
                    CONTRACT_NAME EQUAL (id_ | ANY)
                    | LOCAL_SERVICE_NAME EQUAL (id_ | ANY)
                    | REMOTE_SERVICE_NAME EQUAL (STRING | ANY)
                    | PRIORITY_LEVEL EQUAL (DECIMAL | DEFAULT)
                )
            )+ RR_BRACKET
        )?
    ;

drop_broker_priority
    : DROP BROKER PRIORITY ConversationPriorityName=id_
    ;

alter_certificate
    : ALTER CERTIFICATE certificate_name=id_
        (
            REMOVE PRIVATE_KEY
            | WITH PRIVATE KEY LR_BRACKET (
                    FILE EQUAL STRING COMMA?
                    | DECRYPTION BY PASSWORD EQUAL STRING COMMA?
                    | ENCRYPTION BY PASSWORD EQUAL STRING COMMA?
                )+ RR_BRACKET
            | WITH ACTIVE FOR BEGIN_DIALOG EQUAL (OFF | ON)
        )
    ;

alter_column_encryption_key
    : ALTER COLUMN ENCRYPTION KEY column_encryption_key=id_ (ADD | DROP) VALUE LR_BRACKET COLUMN_MASTER_KEY EQUAL
        column_master_key_name=id_ (COMMA ALGORITHM EQUAL algorithm_name=STRING COMMA ENCRYPTED_VALUE EQUAL BINARY)? RR_BRACKET
    ;

create_column_encryption_key
    : CREATE COLUMN ENCRYPTION KEY column_encryption_key=id_ WITH VALUES
        (
            LR_BRACKET COMMA? COLUMN_MASTER_KEY EQUAL column_master_key_name=id_ COMMA ALGORITHM EQUAL algorithm_name=STRING
                COMMA ENCRYPTED_VALUE EQUAL encrypted_value=BINARY RR_BRACKET COMMA?
        )+
    ;
