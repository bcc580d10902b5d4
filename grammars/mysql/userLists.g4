// Lists of accounts and their authentication.
parser grammar userLists;

userList
    : user (COMMA_SYMBOL user)*
    ;

createUserList
    : createUser (COMMA_SYMBOL createUser)*
    ;

createUser
    : user (
        identification createUserWithMfa?
        | identifiedWithPlugin initialAuth?
        | createUserWithMfa
    )?
    ;

createUserWithMfa
    : AND_SYMBOL identification (AND_SYMBOL identification)?
    ;

identification
    : identifiedByPassword
    | identifiedByRandomPassword
    | identifiedWithPlugin
    | identifiedWithPluginAsAuth
    | identifiedWithPluginByPassword
    | identifiedWithPluginByRandomPassword
    ;

identifiedByPassword
    : IDENTIFIED_SYMBOL BY_SYMBOL textStringLiteral
    ;

identifiedByRandomPassword
    : IDENTIFIED_SYMBOL BY_SYMBOL RANDOM_SYMBOL PASSWORD_SYMBOL
    ;

identifiedWithPlugin
    : IDENTIFIED_SYMBOL WITH_SYMBOL textOrIdentifier
    ;

identifiedWithPluginAsAuth
    : IDENTIFIED_SYMBOL WITH_SYMBOL textOrIdentifier AS_SYMBOL textStringHash
    ;

identifiedWithPluginByPassword
    : IDENTIFIED_SYMBOL WITH_SYMBOL textOrIdentifier BY_SYMBOL textStringLiteral
    ;

identifiedWithPluginByRandomPassword
    : IDENTIFIED_SYMBOL WITH_SYMBOL textOrIdentifier BY_SYMBOL RANDOM_SYMBOL PASSWORD_SYMBOL
    ;

initialAuth
    : INITIAL_SYMBOL AUTHENTICATION_SYMBOL (identifiedByRandomPassword | identifiedWithPluginAsAuth | identifiedByPassword)
    ;

retainCurrentPassword
    : RETAIN_SYMBOL CURRENT_SYMBOL PASSWORD_SYMBOL
    ;

discardOldPassword
    : DISCARD_SYMBOL OLD_SYMBOL PASSWORD_SYMBOL
    ;

userRegistration
    : factor INITIATE_SYMBOL REGISTRATION_SYMBOL
    | factor UNREGISTER_SYMBOL
    | factor FINISH_SYMBOL REGISTRATION_SYMBOL SET_SYMBOL CHALLENGE_RESPONSE_SYMBOL AS_SYMBOL textStringHash
    ;

factor
    : numLiteral FACTOR_SYMBOL
    ;

replacePassword
    : REPLACE_SYMBOL textString
    ;

userIdentifierOrText
    : textOrIdentifier userVariable?
    ;

user
    : userIdentifierOrText
    | CURRENT_USER_SYMBOL parentheses?
    ;

likeClause
    : LIKE_SYMBOL textStringLiteral
    ;

likeOrWhere
    : likeClause
    | whereClause
    ;

onlineOption
    : ONLINE_SYMBOL
    | OFFLINE_SYMBOL
    ;

noWriteToBinLog
    : LOCAL_SYMBOL
    | NO_WRITE_TO_BINLOG_SYMBOL
    ;

usePartition
    : PARTITION_SYMBOL identifierListWithParentheses
    ;
