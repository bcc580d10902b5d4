// Column references, subscripts, the clauses of SQL/JSON functions, and select lists.
parser grammar jsonClauses;

columnref
    : colid indirection?
    ;

indirection_el
    : DOT (attr_name | STAR)
    | OPEN_BRACKET (a_expr | slice_bound_? COLON slice_bound_?) CLOSE_BRACKET
    ;

slice_bound_
    : a_expr
    ;

indirection
    : indirection_el+
    ;

opt_indirection
    : indirection_el*
    ;

json_passing_clause
    : PASSING json_arguments
    ;

json_arguments
    : json_argument
    | json_arguments COMMA json_argument
    ;

json_argument
    : json_value_expr AS colLabel
    ;

// Can be empty.
json_wrapper_behavior
    : WITHOUT WRAPPER
    | WITHOUT ARRAY WRAPPER
    | WITH WRAPPER
    | WITH ARRAY WRAPPER
    | WITH CONDITIONAL ARRAY WRAPPER
    | WITH UNCONDITIONAL ARRAY WRAPPER
    | WITH CONDITIONAL WRAPPER
    | WITH UNCONDITIONAL WRAPPER
    |
    ;

json_behavior
    : DEFAULT a_expr
    | json_behavior_type
    ;

json_behavior_type
    : ERROR
    | NULL_P
    | TRUE_P
    | FALSE_P
    | UNKNOWN
    | EMPTY_P ARRAY
    | EMPTY_P OBJECT_P
    | EMPTY_P
    ;

json_behavior_clause
    : json_behavior ON EMPTY_P
    | json_behavior ON ERROR
    | json_behavior ON EMPTY_P json_behavior ON ERROR
    ;

json_on_error_clause
    : json_behavior ON ERROR
    ;

json_value_expr
    : a_expr json_format_clause?
    ;

json_format_clause
    : FORMAT_LA JSON ENCODING name
    | FORMAT_LA JSON
    ;

json_quotes_clause
    : KEEP QUOTES ON SCALAR STRING_P
    | KEEP QUOTES
    | OMIT QUOTES ON SCALAR STRING_P
    | OMIT QUOTES
    ;

json_returning_clause
    : RETURNING typename json_format_clause?
    ;

json_predicate_type_constraint
    : JSON
    | JSON VALUE_P
    | JSON ARRAY
    | JSON OBJECT_P
    | JSON SCALAR
    ;

json_key_uniqueness_constraint
    : WITH UNIQUE KEYS
    | WITH UNIQUE
    | WITHOUT UNIQUE KEYS
    | WITHOUT UNIQUE
    ;

json_name_and_value_list
    : json_name_and_value
    | json_name_and_value_list COMMA json_name_and_value
    ;

json_name_and_value
    : c_expr VALUE_P json_value_expr
    | a_expr COLON json_value_expr
    ;

json_object_constructor_null_clause
    : NULL_P ON NULL_P
    | ABSENT ON NULL_P
    ;

json_array_constructor_null_clause
    : NULL_P ON NULL_P
    | ABSENT ON NULL_P
    ;

json_value_expr_list
    : json_value_expr
    | json_value_expr_list COMMA json_value_expr
    ;

json_aggregate_func
    : JSON_OBJECTAGG OPEN_PAREN json_name_and_value json_object_constructor_null_clause? json_key_uniqueness_constraint?
        json_returning_clause CLOSE_PAREN
    | JSON_ARRAYAGG OPEN_PAREN json_value_expr json_array_aggregate_order_by_clause? json_array_constructor_null_clause?
        json_returning_clause CLOSE_PAREN
    ;

json_array_aggregate_order_by_clause
    : ORDER BY sortby_list
    ;

target_list_
    : target_list
    ;

target_list
    : target_el (COMMA target_el)*
    ;

target_el
    : a_expr (AS colLabel | bareColLabel | )    # target_el_expression
    | STAR                                      # target_el_wildcard
    ;
