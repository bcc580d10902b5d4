// Replication, prepared statements and CLONE.
parser grammar replication;

replicationStatement
    : PURGE_SYMBOL purgeOptions
    | changeSource
    | RESET_SYMBOL resetOption (COMMA_SYMBOL resetOption)*
    | RESET_SYMBOL PERSIST_SYMBOL ifExistsIdentifier?
    | startReplicaStatement
    | stopReplicaStatement
    | changeReplication
    | replicationLoad
    | groupReplication
    ;

purgeOptions
    : (BINARY_SYMBOL | MASTER_SYMBOL) LOGS_SYMBOL (TO_SYMBOL textLiteral | BEFORE_SYMBOL expr)
    ;

resetOption
    : masterOrBinaryLogsAndGtids sourceResetOptions?
    | replica ALL_SYMBOL? channel?
    ;

masterOrBinaryLogsAndGtids
    : MASTER_SYMBOL
    | {this.isServerVersionGe80032()}? BINARY_SYMBOL LOGS_SYMBOL AND_SYMBOL GTIDS_SYMBOL
    ;

sourceResetOptions
    : TO_SYMBOL real_ulonglong_number
    ;

replicationLoad
    : LOAD_SYMBOL (DATA_SYMBOL | TABLE_SYMBOL tableRef) FROM_SYMBOL MASTER_SYMBOL
    ;

changeReplicationSource
    : MASTER_SYMBOL
    | {this.isServerVersionGe80024()}? REPLICATION_SYMBOL SOURCE_SYMBOL
    ;

changeSource
    : CHANGE_SYMBOL changeReplicationSource TO_SYMBOL sourceDefinitions channel?
    ;

sourceDefinitions
    : sourceDefinition (COMMA_SYMBOL sourceDefinition)*
    ;

sourceDefinition
    : changeReplicationSourceHost EQUAL_OPERATOR textStringNoLinebreak
    | NETWORK_NAMESPACE_SYMBOL EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourceBind EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourceUser EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourcePassword EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourcePort EQUAL_OPERATOR ulong_number
    | changeReplicationSourceConnectRetry EQUAL_OPERATOR ulong_number
    | changeReplicationSourceRetryCount EQUAL_OPERATOR ulong_number
    | changeReplicationSourceDelay EQUAL_OPERATOR ulong_number
    | changeReplicationSourceSSL EQUAL_OPERATOR ulong_number
    | changeReplicationSourceSSLCA EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourceSSLCApath EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourceTLSVersion EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourceSSLCert EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourceTLSCiphersuites EQUAL_OPERATOR sourceTlsCiphersuitesDef
    | changeReplicationSourceSSLCipher EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourceSSLKey EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourceSSLVerifyServerCert EQUAL_OPERATOR ulong_number
    | changeReplicationSourceSSLCLR EQUAL_OPERATOR textLiteral
    | changeReplicationSourceSSLCLRpath EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourcePublicKey EQUAL_OPERATOR textStringNoLinebreak
    | changeReplicationSourceGetSourcePublicKey EQUAL_OPERATOR ulong_number
    | changeReplicationSourceHeartbeatPeriod EQUAL_OPERATOR ulong_number
    | IGNORE_SERVER_IDS_SYMBOL EQUAL_OPERATOR serverIdList
    | changeReplicationSourceCompressionAlgorithm EQUAL_OPERATOR textStringLiteral
    | changeReplicationSourceZstdCompressionLevel EQUAL_OPERATOR ulong_number
    | changeReplicationSourceAutoPosition EQUAL_OPERATOR ulong_number
    | PRIVILEGE_CHECKS_USER_SYMBOL EQUAL_OPERATOR privilegeCheckDef
    | REQUIRE_ROW_FORMAT_SYMBOL EQUAL_OPERATOR ulong_number
    | REQUIRE_TABLE_PRIMARY_KEY_CHECK_SYMBOL EQUAL_OPERATOR tablePrimaryKeyCheckDef
    | {this.isServerVersionGe80024()}? SOURCE_CONNECTION_AUTO_FAILOVER_SYMBOL EQUAL_OPERATOR real_ulong_number
    | {this.isServerVersionGe80024()}? ASSIGN_GTIDS_TO_ANONYMOUS_TRANSACTIONS_SYMBOL EQUAL_OPERATOR
        assignGtidsToAnonymousTransactionsDefinition
    | {this.isServerVersionGe80027()}? GTID_ONLY_SYMBOL EQUAL_OPERATOR real_ulong_number
    | sourceFileDef
    ;

changeReplicationSourceAutoPosition
    : (MASTER_AUTO_POSITION_SYMBOL | SOURCE_AUTO_POSITION_SYMBOL)
    ;

changeReplicationSourceHost
    : (MASTER_HOST_SYMBOL | SOURCE_HOST_SYMBOL)
    ;

changeReplicationSourceBind
    : (MASTER_BIND_SYMBOL | SOURCE_BIND_SYMBOL)
    ;

changeReplicationSourceUser
    : (MASTER_USER_SYMBOL | SOURCE_USER_SYMBOL)
    ;

changeReplicationSourcePassword
    : (MASTER_PASSWORD_SYMBOL | SOURCE_PASSWORD_SYMBOL)
    ;

changeReplicationSourcePort
    : (MASTER_PORT_SYMBOL | SOURCE_PORT_SYMBOL)
    ;

changeReplicationSourceConnectRetry
    : (MASTER_CONNECT_RETRY_SYMBOL | SOURCE_CONNECT_RETRY_SYMBOL)
    ;

changeReplicationSourceRetryCount
    : (MASTER_RETRY_COUNT_SYMBOL | SOURCE_RETRY_COUNT_SYMBOL)
    ;

changeReplicationSourceDelay
    : (MASTER_DELAY_SYMBOL | SOURCE_DELAY_SYMBOL)
    ;

changeReplicationSourceSSL
    : (MASTER_SSL_SYMBOL | SOURCE_SSL_SYMBOL)
    ;

changeReplicationSourceSSLCA
    : (MASTER_SSL_CA_SYMBOL | SOURCE_SSL_CA_SYMBOL)
    ;

changeReplicationSourceSSLCApath
    : (MASTER_SSL_CAPATH_SYMBOL | SOURCE_SSL_CAPATH_SYMBOL)
    ;

changeReplicationSourceSSLCipher
    : (MASTER_SSL_CIPHER_SYMBOL | SOURCE_SSL_CIPHER_SYMBOL)
    ;

changeReplicationSourceSSLCLR
    : (MASTER_SSL_CRL_SYMBOL | SOURCE_SSL_CRL_SYMBOL)
    ;

changeReplicationSourceSSLCLRpath
    : (MASTER_SSL_CRLPATH_SYMBOL | SOURCE_SSL_CRLPATH_SYMBOL)
    ;

changeReplicationSourceSSLKey
    : (MASTER_SSL_KEY_SYMBOL | SOURCE_SSL_KEY_SYMBOL)
    ;

changeReplicationSourceSSLVerifyServerCert
    : (MASTER_SSL_VERIFY_SERVER_CERT_SYMBOL | SOURCE_SSL_VERIFY_SERVER_CERT_SYMBOL)
    ;

changeReplicationSourceTLSVersion
    : (MASTER_TLS_VERSION_SYMBOL | SOURCE_TLS_VERSION_SYMBOL)
    ;

changeReplicationSourceTLSCiphersuites
    : (MASTER_TLS_CIPHERSUITES_SYMBOL | SOURCE_TLS_CIPHERSUITES_SYMBOL)
    ;

changeReplicationSourceSSLCert
    : (MASTER_SSL_CERT_SYMBOL | SOURCE_SSL_CERT_SYMBOL)
    ;

changeReplicationSourcePublicKey
    : (MASTER_PUBLIC_KEY_PATH_SYMBOL | SOURCE_PUBLIC_KEY_PATH_SYMBOL)
    ;

changeReplicationSourceGetSourcePublicKey
    : (GET_MASTER_PUBLIC_KEY_SYMBOL | GET_SOURCE_PUBLIC_KEY_SYMBOL)
    ;

changeReplicationSourceHeartbeatPeriod
    : (MASTER_HEARTBEAT_PERIOD_SYMBOL | SOURCE_HEARTBEAT_PERIOD_SYMBOL)
    ;

changeReplicationSourceCompressionAlgorithm
    : (MASTER_COMPRESSION_ALGORITHM_SYMBOL | SOURCE_COMPRESSION_ALGORITHM_SYMBOL)
    ;

changeReplicationSourceZstdCompressionLevel
    : (MASTER_ZSTD_COMPRESSION_LEVEL_SYMBOL | SOURCE_ZSTD_COMPRESSION_LEVEL_SYMBOL)
    ;

privilegeCheckDef
    : userIdentifierOrText
    | NULL_SYMBOL
    ;

tablePrimaryKeyCheckDef
    : (ON_SYMBOL | STREAM_SYMBOL | OFF_SYMBOL | GENERATE_SYMBOL)
    ;

assignGtidsToAnonymousTransactionsDefinition
    : OFF_SYMBOL
    | LOCAL_SYMBOL
    | textStringLiteral
    ;

sourceTlsCiphersuitesDef
    : textStringNoLinebreak
    | NULL_SYMBOL
    ;

sourceFileDef
    : sourceLogFile EQUAL_OPERATOR textStringNoLinebreak
    | sourceLogPos EQUAL_OPERATOR ulonglongNumber
    | RELAY_LOG_FILE_SYMBOL EQUAL_OPERATOR textStringNoLinebreak
    | RELAY_LOG_POS_SYMBOL EQUAL_OPERATOR ulong_number
    ;

sourceLogFile
    : (MASTER_LOG_FILE_SYMBOL | SOURCE_LOG_FILE_SYMBOL)
    ;

sourceLogPos
    : (MASTER_LOG_POS_SYMBOL | SOURCE_LOG_POS_SYMBOL)
    ;

serverIdList
    : OPEN_PAR_SYMBOL (ulong_number (COMMA_SYMBOL ulong_number)*)? CLOSE_PAR_SYMBOL
    ;

changeReplication
    : CHANGE_SYMBOL REPLICATION_SYMBOL FILTER_SYMBOL filterDefinition (COMMA_SYMBOL filterDefinition)* channel?
    ;

filterDefinition
    : REPLICATE_DO_DB_SYMBOL EQUAL_OPERATOR OPEN_PAR_SYMBOL filterDbList? CLOSE_PAR_SYMBOL
    | REPLICATE_IGNORE_DB_SYMBOL EQUAL_OPERATOR OPEN_PAR_SYMBOL filterDbList? CLOSE_PAR_SYMBOL
    | REPLICATE_DO_TABLE_SYMBOL EQUAL_OPERATOR OPEN_PAR_SYMBOL filterTableList? CLOSE_PAR_SYMBOL
    | REPLICATE_IGNORE_TABLE_SYMBOL EQUAL_OPERATOR OPEN_PAR_SYMBOL filterTableList? CLOSE_PAR_SYMBOL
    | REPLICATE_WILD_DO_TABLE_SYMBOL EQUAL_OPERATOR OPEN_PAR_SYMBOL filterStringList? CLOSE_PAR_SYMBOL
    | REPLICATE_WILD_IGNORE_TABLE_SYMBOL EQUAL_OPERATOR OPEN_PAR_SYMBOL filterStringList? CLOSE_PAR_SYMBOL
    | REPLICATE_REWRITE_DB_SYMBOL EQUAL_OPERATOR OPEN_PAR_SYMBOL filterDbPairList? CLOSE_PAR_SYMBOL
    ;

filterDbList
    : schemaRef (COMMA_SYMBOL schemaRef)*
    ;

filterTableList
    : filterTableRef (COMMA_SYMBOL filterTableRef)*
    ;

filterStringList
    : filterWildDbTableString (COMMA_SYMBOL filterWildDbTableString)*
    ;

filterWildDbTableString
    : textStringNoLinebreak
    ;

filterDbPairList
    : schemaIdentifierPair (COMMA_SYMBOL schemaIdentifierPair)*
    ;

startReplicaStatement
    : START_SYMBOL replica replicaThreadOptions? (UNTIL_SYMBOL replicaUntil)?
        userOption? passwordOption? defaultAuthOption? pluginDirOption? channel?
    ;

stopReplicaStatement
    : STOP_SYMBOL replica replicaThreadOptions? channel?
    ;

replicaUntil
    : (
        sourceFileDef
        | (SQL_AFTER_GTIDS_SYMBOL | SQL_BEFORE_GTIDS_SYMBOL) EQUAL_OPERATOR textString
        | SQL_AFTER_MTS_GAPS_SYMBOL
    ) (COMMA_SYMBOL sourceFileDef)*
    ;

userOption
    : USER_SYMBOL EQUAL_OPERATOR textString
    ;

passwordOption
    : PASSWORD_SYMBOL EQUAL_OPERATOR textString
    ;

defaultAuthOption
    : DEFAULT_AUTH_SYMBOL EQUAL_OPERATOR textString
    ;

pluginDirOption
    : PLUGIN_DIR_SYMBOL EQUAL_OPERATOR textString
    ;

replicaThreadOptions
    : replicaThreadOption (COMMA_SYMBOL replicaThreadOption)*
    ;

// The lexer turns IO_THREAD into RELAY_THREAD.
replicaThreadOption
    : (RELAY_THREAD_SYMBOL | SQL_THREAD_SYMBOL)
    ;

groupReplication
    : (START_SYMBOL groupReplicationStartOptions? | STOP_SYMBOL) GROUP_REPLICATION_SYMBOL
    ;

groupReplicationStartOptions
    : groupReplicationStartOption (COMMA_SYMBOL groupReplicationStartOption)*
    ;

groupReplicationStartOption
    : groupReplicationUser
    | groupReplicationPassword
    | groupReplicationPluginAuth
    ;

groupReplicationUser
    : USER_SYMBOL EQUAL_OPERATOR textStringNoLinebreak
    ;

groupReplicationPassword
    : PASSWORD_SYMBOL EQUAL_OPERATOR textStringNoLinebreak
    ;

groupReplicationPluginAuth
    : DEFAULT_AUTH_SYMBOL EQUAL_OPERATOR textStringNoLinebreak
    ;

replica
    : (SLAVE_SYMBOL | REPLICA_SYMBOL)
    ;

preparedStatement
    : type_=PREPARE_SYMBOL identifier FROM_SYMBOL (textLiteral | userVariable)
    | executeStatement
    | type_=(DEALLOCATE_SYMBOL | DROP_SYMBOL) PREPARE_SYMBOL identifier
    ;

executeStatement
    : EXECUTE_SYMBOL identifier (USING_SYMBOL executeVarList)?
    ;

executeVarList
    : userVariable (COMMA_SYMBOL userVariable)*
    ;

cloneStatement
    : CLONE_SYMBOL (
        LOCAL_SYMBOL DATA_SYMBOL DIRECTORY_SYMBOL equal? textStringLiteral
        | REMOTE_SYMBOL (FOR_SYMBOL REPLICATION_SYMBOL)?
        | {this.isServerVersionGe80014()}? INSTANCE_SYMBOL FROM_SYMBOL user COLON_SYMBOL ulong_number
            IDENTIFIED_SYMBOL BY_SYMBOL textStringLiteral dataDirSSL?
    )
    ;

dataDirSSL
    : ssl
    | DATA_SYMBOL DIRECTORY_SYMBOL equal? textStringLiteral ssl?
    ;

ssl
    : REQUIRE_SYMBOL NO_SYMBOL? SSL_SYMBOL
    ;
