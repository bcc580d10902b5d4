// Names of objects.
parser grammar names;

fieldIdentifier
    : dotIdentifier
    | qualifiedIdentifier dotIdentifier?
    ;

columnName
    : identifier
    ;

columnInternalRef
    : identifier
    ;

columnInternalRefList
    : OPEN_PAR_SYMBOL columnInternalRef (COMMA_SYMBOL columnInternalRef)* CLOSE_PAR_SYMBOL
    ;

columnRef
    : fieldIdentifier
    ;

insertIdentifier
    : columnRef
    | tableWild
    ;

indexName
    : identifier
    ;

indexRef
    : identifier
    ;

tableWild
    : identifier DOT_SYMBOL (identifier DOT_SYMBOL)? MULT_OPERATOR
    ;

schemaName
    : identifier
    ;

schemaRef
    : identifier
    ;

procedureName
    : qualifiedIdentifier
    ;

procedureRef
    : qualifiedIdentifier
    ;

functionName
    : qualifiedIdentifier
    ;

functionRef
    : qualifiedIdentifier
    ;

triggerName
    : qualifiedIdentifier
    ;

triggerRef
    : qualifiedIdentifier
    ;

viewName
    : qualifiedIdentifier
    | dotIdentifier
    ;

viewRef
    : qualifiedIdentifier
    | dotIdentifier
    ;

tablespaceName
    : identifier
    ;

tablespaceRef
    : identifier
    ;

logfileGroupName
    : identifier
    ;

logfileGroupRef
    : identifier
    ;

eventName
    : qualifiedIdentifier
    ;

eventRef
    : qualifiedIdentifier
    ;

udfName
    : identifier
    ;

serverName
    : textOrIdentifier
    ;

serverRef
    : textOrIdentifier
    ;

engineRef
    : textOrIdentifier
    ;

tableName
    : qualifiedIdentifier
    | dotIdentifier
    ;

filterTableRef
    : schemaRef dotIdentifier
    ;

tableRefWithWildcard
    : identifier (DOT_SYMBOL MULT_OPERATOR | dotIdentifier (DOT_SYMBOL MULT_OPERATOR)?)?
    ;

tableRef
    : qualifiedIdentifier
    | dotIdentifier
    ;

tableRefList
    : tableRef (COMMA_SYMBOL tableRef)*
    ;

tableAliasRefList
    : tableRefWithWildcard (COMMA_SYMBOL tableRefWithWildcard)*
    ;

parameterName
    : identifier
    ;

labelIdentifier
    : pureIdentifier
    | labelKeyword
    ;

labelRef
    : labelIdentifier
    ;

roleIdentifier
    : pureIdentifier
    | roleKeyword
    ;

pluginRef
    : identifier
    ;

componentRef
    : textOrIdentifier
    ;

resourceGroupRef
    : identifier
    ;

windowName
    : identifier
    ;

pureIdentifier
    : (IDENTIFIER | BACK_TICK_QUOTED_ID)
    | {this.isPureIdentifier()}? DOUBLE_QUOTED_TEXT
    ;

identifier
    : pureIdentifier
    | identifierKeyword
    ;

identifierList
    : identifier (COMMA_SYMBOL identifier)*
    ;

identifierListWithParentheses
    : OPEN_PAR_SYMBOL identifierList CLOSE_PAR_SYMBOL
    ;

qualifiedIdentifier
    : identifier dotIdentifier?
    ;

simpleIdentifier
    : identifier (dotIdentifier dotIdentifier?)?
    ;

dotIdentifier
    : DOT_SYMBOL identifier
    ;
