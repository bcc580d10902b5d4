// Partition functions and schemes, queues, contracts, and the kinds of conversation statements.
parser grammar queues;

create_partition_function
    : CREATE PARTITION FUNCTION partition_function_name=id_ LR_BRACKET input_parameter_type=data_type RR_BRACKET AS RANGE
        (LEFT | RIGHT)? FOR VALUES LR_BRACKET boundary_values=expression_list_ RR_BRACKET
    ;

create_partition_scheme
    : CREATE PARTITION SCHEME partition_scheme_name=id_ AS PARTITION partition_function_name=id_ ALL? TO LR_BRACKET
        file_group_names+=id_ (COMMA file_group_names+=id_)* RR_BRACKET
    ;

create_queue
    : CREATE QUEUE (full_table_name | queue_name=id_) queue_settings? (ON filegroup=id_ | DEFAULT)?
    ;

queue_settings
    : WITH
        (STATUS EQUAL on_off COMMA?)?
        (RETENTION EQUAL on_off COMMA?)?
        (
            ACTIVATION LR_BRACKET (
                (STATUS EQUAL on_off COMMA?)?
                    (PROCEDURE_NAME EQUAL func_proc_name_database_schema COMMA?)?
                    (MAX_QUEUE_READERS EQUAL max_readers=DECIMAL COMMA?)?
                    (EXECUTE AS (SELF | user_name=STRING | OWNER) COMMA?)?
                | DROP
            )
                RR_BRACKET COMMA?
        )?
        (POISON_MESSAGE_HANDLING LR_BRACKET STATUS EQUAL on_off RR_BRACKET)?
    ;

alter_queue
    : ALTER QUEUE (full_table_name | queue_name=id_) (queue_settings | queue_action)
    ;

queue_action
    : REBUILD (WITH LR_BRACKET queue_rebuild_options RR_BRACKET)?
    | REORGANIZE (WITH LOB_COMPACTION EQUAL on_off)?
    | MOVE TO (id_ | DEFAULT)
    ;

queue_rebuild_options
    : MAXDOP EQUAL DECIMAL
    ;

create_contract
    : CREATE CONTRACT contract_name
        (AUTHORIZATION owner_name=id_)?
        LR_BRACKET
        ((message_type_name=id_ | DEFAULT) SENT BY (ANY | INITIATOR | TARGET) COMMA?)+ RR_BRACKET
    ;

conversation_statement
    : begin_conversation_timer
    | begin_conversation_dialog
    | end_conversation
    | get_conversation
    | send_conversation
    | waitfor_conversation
    ;

message_statement
    : CREATE MESSAGE TYPE message_type_name=id_
        (AUTHORIZATION owner_name=id_)?
        VALIDATION EQUAL (NONE | EMPTY | WELL_FORMED_XML | VALID_XML WITH SCHEMA COLLECTION schema_collection_name=id_)
    ;
