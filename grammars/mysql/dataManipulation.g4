// CALL, DELETE, DO, HANDLER, INSERT, LOAD and REPLACE.
parser grammar dataManipulation;

importStatement
    : IMPORT_SYMBOL TABLE_SYMBOL FROM_SYMBOL textStringLiteralList
    ;

callStatement
    : CALL_SYMBOL procedureRef (OPEN_PAR_SYMBOL exprList? CLOSE_PAR_SYMBOL)?
    ;

deleteStatement
    : withClause? DELETE_SYMBOL deleteStatementOption* (
        FROM_SYMBOL (
            tableAliasRefList USING_SYMBOL tableReferenceList whereClause?
            | tableRef ({this.isServerVersionGe80017()}? tableAlias)? partitionDelete? whereClause? orderClause?
                simpleLimitClause?
        )
        | tableAliasRefList FROM_SYMBOL tableReferenceList whereClause?
    )
    ;

partitionDelete
    : PARTITION_SYMBOL OPEN_PAR_SYMBOL identifierList CLOSE_PAR_SYMBOL
    ;

deleteStatementOption
    : QUICK_SYMBOL
    | LOW_PRIORITY_SYMBOL
    | IGNORE_SYMBOL
    ;

doStatement
    : DO_SYMBOL selectItemList
    ;

handlerStatement
    : HANDLER_SYMBOL (
        tableRef OPEN_SYMBOL tableAlias?
        | identifier (CLOSE_SYMBOL | READ_SYMBOL handlerReadOrScan whereClause? limitClause?)
    )
    ;

handlerReadOrScan
    : (FIRST_SYMBOL | NEXT_SYMBOL)
    | identifier (
        (FIRST_SYMBOL | NEXT_SYMBOL | PREV_SYMBOL | LAST_SYMBOL)
        | (EQUAL_OPERATOR | GREATER_OR_EQUAL_OPERATOR | GREATER_THAN_OPERATOR | LESS_OR_EQUAL_OPERATOR | LESS_THAN_OPERATOR)
            OPEN_PAR_SYMBOL values CLOSE_PAR_SYMBOL
    )
    ;

insertStatement
    : INSERT_SYMBOL insertLockOption? IGNORE_SYMBOL? INTO_SYMBOL? tableRef usePartition? (
        insertFromConstructor valuesReference?
        | SET_SYMBOL updateList valuesReference?
        | insertQueryExpression
    ) insertUpdateList?
    ;

insertLockOption
    : LOW_PRIORITY_SYMBOL
    | DELAYED_SYMBOL
    | HIGH_PRIORITY_SYMBOL
    ;

insertFromConstructor
    : (OPEN_PAR_SYMBOL fields? CLOSE_PAR_SYMBOL)? insertValues
    ;

fields
    : insertIdentifier (COMMA_SYMBOL insertIdentifier)*
    ;

insertValues
    : (VALUES_SYMBOL | VALUE_SYMBOL) valueList
    ;

insertQueryExpression
    : queryExpression
    | queryExpressionParens
    | (OPEN_PAR_SYMBOL fields? CLOSE_PAR_SYMBOL)? queryExpressionWithOptLockingClauses
    ;

valueList
    : OPEN_PAR_SYMBOL values? CLOSE_PAR_SYMBOL (COMMA_SYMBOL OPEN_PAR_SYMBOL values? CLOSE_PAR_SYMBOL)*
    ;

values
    : (expr | DEFAULT_SYMBOL) (COMMA_SYMBOL (expr | DEFAULT_SYMBOL))*
    ;

// The name by which ON DUPLICATE KEY UPDATE refers to the new row.
valuesReference
    : {this.isServerVersionGe80018()}? AS_SYMBOL identifier columnInternalRefList?
    ;

insertUpdateList
    : ON_SYMBOL DUPLICATE_SYMBOL KEY_SYMBOL UPDATE_SYMBOL updateList
    ;

loadStatement
    : LOAD_SYMBOL dataOrXml loadDataLock? loadFrom? LOCAL_SYMBOL? loadSourceType? textStringLiteral sourceCount? sourceOrder?
        (REPLACE_SYMBOL | IGNORE_SYMBOL)? INTO_SYMBOL TABLE_SYMBOL tableRef usePartition?
        charsetClause? xmlRowsIdentifiedBy? fieldsClause? linesClause? loadDataFileTail
        loadParallel? loadMemory? loadAlgorithm?
    ;

dataOrXml
    : DATA_SYMBOL
    | XML_SYMBOL
    ;

loadDataLock
    : CONCURRENT_SYMBOL
    | LOW_PRIORITY_SYMBOL
    ;

loadFrom
    : {this.isServerVersionGe80200()}? FROM_SYMBOL
    ;

loadSourceType
    : INFILE_SYMBOL
    | {this.isServerVersionGe80200()}? (URL_SYMBOL | S3_SYMBOL)
    ;

sourceCount
    : {this.isServerVersionGe80200()}? (COUNT_SYMBOL INT_NUMBER | pureIdentifier INT_NUMBER)
    ;

sourceOrder
    : {this.isServerVersionGe80200()}? IN_SYMBOL PRIMARY_SYMBOL KEY_SYMBOL ORDER_SYMBOL
    ;

xmlRowsIdentifiedBy
    : ROWS_SYMBOL IDENTIFIED_SYMBOL BY_SYMBOL textString
    ;

loadDataFileTail
    : (IGNORE_SYMBOL INT_NUMBER (LINES_SYMBOL | ROWS_SYMBOL))? loadDataFileTargetList? (SET_SYMBOL updateList)?
    ;

loadDataFileTargetList
    : OPEN_PAR_SYMBOL fieldOrVariableList? CLOSE_PAR_SYMBOL
    ;

fieldOrVariableList
    : (columnRef | AT_SIGN_SYMBOL textOrIdentifier | AT_AT_SIGN_SYMBOL)
        (COMMA_SYMBOL (columnRef | AT_SIGN_SYMBOL textOrIdentifier | AT_TEXT_SUFFIX | AT_AT_SIGN_SYMBOL))*
    ;

loadAlgorithm
    : {this.isServerVersionGe80200()}? ALGORITHM_SYMBOL EQUAL_OPERATOR BULK_SYMBOL
    ;

loadParallel
    : {this.isServerVersionGe80200()}? PARALLEL_SYMBOL EQUAL_OPERATOR INT_NUMBER
    ;

loadMemory
    : {this.isServerVersionGe80200()}? MEMORY_SYMBOL EQUAL_OPERATOR sizeNumber
    ;

replaceStatement
    : REPLACE_SYMBOL (LOW_PRIORITY_SYMBOL | DELAYED_SYMBOL)? INTO_SYMBOL? tableRef usePartition? (
        insertFromConstructor
        | SET_SYMBOL updateList
        | insertQueryExpression
    )
    ;
