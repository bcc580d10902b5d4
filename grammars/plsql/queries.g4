// SELECT with all its clauses.
parser grammar queries;

explain_statement
    : EXPLAIN PLAN (SET STATEMENT_ID EQUALS_OP quoted_string)? (INTO tableview_name)? FOR (
        select_statement
        | update_statement
        | delete_statement
        | insert_statement
        | merge_statement
    )
    ;

select_only_statement
    : with_clause? subquery
    ;

// The last query block takes these clauses first. Here they follow a query in parentheses or another of these clauses.
select_statement
    : select_only_statement (for_update_clause | order_by_clause | offset_clause | fetch_clause)*
    ;

with_clause
    : WITH (function_body | procedure_body)* with_factoring_clause (COMMA with_factoring_clause)*
    | WITH (function_body | procedure_body)+ (with_factoring_clause (COMMA with_factoring_clause)*)?
    ;

with_factoring_clause
    : subquery_factoring_clause
    | subav_factoring_clause
    ;

subquery_factoring_clause
    : query_name paren_column_list? AS LEFT_PAREN subquery order_by_clause? RIGHT_PAREN search_clause? cycle_clause?
    ;

search_clause
    : SEARCH (BREADTH | DEPTH) FIRST BY column_name ASC? DESC? (NULLS FIRST)? (NULLS LAST)?
        (COMMA column_name ASC? DESC? (NULLS FIRST)? (NULLS LAST)?)* SET column_name
    ;

cycle_clause
    : CYCLE column_list SET column_name TO expression DEFAULT expression
    ;

subav_factoring_clause
    : subav_name=id_expression ANALYTIC VIEW AS LEFT_PAREN subav_clause RIGHT_PAREN
    ;

subav_clause
    : USING subav_name=object_name hierarchies_clause? filter_clauses? add_calcs_clause?
    ;

hierarchies_clause
    : HIERARCHIES LEFT_PAREN hier_alias+=object_name (COMMA hier_alias+=object_name)* RIGHT_PAREN
    ;

filter_clauses
    : FILTER FACT LEFT_PAREN filter_clause (COMMA filter_clause)* RIGHT_PAREN
    ;

filter_clause
    : (MEASURES | hier_alias=object_name) TO condition
    ;

add_calcs_clause
    : ADD MEASURES LEFT_PAREN add_calc_meas_clause (COMMA add_calc_meas_clause)* RIGHT_PAREN
    ;

add_calc_meas_clause
    : meas_name=id_expression AS LEFT_PAREN expression RIGHT_PAREN
    ;

subquery
    : subquery_basic_elements subquery_operation_part*
    ;

subquery_basic_elements
    : query_block
    | LEFT_PAREN subquery RIGHT_PAREN
    ;

subquery_operation_part
    : (UNION ALL? | INTERSECT | MINUS) subquery_basic_elements
    ;

query_block
    : SELECT (ALL | DISTINCT | UNIQUE)? selected_list into_clause? from_clause? where_clause?
        (hierarchical_query_clause | group_by_clause)* model_clause? order_by_clause? offset_clause? fetch_clause?
    ;

selected_list
    : ASTERISK
    | select_list_elements (COMMA select_list_elements)*
    ;

from_clause
    : FROM table_ref_list
    ;

select_list_elements
    : tableview_name PERIOD ASTERISK
    | expression column_alias?
    ;

table_ref_list
    : table_ref (COMMA table_ref)*
    ;

table_ref
    : table_ref_aux join_clause* (pivot_clause | unpivot_clause)?
    ;

table_ref_aux
    : table_ref_aux_internal flashback_query_clause* ({this.isNotStartOfJoin()}? table_alias)?
    ;

table_ref_aux_internal
    : dml_table_expression_clause (pivot_clause | unpivot_clause)?                              # table_ref_aux_internal_one
    | LEFT_PAREN table_ref subquery_operation_part* RIGHT_PAREN (pivot_clause | unpivot_clause)? # table_ref_aux_internal_two
    | ONLY LEFT_PAREN dml_table_expression_clause RIGHT_PAREN                                   # table_ref_aux_internal_thre
    ;

join_clause
    : query_partition_clause? (CROSS | NATURAL)? (INNER | outer_join_type)? JOIN table_ref_aux query_partition_clause?
        (join_on_part | join_using_part)*
    | (CROSS | OUTER) APPLY table_ref_aux
    ;

join_on_part
    : ON condition
    ;

join_using_part
    : USING paren_column_list
    ;

outer_join_type
    : (FULL | LEFT | RIGHT) OUTER?
    ;

query_partition_clause
    : PARTITION BY (LEFT_PAREN (subquery | expressions_) RIGHT_PAREN | expressions_)
    ;

flashback_query_clause
    : VERSIONS (PERIOD_KEYWORD FOR column_name BETWEEN | BETWEEN (SCN | TIMESTAMP)) expression AND expression
    | AS OF ((SCN | SNAPSHOT | TIMESTAMP) expression | PERIOD_KEYWORD FOR column_name expression)
    ;

pivot_clause
    : PIVOT XML? LEFT_PAREN pivot_element (COMMA pivot_element)* pivot_for_clause pivot_in_clause RIGHT_PAREN table_alias?
    ;

pivot_element
    : (numeric_function | aggregate_function_name LEFT_PAREN expression RIGHT_PAREN) column_alias?
    ;

pivot_for_clause
    : FOR (column_name | paren_column_list)
    ;

pivot_in_clause
    : IN LEFT_PAREN (subquery | ANY (COMMA ANY)* | pivot_in_clause_element (COMMA pivot_in_clause_element)*) RIGHT_PAREN
    ;

pivot_in_clause_element
    : pivot_in_clause_elements column_alias?
    ;

pivot_in_clause_elements
    : expression
    | LEFT_PAREN expressions_? RIGHT_PAREN
    ;

unpivot_clause
    : UNPIVOT ((INCLUDE | EXCLUDE) NULLS)? LEFT_PAREN (column_name | paren_column_list) pivot_for_clause unpivot_in_clause
        RIGHT_PAREN table_alias?
    ;

unpivot_in_clause
    : IN LEFT_PAREN unpivot_in_elements (COMMA unpivot_in_elements)* RIGHT_PAREN
    ;

unpivot_in_elements
    : (column_name | paren_column_list) (AS (constant | LEFT_PAREN constant (COMMA constant)* RIGHT_PAREN))?
    ;

hierarchical_query_clause
    : CONNECT BY NOCYCLE? condition start_part?
    | start_part CONNECT BY NOCYCLE? condition
    ;

start_part
    : START WITH condition
    ;

group_by_clause
    : GROUP BY group_by_elements (COMMA group_by_elements)* having_clause?
    | having_clause (GROUP BY group_by_elements (COMMA group_by_elements)*)?
    ;

group_by_elements
    : grouping_sets_clause
    | rollup_cube_clause
    | expression
    ;

rollup_cube_clause
    : (CUBE | ROLLUP) LEFT_PAREN grouping_sets_elements (COMMA grouping_sets_elements)* RIGHT_PAREN
    ;

grouping_sets_clause
    : GROUPING SETS LEFT_PAREN grouping_sets_elements (COMMA grouping_sets_elements)* RIGHT_PAREN
    ;

grouping_sets_elements
    : rollup_cube_clause
    | LEFT_PAREN expressions_? RIGHT_PAREN
    | expression
    ;

having_clause
    : HAVING condition
    ;

model_clause
    : MODEL cell_reference_options* return_rows_clause? reference_model* main_model
    ;

cell_reference_options
    : (IGNORE | KEEP) NAV
    | UNIQUE (DIMENSION | SINGLE REFERENCE)
    ;

return_rows_clause
    : RETURN (ALL | UPDATED) ROWS
    ;

reference_model
    : REFERENCE reference_model_name ON LEFT_PAREN subquery RIGHT_PAREN model_column_clauses cell_reference_options*
    ;

main_model
    : (MAIN main_model_name)? model_column_clauses cell_reference_options* model_rules_clause
    ;

model_column_clauses
    : model_column_partition_part? DIMENSION BY model_column_list MEASURES model_column_list
    ;

model_column_partition_part
    : PARTITION BY model_column_list
    ;

model_column_list
    : LEFT_PAREN model_column (COMMA model_column)* RIGHT_PAREN
    ;

model_column
    : (expression | query_block) column_alias?
    ;

model_rules_clause
    : model_rules_part? LEFT_PAREN (model_rules_element (COMMA model_rules_element)*)? RIGHT_PAREN
    ;

model_rules_part
    : RULES (UPDATE | UPSERT ALL?)? ((AUTOMATIC | SEQUENTIAL) ORDER)? model_iterate_clause?
    ;

model_rules_element
    : (UPDATE | UPSERT ALL?)? cell_assignment order_by_clause? EQUALS_OP expression
    ;

cell_assignment
    : model_expression
    ;

model_iterate_clause
    : ITERATE LEFT_PAREN expression RIGHT_PAREN until_part?
    ;

until_part
    : UNTIL LEFT_PAREN condition RIGHT_PAREN
    ;

order_by_clause
    : ORDER SIBLINGS? BY order_by_elements (COMMA order_by_elements)*
    ;

order_by_elements
    : expression (ASC | DESC)? (NULLS (FIRST | LAST))?
    ;

offset_clause
    : OFFSET expression (ROW | ROWS)
    ;

fetch_clause
    : FETCH (FIRST | NEXT) (expression PERCENT_KEYWORD?)? (ROW | ROWS) (ONLY | WITH TIES)
    ;

for_update_clause
    : FOR UPDATE for_update_of_part? for_update_options?
    ;

for_update_of_part
    : OF column_list
    ;

for_update_options
    : SKIP_ LOCKED
    | NOWAIT
    | WAIT expression
    ;
