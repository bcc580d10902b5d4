// Table options, partitions, and clauses that several definitions share.
parser grammar tableOptions;

createTableOptions
    : createTableOption (COMMA_SYMBOL? createTableOption)*
    ;

createTableOptionsEtc
    : createTableOptions createPartitioningEtc?
    | createPartitioningEtc
    ;

createPartitioningEtc
    : partitionClause duplicateAsQe?
    | duplicateAsQe
    ;

createTableOptionsSpaceSeparated
    : createTableOption+
    ;

createTableOption
    : option=ENGINE_SYMBOL EQUAL_OPERATOR? engineRef
    | {this.isServerVersionGe80014()}? option=SECONDARY_ENGINE_SYMBOL equal? (NULL_SYMBOL | textOrIdentifier)
    | option=MAX_ROWS_SYMBOL EQUAL_OPERATOR? ulonglongNumber
    | option=MIN_ROWS_SYMBOL EQUAL_OPERATOR? ulonglongNumber
    | option=AVG_ROW_LENGTH_SYMBOL EQUAL_OPERATOR? ulonglongNumber
    | option=PASSWORD_SYMBOL EQUAL_OPERATOR? textStringLiteral
    | option=COMMENT_SYMBOL EQUAL_OPERATOR? textStringLiteral
    | option=COMPRESSION_SYMBOL EQUAL_OPERATOR? textString
    | option=ENCRYPTION_SYMBOL EQUAL_OPERATOR? textString
    | option=AUTO_INCREMENT_SYMBOL EQUAL_OPERATOR? ulonglongNumber
    | option=PACK_KEYS_SYMBOL EQUAL_OPERATOR? ternaryOption
    | option=(STATS_AUTO_RECALC_SYMBOL | STATS_PERSISTENT_SYMBOL | STATS_SAMPLE_PAGES_SYMBOL) EQUAL_OPERATOR? ternaryOption
    | option=(CHECKSUM_SYMBOL | TABLE_CHECKSUM_SYMBOL) EQUAL_OPERATOR? ulong_number
    | option=DELAY_KEY_WRITE_SYMBOL EQUAL_OPERATOR? ulong_number
    | option=ROW_FORMAT_SYMBOL EQUAL_OPERATOR?
        format=(COMPACT_SYMBOL | COMPRESSED_SYMBOL | DEFAULT_SYMBOL | DYNAMIC_SYMBOL | FIXED_SYMBOL | REDUNDANT_SYMBOL)
    | option=UNION_SYMBOL EQUAL_OPERATOR? OPEN_PAR_SYMBOL tableRefList CLOSE_PAR_SYMBOL
    | defaultCharset
    | defaultCollation
    | option=INSERT_METHOD_SYMBOL EQUAL_OPERATOR? method=(FIRST_SYMBOL | LAST_SYMBOL | NO_SYMBOL)
    | option=DATA_SYMBOL DIRECTORY_SYMBOL EQUAL_OPERATOR? textString
    | option=INDEX_SYMBOL DIRECTORY_SYMBOL EQUAL_OPERATOR? textString
    | option=TABLESPACE_SYMBOL EQUAL_OPERATOR? identifier
    | option=STORAGE_SYMBOL (DISK_SYMBOL | MEMORY_SYMBOL)
    | option=CONNECTION_SYMBOL EQUAL_OPERATOR? textString
    | option=KEY_BLOCK_SIZE_SYMBOL EQUAL_OPERATOR? ulonglongNumber
    | {this.isServerVersionGe80024()}? option=START_SYMBOL TRANSACTION_SYMBOL
    | {this.isServerVersionGe80024()}? option=ENGINE_ATTRIBUTE_SYMBOL EQUAL_OPERATOR? jsonAttribute
    | {this.isServerVersionGe80024()}? option=SECONDARY_ENGINE_ATTRIBUTE_SYMBOL EQUAL_OPERATOR? jsonAttribute
    | {this.isServerVersionGe80024()}? tsOptionAutoextendSize
    ;

ternaryOption
    : ulong_number
    | DEFAULT_SYMBOL
    ;

defaultCollation
    : DEFAULT_SYMBOL? COLLATE_SYMBOL EQUAL_OPERATOR? collationName
    ;

defaultEncryption
    : DEFAULT_SYMBOL? ENCRYPTION_SYMBOL EQUAL_OPERATOR? textStringLiteral
    ;

defaultCharset
    : DEFAULT_SYMBOL? charset EQUAL_OPERATOR? charsetName
    ;

partitionClause
    : PARTITION_SYMBOL BY_SYMBOL partitionTypeDef (PARTITIONS_SYMBOL real_ulong_number)? subPartitions? partitionDefinitions?
    ;

partitionTypeDef
    : LINEAR_SYMBOL? KEY_SYMBOL partitionKeyAlgorithm? OPEN_PAR_SYMBOL identifierList? CLOSE_PAR_SYMBOL # keyPartitionType
    | LINEAR_SYMBOL? HASH_SYMBOL OPEN_PAR_SYMBOL bitExpr CLOSE_PAR_SYMBOL # hashPartitionType
    | (LIST_SYMBOL | RANGE_SYMBOL) (
        OPEN_PAR_SYMBOL bitExpr CLOSE_PAR_SYMBOL
        | COLUMNS_SYMBOL OPEN_PAR_SYMBOL identifierList? CLOSE_PAR_SYMBOL
    ) # rangeOrListPartitionType
    ;

subPartitions
    : SUBPARTITION_SYMBOL BY_SYMBOL LINEAR_SYMBOL? (
        HASH_SYMBOL OPEN_PAR_SYMBOL bitExpr CLOSE_PAR_SYMBOL
        | KEY_SYMBOL partitionKeyAlgorithm? identifierListWithParentheses
    ) (SUBPARTITIONS_SYMBOL real_ulong_number)?
    ;

partitionKeyAlgorithm
    : ALGORITHM_SYMBOL EQUAL_OPERATOR real_ulong_number
    ;

partitionDefinitions
    : OPEN_PAR_SYMBOL partitionDefinition (COMMA_SYMBOL partitionDefinition)* CLOSE_PAR_SYMBOL
    ;

partitionDefinition
    : PARTITION_SYMBOL identifier (
        VALUES_SYMBOL LESS_SYMBOL THAN_SYMBOL (partitionValueItemListParen | MAXVALUE_SYMBOL)
        | VALUES_SYMBOL IN_SYMBOL partitionValuesIn
    )? partitionOption* (OPEN_PAR_SYMBOL subpartitionDefinition (COMMA_SYMBOL subpartitionDefinition)* CLOSE_PAR_SYMBOL)?
    ;

// `((1, 2), (3, 4))` is one list of two rows. Only rows with MAXVALUE reach the second form.
partitionValuesIn
    : partitionValueItemListParen
    | OPEN_PAR_SYMBOL partitionValueItemListParen (COMMA_SYMBOL partitionValueItemListParen)* CLOSE_PAR_SYMBOL
    ;

partitionOption
    : option=TABLESPACE_SYMBOL EQUAL_OPERATOR? identifier
    | STORAGE_SYMBOL? option=ENGINE_SYMBOL EQUAL_OPERATOR? engineRef
    | option=NODEGROUP_SYMBOL EQUAL_OPERATOR? real_ulong_number
    | option=(MAX_ROWS_SYMBOL | MIN_ROWS_SYMBOL) EQUAL_OPERATOR? real_ulong_number
    | option=(DATA_SYMBOL | INDEX_SYMBOL) DIRECTORY_SYMBOL EQUAL_OPERATOR? textLiteral
    | option=COMMENT_SYMBOL EQUAL_OPERATOR? textLiteral
    ;

subpartitionDefinition
    : SUBPARTITION_SYMBOL textOrIdentifier partitionOption*
    ;

partitionValueItemListParen
    : OPEN_PAR_SYMBOL partitionValueItem (COMMA_SYMBOL partitionValueItem)* CLOSE_PAR_SYMBOL
    ;

partitionValueItem
    : bitExpr
    | MAXVALUE_SYMBOL
    ;

definerClause
    : DEFINER_SYMBOL EQUAL_OPERATOR user
    ;

ifExists
    : IF_SYMBOL EXISTS_SYMBOL
    ;

ifExistsIdentifier
    : ifExists persistedVariableIdentifier
    ;

persistedVariableIdentifier
    : identifier
    | {this.isServerVersionGe80032()}? (qualifiedIdentifier | DEFAULT_SYMBOL dotIdentifier)
    ;

ifNotExists
    : IF_SYMBOL notRule EXISTS_SYMBOL
    ;

ignoreUnknownUser
    : IGNORE_SYMBOL UNKNOWN_SYMBOL USER_SYMBOL
    ;

procedureParameter
    : type_=(IN_SYMBOL | OUT_SYMBOL | INOUT_SYMBOL)? functionParameter
    ;

functionParameter
    : parameterName typeWithOptCollate
    ;

collate
    : COLLATE_SYMBOL collationName
    ;

typeWithOptCollate
    : dataType collate?
    ;

schemaIdentifierPair
    : OPEN_PAR_SYMBOL schemaRef COMMA_SYMBOL schemaRef CLOSE_PAR_SYMBOL
    ;

viewRefList
    : viewRef (COMMA_SYMBOL viewRef)*
    ;

updateList
    : updateElement (COMMA_SYMBOL updateElement)*
    ;

updateElement
    : columnRef EQUAL_OPERATOR (expr | DEFAULT_SYMBOL)
    ;

charsetClause
    : charset charsetName
    ;

fieldsClause
    : COLUMNS_SYMBOL fieldTerm+
    ;

fieldTerm
    : TERMINATED_SYMBOL BY_SYMBOL textString
    | OPTIONALLY_SYMBOL? ENCLOSED_SYMBOL BY_SYMBOL textString
    | ESCAPED_SYMBOL BY_SYMBOL textString
    ;

linesClause
    : LINES_SYMBOL lineTerm+
    ;

lineTerm
    : (TERMINATED_SYMBOL | STARTING_SYMBOL) BY_SYMBOL textString
    ;
