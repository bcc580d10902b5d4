// Names of objects, and function arguments.
parser grammar names;

xml_column_name
    : identifier
    ;

cost_class_name
    : identifier
    ;

attribute_name
    : identifier
    ;

savepoint_name
    : identifier
    ;

rollback_segment_name
    : identifier
    ;

schema_name
    : identifier
    ;

routine_name
    : identifier (PERIOD id_expression)* (AT_SIGN link_name)?
    ;

package_name
    : identifier
    ;

implementation_type_name
    : identifier (PERIOD id_expression)?
    ;

parameter_name
    : identifier
    ;

reference_model_name
    : identifier
    ;

main_model_name
    : identifier
    ;

container_tableview_name
    : identifier (PERIOD id_expression)?
    ;

aggregate_function_name
    : identifier (PERIOD id_expression)*
    ;

query_name
    : identifier
    ;

grantee_name
    : id_expression identified_by?
    ;

// CONNECT and RESOURCE are reserved words, but also roles.
role_name
    : id_expression
    | CONNECT
    | RESOURCE
    ;

constraint_name
    : identifier (PERIOD id_expression)* (AT_SIGN link_name)?
    ;

label_name
    : id_expression
    ;

type_name
    : id_expression (PERIOD id_expression)*
    ;

sequence_name
    : id_expression (PERIOD id_expression)*
    ;

exception_name
    : identifier (PERIOD id_expression)*
    ;

function_name
    : identifier (PERIOD id_expression)?
    ;

procedure_name
    : identifier (PERIOD id_expression)?
    ;

trigger_name
    : identifier (PERIOD id_expression)?
    ;

variable_name
    : (INTRODUCER char_set_name)? id_expression (PERIOD id_expression)?
    | bind_variable
    ;

index_name
    : identifier (PERIOD id_expression)?
    ;

cursor_name
    : general_element
    | bind_variable
    ;

record_name
    : identifier
    | bind_variable
    ;

link_name
    : database (PERIOD domain)* (AT_SIGN connection_qualifier)?
    ;

local_link_name
    : identifier (PERIOD id_expression)*
    ;

connection_qualifier
    : identifier
    ;

column_name
    : identifier (PERIOD id_expression)*
    ;

tableview_name
    : identifier (PERIOD id_expression)? (AT_SIGN link_name | partition_extension_clause)?
    | xmltable outer_join_sign?
    ;

xmltable
    : XMLTABLE LEFT_PAREN (xml_namespaces_clause COMMA)? concatenation xml_passing_clause?
        (COLUMNS xml_table_column (COMMA xml_table_column)*)? RIGHT_PAREN (PERIOD general_element_part)?
    ;

char_set_name
    : id_expression (PERIOD id_expression)*
    ;

synonym_name
    : identifier
    ;

schema_object_name
    : identifier
    ;

dir_object_name
    : identifier
    ;

user_object_name
    : identifier
    ;

grant_object_name
    : tableview_name
    | USER user_object_name (COMMA user_object_name)*
    | DIRECTORY dir_object_name
    | EDITION schema_object_name
    | MINING MODEL schema_object_name
    | JAVA (SOURCE | RESOURCE) schema_object_name
    | SQL TRANSLATION PROFILE schema_object_name
    ;

column_list
    : column_name (COMMA column_name)*
    ;

paren_column_list
    : LEFT_PAREN column_list RIGHT_PAREN
    ;

keep_clause
    : KEEP LEFT_PAREN DENSE_RANK (FIRST | LAST) (query_partition_clause | order_by_clause) RIGHT_PAREN over_clause?
    ;

function_argument
    : LEFT_PAREN (argument (COMMA argument)*)? RIGHT_PAREN keep_clause?
    ;

function_argument_analytic
    : LEFT_PAREN (argument respect_or_ignore_nulls? (COMMA argument respect_or_ignore_nulls?)*)? RIGHT_PAREN keep_clause?
    ;

function_argument_modeling
    : LEFT_PAREN column_name (COMMA (numeric | NULL_) (COMMA (numeric | NULL_))?)? USING (
        tableview_name PERIOD ASTERISK
        | ASTERISK
        | expression column_alias? (COMMA expression column_alias?)*
    ) RIGHT_PAREN keep_clause?
    ;

respect_or_ignore_nulls
    : (IGNORE | RESPECT) NULLS
    ;

argument
    : (identifier EQUALS_OP GREATER_THAN_OP)? expression
    ;
