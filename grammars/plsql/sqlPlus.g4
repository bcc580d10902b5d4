// Annotations, SQL*Plus commands, and clauses shared by queries and statements.
parser grammar sqlPlus;

annotations_clause
    : ANNOTATIONS LEFT_PAREN annotations_list RIGHT_PAREN
    ;

// Each list contains the rest of it after a comma.
annotations_list
    : (ADD (IF NOT EXISTS | OR REPLACE)? | DROP (IF EXISTS)? | REPLACE)? annotation (COMMA annotations_list)*
    ;

annotation
    : identifier CHAR_STRING?
    ;

sql_plus_command
    : EXIT
    | PROMPT_MESSAGE
    | SHOW (ERR | ERRORS)
    | whenever_command
    | timing_command
    | start_command
    | set_command
    | clear_command
    ;

start_command
    : START_CMD id_expression PERIOD (SQL | FILE_EXT)
    ;

whenever_command
    : WHENEVER (SQLERROR | OSERROR) (
        EXIT (SUCCESS | FAILURE | WARNING | variable_name | numeric) (COMMIT | ROLLBACK)?
        | CONTINUE (COMMIT | NONE | ROLLBACK)?
    )
    ;

set_command
    : SET (regular_id (OFF | ON) | regular_id (CHAR_STRING | ON | OFF | numeric | regular_id)) (regular_id (OFF | ON | numeric))*
    ;

timing_command
    : TIMING (START timing_text=id_expression* | SHOW | STOP)?
    ;

clear_command
    : CLEAR COLUMN? regular_id
    | ALL
    ;

partition_extension_clause
    : (PARTITION | SUBPARTITION) FOR? LEFT_PAREN expressions_? RIGHT_PAREN
    ;

column_alias
    : AS? (identifier | quoted_string)
    | AS
    ;

table_alias
    : identifier
    | quoted_string
    ;

where_clause
    : WHERE (CURRENT OF cursor_name | condition)
    ;

into_clause
    : (BULK COLLECT)? INTO (general_element | bind_variable) (COMMA (general_element | bind_variable))*
    ;
