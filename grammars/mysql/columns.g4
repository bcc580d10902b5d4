// Columns, constraints and indexes of a table.
parser grammar columns;

columnDefinition
    : columnName fieldDefinition checkOrReferences?
    ;

// Since 8.0.16, a column's CHECK is one of its attributes.
checkOrReferences
    : {this.isServerVersionLt80016()}? checkConstraint
    | references
    ;

checkConstraint
    : CHECK_SYMBOL exprWithParentheses
    ;

constraintEnforcement
    : {this.isServerVersionGe80017()}? NOT_SYMBOL? ENFORCED_SYMBOL
    ;

tableConstraintDef
    : type_=(INDEX_SYMBOL | KEY_SYMBOL) indexNameAndType? keyListWithExpression indexOption*
    | type_=FULLTEXT_SYMBOL keyOrIndex? indexName? keyListWithExpression fulltextIndexOption*
    | type_=SPATIAL_SYMBOL keyOrIndex? indexName? keyListWithExpression spatialIndexOption*
    | constraintName? (
        (type_=PRIMARY_SYMBOL KEY_SYMBOL | type_=UNIQUE_SYMBOL keyOrIndex?) indexNameAndType? keyListWithExpression indexOption*
        | type_=FOREIGN_SYMBOL KEY_SYMBOL indexName? keyList references
        | checkConstraint constraintEnforcement?
    )
    ;

constraintName
    : CONSTRAINT_SYMBOL identifier?
    ;

fieldDefinition
    : dataType (
        columnAttribute*
        | collate? (GENERATED_SYMBOL ALWAYS_SYMBOL)? AS_SYMBOL exprWithParentheses (STORED_SYMBOL | VIRTUAL_SYMBOL)?
            columnAttribute*
    )
    ;

columnAttribute
    : NOT_SYMBOL? nullLiteral
    | {this.isServerVersionGe80014()}? NOT_SYMBOL SECONDARY_SYMBOL
    | value=DEFAULT_SYMBOL (nowOrSignedLiteral | {this.isServerVersionGe80013()}? exprWithParentheses)
    | value=ON_SYMBOL UPDATE_SYMBOL NOW_SYMBOL timeFunctionParameters?
    | value=AUTO_INCREMENT_SYMBOL
    | value=SERIAL_SYMBOL DEFAULT_SYMBOL VALUE_SYMBOL
    | PRIMARY_SYMBOL? value=KEY_SYMBOL
    | value=UNIQUE_SYMBOL KEY_SYMBOL?
    | value=COMMENT_SYMBOL textLiteral
    | collate
    | value=COLUMN_FORMAT_SYMBOL columnFormat
    | value=STORAGE_SYMBOL storageMedia
    | value=SRID_SYMBOL real_ulonglong_number
    | {this.isServerVersionGe80016()}? constraintName? checkConstraint
    | {this.isServerVersionGe80017()}? constraintEnforcement
    | {this.isServerVersionGe80024()}? value=ENGINE_ATTRIBUTE_SYMBOL EQUAL_OPERATOR? jsonAttribute
    | {this.isServerVersionGe80024()}? value=SECONDARY_ENGINE_ATTRIBUTE_SYMBOL EQUAL_OPERATOR? jsonAttribute
    | {this.isServerVersionGe80024()}? visibility
    ;

columnFormat
    : DEFAULT_SYMBOL
    | DYNAMIC_SYMBOL
    | FIXED_SYMBOL
    ;

storageMedia
    : DEFAULT_SYMBOL
    | DISK_SYMBOL
    | MEMORY_SYMBOL
    ;

now
    : NOW_SYMBOL functionDatetimePrecision
    ;

nowOrSignedLiteral
    : now
    | signedLiteralOrNull
    ;

gcolAttribute
    : UNIQUE_SYMBOL KEY_SYMBOL?
    | COMMENT_SYMBOL textString
    | notRule? NULL_SYMBOL
    | PRIMARY_SYMBOL? KEY_SYMBOL
    ;

references
    : REFERENCES_SYMBOL tableRef identifierListWithParentheses? (
        MATCH_SYMBOL match=(FULL_SYMBOL | PARTIAL_SYMBOL | SIMPLE_SYMBOL)
    )? (
        ON_SYMBOL option=UPDATE_SYMBOL deleteOption (ON_SYMBOL DELETE_SYMBOL deleteOption)?
        | ON_SYMBOL option=DELETE_SYMBOL deleteOption (ON_SYMBOL UPDATE_SYMBOL deleteOption)?
    )?
    ;

deleteOption
    : (CASCADE_SYMBOL | RESTRICT_SYMBOL)
    | SET_SYMBOL nullLiteral
    | SET_SYMBOL DEFAULT_SYMBOL
    | NO_SYMBOL ACTION_SYMBOL
    ;

keyList
    : OPEN_PAR_SYMBOL keyPart (COMMA_SYMBOL keyPart)* CLOSE_PAR_SYMBOL
    ;

keyPart
    : identifier fieldLength? direction?
    ;

keyListWithExpression
    : OPEN_PAR_SYMBOL keyPartOrExpression (COMMA_SYMBOL keyPartOrExpression)* CLOSE_PAR_SYMBOL
    ;

keyPartOrExpression
    : keyPart
    | {this.isServerVersionGe80013()}? exprWithParentheses direction?
    ;

indexType
    : algorithm=(BTREE_SYMBOL | HASH_SYMBOL | RTREE_SYMBOL)
    ;

indexOption
    : commonIndexOption
    | indexTypeClause
    ;

commonIndexOption
    : KEY_BLOCK_SIZE_SYMBOL EQUAL_OPERATOR? ulong_number
    | COMMENT_SYMBOL textLiteral
    | visibility
    | {this.isServerVersionGe80024()}? ENGINE_ATTRIBUTE_SYMBOL EQUAL_OPERATOR? jsonAttribute
    | {this.isServerVersionGe80024()}? SECONDARY_ENGINE_ATTRIBUTE_SYMBOL EQUAL_OPERATOR? jsonAttribute
    ;

visibility
    : INVISIBLE_SYMBOL
    | VISIBLE_SYMBOL
    ;

indexTypeClause
    : (TYPE_SYMBOL | USING_SYMBOL) indexType
    ;

fulltextIndexOption
    : commonIndexOption
    | WITH_SYMBOL PARSER_SYMBOL identifier
    ;

spatialIndexOption
    : commonIndexOption
    ;
