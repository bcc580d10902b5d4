// DROP, RENAME TABLE and TRUNCATE TABLE.
parser grammar drops;

dropStatement
    : DROP_SYMBOL (
        dropDatabase
        | dropEvent
        | dropFunction
        | dropProcedure
        | dropIndex
        | dropLogfileGroup
        | dropServer
        | dropTable
        | dropTableSpace
        | dropTrigger
        | dropView
        | dropRole
        | {this.isServerVersionGe80011()}? dropSpatialReference
        | {this.isServerVersionGe80014()}? dropUndoTablespace
    )
    ;

dropDatabase
    : DATABASE_SYMBOL ifExists? schemaRef
    ;

dropEvent
    : EVENT_SYMBOL ifExists? eventRef
    ;

dropFunction
    : FUNCTION_SYMBOL ifExists? functionRef
    ;

dropProcedure
    : PROCEDURE_SYMBOL ifExists? procedureRef
    ;

dropIndex
    : onlineOption? type_=INDEX_SYMBOL indexRef ON_SYMBOL tableRef indexLockAndAlgorithm?
    ;

dropLogfileGroup
    : LOGFILE_SYMBOL GROUP_SYMBOL logfileGroupRef (dropLogfileGroupOption (COMMA_SYMBOL? dropLogfileGroupOption)*)?
    ;

dropLogfileGroupOption
    : tsOptionWait
    | tsOptionEngine
    ;

dropServer
    : SERVER_SYMBOL ifExists? serverRef
    ;

dropTable
    : TEMPORARY_SYMBOL? type_=(TABLE_SYMBOL | TABLES_SYMBOL) ifExists? tableRefList (CASCADE_SYMBOL | RESTRICT_SYMBOL)?
    ;

dropTableSpace
    : TABLESPACE_SYMBOL tablespaceRef (dropLogfileGroupOption (COMMA_SYMBOL? dropLogfileGroupOption)*)?
    ;

dropTrigger
    : TRIGGER_SYMBOL ifExists? triggerRef
    ;

dropView
    : VIEW_SYMBOL ifExists? viewRefList (CASCADE_SYMBOL | RESTRICT_SYMBOL)?
    ;

dropRole
    : ROLE_SYMBOL ifExists? roleList
    ;

dropSpatialReference
    : SPATIAL_SYMBOL REFERENCE_SYMBOL SYSTEM_SYMBOL ifExists? real_ulonglong_number
    ;

dropUndoTablespace
    : UNDO_SYMBOL TABLESPACE_SYMBOL tablespaceRef undoTableSpaceOptions?
    ;

renameTableStatement
    : RENAME_SYMBOL (TABLE_SYMBOL | TABLES_SYMBOL) renamePair (COMMA_SYMBOL renamePair)*
    ;

renamePair
    : tableRef TO_SYMBOL tableName
    ;

truncateTableStatement
    : TRUNCATE_SYMBOL TABLE_SYMBOL? tableRef
    ;
