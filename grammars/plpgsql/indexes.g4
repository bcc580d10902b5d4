// CREATE INDEX.
parser grammar indexes;

// Everything that fits the second form also fits the first one, which is tried first.
indexstmt
    : CREATE unique_? INDEX concurrently_? (if_not_exists_? index_name_)? ON relation_expr access_method_clause?
        OPEN_PAREN index_params CLOSE_PAREN include_? nulls_distinct? reloptions_? opttablespace? where_clause?
    | CREATE unique_? INDEX concurrently_? if_not_exists_? name ON relation_expr access_method_clause?
        OPEN_PAREN index_params CLOSE_PAREN include_? nulls_distinct? reloptions_? opttablespace? where_clause?
    ;

unique_
    : UNIQUE
    ;

nulls_distinct
    : NULLS_P NOT? DISTINCT
    ;

single_name_
    : name
    ;

concurrently_
    : CONCURRENTLY
    ;

index_name_
    : name
    ;

access_method_clause
    : USING name
    ;

index_params
    : index_elem (COMMA index_elem)*
    ;

index_elem_options
    : collate_? class_? asc_desc_? nulls_order_?
    | collate_? any_name reloptions asc_desc_? nulls_order_?
    ;

index_elem
    : colid index_elem_options
    | func_expr_windowless index_elem_options
    | OPEN_PAREN a_expr CLOSE_PAREN index_elem_options
    ;

include_
    : INCLUDE OPEN_PAREN index_including_params CLOSE_PAREN
    ;

index_including_params
    : index_elem (COMMA index_elem)*
    ;

collate_
    : COLLATE any_name
    ;

class_
    : any_name
    ;

asc_desc_
    : ASC
    | DESC
    ;

nulls_order_
    : NULLS_P FIRST_P
    | NULLS_P LAST_P
    ;
