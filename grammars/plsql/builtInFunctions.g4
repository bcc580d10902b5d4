// Functions with a syntax of their own, JSON and XML among them.
parser grammar builtInFunctions;

// After a comparison with a query, as in `a = (SELECT 1 ...) UNION SELECT 2 ...`, the UNION belongs to the outer query.
atom
    : bind_variable
    | constant
    | inquiry_directive
    | general_element outer_join_sign?
    | LEFT_PAREN subquery RIGHT_PAREN subquery_operation_part*?
    | LEFT_PAREN expressions_ RIGHT_PAREN
    ;

quantified_expression
    : (SOME | EXISTS | ALL | ANY) (
        LEFT_PAREN select_only_statement RIGHT_PAREN
        | LEFT_PAREN expression (COMMA expression)* RIGHT_PAREN
    )
    ;

string_function
    : SUBSTR LEFT_PAREN expression COMMA expression (COMMA expression)? RIGHT_PAREN
    | TO_CHAR LEFT_PAREN (table_element | standard_function | expression)
        (COMMA quoted_string)? (COMMA quoted_string)? RIGHT_PAREN
    | DECODE LEFT_PAREN expressions_ RIGHT_PAREN
    | CHR LEFT_PAREN concatenation USING NCHAR_CS RIGHT_PAREN
    | NVL LEFT_PAREN expression COMMA expression RIGHT_PAREN
    | TRIM LEFT_PAREN ((BOTH | LEADING | TRAILING)? expression? FROM)? concatenation RIGHT_PAREN
    | TO_DATE LEFT_PAREN (table_element | standard_function | expression) (DEFAULT concatenation ON CONVERSION ERROR)?
        (COMMA quoted_string (COMMA quoted_string)?)? RIGHT_PAREN
    ;

// Anything that fits no form here is read as an ordinary call, such as `TO_CHAR(d, fmt)` with its format in a variable.
standard_function
    : string_function
    | numeric_function_wrapper
    | json_function
    | {this.IsNotNumericFunction()}? other_function
    ;

json_function
    : JSON_ARRAY LEFT_PAREN json_array_element (COMMA json_array_element)*
        json_on_null_clause? json_return_clause? STRICT? RIGHT_PAREN
    | JSON_ARRAYAGG LEFT_PAREN expression (FORMAT JSON)? order_by_clause?
        json_on_null_clause? json_return_clause? STRICT? RIGHT_PAREN
    | JSON_OBJECT LEFT_PAREN json_object_content RIGHT_PAREN
    | JSON_OBJECTAGG LEFT_PAREN KEY? expression VALUE expression ((ABSENT | NULL_) ON NULL_)? (
        RETURNING (VARCHAR2 (LEFT_PAREN UNSIGNED_INTEGER (BYTE | CHAR)? RIGHT_PAREN)? | CLOB | BLOB)
    )? STRICT? (WITH UNIQUE KEYS)? RIGHT_PAREN
    | JSON_QUERY LEFT_PAREN expression (FORMAT JSON)? COMMA CHAR_STRING json_query_returning_clause json_query_wrapper_clause?
        json_query_on_error_clause? json_query_on_empty_clause? RIGHT_PAREN
    | JSON_SERIALIZE LEFT_PAREN CHAR_STRING (RETURNING json_query_return_type)? PRETTY? ASCII? TRUNCATE? (
        (NULL_ | ERROR | EMPTY_ (ARRAY | OBJECT)) ON ERROR
    )? RIGHT_PAREN
    | JSON_TRANSFORM LEFT_PAREN expression COMMA json_transform_op (COMMA json_transform_op)* RIGHT_PAREN
    | JSON_VALUE LEFT_PAREN expression (FORMAT JSON)? (
        COMMA CHAR_STRING? json_value_return_clause?
        ((ERROR | NULL_ | DEFAULT literal)? ON ERROR)?
        ((ERROR | NULL_ | DEFAULT literal)? ON EMPTY_)?
        json_value_on_mismatch_clause?
    )? RIGHT_PAREN
    ;

json_object_content
    : (json_object_entry (COMMA json_object_entry)* | ASTERISK)
        json_on_null_clause? json_return_clause? STRICT? (WITH UNIQUE KEYS)?
    ;

json_object_entry
    : (
        KEY? expression (IS | VALUE)? expression
        | expression COLON expression
        | identifier
    ) (FORMAT JSON)?
    ;

json_table_clause
    : JSON_TABLE LEFT_PAREN expression (FORMAT JSON)? (COMMA CHAR_STRING)?
        ((ERROR | NULL_) ON ERROR)? ((EMPTY_ | NULL_) ON EMPTY_)? json_column_clause? RIGHT_PAREN
    ;

json_array_element
    : (expression | CHAR_STRING | NULL_ | UNSIGNED_INTEGER | json_function) (FORMAT JSON)?
    ;

json_on_null_clause
    : (ABSENT | NULL_) ON NULL_
    ;

json_return_clause
    : RETURNING (VARCHAR2 (LEFT_PAREN UNSIGNED_INTEGER (BYTE | CHAR)? RIGHT_PAREN)? | CLOB | BLOB)
    ;

json_transform_op
    : REMOVE CHAR_STRING ((ERROR | IGNORE)? ON MISSING)?
    | INSERT CHAR_STRING EQUALS_OP CHAR_STRING ((ERROR | IGNORE | REPLACE) ON EXISTING)?
        ((ERROR | IGNORE | NULL_ | REMOVE)? ON NULL_)?
    | REPLACE CHAR_STRING EQUALS_OP CHAR_STRING ((CREATE | ERROR | IGNORE) ON MISSING)? ((ERROR | IGNORE | NULL_)? ON NULL_)?
    | expression (FORMAT JSON)?
    | APPEND CHAR_STRING EQUALS_OP CHAR_STRING ((CREATE | ERROR | IGNORE) ON MISSING)? ((ERROR | IGNORE | NULL_)? ON NULL_)?
    | SET CHAR_STRING EQUALS_OP expression (FORMAT JSON)? ((ERROR | IGNORE | REPLACE) ON EXISTING)?
        ((CREATE | ERROR | IGNORE) ON MISSING)? ((ERROR | IGNORE | NULL_)? ON NULL_)?
    ;

json_column_clause
    : COLUMNS LEFT_PAREN json_column_definition (COMMA json_column_definition)* RIGHT_PAREN
    ;

json_column_definition
    : expression json_value_return_type? (EXISTS? PATH CHAR_STRING | TRUNCATE (PATH CHAR_STRING)?)?
        json_query_on_error_clause? json_query_on_empty_clause?
    | expression json_query_return_type? TRUNCATE? FORMAT JSON json_query_wrapper_clause? PATH CHAR_STRING
    | NESTED PATH? expression (LEFT_BRACKET ASTERISK RIGHT_BRACKET)? json_column_clause
    | expression FOR ORDINALITY
    ;

// Matches an empty text if none of its options is given.
json_query_returning_clause
    : (RETURNING json_query_return_type)? PRETTY? ASCII?
    ;

json_query_return_type
    : VARCHAR2 (LEFT_PAREN UNSIGNED_INTEGER (BYTE | CHAR)? RIGHT_PAREN)?
    | CLOB
    | BLOB
    ;

json_query_wrapper_clause
    : WITHOUT ARRAY? WRAPPER
    | WITH (CONDITIONAL | UNCONDITIONAL)? ARRAY? WRAPPER
    ;

json_query_on_error_clause
    : (ERROR | NULL_ | EMPTY_ | EMPTY_ ARRAY | EMPTY_ OBJECT) ON ERROR
    ;

json_query_on_empty_clause
    : (ERROR | NULL_ | EMPTY_ | EMPTY_ ARRAY | EMPTY_ OBJECT)? ON EMPTY_
    ;

json_value_return_clause
    : RETURNING json_value_return_type? ASCII?
    ;

json_value_return_type
    : VARCHAR2 (LEFT_PAREN UNSIGNED_INTEGER (BYTE | CHAR)? RIGHT_PAREN)? TRUNCATE?
    | CLOB
    | DATE
    | NUMBER (LEFT_PAREN INTEGER (COMMA INTEGER)? RIGHT_PAREN)?
    | TIMESTAMP (WITH TIMEZONE)?
    | SDO_GEOMETRY
    | expression (USING CASESENSITIVE MAPPING)?
    ;

json_value_on_mismatch_clause
    : (ERROR | IGNORE | NULL_) ON MISMATCH (LEFT_PAREN (MISSING DATA | EXTRA DATA | TYPE ERROR) RIGHT_PAREN)?
    ;

literal
    : CHAR_STRING
    | string_function
    | numeric
    | numeric_negative
    | MAXVALUE
    ;

numeric_function_wrapper
    : numeric_function (single_column_for_loop | multi_column_for_loop)?
    ;

numeric_function
    : SUM LEFT_PAREN (ALL | DISTINCT)? expression RIGHT_PAREN (over_clause | keep_clause)?
    | COUNT LEFT_PAREN (ASTERISK | ((ALL | DISTINCT | UNIQUE)? concatenation)?) RIGHT_PAREN (over_clause | keep_clause)?
    | ROUND LEFT_PAREN expression (COMMA (UNSIGNED_INTEGER | expression))? RIGHT_PAREN
    | AVG LEFT_PAREN (ALL | DISTINCT)? expression RIGHT_PAREN (over_clause | keep_clause)?
    | MIN LEFT_PAREN (ALL | DISTINCT)? expression RIGHT_PAREN (over_clause | keep_clause)?
    | MAX LEFT_PAREN (ALL | DISTINCT)? expression RIGHT_PAREN (over_clause | keep_clause)?
    | LEAST LEFT_PAREN expressions_ RIGHT_PAREN
    | GREATEST LEFT_PAREN expressions_ RIGHT_PAREN
    ;

listagg_overflow_clause
    : ON OVERFLOW_ (ERROR | TRUNCATE) CHAR_STRING? ((WITH | WITHOUT) COUNT)?
    ;

other_function
    : over_clause_keyword function_argument_analytic over_clause?
    | regular_id function_argument_modeling using_clause?
    | COUNT LEFT_PAREN (ASTERISK | (ALL | DISTINCT | UNIQUE)? concatenation) RIGHT_PAREN over_clause?
    | (CAST | XMLCAST) LEFT_PAREN (MULTISET LEFT_PAREN subquery RIGHT_PAREN | concatenation) AS type_spec
        (DEFAULT concatenation ON CONVERSION ERROR)? (COMMA quoted_string (COMMA quoted_string)?)? RIGHT_PAREN
    | COALESCE LEFT_PAREN table_element (COMMA (numeric | quoted_string))? RIGHT_PAREN
    | COLLECT LEFT_PAREN (DISTINCT | UNIQUE)? concatenation collect_order_by_part? RIGHT_PAREN
    | within_or_over_clause_keyword function_argument within_or_over_part+
    | LISTAGG LEFT_PAREN (ALL | DISTINCT | UNIQUE)? argument (COMMA expression)? listagg_overflow_clause? RIGHT_PAREN
        (WITHIN GROUP LEFT_PAREN order_by_clause RIGHT_PAREN)? over_clause?
    | cursor_name (PERCENT_FOUND | PERCENT_ISOPEN | PERCENT_NOTFOUND | PERCENT_ROWCOUNT)
    | DECOMPOSE LEFT_PAREN concatenation (CANONICAL | COMPATIBILITY)? RIGHT_PAREN
    | EXTRACT LEFT_PAREN regular_id FROM concatenation RIGHT_PAREN
    | (FIRST_VALUE | LAST_VALUE) function_argument_analytic respect_or_ignore_nulls? over_clause
    | (LAG | LEAD) function_argument_analytic respect_or_ignore_nulls? over_clause
    | standard_prediction_function_keyword LEFT_PAREN expressions_ cost_matrix_clause? using_clause? RIGHT_PAREN
    | (TO_BINARY_DOUBLE | TO_BINARY_FLOAT | TO_NUMBER | TO_TIMESTAMP | TO_TIMESTAMP_TZ) LEFT_PAREN concatenation
        (DEFAULT concatenation ON CONVERSION ERROR)? (COMMA quoted_string (COMMA quoted_string)?)? RIGHT_PAREN
    | (TO_DSINTERVAL | TO_YMINTERVAL) LEFT_PAREN concatenation (DEFAULT concatenation ON CONVERSION ERROR)? RIGHT_PAREN
    | TRANSLATE LEFT_PAREN expression (USING (CHAR_CS | NCHAR_CS))? (COMMA expression)* RIGHT_PAREN
    | TREAT LEFT_PAREN expression AS REF? type_spec RIGHT_PAREN (PERIOD general_element_part)*
    | TRIM LEFT_PAREN ((LEADING | TRAILING | BOTH)? quoted_string? FROM)? concatenation RIGHT_PAREN
    | VALIDATE_CONVERSION LEFT_PAREN concatenation AS type_spec (COMMA quoted_string (COMMA quoted_string)?)? RIGHT_PAREN
    | XMLAGG LEFT_PAREN expression order_by_clause? RIGHT_PAREN (PERIOD general_element_part)*
    | (XMLCOLATTVAL | XMLFOREST) LEFT_PAREN xml_multiuse_expression_element (COMMA xml_multiuse_expression_element)* RIGHT_PAREN
        (PERIOD general_element_part)*
    | XMLELEMENT LEFT_PAREN (ENTITYESCAPING | NOENTITYESCAPING)? (NAME | EVALNAME)? expression (COMMA xml_attributes_clause)?
        (COMMA expression column_alias?)* RIGHT_PAREN (PERIOD general_element_part)*
    | XMLEXISTS LEFT_PAREN expression xml_passing_clause? RIGHT_PAREN
    | XMLPARSE LEFT_PAREN (DOCUMENT | CONTENT) concatenation WELLFORMED? RIGHT_PAREN (PERIOD general_element_part)*
    | XMLPI LEFT_PAREN (NAME identifier | EVALNAME concatenation) (COMMA concatenation)? RIGHT_PAREN
        (PERIOD general_element_part)*
    | XMLQUERY LEFT_PAREN concatenation xml_passing_clause? RETURNING CONTENT (NULL_ ON EMPTY_)? RIGHT_PAREN
        (PERIOD general_element_part)*
    | XMLROOT LEFT_PAREN concatenation (COMMA xmlroot_param_version_part)? (COMMA xmlroot_param_standalone_part)? RIGHT_PAREN
        (PERIOD general_element_part)*
    | XMLSERIALIZE LEFT_PAREN (DOCUMENT | CONTENT) concatenation (AS type_spec)? xmlserialize_param_enconding_part?
        xmlserialize_param_version_part? xmlserialize_param_ident_part? ((HIDE | SHOW) DEFAULTS)? RIGHT_PAREN
        (PERIOD general_element_part)?
    | TIME CHAR_STRING
    | xmltable
    | (
        COVAR_POP | COVAR_SAMP | REGR_AVGX | REGR_AVGY | REGR_COUNT | REGR_INTERCEPT | REGR_R2 | REGR_SLOPE | REGR_SXX
        | REGR_SXY | REGR_SYY | STDDEV_POP | STDDEV_SAMP | VAR_SAMP
    ) function_argument_analytic over_clause
    ;

over_clause_keyword
    : AVG
    | CORR
    | COVAR_
    | LAG_DIFF
    | LAG_DIFF_PERCENT
    | MAX
    | MEDIAN
    | MIN
    | NTH_VALUE
    | NTILE
    | RATIO_TO_REPORT
    | REGR_
    | ROW_NUMBER
    | STDDEV
    | SUM
    | VAR_
    | VAR_POP
    | VARIANCE
    | WM_CONCAT
    ;

within_or_over_clause_keyword
    : CUME_DIST
    | DENSE_RANK
    | PERCENT_RANK
    | PERCENTILE_CONT
    | PERCENTILE_DISC
    | RANK
    ;

standard_prediction_function_keyword
    : PREDICTION
    | PREDICTION_BOUNDS
    | PREDICTION_COST
    | PREDICTION_DETAILS
    | PREDICTION_PROBABILITY
    | PREDICTION_SET
    ;

over_clause
    : OVER LEFT_PAREN (
        query_partition_clause? (order_by_clause windowing_clause?)?
        | HIERARCHY th=id_expression OFFSET numeric (ACROSS ANCESTOR AT LEVEL id_expression)?
    ) RIGHT_PAREN
    ;

windowing_clause
    : windowing_type (BETWEEN windowing_elements AND windowing_elements | windowing_elements)
    ;

windowing_type
    : ROWS
    | RANGE
    ;

// UNBOUNDED FOLLOWING matches the last form, with UNBOUNDED as a name.
windowing_elements
    : UNBOUNDED PRECEDING
    | CURRENT ROW
    | concatenation (PRECEDING | FOLLOWING)
    ;

using_clause
    : USING (ASTERISK | using_element (COMMA using_element)*)
    ;

using_element
    : IN expression
    | IN OUT assignable_element
    | OUT assignable_element
    | expression
    ;

assignable_element
    : bind_variable
    | general_element
    ;

collect_order_by_part
    : ORDER BY concatenation (COMMA concatenation)*
    ;

within_or_over_part
    : WITHIN GROUP LEFT_PAREN order_by_clause RIGHT_PAREN
    | over_clause
    ;

string_delimiter
    : CHAR_STRING
    | string_function
    | string_delimiter BAR BAR string_delimiter
    | LEFT_PAREN string_delimiter RIGHT_PAREN
    | id_expression
    ;

cost_matrix_clause
    : COST (
        MODEL AUTO?
        | LEFT_PAREN cost_class_name (COMMA cost_class_name)* RIGHT_PAREN VALUES LEFT_PAREN expressions_? RIGHT_PAREN
    )
    ;

xml_passing_clause
    : PASSING (BY VALUE)? expression column_alias? (COMMA expression column_alias?)*
    ;

xml_attributes_clause
    : XMLATTRIBUTES LEFT_PAREN (ENTITYESCAPING | NOENTITYESCAPING)? (SCHEMACHECK | NOSCHEMACHECK)?
        xml_multiuse_expression_element (COMMA xml_multiuse_expression_element)* RIGHT_PAREN
    ;

xml_namespaces_clause
    : XMLNAMESPACES LEFT_PAREN (concatenation column_alias)? (COMMA concatenation column_alias)*
        xml_general_default_part? RIGHT_PAREN
    ;

xml_table_column
    : xml_column_name (
        FOR ORDINALITY
        | (type_spec (LEFT_PAREN SEQUENCE RIGHT_PAREN BY REF)?)? (PATH quoted_string)? xml_general_default_part?
    )
    ;

xml_general_default_part
    : DEFAULT concatenation
    ;

xml_multiuse_expression_element
    : expression (AS? id_expression | AS EVALNAME expression)?
    ;

xmlroot_param_version_part
    : VERSION (NO VALUE | expression)
    ;

xmlroot_param_standalone_part
    : STANDALONE (YES | NO VALUE?)
    ;

xmlserialize_param_enconding_part
    : ENCODING concatenation
    ;

xmlserialize_param_version_part
    : VERSION concatenation
    ;

xmlserialize_param_ident_part
    : NO INDENT
    | INDENT (SIZE EQUALS_OP concatenation)?
    ;
