// CREATE of every kind of object except accounts.
parser grammar create;

createStatement
    : CREATE_SYMBOL (
        createDatabase
        | createTable
        | createFunction
        | createProcedure
        | createUdf
        | createLogfileGroup
        | createView
        | createTrigger
        | createIndex
        | createServer
        | createTablespace
        | createEvent
        | createRole
        | {this.isServerVersionGe80011()}? createSpatialReference
        | {this.isServerVersionGe80014()}? createUndoTablespace
    )
    ;

createDatabase
    : DATABASE_SYMBOL ifNotExists? schemaName createDatabaseOption*
    ;

createDatabaseOption
    : defaultCharset
    | defaultCollation
    | {this.isServerVersionGe80016()}? defaultEncryption
    ;

// After the name, a bracket can also open a query: `CREATE TABLE t (SELECT 1)`.
createTable
    : TEMPORARY_SYMBOL? TABLE_SYMBOL ifNotExists? tableName (
        (OPEN_PAR_SYMBOL tableElementList CLOSE_PAR_SYMBOL)? createTableOptionsEtc?
        | LIKE_SYMBOL tableRef
        | OPEN_PAR_SYMBOL LIKE_SYMBOL tableRef CLOSE_PAR_SYMBOL
    )
    ;

tableElementList
    : tableElement (COMMA_SYMBOL tableElement)*
    ;

tableElement
    : columnDefinition
    | tableConstraintDef
    ;

duplicateAsQe
    : (IGNORE_SYMBOL | REPLACE_SYMBOL)? asCreateQueryExpression
    ;

asCreateQueryExpression
    : AS_SYMBOL? queryExpressionWithOptLockingClauses
    ;

queryExpressionOrParens
    : queryExpression lockingClauseList?
    | queryExpressionParens
    ;

queryExpressionWithOptLockingClauses
    : queryExpression lockingClauseList?
    ;

createRoutine
    : CREATE_SYMBOL (createProcedure | createFunction | createUdf) SEMICOLON_SYMBOL? EOF
    ;

createProcedure
    : definerClause? PROCEDURE_SYMBOL ifNotExists? procedureName
        OPEN_PAR_SYMBOL (procedureParameter (COMMA_SYMBOL procedureParameter)*)? CLOSE_PAR_SYMBOL
        routineCreateOption* storedRoutineBody
    ;

routineString
    : textStringLiteral
    | DOLLAR_QUOTED_STRING_TEXT
    ;

storedRoutineBody
    : compoundStatement
    | {this.isStoredRoutineBody()}? AS_SYMBOL routineString
    ;

createFunction
    : definerClause? FUNCTION_SYMBOL ifNotExists? functionName
        OPEN_PAR_SYMBOL (functionParameter (COMMA_SYMBOL functionParameter)*)? CLOSE_PAR_SYMBOL
        RETURNS_SYMBOL typeWithOptCollate routineCreateOption* storedRoutineBody
    ;

createUdf
    : AGGREGATE_SYMBOL? FUNCTION_SYMBOL ifNotExists? udfName
        RETURNS_SYMBOL type_=(DECIMAL_SYMBOL | INT_SYMBOL | REAL_SYMBOL | STRING_SYMBOL) SONAME_SYMBOL textLiteral
    ;

routineCreateOption
    : routineOption
    | NOT_SYMBOL? DETERMINISTIC_SYMBOL
    ;

routineAlterOptions
    : routineCreateOption+
    ;

routineOption
    : option=COMMENT_SYMBOL textLiteral
    | option=LANGUAGE_SYMBOL (SQL_SYMBOL | {this.isServerVersionGe80032()}? identifier)
    | option=NO_SYMBOL SQL_SYMBOL
    | option=CONTAINS_SYMBOL SQL_SYMBOL
    | option=READS_SYMBOL SQL_SYMBOL DATA_SYMBOL
    | option=MODIFIES_SYMBOL SQL_SYMBOL DATA_SYMBOL
    | option=SQL_SYMBOL SECURITY_SYMBOL security=(DEFINER_SYMBOL | INVOKER_SYMBOL)
    ;

createIndex
    : onlineOption? (
        UNIQUE_SYMBOL? type_=INDEX_SYMBOL indexName indexTypeClause? createIndexTarget indexOption*
        | type_=FULLTEXT_SYMBOL INDEX_SYMBOL indexName createIndexTarget fulltextIndexOption*
        | type_=SPATIAL_SYMBOL INDEX_SYMBOL indexName createIndexTarget spatialIndexOption*
    ) indexLockAndAlgorithm?
    ;

indexNameAndType
    : indexName
    | indexName? USING_SYMBOL indexType
    | indexName TYPE_SYMBOL indexType
    ;

createIndexTarget
    : ON_SYMBOL tableRef keyListWithExpression
    ;

createLogfileGroup
    : LOGFILE_SYMBOL GROUP_SYMBOL logfileGroupName ADD_SYMBOL UNDOFILE_SYMBOL textLiteral logfileGroupOptions?
    ;

logfileGroupOptions
    : logfileGroupOption (COMMA_SYMBOL? logfileGroupOption)*
    ;

logfileGroupOption
    : tsOptionInitialSize
    | tsOptionUndoRedoBufferSize
    | tsOptionNodegroup
    | tsOptionEngine
    | tsOptionWait
    | tsOptionComment
    ;

createServer
    : SERVER_SYMBOL serverName FOREIGN_SYMBOL DATA_SYMBOL WRAPPER_SYMBOL textOrIdentifier serverOptions
    ;

serverOptions
    : OPTIONS_SYMBOL OPEN_PAR_SYMBOL serverOption (COMMA_SYMBOL serverOption)* CLOSE_PAR_SYMBOL
    ;

serverOption
    : option=HOST_SYMBOL textLiteral
    | option=DATABASE_SYMBOL textLiteral
    | option=USER_SYMBOL textLiteral
    | option=PASSWORD_SYMBOL textLiteral
    | option=SOCKET_SYMBOL textLiteral
    | option=OWNER_SYMBOL textLiteral
    | option=PORT_SYMBOL ulong_number
    ;

createTablespace
    : TABLESPACE_SYMBOL tablespaceName tsDataFileName (USE_SYMBOL LOGFILE_SYMBOL GROUP_SYMBOL logfileGroupRef)? tablespaceOptions?
    ;

createUndoTablespace
    : UNDO_SYMBOL TABLESPACE_SYMBOL tablespaceName ADD_SYMBOL tsDataFile undoTableSpaceOptions?
    ;

// The file is optional since 8.0.14.
tsDataFileName
    : ADD_SYMBOL tsDataFile
    | {this.isServerVersionGe80014()}? (ADD_SYMBOL tsDataFile)?
    ;

tsDataFile
    : DATAFILE_SYMBOL textLiteral
    ;

tablespaceOptions
    : tablespaceOption (COMMA_SYMBOL? tablespaceOption)*
    ;

tablespaceOption
    : tsOptionInitialSize
    | tsOptionAutoextendSize
    | tsOptionMaxSize
    | tsOptionExtentSize
    | tsOptionNodegroup
    | tsOptionEngine
    | tsOptionWait
    | tsOptionComment
    | tsOptionFileblockSize
    | {this.isServerVersionGe80014()}? tsOptionEncryption
    ;

tsOptionInitialSize
    : INITIAL_SIZE_SYMBOL EQUAL_OPERATOR? sizeNumber
    ;

tsOptionUndoRedoBufferSize
    : (REDO_BUFFER_SIZE_SYMBOL | UNDO_BUFFER_SIZE_SYMBOL) EQUAL_OPERATOR? sizeNumber
    ;

tsOptionAutoextendSize
    : AUTOEXTEND_SIZE_SYMBOL EQUAL_OPERATOR? sizeNumber
    ;

tsOptionMaxSize
    : MAX_SIZE_SYMBOL EQUAL_OPERATOR? sizeNumber
    ;

tsOptionExtentSize
    : EXTENT_SIZE_SYMBOL EQUAL_OPERATOR? sizeNumber
    ;

tsOptionNodegroup
    : NODEGROUP_SYMBOL EQUAL_OPERATOR? real_ulong_number
    ;

tsOptionEngine
    : STORAGE_SYMBOL? ENGINE_SYMBOL EQUAL_OPERATOR? engineRef
    ;

tsOptionWait
    : (NO_WAIT_SYMBOL | WAIT_SYMBOL)
    ;

tsOptionComment
    : COMMENT_SYMBOL EQUAL_OPERATOR? textLiteral
    ;

tsOptionFileblockSize
    : FILE_BLOCK_SIZE_SYMBOL EQUAL_OPERATOR? sizeNumber
    ;

tsOptionEncryption
    : ENCRYPTION_SYMBOL EQUAL_OPERATOR? textStringLiteral
    ;

tsOptionEngineAttribute
    : ENGINE_ATTRIBUTE_SYMBOL EQUAL_OPERATOR? jsonAttribute
    ;

createView
    : viewReplaceOrAlgorithm? definerClause? viewSuid? VIEW_SYMBOL viewName viewTail
    ;

viewReplaceOrAlgorithm
    : OR_SYMBOL REPLACE_SYMBOL viewAlgorithm?
    | viewAlgorithm
    ;

viewAlgorithm
    : ALGORITHM_SYMBOL EQUAL_OPERATOR algorithm=(MERGE_SYMBOL | TEMPTABLE_SYMBOL | UNDEFINED_SYMBOL)
    ;

viewSuid
    : SQL_SYMBOL SECURITY_SYMBOL (DEFINER_SYMBOL | INVOKER_SYMBOL)
    ;

createTrigger
    : definerClause? TRIGGER_SYMBOL ifNotExists? triggerName timing=(AFTER_SYMBOL | BEFORE_SYMBOL)
        event=(DELETE_SYMBOL | INSERT_SYMBOL | UPDATE_SYMBOL) ON_SYMBOL tableRef FOR_SYMBOL EACH_SYMBOL ROW_SYMBOL
        triggerFollowsPrecedesClause? compoundStatement
    ;

triggerFollowsPrecedesClause
    : ordering=(FOLLOWS_SYMBOL | PRECEDES_SYMBOL) textOrIdentifier
    ;

createEvent
    : definerClause? EVENT_SYMBOL ifNotExists? eventName
        ON_SYMBOL SCHEDULE_SYMBOL schedule
        (ON_SYMBOL COMPLETION_SYMBOL NOT_SYMBOL? PRESERVE_SYMBOL)?
        (ENABLE_SYMBOL | DISABLE_SYMBOL (ON_SYMBOL replica)?)?
        (COMMENT_SYMBOL textLiteral)?
        DO_SYMBOL compoundStatement
    ;

createRole
    : ROLE_SYMBOL ifNotExists? roleList
    ;

createSpatialReference
    : OR_SYMBOL REPLACE_SYMBOL SPATIAL_SYMBOL REFERENCE_SYMBOL SYSTEM_SYMBOL real_ulonglong_number srsAttribute*
    | SPATIAL_SYMBOL REFERENCE_SYMBOL SYSTEM_SYMBOL ifNotExists? real_ulonglong_number srsAttribute*
    ;

srsAttribute
    : NAME_SYMBOL TEXT_SYMBOL textStringNoLinebreak
    | DEFINITION_SYMBOL TEXT_SYMBOL textStringNoLinebreak
    | ORGANIZATION_SYMBOL textStringNoLinebreak IDENTIFIED_SYMBOL BY_SYMBOL real_ulonglong_number
    | DESCRIPTION_SYMBOL TEXT_SYMBOL textStringNoLinebreak
    ;
