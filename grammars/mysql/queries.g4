// SELECT with all its clauses, and table references.
parser grammar queries;

selectStatement
    : queryExpression lockingClauseList?
    | selectStatementWithInto
    ;

selectStatementWithInto
    : OPEN_PAR_SYMBOL selectStatementWithInto CLOSE_PAR_SYMBOL
    | queryExpression intoClause lockingClauseList?
    | queryExpression lockingClauseList intoClause
    | {this.isSelectStatementWithInto()}? queryExpressionParens intoClause
    ;

queryExpression
    : withClause? queryExpressionBody orderClause? limitClause?
    ;

// A chain of set operations nests to the right: the second operand is everything after the first operator.
queryExpressionBody
    : (queryPrimary | queryExpressionParens) (
        (UNION_SYMBOL | {this.isServerVersionGe80031()}? (EXCEPT_SYMBOL | INTERSECT_SYMBOL)) unionOption? queryExpressionBody
    )*
    ;

queryExpressionParens
    : OPEN_PAR_SYMBOL (queryExpressionParens | queryExpressionWithOptLockingClauses) CLOSE_PAR_SYMBOL
    ;

queryPrimary
    : querySpecification
    | {this.isServerVersionGe80019()}? tableValueConstructor
    | {this.isServerVersionGe80019()}? explicitTable
    ;

querySpecification
    : SELECT_SYMBOL selectOption* selectItemList intoClause? fromClause? whereClause? groupByClause? havingClause? windowClause?
        qualifyClause?
    ;

subquery
    : queryExpressionParens
    ;

querySpecOption
    : ALL_SYMBOL
    | DISTINCT_SYMBOL
    | HIGH_PRIORITY_SYMBOL
    | SQL_BIG_RESULT_SYMBOL
    | SQL_BUFFER_RESULT_SYMBOL
    | SQL_CALC_FOUND_ROWS_SYMBOL
    | SQL_SMALL_RESULT_SYMBOL
    | STRAIGHT_JOIN_SYMBOL
    ;

limitClause
    : LIMIT_SYMBOL limitOptions
    ;

simpleLimitClause
    : LIMIT_SYMBOL limitOption
    ;

limitOptions
    : limitOption ((COMMA_SYMBOL | OFFSET_SYMBOL) limitOption)?
    ;

limitOption
    : identifier
    | (PARAM_MARKER | ULONGLONG_NUMBER | LONG_NUMBER | INT_NUMBER)
    ;

intoClause
    : INTO_SYMBOL (
        OUTFILE_SYMBOL textStringLiteral charsetClause? fieldsClause? linesClause?
        | DUMPFILE_SYMBOL textStringLiteral
        | (textOrIdentifier | userVariable) (COMMA_SYMBOL (textOrIdentifier | userVariable))*
    )
    ;

procedureAnalyseClause
    : PROCEDURE_SYMBOL OPEN_PAR_SYMBOL (INT_NUMBER (COMMA_SYMBOL INT_NUMBER)?)? CLOSE_PAR_SYMBOL
    ;

havingClause
    : HAVING_SYMBOL expr
    ;

qualifyClause
    : {this.isServerVersionGe80200()}? QUALIFY_SYMBOL expr
    ;

windowClause
    : WINDOW_SYMBOL windowDefinition (COMMA_SYMBOL windowDefinition)*
    ;

windowDefinition
    : windowName AS_SYMBOL windowSpec
    ;

windowSpec
    : OPEN_PAR_SYMBOL windowSpecDetails CLOSE_PAR_SYMBOL
    ;

windowSpecDetails
    : windowName? (PARTITION_SYMBOL BY_SYMBOL orderList)? orderClause? windowFrameClause?
    ;

windowFrameClause
    : windowFrameUnits windowFrameExtent windowFrameExclusion?
    ;

windowFrameUnits
    : ROWS_SYMBOL
    | RANGE_SYMBOL
    | GROUPS_SYMBOL
    ;

windowFrameExtent
    : windowFrameStart
    | windowFrameBetween
    ;

windowFrameStart
    : UNBOUNDED_SYMBOL PRECEDING_SYMBOL
    | ulonglongNumber PRECEDING_SYMBOL
    | PARAM_MARKER PRECEDING_SYMBOL
    | INTERVAL_SYMBOL expr interval PRECEDING_SYMBOL
    | CURRENT_SYMBOL ROW_SYMBOL
    ;

windowFrameBetween
    : BETWEEN_SYMBOL windowFrameBound AND_SYMBOL windowFrameBound
    ;

windowFrameBound
    : windowFrameStart
    | UNBOUNDED_SYMBOL FOLLOWING_SYMBOL
    | ulonglongNumber FOLLOWING_SYMBOL
    | PARAM_MARKER FOLLOWING_SYMBOL
    | INTERVAL_SYMBOL expr interval FOLLOWING_SYMBOL
    ;

windowFrameExclusion
    : EXCLUDE_SYMBOL (CURRENT_SYMBOL ROW_SYMBOL | GROUP_SYMBOL | TIES_SYMBOL | NO_SYMBOL OTHERS_SYMBOL)
    ;

withClause
    : WITH_SYMBOL RECURSIVE_SYMBOL? commonTableExpression (COMMA_SYMBOL commonTableExpression)*
    ;

commonTableExpression
    : identifier columnInternalRefList? AS_SYMBOL subquery
    ;

// ROLLUP can also be the name of a function, so GROUP BY ROLLUP (a, b) is an ordinary list.
groupByClause
    : GROUP_SYMBOL BY_SYMBOL orderList olapOption?
    | {this.isServerVersionGe80032()}? GROUP_SYMBOL BY_SYMBOL (CUBE_SYMBOL | ROLLUP_SYMBOL)
        OPEN_PAR_SYMBOL groupList CLOSE_PAR_SYMBOL
    ;

olapOption
    : WITH_SYMBOL ROLLUP_SYMBOL
    ;

orderClause
    : ORDER_SYMBOL BY_SYMBOL orderList
    ;

direction
    : ASC_SYMBOL
    | DESC_SYMBOL
    ;

fromClause
    : FROM_SYMBOL (DUAL_SYMBOL | tableReferenceList)
    ;

tableReferenceList
    : tableReference (COMMA_SYMBOL tableReference)*
    ;

tableValueConstructor
    : VALUES_SYMBOL rowValueExplicit (COMMA_SYMBOL rowValueExplicit)*
    ;

explicitTable
    : TABLE_SYMBOL tableRef
    ;

rowValueExplicit
    : ROW_SYMBOL OPEN_PAR_SYMBOL values? CLOSE_PAR_SYMBOL
    ;

selectOption
    : querySpecOption
    | SQL_NO_CACHE_SYMBOL
    ;

lockingClauseList
    : {this.isServerVersionGe80031()}? lockingClause+
    ;

lockingClause
    : FOR_SYMBOL lockStrengh (OF_SYMBOL tableAliasRefList)? lockedRowAction?
    | LOCK_SYMBOL IN_SYMBOL SHARE_SYMBOL MODE_SYMBOL
    ;

lockStrengh
    : UPDATE_SYMBOL
    | SHARE_SYMBOL
    ;

lockedRowAction
    : SKIP_SYMBOL LOCKED_SYMBOL
    | NOWAIT_SYMBOL
    ;

selectItemList
    : (selectItem | MULT_OPERATOR) (COMMA_SYMBOL selectItem)*
    ;

selectItem
    : tableWild
    | expr selectAlias?
    ;

selectAlias
    : AS_SYMBOL? (identifier | textStringLiteral)
    ;

whereClause
    : WHERE_SYMBOL expr
    ;

tableReference
    : (
        tableFactor
        | OPEN_CURLY_SYMBOL ({this.isServerVersionGe80017()}? identifier | OJ_SYMBOL) escapedTableReference CLOSE_CURLY_SYMBOL
    ) joinedTable*
    ;

escapedTableReference
    : tableFactor joinedTable*
    ;

// The right side of a join is a complete table reference, so a join that follows it before any ON belongs to it.
joinedTable
    : innerJoinType tableReference (ON_SYMBOL expr | USING_SYMBOL identifierListWithParentheses)?
    | outerJoinType tableReference (ON_SYMBOL expr | USING_SYMBOL identifierListWithParentheses)
    | naturalJoinType tableFactor
    ;

naturalJoinType
    : NATURAL_SYMBOL INNER_SYMBOL? JOIN_SYMBOL
    | NATURAL_SYMBOL (LEFT_SYMBOL | RIGHT_SYMBOL) OUTER_SYMBOL? JOIN_SYMBOL
    ;

innerJoinType
    : type_=(INNER_SYMBOL | CROSS_SYMBOL)? JOIN_SYMBOL
    | type_=STRAIGHT_JOIN_SYMBOL
    ;

outerJoinType
    : type_=(LEFT_SYMBOL | RIGHT_SYMBOL) OUTER_SYMBOL? JOIN_SYMBOL
    ;

tableFactor
    : singleTable
    | singleTableParens
    | derivedTable
    | tableReferenceListParens
    | {this.isServerVersionGe80004()}? tableFunction
    ;

singleTable
    : tableRef usePartition? tableAlias? indexHintList? tablesampleClause?
    ;

singleTableParens
    : OPEN_PAR_SYMBOL (singleTable | singleTableParens) CLOSE_PAR_SYMBOL
    ;

derivedTable
    : subquery tableAlias? columnInternalRefList?
    | {this.isServerVersionGe80014()}? LATERAL_SYMBOL subquery tableAlias? columnInternalRefList?
    ;

tableReferenceListParens
    : OPEN_PAR_SYMBOL (tableReferenceList | tableReferenceListParens) CLOSE_PAR_SYMBOL
    ;

tableFunction
    : JSON_TABLE_SYMBOL OPEN_PAR_SYMBOL expr COMMA_SYMBOL textStringLiteral columnsClause CLOSE_PAR_SYMBOL tableAlias?
    ;

columnsClause
    : COLUMNS_SYMBOL OPEN_PAR_SYMBOL jtColumn (COMMA_SYMBOL jtColumn)* CLOSE_PAR_SYMBOL
    ;

jtColumn
    : identifier FOR_SYMBOL ORDINALITY_SYMBOL
    | identifier dataType ({this.isServerVersionGe80014()}? collate)? EXISTS_SYMBOL? PATH_SYMBOL textStringLiteral
        onEmptyOrErrorJsonTable?
    | NESTED_SYMBOL PATH_SYMBOL textStringLiteral columnsClause
    ;

onEmptyOrError
    : onEmpty onError?
    | onError
    ;

onEmptyOrErrorJsonTable
    : onEmptyOrError
    | onError onEmpty
    ;

onEmpty
    : jsonOnResponse ON_SYMBOL EMPTY_SYMBOL
    ;

onError
    : jsonOnResponse ON_SYMBOL ERROR_SYMBOL
    ;

jsonOnResponse
    : ERROR_SYMBOL
    | NULL_SYMBOL
    | DEFAULT_SYMBOL textStringLiteral
    ;

unionOption
    : DISTINCT_SYMBOL
    | ALL_SYMBOL
    ;

tableAlias
    : (AS_SYMBOL | {this.isServerVersionGe80017()}? EQUAL_OPERATOR)? identifier
    ;

indexHintList
    : indexHint (COMMA_SYMBOL indexHint)*
    ;

indexHint
    : indexHintType keyOrIndex indexHintClause? OPEN_PAR_SYMBOL indexList CLOSE_PAR_SYMBOL
    | USE_SYMBOL keyOrIndex indexHintClause? OPEN_PAR_SYMBOL indexList? CLOSE_PAR_SYMBOL
    ;

indexHintType
    : FORCE_SYMBOL
    | IGNORE_SYMBOL
    ;

keyOrIndex
    : KEY_SYMBOL
    | INDEX_SYMBOL
    ;

constraintKeyType
    : PRIMARY_SYMBOL KEY_SYMBOL
    | UNIQUE_SYMBOL keyOrIndex?
    ;

indexHintClause
    : FOR_SYMBOL (JOIN_SYMBOL | ORDER_SYMBOL BY_SYMBOL | GROUP_SYMBOL BY_SYMBOL)
    ;

indexList
    : indexListElement (COMMA_SYMBOL indexListElement)*
    ;

indexListElement
    : identifier
    | PRIMARY_SYMBOL
    ;
