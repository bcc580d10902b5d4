// FLUSH, KILL, caches, resource groups, DESCRIBE, EXPLAIN, HELP and USE.
parser grammar administration;

otherAdministrativeStatement
    : type_=BINLOG_SYMBOL textLiteral
    | type_=CACHE_SYMBOL INDEX_SYMBOL keyCacheListOrParts IN_SYMBOL (identifier | DEFAULT_SYMBOL)
    | type_=FLUSH_SYMBOL noWriteToBinLog? (flushTables | flushOption (COMMA_SYMBOL flushOption)*)
    | type_=KILL_SYMBOL (CONNECTION_SYMBOL | QUERY_SYMBOL)? expr
    | type_=LOAD_SYMBOL INDEX_SYMBOL INTO_SYMBOL CACHE_SYMBOL preloadTail
    | type_=SHUTDOWN_SYMBOL
    ;

keyCacheListOrParts
    : keyCacheList
    | assignToKeycachePartition
    ;

keyCacheList
    : assignToKeycache (COMMA_SYMBOL assignToKeycache)*
    ;

assignToKeycache
    : tableRef cacheKeyList?
    ;

assignToKeycachePartition
    : tableRef PARTITION_SYMBOL OPEN_PAR_SYMBOL allOrPartitionNameList CLOSE_PAR_SYMBOL cacheKeyList?
    ;

cacheKeyList
    : keyOrIndex OPEN_PAR_SYMBOL keyUsageList? CLOSE_PAR_SYMBOL
    ;

keyUsageElement
    : identifier
    | PRIMARY_SYMBOL
    ;

keyUsageList
    : keyUsageElement (COMMA_SYMBOL keyUsageElement)*
    ;

flushOption
    : option=(HOSTS_SYMBOL | PRIVILEGES_SYMBOL | STATUS_SYMBOL | USER_RESOURCES_SYMBOL)
    | logType? option=LOGS_SYMBOL
    | option=RELAY_SYMBOL LOGS_SYMBOL channel?
    | option=OPTIMIZER_COSTS_SYMBOL
    ;

logType
    : (BINARY_SYMBOL | ENGINE_SYMBOL | ERROR_SYMBOL | GENERAL_SYMBOL | SLOW_SYMBOL)
    ;

flushTables
    : (TABLES_SYMBOL | TABLE_SYMBOL) (WITH_SYMBOL READ_SYMBOL LOCK_SYMBOL | identifierList flushTablesOptions?)?
    ;

flushTablesOptions
    : FOR_SYMBOL EXPORT_SYMBOL
    | WITH_SYMBOL READ_SYMBOL LOCK_SYMBOL
    ;

preloadTail
    : tableRef adminPartition cacheKeyList? (IGNORE_SYMBOL LEAVES_SYMBOL)?
    | preloadList
    ;

preloadList
    : preloadKeys (COMMA_SYMBOL preloadKeys)*
    ;

preloadKeys
    : tableRef cacheKeyList? (IGNORE_SYMBOL LEAVES_SYMBOL)?
    ;

adminPartition
    : PARTITION_SYMBOL OPEN_PAR_SYMBOL allOrPartitionNameList CLOSE_PAR_SYMBOL
    ;

resourceGroupManagement
    : createResourceGroup
    | alterResourceGroup
    | setResourceGroup
    | dropResourceGroup
    ;

createResourceGroup
    : CREATE_SYMBOL RESOURCE_SYMBOL GROUP_SYMBOL identifier TYPE_SYMBOL equal? (USER_SYMBOL | SYSTEM_SYMBOL)
        resourceGroupVcpuList? resourceGroupPriority? resourceGroupEnableDisable?
    ;

resourceGroupVcpuList
    : VCPU_SYMBOL equal? vcpuNumOrRange (COMMA_SYMBOL? vcpuNumOrRange)*
    ;

vcpuNumOrRange
    : INT_NUMBER (MINUS_OPERATOR INT_NUMBER)?
    ;

resourceGroupPriority
    : THREAD_PRIORITY_SYMBOL equal? INT_NUMBER
    ;

resourceGroupEnableDisable
    : (DISABLE_SYMBOL | ENABLE_SYMBOL)
    ;

alterResourceGroup
    : ALTER_SYMBOL RESOURCE_SYMBOL GROUP_SYMBOL resourceGroupRef
        resourceGroupVcpuList? resourceGroupPriority? resourceGroupEnableDisable? FORCE_SYMBOL?
    ;

setResourceGroup
    : SET_SYMBOL RESOURCE_SYMBOL GROUP_SYMBOL identifier (FOR_SYMBOL threadIdList)?
    ;

threadIdList
    : real_ulong_number (COMMA_SYMBOL? real_ulong_number)*
    ;

dropResourceGroup
    : DROP_SYMBOL RESOURCE_SYMBOL GROUP_SYMBOL resourceGroupRef FORCE_SYMBOL?
    ;

utilityStatement
    : describeStatement
    | explainStatement
    | helpCommand
    | useCommand
    | {this.isServerVersionGe80011()}? restartServer
    ;

describeStatement
    : (DESC_SYMBOL | DESCRIBE_SYMBOL | EXPLAIN_SYMBOL) tableRef (textString | columnRef)?
    ;

explainStatement
    : (DESC_SYMBOL | DESCRIBE_SYMBOL | EXPLAIN_SYMBOL) explainOptions?
        ({this.isServerVersionGe80032()}? FOR_SYMBOL DATABASE_SYMBOL textOrIdentifier)? explainableStatement
    ;

explainOptions
    : FORMAT_SYMBOL EQUAL_OPERATOR textOrIdentifier ({this.isServerVersionGe80032()}? explainInto)?
    | {this.isServerVersionLt80012()}? EXTENDED_SYMBOL
    | {this.isServerVersionGe80018()}? ANALYZE_SYMBOL
    | {this.isServerVersionGe80019()}? ANALYZE_SYMBOL FORMAT_SYMBOL EQUAL_OPERATOR textOrIdentifier
    ;

explainableStatement
    : selectStatement
    | deleteStatement
    | insertStatement
    | replaceStatement
    | updateStatement
    | FOR_SYMBOL CONNECTION_SYMBOL real_ulong_number
    ;

explainInto
    : INTO_SYMBOL AT_SIGN_SYMBOL textOrIdentifier
    ;

helpCommand
    : HELP_SYMBOL textOrIdentifier
    ;

useCommand
    : USE_SYMBOL schemaRef
    ;

restartServer
    : RESTART_SYMBOL
    ;
