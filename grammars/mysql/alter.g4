// ALTER of every kind of object except accounts.
parser grammar alter;

alterStatement
    : ALTER_SYMBOL (
        alterTable
        | alterDatabase
        | PROCEDURE_SYMBOL procedureRef routineAlterOptions?
        | FUNCTION_SYMBOL functionRef routineAlterOptions?
        | alterView
        | alterEvent
        | alterTablespace
        | {this.isServerVersionGe80014()}? alterUndoTablespace
        | alterLogfileGroup
        | alterServer
        | alterInstanceStatement
    )
    ;

alterDatabase
    : DATABASE_SYMBOL schemaRef alterDatabaseOption+
    ;

alterDatabaseOption
    : createDatabaseOption
    | READ_SYMBOL ONLY_SYMBOL EQUAL_OPERATOR? ternaryOption
    ;

alterEvent
    : definerClause? EVENT_SYMBOL eventRef
        (ON_SYMBOL SCHEDULE_SYMBOL schedule)?
        (ON_SYMBOL COMPLETION_SYMBOL NOT_SYMBOL? PRESERVE_SYMBOL)?
        (RENAME_SYMBOL TO_SYMBOL identifier)?
        (ENABLE_SYMBOL | DISABLE_SYMBOL (ON_SYMBOL replica)?)?
        (COMMENT_SYMBOL textLiteral)?
        (DO_SYMBOL compoundStatement)?
    ;

alterLogfileGroup
    : LOGFILE_SYMBOL GROUP_SYMBOL logfileGroupRef ADD_SYMBOL UNDOFILE_SYMBOL textLiteral alterLogfileGroupOptions?
    ;

alterLogfileGroupOptions
    : alterLogfileGroupOption (COMMA_SYMBOL? alterLogfileGroupOption)*
    ;

alterLogfileGroupOption
    : tsOptionInitialSize
    | tsOptionEngine
    | tsOptionWait
    ;

alterServer
    : SERVER_SYMBOL serverRef serverOptions
    ;

alterTable
    : onlineOption? TABLE_SYMBOL tableRef alterTableActions?
    ;

alterTableActions
    : alterCommandList (partitionClause | removePartitioning)?
    | partitionClause
    | removePartitioning
    | (alterCommandsModifierList COMMA_SYMBOL)? standaloneAlterCommands
    ;

alterCommandList
    : alterCommandsModifierList
    | (alterCommandsModifierList COMMA_SYMBOL)? alterList
    ;

alterCommandsModifierList
    : alterCommandsModifier (COMMA_SYMBOL alterCommandsModifier)*
    ;

standaloneAlterCommands
    : DISCARD_SYMBOL TABLESPACE_SYMBOL
    | IMPORT_SYMBOL TABLESPACE_SYMBOL
    | alterPartition
    | {this.isServerVersionGe80014()}? (SECONDARY_LOAD_SYMBOL | SECONDARY_UNLOAD_SYMBOL)
    ;

alterPartition
    : ADD_SYMBOL PARTITION_SYMBOL noWriteToBinLog? (partitionDefinitions | PARTITIONS_SYMBOL real_ulong_number)
    | DROP_SYMBOL PARTITION_SYMBOL identifierList
    | REBUILD_SYMBOL PARTITION_SYMBOL noWriteToBinLog? allOrPartitionNameList
    | OPTIMIZE_SYMBOL PARTITION_SYMBOL noWriteToBinLog? allOrPartitionNameList noWriteToBinLog?
    | ANALYZE_SYMBOL PARTITION_SYMBOL noWriteToBinLog? allOrPartitionNameList
    | CHECK_SYMBOL PARTITION_SYMBOL allOrPartitionNameList checkOption*
    | REPAIR_SYMBOL PARTITION_SYMBOL noWriteToBinLog? allOrPartitionNameList repairType*
    | COALESCE_SYMBOL PARTITION_SYMBOL noWriteToBinLog? real_ulong_number
    | TRUNCATE_SYMBOL PARTITION_SYMBOL allOrPartitionNameList
    | REORGANIZE_SYMBOL PARTITION_SYMBOL noWriteToBinLog? (identifierList INTO_SYMBOL partitionDefinitions)?
    | EXCHANGE_SYMBOL PARTITION_SYMBOL identifier WITH_SYMBOL TABLE_SYMBOL tableRef withValidation?
    | DISCARD_SYMBOL PARTITION_SYMBOL allOrPartitionNameList TABLESPACE_SYMBOL
    | IMPORT_SYMBOL PARTITION_SYMBOL allOrPartitionNameList TABLESPACE_SYMBOL
    ;

// Table options need no comma between them: `ENGINE = InnoDB COMMENT = 'x', ADD c INT` has two items.
alterList
    : (alterListItem | createTableOptionsSpaceSeparated)
        (COMMA_SYMBOL (alterListItem | alterCommandsModifier | createTableOptionsSpaceSeparated))*
    ;

alterCommandsModifier
    : alterAlgorithmOption
    | alterLockOption
    | withValidation
    ;

alterListItem
    : ADD_SYMBOL COLUMN_SYMBOL? (
        identifier fieldDefinition checkOrReferences? place?
        | OPEN_PAR_SYMBOL tableElementList CLOSE_PAR_SYMBOL
    )
    | ADD_SYMBOL tableConstraintDef
    | CHANGE_SYMBOL COLUMN_SYMBOL? columnInternalRef identifier fieldDefinition place?
    | MODIFY_SYMBOL COLUMN_SYMBOL? columnInternalRef fieldDefinition place?
    | DROP_SYMBOL (
        COLUMN_SYMBOL? columnInternalRef restrict?
        | FOREIGN_SYMBOL KEY_SYMBOL columnInternalRef
        | PRIMARY_SYMBOL KEY_SYMBOL
        | keyOrIndex indexRef
        | {this.isServerVersionGe80017()}? CHECK_SYMBOL identifier
        | {this.isServerVersionGe80019()}? CONSTRAINT_SYMBOL identifier
    )
    | DISABLE_SYMBOL KEYS_SYMBOL
    | ENABLE_SYMBOL KEYS_SYMBOL
    | ALTER_SYMBOL COLUMN_SYMBOL? columnInternalRef (
        SET_SYMBOL DEFAULT_SYMBOL ({this.isServerVersionGe80014()}? exprWithParentheses | signedLiteralOrNull)
        | DROP_SYMBOL DEFAULT_SYMBOL
        | {this.isServerVersionGe80024()}? SET_SYMBOL visibility
    )
    | ALTER_SYMBOL INDEX_SYMBOL indexRef visibility
    | {this.isServerVersionGe80017()}? ALTER_SYMBOL CHECK_SYMBOL identifier constraintEnforcement
    | {this.isServerVersionGe80019()}? ALTER_SYMBOL CONSTRAINT_SYMBOL identifier constraintEnforcement
    | RENAME_SYMBOL COLUMN_SYMBOL columnInternalRef TO_SYMBOL identifier
    | RENAME_SYMBOL (TO_SYMBOL | AS_SYMBOL)? tableName
    | RENAME_SYMBOL keyOrIndex indexRef TO_SYMBOL indexName
    | CONVERT_SYMBOL TO_SYMBOL charset ({this.isServerVersionGe80014()}? DEFAULT_SYMBOL | charsetName) collate?
    | FORCE_SYMBOL
    | ORDER_SYMBOL BY_SYMBOL alterOrderList
    ;

place
    : AFTER_SYMBOL identifier
    | FIRST_SYMBOL
    ;

restrict
    : RESTRICT_SYMBOL
    | CASCADE_SYMBOL
    ;

alterOrderList
    : identifier direction? (COMMA_SYMBOL identifier direction?)*
    ;

alterAlgorithmOption
    : ALGORITHM_SYMBOL EQUAL_OPERATOR? (DEFAULT_SYMBOL | identifier)
    ;

alterLockOption
    : LOCK_SYMBOL EQUAL_OPERATOR? (DEFAULT_SYMBOL | identifier)
    ;

indexLockAndAlgorithm
    : alterAlgorithmOption alterLockOption?
    | alterLockOption alterAlgorithmOption?
    ;

withValidation
    : (WITH_SYMBOL | WITHOUT_SYMBOL) VALIDATION_SYMBOL
    ;

removePartitioning
    : REMOVE_SYMBOL PARTITIONING_SYMBOL
    ;

allOrPartitionNameList
    : ALL_SYMBOL
    | identifierList
    ;

alterTablespace
    : TABLESPACE_SYMBOL tablespaceRef (
        (ADD_SYMBOL | DROP_SYMBOL) DATAFILE_SYMBOL textLiteral alterTablespaceOptions?
        | RENAME_SYMBOL TO_SYMBOL identifier
        | {this.isServerVersionGe80014()}? alterTablespaceOptions
    )
    ;

alterUndoTablespace
    : UNDO_SYMBOL TABLESPACE_SYMBOL tablespaceRef SET_SYMBOL (ACTIVE_SYMBOL | INACTIVE_SYMBOL) undoTableSpaceOptions?
    ;

undoTableSpaceOptions
    : undoTableSpaceOption (COMMA_SYMBOL? undoTableSpaceOption)*
    ;

undoTableSpaceOption
    : tsOptionEngine
    ;

alterTablespaceOptions
    : alterTablespaceOption (COMMA_SYMBOL? alterTablespaceOption)*
    ;

alterTablespaceOption
    : INITIAL_SIZE_SYMBOL EQUAL_OPERATOR? sizeNumber
    | tsOptionAutoextendSize
    | tsOptionMaxSize
    | tsOptionEngine
    | tsOptionWait
    | tsOptionEncryption
    | {this.isServerVersionGe80024()}? tsOptionEngineAttribute
    ;

changeTablespaceOption
    : INITIAL_SIZE_SYMBOL EQUAL_OPERATOR? sizeNumber
    | tsOptionAutoextendSize
    | tsOptionMaxSize
    ;

alterView
    : viewAlgorithm? definerClause? viewSuid? VIEW_SYMBOL viewRef viewTail
    ;

viewTail
    : columnInternalRefList? AS_SYMBOL viewQueryBlock
    ;

viewQueryBlock
    : queryExpressionWithOptLockingClauses viewCheckOption?
    ;

viewCheckOption
    : WITH_SYMBOL (CASCADED_SYMBOL | LOCAL_SYMBOL)? CHECK_SYMBOL OPTION_SYMBOL
    ;

// MASTER isn't a keyword of later servers, but they still rotate the master key.
alterInstanceStatement
    : INSTANCE_SYMBOL ROTATE_SYMBOL textOrIdentifier (MASTER_SYMBOL | IDENTIFIER) KEY_SYMBOL
    | {this.isServerVersionGe80024()}? INSTANCE_SYMBOL (
        RELOAD_SYMBOL TLS_SYMBOL (
            NO_SYMBOL ROLLBACK_SYMBOL ON_SYMBOL ERROR_SYMBOL
            | FOR_SYMBOL CHANNEL_SYMBOL identifier (NO_SYMBOL ROLLBACK_SYMBOL ON_SYMBOL ERROR_SYMBOL)?
        )
        | (ENABLE_SYMBOL | DISABLE_SYMBOL) identifier identifier
        | RELOAD_SYMBOL KEYRING_SYMBOL
    )
    ;
