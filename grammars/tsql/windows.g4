// Aliases, table hints and windowed functions.
parser grammar windows;

as_column_alias
    : AS? column_alias
    ;

as_table_alias
    : AS? table_alias
    ;

table_alias
    : id_
    ;

with_table_hints
    : WITH LR_BRACKET hint+=table_hint (COMMA? hint+=table_hint)* RR_BRACKET
    ;

deprecated_table_hint
    : LR_BRACKET table_hint RR_BRACKET
    ;

// Hints as plain words after the table's name, the oldest syntax.
sybase_legacy_hints
    : sybase_legacy_hint+
    ;

sybase_legacy_hint
    : (HOLDLOCK | NOHOLDLOCK | READPAST | SHARED)
    ;

table_hint
    : NOEXPAND
    | INDEX
        (LR_BRACKET index_value (COMMA index_value)* RR_BRACKET | EQUAL LR_BRACKET index_value RR_BRACKET | EQUAL index_value)
    | FORCESEEK (LR_BRACKET index_value LR_BRACKET column_name_list RR_BRACKET RR_BRACKET)?
    | FORCESCAN
    | HOLDLOCK
    | NOLOCK
    | NOWAIT
    | PAGLOCK
    | READCOMMITTED
    | READCOMMITTEDLOCK
    | READPAST
    | READUNCOMMITTED
    | REPEATABLEREAD
    | ROWLOCK
    | SERIALIZABLE
    | SNAPSHOT
    | SPATIAL_WINDOW_MAX_CELLS EQUAL DECIMAL
    | TABLOCK
    | TABLOCKX
    | UPDLOCK
    | XLOCK
    | KEEPIDENTITY
    | KEEPDEFAULTS
    | IGNORE_CONSTRAINTS
    | IGNORE_TRIGGERS
    ;

index_value
    : id_
    | DECIMAL
    ;

column_alias_list
    : LR_BRACKET alias+=column_alias (COMMA alias+=column_alias)* RR_BRACKET
    ;

column_alias
    : id_
    | STRING
    ;

table_value_constructor
    : VALUES LR_BRACKET exps+=expression_list_ RR_BRACKET (COMMA LR_BRACKET exps+=expression_list_ RR_BRACKET)*
    ;

expression_list_
    : exp+=expression (COMMA exp+=expression)*
    ;

ranking_windowed_function
    : (RANK | DENSE_RANK | ROW_NUMBER) LR_BRACKET RR_BRACKET over_clause
    | NTILE LR_BRACKET expression RR_BRACKET over_clause
    ;

aggregate_windowed_function
    : agg_func=(AVG | MAX | MIN | SUM | STDEV | STDEVP | VAR | VARP) LR_BRACKET all_distinct_expression RR_BRACKET over_clause?
    | cnt=(COUNT | COUNT_BIG) LR_BRACKET (STAR | all_distinct_expression) RR_BRACKET over_clause?
    | CHECKSUM_AGG LR_BRACKET all_distinct_expression RR_BRACKET
    | GROUPING LR_BRACKET expression RR_BRACKET
    | GROUPING_ID LR_BRACKET expression_list_ RR_BRACKET
    | (APPROX_PERCENTILE_CONT | APPROX_PERCENTILE_DISC) LR_BRACKET expression RR_BRACKET WITHIN GROUP LR_BRACKET order_by_clause
        RR_BRACKET
    | ANY_VALUE LR_BRACKET all_distinct_expression RR_BRACKET over_clause?
    | (APPROX_MEDIAN | MEDIAN) LR_BRACKET expression RR_BRACKET over_clause?
    | (APPROX_QUANTILE | QUANTILE) LR_BRACKET expression COMMA expression RR_BRACKET over_clause?
    ;

analytic_windowed_function
    : (FIRST_VALUE | LAST_VALUE) LR_BRACKET expression RR_BRACKET over_clause
    | (LAG | LEAD) LR_BRACKET expression (COMMA expression (COMMA expression)?)? RR_BRACKET over_clause
    | (CUME_DIST | PERCENT_RANK) LR_BRACKET RR_BRACKET OVER LR_BRACKET
        (PARTITION BY expression_list_)?
        order_by_clause RR_BRACKET
    | (PERCENTILE_CONT | PERCENTILE_DISC) LR_BRACKET expression RR_BRACKET WITHIN GROUP LR_BRACKET order_by_clause RR_BRACKET
        OVER LR_BRACKET
        (PARTITION BY expression_list_)? RR_BRACKET
    ;

all_distinct_expression
    : (ALL | DISTINCT)? expression
    ;

over_clause
    : OVER LR_BRACKET (PARTITION BY expression_list_)? order_by_clause? row_or_range_clause? RR_BRACKET
    ;

row_or_range_clause
    : (ROWS | RANGE) window_frame_extent
    ;
