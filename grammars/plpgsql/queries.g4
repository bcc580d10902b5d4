// SELECT with all its clauses.
parser grammar queries;

// A query in parentheses always matches select_no_parens, with the parentheses as its only operand.
selectstmt
    : select_no_parens
    | select_with_parens
    ;

select_with_parens
    : OPEN_PAREN select_no_parens CLOSE_PAREN
    | OPEN_PAREN select_with_parens CLOSE_PAREN
    ;

select_no_parens
    : select_clause sort_clause_? (for_locking_clause select_limit_? | select_limit for_locking_clause_?)?
    | with_clause select_clause sort_clause_? (for_locking_clause select_limit_? | select_limit for_locking_clause_?)?
    ;

select_clause
    : simple_select_intersect ((UNION | EXCEPT) all_or_distinct? simple_select_intersect)*
    ;

simple_select_intersect
    : simple_select_pramary (INTERSECT all_or_distinct? simple_select_pramary)*
    ;

simple_select_pramary
    : SELECT (
        distinct_clause target_list into_clause? from_clause? where_clause? group_clause? having_clause? window_clause?
        | all_clause_? target_list_? into_clause? from_clause? where_clause? group_clause? having_clause? window_clause?
    )
    | values_clause
    | TABLE relation_expr
    | select_with_parens
    ;

with_clause
    : WITH RECURSIVE? cte_list
    ;

cte_list
    : common_table_expr (COMMA common_table_expr)*
    ;

common_table_expr
    : name name_list_? AS materialized_? OPEN_PAREN preparablestmt CLOSE_PAREN
    ;

materialized_
    : MATERIALIZED
    | NOT MATERIALIZED
    ;

with_clause_
    : with_clause
    ;

into_clause
    : INTO opttempTableName
    ;

strict_
    : STRICT_P
    ;

// TEMP, LOCAL, UNLOGGED and similar words are also names: INTO temp creates a table called temp.
opttempTableName
    : (GLOBAL | LOCAL)? (TEMP | TEMPORARY) table_? qualified_name
    | UNLOGGED table_? qualified_name
    | TABLE qualified_name
    | qualified_name
    ;

table_
    : TABLE
    ;

all_or_distinct
    : ALL
    | DISTINCT
    ;

distinct_clause
    : DISTINCT (ON OPEN_PAREN expr_list CLOSE_PAREN)?
    ;

all_clause_
    : ALL
    ;

sort_clause_
    : sort_clause
    ;

sort_clause
    : ORDER BY sortby_list
    ;

sortby_list
    : sortby (COMMA sortby)*
    ;

sortby
    : a_expr (USING qual_all_op | asc_desc_ | ) nulls_order_?
    ;

select_limit
    : limit_clause offset_clause?
    | offset_clause limit_clause?
    ;

select_limit_
    : select_limit
    ;

// ROW and ROWS can be the name of the column with the count: FETCH FIRST rows ROWS ONLY.
limit_clause
    : LIMIT select_limit_value (COMMA select_offset_value)?
    | FETCH first_or_next (select_fetch_first_value row_or_rows | row_or_rows) (ONLY | WITH TIES)
    ;

offset_clause
    : OFFSET (select_offset_value | select_fetch_first_value row_or_rows)
    ;

select_limit_value
    : a_expr
    | ALL
    ;

select_offset_value
    : a_expr
    ;

select_fetch_first_value
    : c_expr
    | PLUS i_or_f_const
    | MINUS i_or_f_const
    ;

i_or_f_const
    : iconst
    | fconst
    ;

row_or_rows
    : ROW
    | ROWS
    ;

first_or_next
    : FIRST_P
    | NEXT
    ;

group_clause
    : GROUP_P BY group_by_list
    ;

group_by_list
    : group_by_item (COMMA group_by_item)*
    ;

// CUBE (a) and ROLLUP (a) also fit a function call, so the grouping is tried first.
group_by_item
    : empty_grouping_set
    | cube_clause
    | rollup_clause
    | grouping_sets_clause
    | a_expr
    ;

empty_grouping_set
    : OPEN_PAREN CLOSE_PAREN
    ;

rollup_clause
    : ROLLUP OPEN_PAREN expr_list CLOSE_PAREN
    ;

cube_clause
    : CUBE OPEN_PAREN expr_list CLOSE_PAREN
    ;

grouping_sets_clause
    : GROUPING SETS OPEN_PAREN group_by_list CLOSE_PAREN
    ;

having_clause
    : HAVING a_expr
    ;

for_locking_clause
    : for_locking_items
    | FOR READ ONLY
    ;

for_locking_clause_
    : for_locking_clause
    ;

for_locking_items
    : for_locking_item+
    ;

for_locking_item
    : for_locking_strength locked_rels_list? nowait_or_skip_?
    ;

for_locking_strength
    : FOR ((NO KEY)? UPDATE | KEY? SHARE)
    ;

locked_rels_list
    : OF qualified_name_list
    ;

values_clause
    : VALUES OPEN_PAREN expr_list CLOSE_PAREN (COMMA OPEN_PAREN expr_list CLOSE_PAREN)*
    ;

from_clause
    : FROM from_list
    ;

from_list
    : table_ref (COMMA table_ref)*
    ;

// The right side of a join is a complete table_ref. It takes the joins that follow it, as long as an ON or USING remains for this
// one.
table_ref
    : (
        relation_expr alias_clause? tablesample_clause?
        | func_table func_alias_clause?
        | xmltable alias_clause?
        | select_with_parens alias_clause?
        | LATERAL_P (
            xmltable alias_clause?
            | func_table func_alias_clause?
            | select_with_parens alias_clause?
        )
        | OPEN_PAREN table_ref CLOSE_PAREN alias_clause?
    ) (
        CROSS JOIN table_ref
        | NATURAL join_type? JOIN table_ref
        | join_type? JOIN table_ref join_qual
    )*
    ;

alias_clause
    : AS? colid (OPEN_PAREN name_list CLOSE_PAREN)?
    ;

func_alias_clause
    : alias_clause
    | (AS colid? | colid) OPEN_PAREN tablefuncelementlist CLOSE_PAREN
    ;

join_type
    : (FULL | INNER_P | LEFT | RIGHT) OUTER_P?
    ;

join_qual
    : USING OPEN_PAREN name_list CLOSE_PAREN
    | ON a_expr
    ;

relation_expr
    : qualified_name STAR?
    | ONLY (qualified_name | OPEN_PAREN qualified_name CLOSE_PAREN)
    ;

relation_expr_list
    : relation_expr (COMMA relation_expr)*
    ;

// In UPDATE t SET a = 1, SET isn't an alias; in UPDATE t set SET a = 1, the first one is.
relation_expr_opt_alias
    : relation_expr (AS? colid)?
    ;

tablesample_clause
    : TABLESAMPLE func_name OPEN_PAREN expr_list CLOSE_PAREN repeatable_clause_?
    ;

repeatable_clause_
    : REPEATABLE OPEN_PAREN a_expr CLOSE_PAREN
    ;

func_table
    : func_expr_windowless ordinality_?
    | ROWS FROM OPEN_PAREN rowsfrom_list CLOSE_PAREN ordinality_?
    ;

rowsfrom_item
    : func_expr_windowless col_def_list_?
    ;

rowsfrom_list
    : rowsfrom_item (COMMA rowsfrom_item)*
    ;

col_def_list_
    : AS OPEN_PAREN tablefuncelementlist CLOSE_PAREN
    ;

ordinality_
    : WITH ORDINALITY
    ;

where_clause
    : WHERE a_expr
    ;

where_or_current_clause
    : WHERE (CURRENT_P OF cursor_name | a_expr)
    ;

opttablefuncelementlist
    : tablefuncelementlist
    ;

tablefuncelementlist
    : tablefuncelement (COMMA tablefuncelement)*
    ;

tablefuncelement
    : colid typename collate_clause_?
    ;

xmltable
    : XMLTABLE OPEN_PAREN (
        c_expr xmlexists_argument COLUMNS xmltable_column_list
        | XMLNAMESPACES OPEN_PAREN xml_namespace_list CLOSE_PAREN COMMA c_expr xmlexists_argument COLUMNS
            xmltable_column_list
    ) CLOSE_PAREN
    ;

xmltable_column_list
    : xmltable_column_el (COMMA xmltable_column_el)*
    ;

xmltable_column_el
    : colid (typename xmltable_column_option_list? | FOR ORDINALITY)
    ;

xmltable_column_option_list
    : xmltable_column_option_el+
    ;

// PATH is a keyword, so it has to be listed besides the names.
xmltable_column_option_el
    : DEFAULT a_expr
    | (identifier | PATH) a_expr
    | NOT NULL_P
    | NULL_P
    ;

xml_namespace_list
    : xml_namespace_el (COMMA xml_namespace_el)*
    ;

xml_namespace_el
    : b_expr AS colLabel
    | DEFAULT b_expr
    ;
