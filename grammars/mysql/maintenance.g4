// Table maintenance, plugins, components and SET.
parser grammar maintenance;

tableAdministrationStatement
    : type_=ANALYZE_SYMBOL noWriteToBinLog? TABLE_SYMBOL tableRefList histogram?
    | type_=CHECK_SYMBOL TABLE_SYMBOL tableRefList checkOption*
    | type_=CHECKSUM_SYMBOL TABLE_SYMBOL tableRefList (QUICK_SYMBOL | EXTENDED_SYMBOL)?
    | type_=OPTIMIZE_SYMBOL noWriteToBinLog? TABLE_SYMBOL tableRefList
    | type_=REPAIR_SYMBOL noWriteToBinLog? TABLE_SYMBOL tableRefList repairType*
    ;

histogramAutoUpdate
    : {this.isServerVersionGe80200()}? (AUTO_SYMBOL | MANUAL_SYMBOL) UPDATE_SYMBOL
    ;

histogramUpdateParam
    : histogramNumBuckets? histogramAutoUpdate?
    | {this.isServerVersionGe80031()}? USING_SYMBOL DATA_SYMBOL textStringLiteral
    ;

histogramNumBuckets
    : {this.isServerVersionGe80200()}? WITH_SYMBOL INT_NUMBER BUCKETS_SYMBOL
    ;

histogram
    : UPDATE_SYMBOL HISTOGRAM_SYMBOL ON_SYMBOL identifierList histogramUpdateParam
    | DROP_SYMBOL HISTOGRAM_SYMBOL ON_SYMBOL identifierList
    ;

checkOption
    : FOR_SYMBOL UPGRADE_SYMBOL
    | (CHANGED_SYMBOL | EXTENDED_SYMBOL | FAST_SYMBOL | MEDIUM_SYMBOL | QUICK_SYMBOL)
    ;

repairType
    : (EXTENDED_SYMBOL | QUICK_SYMBOL | USE_FRM_SYMBOL)
    ;

uninstallStatement
    : UNINSTALL_SYMBOL (PLUGIN_SYMBOL pluginRef | COMPONENT_SYMBOL componentRef (COMMA_SYMBOL componentRef)*)
    ;

installStatement
    : INSTALL_SYMBOL (
        PLUGIN_SYMBOL identifier SONAME_SYMBOL textStringLiteral
        | COMPONENT_SYMBOL textStringLiteralList installSetValueList?
    )
    ;

installOptionType
    : (GLOBAL_SYMBOL | PERSIST_SYMBOL)
    ;

installSetRvalue
    : expr
    | ON_SYMBOL
    ;

installSetValue
    : installOptionType lvalueVariable equal installSetRvalue
    ;

installSetValueList
    : {this.isServerVersionGe80032()}? SET_SYMBOL installSetValue (COMMA_SYMBOL installSetValue)*
    ;

setStatement
    : SET_SYMBOL startOptionValueList
    ;

// PASSWORD can be the name of a variable, so `SET PASSWORD = 'new'` alone is an ordinary assignment.
startOptionValueList
    : optionValueNoOptionType optionValueListContinued
    | TRANSACTION_SYMBOL transactionCharacteristics
    | optionType startOptionValueListFollowingOptionType
    | PASSWORD_SYMBOL (FOR_SYMBOL user)? equal (
        textString replacePassword? retainCurrentPassword?
        | {this.isServerVersionLt80014()}? PASSWORD_SYMBOL OPEN_PAR_SYMBOL textString CLOSE_PAR_SYMBOL
    )
    | {this.isServerVersionGe80018()}? PASSWORD_SYMBOL (FOR_SYMBOL user)? TO_SYMBOL RANDOM_SYMBOL
        replacePassword? retainCurrentPassword?
    ;

transactionCharacteristics
    : transactionAccessMode isolationLevel?
    | isolationLevel (COMMA_SYMBOL transactionAccessMode)?
    ;

transactionAccessMode
    : READ_SYMBOL (ONLY_SYMBOL | WRITE_SYMBOL)
    ;

isolationLevel
    : ISOLATION_SYMBOL LEVEL_SYMBOL (
        REPEATABLE_SYMBOL READ_SYMBOL
        | READ_SYMBOL (COMMITTED_SYMBOL | UNCOMMITTED_SYMBOL)
        | SERIALIZABLE_SYMBOL
    )
    ;

optionValueListContinued
    : (COMMA_SYMBOL optionValue)*
    ;

optionValueNoOptionType
    : lvalueVariable equal setExprOrDefault
    | charsetClause
    | userVariable equal expr
    | AT_AT_SIGN_SYMBOL setVarIdentType? lvalueVariable equal setExprOrDefault
    | NAMES_SYMBOL (equal expr | charsetName collate? | {this.isServerVersionGe80011()}? DEFAULT_SYMBOL)
    ;

optionValue
    : optionType lvalueVariable equal setExprOrDefault
    | optionValueNoOptionType
    ;

setSystemVariable
    : AT_AT_SIGN_SYMBOL setVarIdentType? lvalueVariable
    ;

startOptionValueListFollowingOptionType
    : optionValueFollowingOptionType optionValueListContinued
    | TRANSACTION_SYMBOL transactionCharacteristics
    ;

optionValueFollowingOptionType
    : lvalueVariable equal setExprOrDefault
    ;

setExprOrDefault
    : expr
    | (DEFAULT_SYMBOL | ON_SYMBOL | ALL_SYMBOL | BINARY_SYMBOL | ROW_SYMBOL | SYSTEM_SYMBOL)
    ;
