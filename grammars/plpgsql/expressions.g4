// Expressions by precedence.
parser grammar expressions;

// The operators from the loosest to the tightest: each of the following rules contains the operands of the one before it.
a_expr
    : a_expr_qual
    ;

a_expr_qual
    : a_expr_lessless ({this.OnlyAcceptableOps()}? qual_op | )
    ;

a_expr_lessless
    : a_expr_or ((LESS_LESS | GREATER_GREATER) a_expr_or)*
    ;

a_expr_or
    : a_expr_and (OR a_expr_and)*
    ;

a_expr_and
    : a_expr_between (AND a_expr_between)*
    ;

a_expr_between
    : a_expr_in (NOT? BETWEEN SYMMETRIC? a_expr_in AND a_expr_in)?
    ;

a_expr_in
    : a_expr_unary_not (NOT? IN_P in_expr)?
    ;

a_expr_unary_not
    : NOT? a_expr_isnull
    ;

a_expr_isnull
    : a_expr_is_not (ISNULL | NOTNULL)?
    ;

a_expr_is_not
    : a_expr_compare (
        IS NOT? (
            NULL_P
            | TRUE_P
            | FALSE_P
            | UNKNOWN
            | DISTINCT FROM a_expr
            | OF OPEN_PAREN type_list CLOSE_PAREN
            | DOCUMENT_P
            | unicode_normal_form? NORMALIZED
            | json_predicate_type_constraint json_key_uniqueness_constraint?
        )
    )?
    ;

a_expr_compare
    : a_expr_like (
        (LT | GT | EQUAL | LESS_EQUALS | GREATER_EQUALS | NOT_EQUALS) a_expr_like
        | subquery_Op sub_type (select_with_parens | OPEN_PAREN a_expr CLOSE_PAREN)
    )?
    ;

a_expr_like
    : a_expr_qual_op (NOT? (LIKE | ILIKE | SIMILAR TO) a_expr_qual_op escape_?)?
    ;

a_expr_qual_op
    : a_expr_unary_qualop (qual_op a_expr_unary_qualop)*
    ;

a_expr_unary_qualop
    : qual_op? a_expr_add
    ;

a_expr_add
    : a_expr_mul ((PLUS | MINUS) a_expr_mul)*
    ;

a_expr_mul
    : a_expr_caret ((STAR | SLASH | PERCENT) a_expr_caret)*
    ;

a_expr_caret
    : a_expr_unary_sign (CARET a_expr_unary_sign)?
    ;

a_expr_unary_sign
    : (PLUS | MINUS)? a_expr_at_time_zone
    ;

a_expr_at_time_zone
    : a_expr_collate (AT TIME ZONE a_expr)?
    ;

a_expr_collate
    : a_expr_typecast (COLLATE any_name)?
    ;

a_expr_typecast
    : c_expr (TYPECAST typename)*
    ;

// For places where a keyword after the expression would otherwise be read as part of it, as in DEFAULT 1 NOT NULL.
b_expr
    : c_expr
    | b_expr TYPECAST typename
    | (PLUS | MINUS) b_expr
    | b_expr CARET b_expr
    | b_expr (STAR | SLASH | PERCENT) b_expr
    | b_expr (PLUS | MINUS) b_expr
    | b_expr qual_op b_expr
    | b_expr (LT | GT | EQUAL | LESS_EQUALS | GREATER_EQUALS | NOT_EQUALS) b_expr
    | qual_op b_expr
    | b_expr qual_op
    | b_expr IS NOT? (DISTINCT FROM b_expr | OF OPEN_PAREN type_list CLOSE_PAREN | DOCUMENT_P)
    ;

c_expr
    : EXISTS select_with_parens                             # c_expr_exists_query
    | ARRAY (select_with_parens | array_expr)               # c_expr_other
    | PARAM opt_indirection                                 # c_expr_other
    | GROUPING OPEN_PAREN expr_list CLOSE_PAREN             # c_expr_other
    | UNIQUE select_with_parens                             # c_expr_other
    | columnref                                             # c_expr_other
    | aexprconst                                            # c_expr_other
    | OPEN_PAREN a_expr_in_parens=a_expr CLOSE_PAREN opt_indirection # c_expr_other
    | case_expr                                             # c_expr_case_form
    | func_expr                                             # c_expr_other
    | select_with_parens indirection?                       # c_expr_other
    | explicit_row                                          # c_expr_other
    | implicit_row                                          # c_expr_other
    | row OVERLAPS row                                      # c_expr_other
    | DEFAULT                                               # c_expr_other
    ;
