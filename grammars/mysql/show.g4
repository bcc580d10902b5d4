// SHOW.
parser grammar show;

showDatabasesStatement
    : SHOW_SYMBOL DATABASES_SYMBOL likeOrWhere?
    ;

showTablesStatement
    : SHOW_SYMBOL showCommandType? value=TABLES_SYMBOL inDb? likeOrWhere?
    ;

showTriggersStatement
    : SHOW_SYMBOL FULL_SYMBOL? TRIGGERS_SYMBOL inDb? likeOrWhere?
    ;

showEventsStatement
    : SHOW_SYMBOL EVENTS_SYMBOL inDb? likeOrWhere?
    ;

showTableStatusStatement
    : SHOW_SYMBOL TABLE_SYMBOL STATUS_SYMBOL inDb? likeOrWhere?
    ;

showOpenTablesStatement
    : SHOW_SYMBOL OPEN_SYMBOL TABLES_SYMBOL inDb? likeOrWhere?
    ;

showParseTreeStatement
    : {this.isServerVersionGe80100()}? SHOW_SYMBOL PARSE_TREE_SYMBOL simpleStatement
    ;

showPluginsStatement
    : SHOW_SYMBOL PLUGINS_SYMBOL
    ;

showEngineLogsStatement
    : SHOW_SYMBOL ENGINE_SYMBOL engineOrAll LOGS_SYMBOL
    ;

showEngineMutexStatement
    : SHOW_SYMBOL ENGINE_SYMBOL engineOrAll MUTEX_SYMBOL
    ;

showEngineStatusStatement
    : SHOW_SYMBOL ENGINE_SYMBOL engineOrAll STATUS_SYMBOL
    ;

showColumnsStatement
    : SHOW_SYMBOL showCommandType? COLUMNS_SYMBOL (FROM_SYMBOL | IN_SYMBOL) tableRef inDb? likeOrWhere?
    ;

showBinaryLogsStatement
    : SHOW_SYMBOL (BINARY_SYMBOL | MASTER_SYMBOL) value=LOGS_SYMBOL
    ;

showBinaryLogStatusStatement
    : SHOW_SYMBOL BINARY_SYMBOL LOG_SYMBOL STATUS_SYMBOL
    ;

showReplicasStatement
    : SHOW_SYMBOL (replica HOSTS_SYMBOL | REPLICAS_SYMBOL)
    ;

showBinlogEventsStatement
    : SHOW_SYMBOL BINLOG_SYMBOL EVENTS_SYMBOL (IN_SYMBOL textString)? (FROM_SYMBOL ulonglongNumber)? limitClause? channel?
    ;

showRelaylogEventsStatement
    : SHOW_SYMBOL RELAYLOG_SYMBOL EVENTS_SYMBOL (IN_SYMBOL textString)? (FROM_SYMBOL ulonglongNumber)? limitClause? channel?
    ;

showKeysStatement
    : SHOW_SYMBOL EXTENDED_SYMBOL? (INDEX_SYMBOL | INDEXES_SYMBOL | KEYS_SYMBOL) fromOrIn tableRef inDb? whereClause?
    ;

showEnginesStatement
    : SHOW_SYMBOL STORAGE_SYMBOL? value=ENGINES_SYMBOL
    ;

showCountWarningsStatement
    : SHOW_SYMBOL COUNT_SYMBOL OPEN_PAR_SYMBOL MULT_OPERATOR CLOSE_PAR_SYMBOL WARNINGS_SYMBOL
    ;

showCountErrorsStatement
    : SHOW_SYMBOL COUNT_SYMBOL OPEN_PAR_SYMBOL MULT_OPERATOR CLOSE_PAR_SYMBOL ERRORS_SYMBOL
    ;

showWarningsStatement
    : SHOW_SYMBOL WARNINGS_SYMBOL limitClause?
    ;

showErrorsStatement
    : SHOW_SYMBOL ERRORS_SYMBOL limitClause?
    ;

showProfilesStatement
    : SHOW_SYMBOL PROFILES_SYMBOL
    ;

showProfileStatement
    : SHOW_SYMBOL PROFILE_SYMBOL profileDefinitions? (FOR_SYMBOL QUERY_SYMBOL INT_NUMBER)? limitClause?
    ;

showStatusStatement
    : SHOW_SYMBOL optionType? STATUS_SYMBOL likeOrWhere?
    ;

showProcessListStatement
    : SHOW_SYMBOL FULL_SYMBOL? PROCESSLIST_SYMBOL
    ;

showVariablesStatement
    : SHOW_SYMBOL optionType? VARIABLES_SYMBOL likeOrWhere?
    ;

showCharacterSetStatement
    : SHOW_SYMBOL charset likeOrWhere?
    ;

showCollationStatement
    : SHOW_SYMBOL COLLATION_SYMBOL likeOrWhere?
    ;

showPrivilegesStatement
    : SHOW_SYMBOL PRIVILEGES_SYMBOL
    ;

showGrantsStatement
    : SHOW_SYMBOL GRANTS_SYMBOL (FOR_SYMBOL user (USING_SYMBOL userList)?)?
    ;

showCreateDatabaseStatement
    : SHOW_SYMBOL CREATE_SYMBOL DATABASE_SYMBOL ifNotExists? schemaRef
    ;

showCreateTableStatement
    : SHOW_SYMBOL CREATE_SYMBOL TABLE_SYMBOL tableRef
    ;

showCreateViewStatement
    : SHOW_SYMBOL CREATE_SYMBOL VIEW_SYMBOL viewRef
    ;

showMasterStatusStatement
    : SHOW_SYMBOL MASTER_SYMBOL STATUS_SYMBOL
    ;

showReplicaStatusStatement
    : SHOW_SYMBOL replica STATUS_SYMBOL channel?
    ;

showCreateProcedureStatement
    : SHOW_SYMBOL CREATE_SYMBOL PROCEDURE_SYMBOL procedureRef
    ;

showCreateFunctionStatement
    : SHOW_SYMBOL CREATE_SYMBOL FUNCTION_SYMBOL functionRef
    ;

showCreateTriggerStatement
    : SHOW_SYMBOL CREATE_SYMBOL TRIGGER_SYMBOL triggerRef
    ;

showCreateProcedureStatusStatement
    : SHOW_SYMBOL CREATE_SYMBOL PROCEDURE_SYMBOL STATUS_SYMBOL likeOrWhere?
    ;

showCreateFunctionStatusStatement
    : SHOW_SYMBOL CREATE_SYMBOL FUNCTION_SYMBOL STATUS_SYMBOL likeOrWhere?
    ;

showCreateProcedureCodeStatement
    : SHOW_SYMBOL CREATE_SYMBOL PROCEDURE_SYMBOL CODE_SYMBOL procedureRef
    ;

showCreateFunctionCodeStatement
    : SHOW_SYMBOL CREATE_SYMBOL FUNCTION_SYMBOL CODE_SYMBOL functionRef
    ;

showCreateEventStatement
    : SHOW_SYMBOL CREATE_SYMBOL EVENT_SYMBOL eventRef
    ;

showCreateUserStatement
    : SHOW_SYMBOL CREATE_SYMBOL USER_SYMBOL user
    ;

showCommandType
    : FULL_SYMBOL
    | EXTENDED_SYMBOL FULL_SYMBOL?
    ;

engineOrAll
    : engineRef
    | ALL_SYMBOL
    ;

fromOrIn
    : (FROM_SYMBOL | IN_SYMBOL)
    ;

inDb
    : fromOrIn schemaRef
    ;

profileDefinitions
    : profileDefinition (COMMA_SYMBOL profileDefinition)*
    ;

profileDefinition
    : BLOCK_SYMBOL IO_SYMBOL
    | CONTEXT_SYMBOL SWITCHES_SYMBOL
    | PAGE_SYMBOL FAULTS_SYMBOL
    | (ALL_SYMBOL | CPU_SYMBOL | IPC_SYMBOL | MEMORY_SYMBOL | SOURCE_SYMBOL | SWAPS_SYMBOL)
    ;
