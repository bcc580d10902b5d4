// MERGE, DELETE, INSERT, RECEIVE, SELECT and UPDATE as statements, and the OUTPUT clause.
parser grammar dataManipulation;

merge_statement
    : with_expression? MERGE
        (TOP LR_BRACKET expression RR_BRACKET PERCENT?)?
        INTO? ddl_object with_table_hints? as_table_alias? USING table_sources ON search_condition when_matches+ output_clause?
        option_clause? SEMI
    ;

// Successive WHEN MATCHED clauses, or BY SOURCE clauses, form one group. Each clause that inserts is a group by itself.
when_matches
    : (WHEN MATCHED (AND search_condition)? THEN merge_matched)+
    | WHEN NOT MATCHED (BY TARGET)? (AND search_condition)? THEN merge_not_matched
    | (WHEN NOT MATCHED BY SOURCE (AND search_condition)? THEN merge_matched)+
    ;

merge_matched
    : UPDATE SET update_elem_merge (COMMA update_elem_merge)*
    | DELETE
    ;

merge_not_matched
    : INSERT (LR_BRACKET column_name_list RR_BRACKET)? (table_value_constructor | DEFAULT VALUES)
    ;

delete_statement
    : with_expression? DELETE
        (TOP LR_BRACKET expression RR_BRACKET PERCENT? | TOP DECIMAL)?
        FROM? delete_statement_from with_table_hints? output_clause?
        (FROM table_sources)?
        (WHERE (search_condition | CURRENT OF GLOBAL? cursor_name))?
        for_clause? option_clause? SEMI?
    ;

delete_statement_from
    : ddl_object
    | rowset_function_limited
    ;

insert_statement
    : with_expression? INSERT
        (TOP LR_BRACKET expression RR_BRACKET PERCENT?)?
        INTO? (ddl_object | rowset_function_limited) with_table_hints?
        (LR_BRACKET insert_column_name_list RR_BRACKET)?
        output_clause? insert_statement_value for_clause? option_clause? SEMI?
    ;

// A derived table can also be a VALUES list, so the plain one is tried first.
insert_statement_value
    : table_value_constructor
    | derived_table
    | execute_statement
    | DEFAULT VALUES
    ;

receive_statement
    : LR_BRACKET? RECEIVE (ALL | DISTINCT | top_clause | STAR)
        (LOCAL_ID EQUAL expression COMMA?)*
        FROM full_table_name
        (INTO table_variable=id_ WHERE where=search_condition)? RR_BRACKET?
    ;

select_statement_standalone
    : with_expression? select_statement
    ;

select_statement
    : query_expression select_order_by_clause? for_clause? option_clause? SEMI?
    ;

time
    : (LOCAL_ID | constant)
    ;

update_statement
    : with_expression? UPDATE
        (TOP LR_BRACKET expression RR_BRACKET PERCENT?)?
        (ddl_object | rowset_function_limited) with_table_hints? SET update_elem (COMMA update_elem)* output_clause?
        (FROM table_sources)?
        (WHERE (search_condition | CURRENT OF GLOBAL? cursor_name))?
        option_clause? SEMI?
    ;

output_clause
    : OUTPUT output_dml_list_elem (COMMA output_dml_list_elem)*
        (INTO (LOCAL_ID | table_name) (LR_BRACKET column_name_list RR_BRACKET)?)?
    ;

output_dml_list_elem
    : (expression | asterisk) as_column_alias?
    ;
