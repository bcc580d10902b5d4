// Queries: select list, table sources, joins, ordering and hints.
parser grammar select;

// An ORDER BY before the first UNION belongs to the first query; one at the end belongs to the complete statement.
query_expression
    : query_specification select_order_by_clause? unions+=sql_union*
    | LR_BRACKET query_expression RR_BRACKET (UNION ALL? query_expression)?
    ;

sql_union
    : (UNION ALL? | EXCEPT | INTERSECT) (spec=query_specification | LR_BRACKET op=query_expression RR_BRACKET)
    ;

query_specification
    : SELECT allOrDistinct=(ALL | DISTINCT)? top=top_clause? columns=select_list
        (INTO into=table_name)?
        (FROM from_=table_sources)?
        (WHERE where=search_condition)?
        (
            GROUP BY (
                groupByAll=ALL? groupBys+=group_by_item (COMMA groupBys+=group_by_item)*
                | groupByAllBare=ALL
                | GROUPING SETS LR_BRACKET groupSets+=grouping_sets_item (COMMA groupSets+=grouping_sets_item)* RR_BRACKET
            )
        )?
        (HAVING having=search_condition)?
        (QUALIFY qualify=search_condition)?
    | {this.fromStartsQuery()}? FROM from_=table_sources
        (SELECT allOrDistinct=(ALL | DISTINCT)? top=top_clause? columns=select_list (INTO into=table_name)?)?
        (WHERE where=search_condition)?
        (
            GROUP BY (
                groupByAll=ALL? groupBys+=group_by_item (COMMA groupBys+=group_by_item)*
                | groupByAllBare=ALL
                | GROUPING SETS LR_BRACKET groupSets+=grouping_sets_item (COMMA groupSets+=grouping_sets_item)* RR_BRACKET
            )
        )?
        (HAVING having=search_condition)?
        (QUALIFY qualify=search_condition)?
    ;

top_clause
    : TOP (top_percent | top_count) (WITH TIES)?
    ;

top_percent
    : percent_constant=(DECIMAL | FLOAT | REAL) PERCENT
    | LR_BRACKET topper_expression=expression RR_BRACKET PERCENT
    ;

top_count
    : count_constant=DECIMAL
    | LR_BRACKET topcount_expression=expression RR_BRACKET
    ;

order_by_clause
    : ORDER BY order_bys+=order_by_expression (COMMA order_bys+=order_by_expression)*
    ;

select_order_by_clause
    : (order_by_clause | ORDER BY orderByAll=ALL (ASC | DESC)?)
        (
            OFFSET offset_exp=expression offset_rows=(ROW | ROWS)
                (FETCH fetch_offset=(FIRST | NEXT) fetch_exp=expression fetch_rows=(ROW | ROWS) ONLY)?
        )?
    ;

for_clause
    : FOR BROWSE
    | FOR XML (RAW (LR_BRACKET STRING RR_BRACKET)? | AUTO) xml_common_directives*
        (COMMA (XMLDATA | XMLSCHEMA (LR_BRACKET STRING RR_BRACKET)?))? (COMMA ELEMENTS (XSINIL | ABSENT)?)?
    | FOR XML EXPLICIT xml_common_directives* (COMMA XMLDATA)?
    | FOR XML PATH (LR_BRACKET STRING RR_BRACKET)? xml_common_directives* (COMMA ELEMENTS (XSINIL | ABSENT)?)?
    | FOR JSON (AUTO | PATH) (COMMA (ROOT LR_BRACKET STRING RR_BRACKET | INCLUDE_NULL_VALUES | WITHOUT_ARRAY_WRAPPER))*
    ;

xml_common_directives
    : COMMA (BINARY_KEYWORD BASE64 | TYPE | ROOT (LR_BRACKET STRING RR_BRACKET)?)
    ;

order_by_expression
    : order_by=expression (ascending=ASC | descending=DESC)?
    ;

// Each bracket is optional: SETS (a, b) is one set of two items, SETS ((a), (b)) is two sets.
grouping_sets_item
    : LR_BRACKET? groupSetItems+=group_by_item (COMMA groupSetItems+=group_by_item)* RR_BRACKET?
    | LR_BRACKET RR_BRACKET
    ;

group_by_item
    : expression
    ;

option_clause
    : OPTION LR_BRACKET options_+=option (COMMA options_+=option)* RR_BRACKET
    ;

option
    : FAST number_rows=DECIMAL
    | (HASH | ORDER) GROUP
    | (CONCAT | HASH | MERGE) UNION
    | (HASH | LOOP | MERGE) JOIN
    | EXPAND VIEWS
    | FORCE ORDER
    | IGNORE_NONCLUSTERED_COLUMNSTORE_INDEX
    | KEEP PLAN
    | KEEPFIXED PLAN
    | MAXDOP number_of_processors=DECIMAL
    | MAXRECURSION number_recursion=DECIMAL
    | OPTIMIZE FOR LR_BRACKET optimize_for_arg (COMMA optimize_for_arg)* RR_BRACKET
    | OPTIMIZE FOR UNKNOWN
    | PARAMETERIZATION (FORCED | SIMPLE)
    | RECOMPILE
    | ROBUST PLAN
    | USE PLAN STRING
    ;

optimize_for_arg
    : LOCAL_ID (UNKNOWN | EQUAL (constant | NULL_))
    ;

select_list
    : selectElement+=select_list_elem (COMMA selectElement+=select_list_elem)*
    ;

udt_method_arguments
    : LR_BRACKET argument+=execute_var_string (COMMA argument+=execute_var_string)* RR_BRACKET
    ;

asterisk
    : (table_name DOT)? STAR
    | (INSERTED | DELETED) DOT STAR
    ;

udt_elem
    : udt_column_name=id_ DOT non_static_attr=id_ udt_method_arguments as_column_alias?
    | udt_column_name=id_ DOUBLE_COLON static_attr=id_ udt_method_arguments? as_column_alias?
    ;

expression_elem
    : leftAlias=column_alias eq=EQUAL leftAssignment=expression
    | expressionAs=expression as_column_alias?
    ;

select_list_elem
    : asterisk
    | udt_elem
    | LOCAL_ID (assignment_operator | EQUAL) expression
    | expression_elem
    ;

// Two or more sources are always a comma join, so only a single source reaches the second alternative.
table_sources
    : non_ansi_join
    | source+=table_source (COMMA source+=table_source)*
    ;

non_ansi_join
    : source+=table_source COMMA source+=table_source (COMMA source+=table_source)*
    ;

table_source
    : table_source_item joins+=join_part*
    ;

// `t (NOLOCK)` is a table with a hint, not a function call, so tables are tried first. OPENJSON without its WITH
// clause is an ordinary function call.
table_source_item
    : full_table_name deprecated_table_hint as_table_alias
    | full_table_name as_table_alias? (with_table_hints | deprecated_table_hint | sybase_legacy_hints)?
    | rowset_function as_table_alias?
    | LR_BRACKET derived_table RR_BRACKET (as_table_alias column_alias_list?)?
    | change_table as_table_alias?
    | nodes_method (as_table_alias column_alias_list?)?
    | function_call (as_table_alias column_alias_list?)?
    | loc_id=LOCAL_ID as_table_alias?
    | loc_id_call=LOCAL_ID DOT loc_fcall=function_call (as_table_alias column_alias_list?)?
    | open_xml
    | open_json
    | DOUBLE_COLON oldstyle_fcall=function_call as_table_alias?
    | LR_BRACKET table_source RR_BRACKET
    ;

open_xml
    : OPENXML LR_BRACKET expression COMMA expression (COMMA expression)? RR_BRACKET
        (WITH LR_BRACKET schema_declaration RR_BRACKET)? as_table_alias?
    ;

open_json
    : OPENJSON LR_BRACKET expression (COMMA expression)? RR_BRACKET
        (WITH LR_BRACKET json_declaration RR_BRACKET)? as_table_alias?
    ;

json_declaration
    : json_col+=json_column_declaration (COMMA json_col+=json_column_declaration)*
    ;

json_column_declaration
    : column_declaration (AS JSON)?
    ;

schema_declaration
    : xml_col+=column_declaration (COMMA xml_col+=column_declaration)*
    ;

column_declaration
    : id_ data_type STRING?
    ;

change_table
    : change_table_changes
    | change_table_version
    ;

change_table_changes
    : CHANGETABLE LR_BRACKET CHANGES changetable=table_name COMMA changesid=(NULL_ | DECIMAL | LOCAL_ID) RR_BRACKET
    ;

change_table_version
    : CHANGETABLE LR_BRACKET VERSION versiontable=table_name COMMA pk_columns=full_column_name_list COMMA pk_values=select_list
        RR_BRACKET
    ;

join_part
    : join_on
    | cross_join
    | apply_
    | pivot
    | unpivot
    ;

join_on
    : (inner=INNER? | join_type=(LEFT | RIGHT | FULL) outer=OUTER?) join_hint=(LOOP | HASH | MERGE | REMOTE)? JOIN
        source=table_source ON cond=search_condition
    ;

cross_join
    : CROSS JOIN table_source_item
    ;

apply_
    : apply_style=(CROSS | OUTER) APPLY source=table_source_item
    ;

pivot
    : PIVOT pivot_clause as_table_alias
    ;

unpivot
    : UNPIVOT unpivot_clause as_table_alias
    ;

pivot_clause
    : LR_BRACKET aggregate_windowed_function FOR full_column_name IN column_alias_list RR_BRACKET
    ;

unpivot_clause
    : LR_BRACKET unpivot_exp=expression FOR full_column_name IN LR_BRACKET full_column_name_list RR_BRACKET RR_BRACKET
    ;

full_column_name_list
    : column+=full_column_name (COMMA column+=full_column_name)*
    ;

rowset_function
    : OPENROWSET LR_BRACKET provider_name=STRING COMMA connectionString=STRING COMMA sql=STRING RR_BRACKET
    | OPENROWSET LR_BRACKET BULK data_file=STRING COMMA (bulk_option (COMMA bulk_option)* | id_) RR_BRACKET
    ;

bulk_option
    : id_ EQUAL bulk_option_value=(DECIMAL | STRING)
    ;

derived_table
    : subquery
    | LR_BRACKET subquery (UNION ALL subquery)* RR_BRACKET
    | table_value_constructor
    | LR_BRACKET table_value_constructor RR_BRACKET
    ;
