// Expressions, conditions and predicates.
parser grammar expressions;

expression
    : primitive_expression
    | function_call
    | expression DOT (value_call | query_call | exist_call | modify_call)
    | expression DOT hierarchyid_call
    | expression COLLATE id_
    | case_expression
    | full_column_name
    | bracket_expression
    | unary_operator_expression
    | expression op=(STAR | DIVIDE | MODULE) expression
    | expression op=(PLUS | MINUS | BIT_AND | BIT_XOR | BIT_OR | DOUBLE_BAR) expression
    | expression time_zone
    | over_clause
    | DOLLAR_ACTION
    ;

parameter
    : PLACEHOLDER
    ;

// The zone is a complete expression: in `d AT TIME ZONE z + 1` it is `z + 1`.
time_zone
    : AT_KEYWORD TIME ZONE expression
    ;

primitive_expression
    : DEFAULT
    | NULL_
    | LOCAL_ID
    | primitive_constant
    ;

case_expression
    : CASE caseExpr=expression switch_section+ (ELSE elseExpr=expression)? END
    | CASE switch_search_condition_section+ (ELSE elseExpr=expression)? END
    ;

// The operand is a complete expression: `-a + b` negates `a + b`.
unary_operator_expression
    : BIT_NOT expression
    | op=(PLUS | MINUS) expression
    ;

bracket_expression
    : LR_BRACKET expression RR_BRACKET
    | LR_BRACKET subquery RR_BRACKET
    ;

subquery
    : select_statement
    ;

with_expression
    : WITH ctes+=common_table_expression (COMMA ctes+=common_table_expression)*
    ;

common_table_expression
    : expression_name=id_ (LR_BRACKET columns=column_name_list RR_BRACKET)? AS LR_BRACKET cte_query=select_statement RR_BRACKET
    ;

update_elem
    : LOCAL_ID EQUAL full_column_name (EQUAL | assignment_operator) expression
    | (full_column_name | LOCAL_ID) (EQUAL | assignment_operator) expression
    | udt_column_name=id_ DOT method_name=id_ LR_BRACKET expression_list_ RR_BRACKET
    ;

update_elem_merge
    : (full_column_name | LOCAL_ID) (EQUAL | assignment_operator) expression
    | udt_column_name=id_ DOT method_name=id_ LR_BRACKET expression_list_ RR_BRACKET
    ;

search_condition
    : NOT* (predicate | LR_BRACKET search_condition RR_BRACKET)
    | search_condition AND search_condition
    | search_condition OR search_condition
    ;

predicate
    : EXISTS LR_BRACKET subquery RR_BRACKET
    | freetext_predicate
    | expression comparison_operator expression
    | expression MULT_ASSIGN expression
    | expression comparison_operator (ALL | SOME | ANY) LR_BRACKET subquery RR_BRACKET
    | expression NOT* BETWEEN expression AND expression
    | expression NOT* IN LR_BRACKET (subquery | expression_list_) RR_BRACKET
    | expression NOT* LIKE expression (ESCAPE expression)?
    | expression IS null_notnull
    ;
