// Conditions and expressions.
parser grammar expressions;

condition
    : expression
    | JSON_EQUAL LEFT_PAREN expressions_ RIGHT_PAREN
    ;

expressions_
    : expression (COMMA expression)*
    ;

expression
    : cursor_expression
    | logical_expression
    ;

cursor_expression
    : CURSOR LEFT_PAREN subquery RIGHT_PAREN
    ;

logical_expression
    : unary_logical_expression
    | logical_expression AND logical_expression
    | logical_expression OR logical_expression
    ;

unary_logical_expression
    : NOT? multiset_expression unary_logical_operation?
    ;

unary_logical_operation
    : IS NOT? logical_operation
    ;

logical_operation
    : (
        NULL_
        | NAN_
        | PRESENT
        | INFINITE
        | A_LETTER SET
        | EMPTY_
        | OF TYPE? LEFT_PAREN ONLY? type_spec (COMMA type_spec)* RIGHT_PAREN
        | JSON (FORMAT JSON)? (STRICT | LAX)? ((WITH | WITHOUT) UNIQUE KEYS)?
    )
    ;

multiset_expression
    : relational_expression (multiset_type=NOT? (MEMBER | SUBMULTISET) OF? concatenation)?
    | multiset_expression MULTISET multiset_operator=(EXCEPT | INTERSECT | UNION) (ALL | DISTINCT)? relational_expression
    ;

// An IN directly after its operand belongs to compound_expression: `a = b IN (1, 2)` compares a with a truth value.
relational_expression
    : relational_expression relational_operator relational_expression
    | relational_expression NOT? IN in_elements
    | compound_expression
    ;

compound_expression
    : concatenation (
        NOT? (
            IN in_elements
            | BETWEEN between_elements
            | like_type=(LIKE | LIKEC | LIKE2 | LIKE4) concatenation (ESCAPE concatenation)?
        )
    )?
    ;

// There can be spaces and comments between the two characters of an operator.
relational_operator
    : EQUALS_OP
    | (
        NOT_EQUAL_OP
        | LESS_THAN_OP GREATER_THAN_OP
        | EXCLAMATION_OPERATOR_PART EQUALS_OP
        | CARRET_OPERATOR_PART EQUALS_OP
    )
    | (LESS_THAN_OP | GREATER_THAN_OP) EQUALS_OP?
    ;

in_elements
    : LEFT_PAREN subquery RIGHT_PAREN
    | LEFT_PAREN concatenation (COMMA concatenation)* RIGHT_PAREN
    | constant
    | bind_variable
    | general_element
    ;

between_elements
    : concatenation AND concatenation
    ;

// The zone is a complete concatenation: in `ts AT TIME ZONE z || s` it is `z || s`.
concatenation
    : model_expression (AT (LOCAL | TIME ZONE concatenation) | interval_expression)? (ON OVERFLOW_ (TRUNCATE | ERROR))?
    | concatenation op=DOUBLE_ASTERISK concatenation
    | concatenation op=(ASTERISK | SOLIDUS | MOD) concatenation
    | concatenation op=(PLUS_SIGN | MINUS_SIGN) concatenation
    | concatenation BAR BAR concatenation
    | concatenation COLLATE column_collation_name
    ;

interval_expression
    : DAY (LEFT_PAREN concatenation RIGHT_PAREN)? TO SECOND (LEFT_PAREN concatenation RIGHT_PAREN)?
    | YEAR (LEFT_PAREN concatenation RIGHT_PAREN)? TO MONTH
    ;

model_expression
    : unary_expression (LEFT_BRACKET model_expression_element RIGHT_BRACKET)?
    ;

model_expression_element
    : (ANY | expression) (COMMA (ANY | expression))*
    | single_column_for_loop (COMMA single_column_for_loop)*
    | multi_column_for_loop
    | (ANY | expression | single_column_for_loop) (COMMA (ANY | expression | single_column_for_loop))*
    ;

single_column_for_loop
    : FOR column_name (
        IN LEFT_PAREN expressions_? RIGHT_PAREN
        | (LIKE expression)? FROM fromExpr=expression TO toExpr=expression
            action_type=(INCREMENT | DECREMENT) action_expr=expression
    )
    ;

multi_column_for_loop
    : FOR paren_column_list IN LEFT_PAREN (subquery | LEFT_PAREN expressions_? RIGHT_PAREN) RIGHT_PAREN
    ;

// Prefix operators bind more tightly than the suffix: in `-f(x).COUNT`, COUNT applies to `-f(x)`.
unary_expression
    : (MINUS_SIGN | PLUS_SIGN) unary_expression
    | PRIOR unary_expression
    | CONNECT_BY_ROOT unary_expression
    | NEW unary_expression
    | DISTINCT unary_expression
    | ALL unary_expression
    | case_expression
    | unary_expression PERIOD (
        (COUNT | FIRST | LAST | LIMIT)
        | (EXISTS | NEXT | PRIOR) LEFT_PAREN index+=expression RIGHT_PAREN
    )
    | quantified_expression
    | standard_function
    | {this.IsNotNumericFunction()}? atom
    | implicit_cursor_expression
    ;

implicit_cursor_expression
    : SQL (
        PERCENT_BULK_ROWCOUNT LEFT_PAREN index=expression RIGHT_PAREN
        | PERCENT_BULK_EXCEPTIONS (
            PERIOD COUNT
            | LEFT_PAREN expression RIGHT_PAREN PERIOD (ERROR_INDEX | ERROR_CODE)
        )
    )
    ;

collection_expression
    : collation_name LEFT_PAREN expression RIGHT_PAREN (PERIOD general_element_part)*
    ;

case_statement
    : searched_case_statement
    | simple_case_statement
    ;

simple_case_statement
    : label_declaration? ck1=CASE expression case_when_part_statement+ case_else_part_statement? END CASE? label_name?
    ;

searched_case_statement
    : label_declaration? ck1=CASE case_when_part_statement+ case_else_part_statement? END CASE? label_name?
    ;

case_when_part_statement
    : WHEN expression THEN seq_of_statements
    ;

case_else_part_statement
    : ELSE seq_of_statements
    ;

case_expression
    : searched_case_expression
    | simple_case_expression
    ;

simple_case_expression
    : ck1=CASE expression case_when_part_expression+ case_else_part_expression? END CASE?
    ;

searched_case_expression
    : ck1=CASE case_when_part_expression+ case_else_part_expression? END CASE?
    ;

case_when_part_expression
    : WHEN expression THEN expression
    ;

case_else_part_expression
    : ELSE expression
    ;
