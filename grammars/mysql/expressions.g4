// Expressions, functions and variables.
parser grammar expressions;

expr
    : boolPri (IS_SYMBOL notRule? type_=(TRUE_SYMBOL | FALSE_SYMBOL | UNKNOWN_SYMBOL))? # truthOperand
    | NOT_SYMBOL expr                                                                  # negation
    | expr op=(AND_SYMBOL | LOGICAL_AND_OPERATOR) expr                                 # conjunction
    | expr XOR_SYMBOL expr                                                             # exclusiveDisjunction
    | expr op=(OR_SYMBOL | LOGICAL_OR_OPERATOR) expr                                   # disjunction
    ;

boolPri
    : predicate                                              # plainPredicate
    | boolPri IS_SYMBOL notRule? NULL_SYMBOL                 # nullCheck
    | boolPri compOp predicate                               # comparison
    | boolPri compOp (ALL_SYMBOL | ANY_SYMBOL) subquery      # quantifiedComparison
    ;

compOp
    : EQUAL_OPERATOR
    | NULL_SAFE_EQUAL_OPERATOR
    | GREATER_OR_EQUAL_OPERATOR
    | GREATER_THAN_OPERATOR
    | LESS_OR_EQUAL_OPERATOR
    | LESS_THAN_OPERATOR
    | NOT_EQUAL_OPERATOR
    ;

predicate
    : bitExpr (
        notRule? predicateOperations
        | {this.isServerVersionGe80017()}? MEMBER_SYMBOL OF_SYMBOL? simpleExprWithParentheses
        | SOUNDS_SYMBOL LIKE_SYMBOL bitExpr
    )?
    ;

predicateOperations
    : IN_SYMBOL (subquery | OPEN_PAR_SYMBOL exprList CLOSE_PAR_SYMBOL) # membershipTest
    | BETWEEN_SYMBOL bitExpr AND_SYMBOL predicate                      # rangeTest
    | LIKE_SYMBOL simpleExpr (ESCAPE_SYMBOL simpleExpr)?               # patternTest
    | REGEXP_SYMBOL bitExpr                                            # regularExpressionTest
    ;

bitExpr
    : simpleExpr
    | bitExpr op=BITWISE_XOR_OPERATOR bitExpr
    | bitExpr op=(MULT_OPERATOR | DIV_OPERATOR | MOD_OPERATOR | DIV_SYMBOL | MOD_SYMBOL) bitExpr
    | bitExpr op=(PLUS_OPERATOR | MINUS_OPERATOR) bitExpr
    | bitExpr op=(PLUS_OPERATOR | MINUS_OPERATOR) INTERVAL_SYMBOL expr interval
    | bitExpr op=(SHIFT_LEFT_OPERATOR | SHIFT_RIGHT_OPERATOR) bitExpr
    | bitExpr op=BITWISE_AND_OPERATOR bitExpr
    | bitExpr op=BITWISE_OR_OPERATOR bitExpr
    ;

// The runtime's own predictions ignore the conditions in the first alternative of a left-recursive rule. So that alternative
// must not begin with a text in double quotes: a condition decides whether such a text is a name or a string.
simpleExpr
    : PARAM_MARKER                                                                   # parameterMarker
    | columnRef jsonOperator?                                                        # columnValue
    | runtimeFunctionCall                                                            # builtinCall
    | simpleExpr COLLATE_SYMBOL textOrIdentifier                                     # collationOverride
    | functionCall                                                                   # namedCall
    | literalOrNull                                                                  # literalValue
    | rvalueSystemOrUserVariable                                                     # variableValue
    | inExpressionUserVariableAssignment                                             # variableAssignment
    | sumExpr                                                                        # aggregateCall
    | groupingOperation                                                              # groupingCall
    | windowFunctionCall                                                             # windowCall
    | simpleExpr CONCAT_PIPES_SYMBOL simpleExpr                                      # pipeConcatenation
    | op=(PLUS_OPERATOR | MINUS_OPERATOR | BITWISE_NOT_OPERATOR) simpleExpr          # signOrComplement
    | not2Rule simpleExpr                                                            # highNegation
    | ROW_SYMBOL? OPEN_PAR_SYMBOL exprList CLOSE_PAR_SYMBOL                          # rowConstructor
    | EXISTS_SYMBOL? subquery                                                        # subqueryValue
    | OPEN_CURLY_SYMBOL identifier expr CLOSE_CURLY_SYMBOL                           # bracedEscape
    | MATCH_SYMBOL identListArg AGAINST_SYMBOL OPEN_PAR_SYMBOL bitExpr fulltextOptions? CLOSE_PAR_SYMBOL # fulltextMatch
    | BINARY_SYMBOL simpleExpr                                                       # binaryCoercion
    | CAST_SYMBOL OPEN_PAR_SYMBOL expr (AT_SYMBOL LOCAL_SYMBOL)? AS_SYMBOL castType arrayCast? CLOSE_PAR_SYMBOL # castCall
    | CAST_SYMBOL OPEN_PAR_SYMBOL expr AT_SYMBOL TIME_SYMBOL ZONE_SYMBOL INTERVAL_SYMBOL? textStringLiteral
        AS_SYMBOL DATETIME_SYMBOL typeDatetimePrecision CLOSE_PAR_SYMBOL             # castAtTimeZone
    | CASE_SYMBOL expr? (whenExpression thenExpression)+ elseExpression? END_SYMBOL  # caseSwitch
    | CONVERT_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL castType CLOSE_PAR_SYMBOL     # convertCall
    | CONVERT_SYMBOL OPEN_PAR_SYMBOL expr USING_SYMBOL charsetName CLOSE_PAR_SYMBOL  # charsetConversion
    | DEFAULT_SYMBOL OPEN_PAR_SYMBOL simpleIdentifier CLOSE_PAR_SYMBOL               # columnDefault
    | VALUES_SYMBOL OPEN_PAR_SYMBOL simpleIdentifier CLOSE_PAR_SYMBOL                # insertedValue
    | INTERVAL_SYMBOL expr interval PLUS_OPERATOR expr                               # intervalSum
    ;

arrayCast
    : {this.isServerVersionGe80017()}? ARRAY_SYMBOL
    ;

jsonOperator
    : JSON_SEPARATOR_SYMBOL textStringLiteral
    | JSON_UNQUOTED_SEPARATOR_SYMBOL textStringLiteral
    ;

sumExpr
    : name=AVG_SYMBOL OPEN_PAR_SYMBOL DISTINCT_SYMBOL? inSumExpr CLOSE_PAR_SYMBOL windowingClause?
    | name=(BIT_AND_SYMBOL | BIT_OR_SYMBOL | BIT_XOR_SYMBOL) OPEN_PAR_SYMBOL inSumExpr CLOSE_PAR_SYMBOL windowingClause?
    | jsonFunction
    | name=ST_COLLECT_SYMBOL OPEN_PAR_SYMBOL DISTINCT_SYMBOL? inSumExpr CLOSE_PAR_SYMBOL windowingClause?
    | name=COUNT_SYMBOL OPEN_PAR_SYMBOL (ALL_SYMBOL? MULT_OPERATOR | inSumExpr | DISTINCT_SYMBOL exprList) CLOSE_PAR_SYMBOL
        windowingClause?
    | name=(MIN_SYMBOL | MAX_SYMBOL) OPEN_PAR_SYMBOL DISTINCT_SYMBOL? inSumExpr CLOSE_PAR_SYMBOL windowingClause?
    | name=(STD_SYMBOL | VARIANCE_SYMBOL | STDDEV_SAMP_SYMBOL | VAR_SAMP_SYMBOL | SUM_SYMBOL)
        OPEN_PAR_SYMBOL inSumExpr CLOSE_PAR_SYMBOL windowingClause?
    | name=SUM_SYMBOL OPEN_PAR_SYMBOL DISTINCT_SYMBOL inSumExpr CLOSE_PAR_SYMBOL windowingClause?
    | name=GROUP_CONCAT_SYMBOL OPEN_PAR_SYMBOL DISTINCT_SYMBOL? exprList orderClause? (SEPARATOR_SYMBOL textString)?
        CLOSE_PAR_SYMBOL windowingClause?
    ;

groupingOperation
    : GROUPING_SYMBOL OPEN_PAR_SYMBOL exprList CLOSE_PAR_SYMBOL
    ;

windowFunctionCall
    : (ROW_NUMBER_SYMBOL | RANK_SYMBOL | DENSE_RANK_SYMBOL | CUME_DIST_SYMBOL | PERCENT_RANK_SYMBOL) parentheses windowingClause
    | NTILE_SYMBOL (
        OPEN_PAR_SYMBOL stableInteger CLOSE_PAR_SYMBOL
        | {this.isServerVersionLt80024()}? simpleExprWithParentheses
    ) windowingClause
    | (LEAD_SYMBOL | LAG_SYMBOL) OPEN_PAR_SYMBOL expr leadLagInfo? CLOSE_PAR_SYMBOL nullTreatment? windowingClause
    | (FIRST_VALUE_SYMBOL | LAST_VALUE_SYMBOL) exprWithParentheses nullTreatment? windowingClause
    | NTH_VALUE_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL simpleExpr CLOSE_PAR_SYMBOL (FROM_SYMBOL (FIRST_SYMBOL | LAST_SYMBOL))?
        nullTreatment? windowingClause
    ;

samplingMethod
    : SYSTEM_SYMBOL
    | BERNOULLI_SYMBOL
    ;

samplingPercentage
    : ulonglongNumber
    | AT_SIGN_SYMBOL textOrIdentifier
    | PARAM_MARKER
    ;

tablesampleClause
    : {this.isServerVersionGe80200()}? TABLESAMPLE_SYMBOL samplingMethod OPEN_PAR_SYMBOL samplingPercentage CLOSE_PAR_SYMBOL
    ;

windowingClause
    : OVER_SYMBOL (windowName | windowSpec)
    ;

leadLagInfo
    : COMMA_SYMBOL (ulonglongNumber | PARAM_MARKER | {this.isServerVersionGe80024()}? stableInteger) (COMMA_SYMBOL expr)?
    ;

stableInteger
    : int64Literal
    | paramOrVar
    ;

paramOrVar
    : PARAM_MARKER
    | identifier
    | AT_SIGN_SYMBOL textOrIdentifier
    ;

nullTreatment
    : (RESPECT_SYMBOL | IGNORE_SYMBOL) NULLS_SYMBOL
    ;

jsonFunction
    : JSON_ARRAYAGG_SYMBOL OPEN_PAR_SYMBOL inSumExpr CLOSE_PAR_SYMBOL windowingClause?
    | JSON_OBJECTAGG_SYMBOL OPEN_PAR_SYMBOL inSumExpr COMMA_SYMBOL inSumExpr CLOSE_PAR_SYMBOL windowingClause?
    ;

inSumExpr
    : ALL_SYMBOL? expr
    ;

identListArg
    : identList
    | OPEN_PAR_SYMBOL identList CLOSE_PAR_SYMBOL
    ;

identList
    : simpleIdentifier (COMMA_SYMBOL simpleIdentifier)*
    ;

fulltextOptions
    : IN_SYMBOL BOOLEAN_SYMBOL MODE_SYMBOL
    | IN_SYMBOL NATURAL_SYMBOL LANGUAGE_SYMBOL MODE_SYMBOL (WITH_SYMBOL QUERY_SYMBOL EXPANSION_SYMBOL)?
    | WITH_SYMBOL QUERY_SYMBOL EXPANSION_SYMBOL
    ;

// Functions whose names are keywords and whose arguments aren't a plain list.
runtimeFunctionCall
    : CHAR_SYMBOL OPEN_PAR_SYMBOL exprList (USING_SYMBOL charsetName)? CLOSE_PAR_SYMBOL
    | CURRENT_USER_SYMBOL parentheses?
    | DATE_SYMBOL exprWithParentheses
    | DAY_SYMBOL exprWithParentheses
    | HOUR_SYMBOL exprWithParentheses
    | INSERT_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL expr COMMA_SYMBOL expr COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | INTERVAL_SYMBOL OPEN_PAR_SYMBOL expr (COMMA_SYMBOL expr)+ CLOSE_PAR_SYMBOL
    | JSON_VALUE_SYMBOL OPEN_PAR_SYMBOL simpleExpr COMMA_SYMBOL textLiteral returningType? onEmptyOrError CLOSE_PAR_SYMBOL
    | LEFT_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | MINUTE_SYMBOL exprWithParentheses
    | MONTH_SYMBOL exprWithParentheses
    | RIGHT_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | SECOND_SYMBOL exprWithParentheses
    | TIME_SYMBOL exprWithParentheses
    | TIMESTAMP_SYMBOL OPEN_PAR_SYMBOL expr (COMMA_SYMBOL expr)? CLOSE_PAR_SYMBOL
    | trimFunction
    | userFunction
    | VALUES_SYMBOL exprWithParentheses
    | YEAR_SYMBOL exprWithParentheses
    | (ADDDATE_SYMBOL | SUBDATE_SYMBOL)
        OPEN_PAR_SYMBOL expr COMMA_SYMBOL (expr | INTERVAL_SYMBOL expr interval) CLOSE_PAR_SYMBOL
    | CURDATE_SYMBOL parentheses?
    | CURTIME_SYMBOL timeFunctionParameters?
    | (DATE_ADD_SYMBOL | DATE_SUB_SYMBOL) OPEN_PAR_SYMBOL expr COMMA_SYMBOL INTERVAL_SYMBOL expr interval CLOSE_PAR_SYMBOL
    | EXTRACT_SYMBOL OPEN_PAR_SYMBOL interval FROM_SYMBOL expr CLOSE_PAR_SYMBOL
    | GET_FORMAT_SYMBOL OPEN_PAR_SYMBOL dateTimeTtype COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | {this.isServerVersionGe80032()}? LOG_SYMBOL OPEN_PAR_SYMBOL expr (COMMA_SYMBOL expr)? CLOSE_PAR_SYMBOL
    | NOW_SYMBOL timeFunctionParameters?
    | POSITION_SYMBOL OPEN_PAR_SYMBOL bitExpr IN_SYMBOL expr CLOSE_PAR_SYMBOL
    | substringFunction
    | SYSDATE_SYMBOL timeFunctionParameters?
    | (TIMESTAMPADD_SYMBOL | TIMESTAMPDIFF_SYMBOL)
        OPEN_PAR_SYMBOL intervalTimeStamp COMMA_SYMBOL expr COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | UTC_DATE_SYMBOL parentheses?
    | UTC_TIME_SYMBOL timeFunctionParameters?
    | UTC_TIMESTAMP_SYMBOL timeFunctionParameters?
    | ASCII_SYMBOL exprWithParentheses
    | CHARSET_SYMBOL exprWithParentheses
    | COALESCE_SYMBOL exprListWithParentheses
    | COLLATION_SYMBOL exprWithParentheses
    | DATABASE_SYMBOL parentheses
    | IF_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL expr COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | FORMAT_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL expr (COMMA_SYMBOL expr)? CLOSE_PAR_SYMBOL
    | MICROSECOND_SYMBOL exprWithParentheses
    | MOD_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | {this.isServerVersionLt80011()}? PASSWORD_SYMBOL exprWithParentheses
    | QUARTER_SYMBOL exprWithParentheses
    | REPEAT_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | REPLACE_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL expr COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | REVERSE_SYMBOL exprWithParentheses
    | ROW_COUNT_SYMBOL parentheses
    | TRUNCATE_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | WEEK_SYMBOL OPEN_PAR_SYMBOL expr (COMMA_SYMBOL expr)? CLOSE_PAR_SYMBOL
    | WEIGHT_STRING_SYMBOL OPEN_PAR_SYMBOL expr (
        (AS_SYMBOL CHAR_SYMBOL wsNumCodepoints)?
        | AS_SYMBOL BINARY_SYMBOL wsNumCodepoints
        | COMMA_SYMBOL ulong_number COMMA_SYMBOL ulong_number COMMA_SYMBOL ulong_number
    ) CLOSE_PAR_SYMBOL
    | geometryFunction
    ;

returningType
    : RETURNING_SYMBOL castType
    ;

geometryFunction
    : GEOMETRYCOLLECTION_SYMBOL OPEN_PAR_SYMBOL exprList? CLOSE_PAR_SYMBOL
    | LINESTRING_SYMBOL exprListWithParentheses
    | MULTILINESTRING_SYMBOL exprListWithParentheses
    | MULTIPOINT_SYMBOL exprListWithParentheses
    | MULTIPOLYGON_SYMBOL exprListWithParentheses
    | POINT_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL expr CLOSE_PAR_SYMBOL
    | POLYGON_SYMBOL exprListWithParentheses
    ;

timeFunctionParameters
    : OPEN_PAR_SYMBOL fractionalPrecision? CLOSE_PAR_SYMBOL
    ;

fractionalPrecision
    : INT_NUMBER
    ;

weightStringLevels
    : LEVEL_SYMBOL (
        real_ulong_number MINUS_OPERATOR real_ulong_number
        | weightStringLevelListItem (COMMA_SYMBOL weightStringLevelListItem)*
    )
    ;

weightStringLevelListItem
    : real_ulong_number ((ASC_SYMBOL | DESC_SYMBOL) REVERSE_SYMBOL? | REVERSE_SYMBOL)?
    ;

dateTimeTtype
    : DATE_SYMBOL
    | TIME_SYMBOL
    | DATETIME_SYMBOL
    | TIMESTAMP_SYMBOL
    ;

trimFunction
    : TRIM_SYMBOL OPEN_PAR_SYMBOL (
        expr (FROM_SYMBOL expr)?
        | LEADING_SYMBOL expr? FROM_SYMBOL expr
        | TRAILING_SYMBOL expr? FROM_SYMBOL expr
        | BOTH_SYMBOL expr? FROM_SYMBOL expr
    ) CLOSE_PAR_SYMBOL
    ;

substringFunction
    : SUBSTRING_SYMBOL OPEN_PAR_SYMBOL expr (
        COMMA_SYMBOL expr (COMMA_SYMBOL expr)?
        | FROM_SYMBOL expr (FOR_SYMBOL expr)?
    ) CLOSE_PAR_SYMBOL
    ;

// Loadable functions, whose arguments can have names, and all others.
functionCall
    : pureIdentifier OPEN_PAR_SYMBOL udfExprList? CLOSE_PAR_SYMBOL
    | qualifiedIdentifier OPEN_PAR_SYMBOL exprList? CLOSE_PAR_SYMBOL
    ;

udfExprList
    : udfExpr (COMMA_SYMBOL udfExpr)*
    ;

udfExpr
    : expr selectAlias?
    ;

userVariable
    : AT_SIGN_SYMBOL textOrIdentifier
    | AT_TEXT_SUFFIX
    ;

inExpressionUserVariableAssignment
    : userVariable ASSIGN_OPERATOR expr
    ;

rvalueSystemOrUserVariable
    : userVariable
    | AT_AT_SIGN_SYMBOL rvalueSystemVariableType? rvalueSystemVariable
    ;

lvalueVariable
    : (identifier dotIdentifier? | {this.isServerVersionGe80017()}? lValueIdentifier dotIdentifier?)
    | DEFAULT_SYMBOL dotIdentifier
    ;

rvalueSystemVariable
    : textOrIdentifier dotIdentifier?
    ;

whenExpression
    : WHEN_SYMBOL expr
    ;

thenExpression
    : THEN_SYMBOL expr
    ;

elseExpression
    : ELSE_SYMBOL expr
    ;

castType
    : BINARY_SYMBOL fieldLength?
    | CHAR_SYMBOL fieldLength? charsetWithOptBinary?
    | nchar fieldLength?
    | SIGNED_SYMBOL INT_SYMBOL?
    | UNSIGNED_SYMBOL INT_SYMBOL?
    | DATE_SYMBOL
    | {this.isServerVersionGe80024()}? YEAR_SYMBOL
    | TIME_SYMBOL typeDatetimePrecision?
    | DATETIME_SYMBOL typeDatetimePrecision?
    | DECIMAL_SYMBOL floatOptions?
    | JSON_SYMBOL
    | {this.isServerVersionGe80017()}? realType
    | {this.isServerVersionGe80017()}? FLOAT_SYMBOL standardFloatOptions?
    | {this.isServerVersionGe80027()}? (
        POINT_SYMBOL
        | LINESTRING_SYMBOL
        | POLYGON_SYMBOL
        | MULTIPOINT_SYMBOL
        | MULTILINESTRING_SYMBOL
        | MULTIPOLYGON_SYMBOL
        | GEOMETRYCOLLECTION_SYMBOL
    )
    ;

exprList
    : expr (COMMA_SYMBOL expr)*
    ;

charset
    : CHAR_SYMBOL SET_SYMBOL
    | CHARSET_SYMBOL
    ;

notRule
    : NOT_SYMBOL
    | NOT2_SYMBOL
    ;

not2Rule
    : LOGICAL_NOT_OPERATOR
    | NOT2_SYMBOL
    ;

interval
    : intervalTimeStamp
    | (
        DAY_HOUR_SYMBOL
        | DAY_MICROSECOND_SYMBOL
        | DAY_MINUTE_SYMBOL
        | DAY_SECOND_SYMBOL
        | HOUR_MICROSECOND_SYMBOL
        | HOUR_MINUTE_SYMBOL
        | HOUR_SECOND_SYMBOL
        | MINUTE_MICROSECOND_SYMBOL
        | MINUTE_SECOND_SYMBOL
        | SECOND_MICROSECOND_SYMBOL
        | YEAR_MONTH_SYMBOL
    )
    ;

intervalTimeStamp
    : MICROSECOND_SYMBOL
    | SECOND_SYMBOL
    | MINUTE_SYMBOL
    | HOUR_SYMBOL
    | DAY_SYMBOL
    | WEEK_SYMBOL
    | MONTH_SYMBOL
    | QUARTER_SYMBOL
    | YEAR_SYMBOL
    ;

exprListWithParentheses
    : OPEN_PAR_SYMBOL exprList CLOSE_PAR_SYMBOL
    ;

exprWithParentheses
    : OPEN_PAR_SYMBOL expr CLOSE_PAR_SYMBOL
    ;

simpleExprWithParentheses
    : OPEN_PAR_SYMBOL simpleExpr CLOSE_PAR_SYMBOL
    ;

orderList
    : orderExpression (COMMA_SYMBOL orderExpression)*
    ;

orderExpression
    : expr direction?
    ;

groupList
    : groupingExpression (COMMA_SYMBOL groupingExpression)*
    ;

groupingExpression
    : expr
    ;

channel
    : FOR_SYMBOL CHANNEL_SYMBOL textStringNoLinebreak
    ;
