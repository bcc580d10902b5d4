// Blocks, declarations and statements of PL/SQL.
parser grammar blocks;

anonymous_block
    : (DECLARE seq_of_declare_specs??)? BEGIN seq_of_statements (EXCEPTION exception_handler+)? END
    ;

invoker_rights_clause
    : AUTHID (CURRENT_USER | DEFINER)
    ;

call_spec
    : java_spec
    | c_spec
    ;

java_spec
    : LANGUAGE JAVA NAME CHAR_STRING
    ;

c_spec
    : (LANGUAGE C_LETTER | EXTERNAL) (NAME id_expression LIBRARY identifier | LIBRARY identifier (NAME id_expression)?)
        c_agent_in_clause? (WITH CONTEXT)? c_parameters_clause?
    ;

c_agent_in_clause
    : AGENT IN LEFT_PAREN expressions_ RIGHT_PAREN
    ;

c_parameters_clause
    : PARAMETERS LEFT_PAREN c_external_parameter (COMMA c_external_parameter)* RIGHT_PAREN
    ;

c_external_parameter
    : CONTEXT
    | SELF (TDO | c_property)?
    | (parameter_name | RETURN) c_property? (BY REFERENCE)? external_datatype=regular_id?
    ;

c_property
    : INDICATOR (STRUCT | TDO)?
    | LENGTH
    | DURATION
    | MAXLEN
    | CHARSETID
    | CHARSETFORM
    ;

parameter
    : parameter_name (IN | INOUT | NOCOPY | OUT)* type_spec? default_value_part?
    ;

default_value_part
    : (DEFAULT | ASSIGN_OP) expression
    ;

// BEGIN can be the name of a variable, so declarations end as early as possible, here and in every rule that has some:
// `IS BEGIN open; BEGIN work; END; END;` declares nothing.
seq_of_declare_specs
    : declare_spec+?
    ;

declare_spec
    : pragma_declaration
    | exception_declaration
    | procedure_spec
    | function_spec
    | variable_declaration
    | subtype_declaration
    | cursor_declaration
    | type_declaration
    | procedure_body
    | function_body
    | selection_directive
    ;

variable_declaration
    : identifier CONSTANT? type_spec (NOT? NULL_)? default_value_part? SEMICOLON
    ;

subtype_declaration
    : SUBTYPE identifier IS type_spec (RANGE expression DOUBLE_PERIOD expression)? (NOT NULL_)? SEMICOLON
    ;

cursor_declaration
    : CURSOR identifier (LEFT_PAREN parameter_spec (COMMA parameter_spec)* RIGHT_PAREN)? (RETURN type_spec)?
        (IS select_statement)? SEMICOLON
    ;

parameter_spec
    : parameter_name (IN? type_spec)? default_value_part?
    ;

exception_declaration
    : identifier EXCEPTION SEMICOLON
    ;

// PRAGMA can also be the name of a variable, so only known pragmas are accepted without arguments.
pragma_declaration
    : PRAGMA (
        SERIALLY_REUSABLE
        | AUTONOMOUS_TRANSACTION
        | UDF
        | EXCEPTION_INIT LEFT_PAREN exception_name COMMA (numeric | numeric_negative) RIGHT_PAREN
        | INLINE LEFT_PAREN identifier COMMA expression RIGHT_PAREN
        | RESTRICT_REFERENCES LEFT_PAREN (identifier | DEFAULT) (COMMA identifier)+ RIGHT_PAREN
        | DEPRECATE LEFT_PAREN identifier (COMMA expression)? RIGHT_PAREN
        | REGULAR_ID LEFT_PAREN expressions_ RIGHT_PAREN
    ) SEMICOLON
    ;

record_type_def
    : RECORD LEFT_PAREN field_spec (COMMA field_spec)* RIGHT_PAREN
    ;

field_spec
    : column_name type_spec? (NOT NULL_)? default_value_part?
    ;

ref_cursor_type_def
    : REF CURSOR (RETURN type_spec)?
    ;

type_declaration
    : TYPE identifier IS (table_type_def | varray_type_def | record_type_def | ref_cursor_type_def) SEMICOLON
    ;

table_type_def
    : TABLE OF type_spec (NOT NULL_)? table_indexed_by_part?
    ;

table_indexed_by_part
    : (idx1=INDEXED | idx2=INDEX) BY type_spec
    ;

varray_type_def
    : (VARRAY | VARYING? ARRAY) LEFT_PAREN expression RIGHT_PAREN OF type_spec (NOT NULL_)?
    ;

// The last semicolon can be missing at the end of the text.
seq_of_statements
    : (pragma_declaration* statement (SEMICOLON | EOF) | label_declaration | selection_directive)+
    ;

label_declaration
    : ltp1=LESS_THAN_OP LESS_THAN_OP label_name GREATER_THAN_OP GREATER_THAN_OP
    ;

// Several alternatives fit the same text, and the first one wins: `list.DELETE(1)` is a method of a collection, not a call.
statement
    : body
    | block
    | assignment_statement
    | continue_statement
    | exit_statement
    | goto_statement
    | if_statement
    | loop_statement
    | forall_statement
    | null_statement
    | raise_statement
    | return_statement
    | case_statement
    | sql_statement
    | call_statement
    | pipe_row_statement
    | grant_statement
    ;

assignment_statement
    : (general_element | bind_variable) ASSIGN_OP expression
    ;

continue_statement
    : CONTINUE label_name? (WHEN condition)?
    ;

exit_statement
    : EXIT label_name? (WHEN condition)?
    ;

goto_statement
    : GOTO label_name
    ;

if_statement
    : IF condition THEN seq_of_statements elsif_part* else_part? END IF
    ;

elsif_part
    : ELSIF condition THEN seq_of_statements
    ;

else_part
    : ELSE seq_of_statements
    ;

loop_statement
    : label_declaration? (WHILE condition | FOR cursor_loop_param)? LOOP seq_of_statements END LOOP label_name?
    ;

cursor_loop_param
    : index_name IN REVERSE? lower_bound range_separator=DOUBLE_PERIOD upper_bound
    | record_name IN (cursor_name (LEFT_PAREN expressions_? RIGHT_PAREN)? | LEFT_PAREN select_statement RIGHT_PAREN)
    ;

forall_statement
    : FORALL index_name IN bounds_clause (SAVE EXCEPTIONS)? (data_manipulation_language_statements | execute_immediate)
    ;

bounds_clause
    : lower_bound DOUBLE_PERIOD upper_bound
    | INDICES OF general_element between_bound?
    | VALUES OF index_name
    ;

between_bound
    : BETWEEN lower_bound AND upper_bound
    ;

lower_bound
    : concatenation
    ;

upper_bound
    : concatenation
    ;

null_statement
    : NULL_
    ;

raise_statement
    : RAISE exception_name?
    ;

return_statement
    : RETURN expression?
    ;

call_statement
    : CALL? routine_name function_argument? (PERIOD routine_name function_argument?)* (INTO bind_variable)?
    ;

pipe_row_statement
    : PIPE ROW LEFT_PAREN expression RIGHT_PAREN
    ;

selection_directive
    : DOLLAR_IF condition DOLLAR_THEN selection_directive_body
        (DOLLAR_ELSIF condition DOLLAR_THEN selection_directive_body)*
        (DOLLAR_ELSE selection_directive_body)? DOLLAR_END
    ;

error_directive
    : DOLLAR_ERROR concatenation DOLLAR_END
    ;

selection_directive_body
    : (
        pragma_declaration? statement SEMICOLON
        | variable_declaration
        | error_directive
        | function_body
        | procedure_body
    )+
    ;

body
    : BEGIN seq_of_statements (EXCEPTION exception_handler+)? END label_name?
    ;

exception_handler
    : WHEN exception_name (OR exception_name)* THEN seq_of_statements
    ;

trigger_block
    : (DECLARE declare_spec*?)? body
    ;

tps_block
    : declare_spec*? body
    ;

// A block without declarations already fits body, and telling them apart would mean reading it to its end.
block
    : DECLARE declare_spec*? body
    ;

sql_statement
    : execute_immediate
    | data_manipulation_language_statements
    | cursor_manipulation_statements
    | transaction_control_statements
    | collection_method_call
    ;

execute_immediate
    : EXECUTE IMMEDIATE expression (
        into_clause using_clause?
        | using_clause dynamic_returning_clause?
        | dynamic_returning_clause
    )?
    ;

dynamic_returning_clause
    : (RETURNING | RETURN) into_clause
    ;

data_manipulation_language_statements
    : merge_statement
    | lock_table_statement
    | select_statement
    | update_statement
    | delete_statement
    | insert_statement
    | explain_statement
    ;

cursor_manipulation_statements
    : close_statement
    | open_statement
    | fetch_statement
    | open_for_statement
    ;

close_statement
    : CLOSE cursor_name
    ;

open_statement
    : OPEN cursor_name (LEFT_PAREN expressions_? RIGHT_PAREN)?
    ;

fetch_statement
    : FETCH cursor_name (
        into=INTO variable_or_collection (COMMA variable_or_collection)*
        | BULK COLLECT INTO variable_or_collection (COMMA variable_or_collection)*
            (LIMIT (numeric | variable_or_collection))?
    )
    ;

variable_or_collection
    : variable_name
    | collection_expression
    ;

open_for_statement
    : OPEN variable_name FOR (select_statement | expression) using_clause?
    ;

transaction_control_statements
    : set_transaction_command
    | set_constraint_command
    | commit_statement
    | rollback_statement
    | savepoint_statement
    ;

set_transaction_command
    : SET TRANSACTION (
        READ (ONLY | WRITE)
        | ISOLATION LEVEL (SERIALIZABLE | READ COMMITTED)
        | USE ROLLBACK SEGMENT rollback_segment_name
    )? (NAME quoted_string)?
    ;

set_constraint_command
    : SET (CONSTRAINT | CONSTRAINTS) (ALL | constraint_name (COMMA constraint_name)*) (IMMEDIATE | DEFERRED)
    ;

commit_statement
    : COMMIT WORK? write_clause? (
        COMMENT CHAR_STRING write_clause?
        | FORCE (CHAR_STRING (COMMA numeric)? | CORRUPT_XID CHAR_STRING | CORRUPT_XID_ALL)
    )?
    ;

write_clause
    : WRITE ((BATCH | IMMEDIATE) | (NOWAIT | WAIT))*
    ;

rollback_statement
    : ROLLBACK WORK? (TO SAVEPOINT? savepoint_name | FORCE quoted_string)?
    ;

savepoint_statement
    : SAVEPOINT savepoint_name
    ;

collection_method_call
    : expression PERIOD (
        (DELETE | EXTEND) (LEFT_PAREN index+=expression (COMMA index+=expression)* RIGHT_PAREN)?
        | TRIM (LEFT_PAREN index+=expression RIGHT_PAREN)?
    )
    ;
