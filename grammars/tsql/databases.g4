// ALTER DATABASE, its options, and database mirroring.
parser grammar databases;

alter_database
    : ALTER DATABASE (database=id_ | CURRENT)
        (
            MODIFY NAME EQUAL new_name=id_
            | COLLATE collation=id_
            | SET database_optionspec (WITH termination)?
            | add_or_modify_files
            | add_or_modify_filegroups
        ) SEMI?
    ;

add_or_modify_files
    : ADD FILE filespec (COMMA filespec)* (TO FILEGROUP filegroup_name=id_)?
    | ADD LOG FILE filespec (COMMA filespec)*
    | REMOVE FILE logical_file_name=id_
    | MODIFY FILE filespec
    ;

filespec
    : LR_BRACKET NAME EQUAL name=id_or_string (COMMA NEWNAME EQUAL new_name=id_or_string)?
        (COMMA FILENAME EQUAL file_name=STRING)? (COMMA SIZE EQUAL size=file_size)?
        (COMMA MAXSIZE EQUAL (max_size=file_size | UNLIMITED))? (COMMA FILEGROWTH EQUAL growth_increment=file_size)?
        (COMMA OFFLINE)? RR_BRACKET
    ;

add_or_modify_filegroups
    : ADD FILEGROUP filegroup_name=id_ (CONTAINS FILESTREAM | CONTAINS MEMORY_OPTIMIZED_DATA)?
    | REMOVE FILEGROUP filegrou_name=id_
    | MODIFY FILEGROUP filegrou_name=id_ (
            filegroup_updatability_option
            | DEFAULT
            | NAME EQUAL new_filegroup_name=id_
            | AUTOGROW_SINGLE_FILE
            | AUTOGROW_ALL_FILES
        )
    ;

filegroup_updatability_option
    : READONLY
    | READWRITE
    | READ_ONLY
    | READ_WRITE
    ;

database_optionspec
    : auto_option
    | change_tracking_option
    | containment_option
    | cursor_option
    | database_mirroring_option
    | date_correlation_optimization_option
    | db_encryption_option
    | db_state_option
    | db_update_option
    | db_user_access_option
    | delayed_durability_option
    | external_access_option
    | FILESTREAM database_filestream_option
    | hadr_options
    | mixed_page_allocation_option
    | parameterization_option
    | recovery_option
    | service_broker_option
    | snapshot_option
    | sql_option
    | target_recovery_time_option
    | termination
    ;

auto_option
    : AUTO_CLOSE on_off
    | AUTO_CREATE_STATISTICS (OFF | ON (LR_BRACKET INCREMENTAL EQUAL on_off RR_BRACKET)?)
    | AUTO_SHRINK on_off
    | AUTO_UPDATE_STATISTICS on_off
    | AUTO_UPDATE_STATISTICS_ASYNC (ON | OFF)
    ;

change_tracking_option
    : CHANGE_TRACKING EQUAL (OFF | ON LR_BRACKET (change_tracking_option_list (COMMA change_tracking_option_list)*)* RR_BRACKET)
    ;

change_tracking_option_list
    : AUTO_CLEANUP EQUAL on_off
    | CHANGE_RETENTION EQUAL DECIMAL (DAYS | HOURS | MINUTES)
    ;

containment_option
    : CONTAINMENT EQUAL (NONE | PARTIAL)
    ;

cursor_option
    : CURSOR_CLOSE_ON_COMMIT on_off
    | CURSOR_DEFAULT (LOCAL | GLOBAL)
    ;

alter_endpoint
    : ALTER ENDPOINT endpointname=id_
        (AUTHORIZATION login=id_)?
        (STATE EQUAL state=(STARTED | STOPPED | DISABLED))?
        AS TCP LR_BRACKET endpoint_listener_clause RR_BRACKET
        (
            FOR TSQL LR_BRACKET RR_BRACKET
            | FOR SERVICE_BROKER LR_BRACKET endpoint_authentication_clause
                (COMMA? endpoint_encryption_alogorithm_clause)?
                (COMMA? MESSAGE_FORWARDING EQUAL (ENABLED | DISABLED))?
                (COMMA? MESSAGE_FORWARD_SIZE EQUAL DECIMAL)? RR_BRACKET
            | FOR DATABASE_MIRRORING LR_BRACKET endpoint_authentication_clause
                (COMMA? endpoint_encryption_alogorithm_clause)?
                COMMA? ROLE EQUAL (WITNESS | PARTNER | ALL) RR_BRACKET
        )?
    ;

database_mirroring_option
    : mirroring_set_option
    ;

mirroring_set_option
    : mirroring_partner partner_option
    | mirroring_witness witness_option
    ;

mirroring_partner
    : PARTNER
    ;

mirroring_witness
    : WITNESS
    ;

witness_partner_equal
    : EQUAL
    ;

partner_option
    : witness_partner_equal partner_server
    | FAILOVER
    | FORCE_SERVICE_ALLOW_DATA_LOSS
    | OFF
    | RESUME
    | SAFETY (FULL | OFF)
    | SUSPEND
    | TIMEOUT DECIMAL
    ;

witness_option
    : witness_partner_equal witness_server
    | OFF
    ;

witness_server
    : partner_server
    ;

// An address without quotes: TCP://srv1.dept.corp:5022.
partner_server
    : partner_server_tcp_prefix host mirroring_host_port_seperator port_number
    ;

mirroring_host_port_seperator
    : COLON
    ;

partner_server_tcp_prefix
    : TCP COLON DOUBLE_FORWARD_SLASH
    ;

port_number
    : DECIMAL
    ;

host
    : id_ DOT host
    | (id_ DOT | id_)
    ;

date_correlation_optimization_option
    : DATE_CORRELATION_OPTIMIZATION on_off
    ;

db_encryption_option
    : ENCRYPTION on_off
    ;

db_state_option
    : ONLINE
    | OFFLINE
    | EMERGENCY
    ;

db_update_option
    : READ_ONLY
    | READ_WRITE
    ;

db_user_access_option
    : SINGLE_USER
    | RESTRICTED_USER
    | MULTI_USER
    ;

delayed_durability_option
    : DELAYED_DURABILITY EQUAL (DISABLED | ALLOWED | FORCED)
    ;

external_access_option
    : DB_CHAINING on_off
    | TRUSTWORTHY on_off
    | DEFAULT_LANGUAGE EQUAL (id_ | STRING)
    | DEFAULT_FULLTEXT_LANGUAGE EQUAL (id_ | STRING)
    | NESTED_TRIGGERS EQUAL (ON | OFF)
    | TRANSFORM_NOISE_WORDS EQUAL (ON | OFF)
    | TWO_DIGIT_YEAR_CUTOFF EQUAL DECIMAL
    ;

hadr_options
    : HADR (AVAILABILITY GROUP EQUAL availability_group_name=id_ | OFF | (SUSPEND | RESUME))
    ;

mixed_page_allocation_option
    : MIXED_PAGE_ALLOCATION (ON | OFF)
    ;

parameterization_option
    : PARAMETERIZATION (SIMPLE | FORCED)
    ;

recovery_option
    : RECOVERY (FULL | SIMPLE | BULK_LOGGED)
    | TORN_PAGE_DETECTION on_off
    | ACCELERATED_DATABASE_RECOVERY EQUAL on_off
    | PAGE_VERIFY (CHECKSUM | TORN_PAGE_DETECTION | NONE)
    ;

service_broker_option
    : ENABLE_BROKER
    | DISABLE_BROKER
    | NEW_BROKER
    | ERROR_BROKER_CONVERSATIONS
    | HONOR_BROKER_PRIORITY on_off
    ;

// The last alternative matches MEMORY_OPTIMIZED_ELEVATE_TO_SNAPSHOT, which isn't a keyword, and other new switches.
snapshot_option
    : ALLOW_SNAPSHOT_ISOLATION on_off
    | READ_COMMITTED_SNAPSHOT (ON | OFF)
    | ID EQUAL (ON | OFF)
    ;

sql_option
    : ANSI_NULL_DEFAULT on_off
    | ANSI_NULLS on_off
    | ANSI_PADDING on_off
    | ANSI_WARNINGS on_off
    | ARITHABORT on_off
    | COMPATIBILITY_LEVEL EQUAL DECIMAL
    | CONCAT_NULL_YIELDS_NULL on_off
    | NUMERIC_ROUNDABORT on_off
    | QUOTED_IDENTIFIER on_off
    | RECURSIVE_TRIGGERS on_off
    ;

target_recovery_time_option
    : TARGET_RECOVERY_TIME EQUAL DECIMAL (SECONDS | MINUTES)
    ;

termination
    : ROLLBACK AFTER seconds=DECIMAL
    | ROLLBACK IMMEDIATE
    | NO_WAIT
    ;
