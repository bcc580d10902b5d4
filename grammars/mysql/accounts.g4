// Accounts, privileges and roles.
parser grammar accounts;

accountManagementStatement
    : alterUserStatement
    | createUserStatement
    | dropUserStatement
    | grantStatement
    | renameUserStatement
    | revokeStatement
    | setRoleStatement
    ;

// A single account is a list of one.
alterUserStatement
    : ALTER_SYMBOL USER_SYMBOL ifExists? (
        ({this.isServerVersionLt80014()}? createUserList | {this.isServerVersionGe80014()}? alterUserList) createUserTail
        | userFunction (
            (identifiedByRandomPassword | identifiedByPassword) replacePassword? retainCurrentPassword?
            | DISCARD_SYMBOL OLD_SYMBOL PASSWORD_SYMBOL
            | userRegistration?
        )
        | user (DEFAULT_SYMBOL ROLE_SYMBOL (ALL_SYMBOL | NONE_SYMBOL | roleList) | userRegistration?)
    )
    ;

alterUserList
    : alterUser (COMMA_SYMBOL alterUser)*
    ;

alterUser
    : {this.isServerVersionLt80025()}? oldAlterUser
    | {this.isServerVersionGe80025()}? user (
        identifiedByPassword (REPLACE_SYMBOL textStringLiteral retainCurrentPassword? | retainCurrentPassword?)
        | identifiedByRandomPassword (retainCurrentPassword? | REPLACE_SYMBOL textStringLiteral retainCurrentPassword?)
        | identifiedWithPlugin
        | identifiedWithPluginAsAuth retainCurrentPassword?
        | identifiedWithPluginByPassword (REPLACE_SYMBOL textStringLiteral retainCurrentPassword? | retainCurrentPassword?)
        | identifiedWithPluginByRandomPassword retainCurrentPassword?
        | discardOldPassword?
        | ADD_SYMBOL factor identification (ADD_SYMBOL factor identification)?
        | MODIFY_SYMBOL factor identification (MODIFY_SYMBOL factor identification)?
        | DROP_SYMBOL factor (DROP_SYMBOL factor)?
    )
    ;

oldAlterUser
    : user IDENTIFIED_SYMBOL BY_SYMBOL (
        textString REPLACE_SYMBOL textString retainCurrentPassword?
        | textString retainCurrentPassword?
        | RANDOM_SYMBOL PASSWORD_SYMBOL (REPLACE_SYMBOL textString)? retainCurrentPassword?
    )
    | user IDENTIFIED_SYMBOL WITH_SYMBOL textOrIdentifier (
        BY_SYMBOL textString REPLACE_SYMBOL textString retainCurrentPassword?
        | AS_SYMBOL textStringHash retainCurrentPassword?
        | BY_SYMBOL textString retainCurrentPassword?
        | BY_SYMBOL RANDOM_SYMBOL PASSWORD_SYMBOL retainCurrentPassword?
    )?
    | user discardOldPassword?
    ;

userFunction
    : USER_SYMBOL parentheses
    ;

createUserStatement
    : CREATE_SYMBOL USER_SYMBOL ifNotExists? createUserList defaultRoleClause? createUserTail
    ;

createUserTail
    : requireClause? connectOptions? accountLockPasswordExpireOptions* ({this.isServerVersionGe80024()}? userAttributes)?
    ;

userAttributes
    : ATTRIBUTE_SYMBOL textStringLiteral
    | COMMENT_SYMBOL textStringLiteral
    ;

defaultRoleClause
    : DEFAULT_SYMBOL ROLE_SYMBOL roleList
    ;

requireClause
    : REQUIRE_SYMBOL (requireList | option=(NONE_SYMBOL | SSL_SYMBOL | X509_SYMBOL))
    ;

connectOptions
    : WITH_SYMBOL (
        MAX_QUERIES_PER_HOUR_SYMBOL ulong_number
        | MAX_UPDATES_PER_HOUR_SYMBOL ulong_number
        | MAX_CONNECTIONS_PER_HOUR_SYMBOL ulong_number
        | MAX_USER_CONNECTIONS_SYMBOL ulong_number
    )+
    ;

accountLockPasswordExpireOptions
    : ACCOUNT_SYMBOL (LOCK_SYMBOL | UNLOCK_SYMBOL)
    | PASSWORD_SYMBOL (
        EXPIRE_SYMBOL (INTERVAL_SYMBOL real_ulong_number DAY_SYMBOL | NEVER_SYMBOL | DEFAULT_SYMBOL)?
        | HISTORY_SYMBOL (real_ulong_number | DEFAULT_SYMBOL)
        | REUSE_SYMBOL INTERVAL_SYMBOL (real_ulong_number DAY_SYMBOL | DEFAULT_SYMBOL)
        | {this.isServerVersionGe80014()}? REQUIRE_SYMBOL CURRENT_SYMBOL (DEFAULT_SYMBOL | OPTIONAL_SYMBOL)?
    )
    | FAILED_LOGIN_ATTEMPTS_SYMBOL real_ulong_number
    | PASSWORD_LOCK_TIME_SYMBOL (real_ulong_number | UNBOUNDED_SYMBOL)
    ;

userAttribute
    :
    | ATTRIBUTE_SYMBOL textStringLiteral
    | COMMENT_SYMBOL textStringLiteral
    ;

dropUserStatement
    : DROP_SYMBOL USER_SYMBOL ifExists? userList
    ;

grantStatement
    : GRANT_SYMBOL (
        roleOrPrivilegesList TO_SYMBOL userList (WITH_SYMBOL ADMIN_SYMBOL OPTION_SYMBOL)?
        | (roleOrPrivilegesList | ALL_SYMBOL PRIVILEGES_SYMBOL?) ON_SYMBOL aclType? grantIdentifier TO_SYMBOL grantTargetList
            versionedRequireClause? grantOptions? grantAs?
        | PROXY_SYMBOL ON_SYMBOL user TO_SYMBOL grantTargetList (WITH_SYMBOL GRANT_SYMBOL OPTION_SYMBOL)?
    )
    ;

// Old servers create missing accounts.
grantTargetList
    : {this.isServerVersionLt80011()}? createUserList
    | {this.isServerVersionGe80011()}? userList
    ;

grantOptions
    : WITH_SYMBOL grantOption
    ;

exceptRoleList
    : EXCEPT_SYMBOL roleList
    ;

withRoles
    : WITH_SYMBOL ROLE_SYMBOL (roleList | ALL_SYMBOL exceptRoleList? | NONE_SYMBOL | DEFAULT_SYMBOL)
    ;

grantAs
    : AS_SYMBOL USER_SYMBOL withRoles?
    ;

versionedRequireClause
    : {this.isServerVersionLt80011()}? requireClause
    ;

renameUserStatement
    : RENAME_SYMBOL USER_SYMBOL user TO_SYMBOL user (COMMA_SYMBOL user TO_SYMBOL user)*
    ;

revokeStatement
    : REVOKE_SYMBOL ({this.isServerVersionGe80031()}? ifExists)? (
        roleOrPrivilegesList FROM_SYMBOL userList
        | roleOrPrivilegesList ON_SYMBOL aclType? grantIdentifier FROM_SYMBOL userList
        | ALL_SYMBOL PRIVILEGES_SYMBOL? (
            ON_SYMBOL aclType? grantIdentifier
            | COMMA_SYMBOL GRANT_SYMBOL OPTION_SYMBOL
        ) FROM_SYMBOL userList
        | PROXY_SYMBOL ON_SYMBOL user FROM_SYMBOL userList
    ) ({this.isServerVersionGe80031()}? ignoreUnknownUser)?
    ;

aclType
    : FUNCTION_SYMBOL
    | PROCEDURE_SYMBOL
    | TABLE_SYMBOL
    ;

roleOrPrivilegesList
    : roleOrPrivilege (COMMA_SYMBOL roleOrPrivilege)*
    ;

// Many privileges, such as BACKUP_ADMIN, aren't keywords. They look like roles.
roleOrPrivilege
    : (
        roleIdentifierOrText columnInternalRefList?
        | roleIdentifierOrText (AT_TEXT_SUFFIX | AT_SIGN_SYMBOL textOrIdentifier)
    )
    | (INSERT_SYMBOL | REFERENCES_SYMBOL | SELECT_SYMBOL | UPDATE_SYMBOL) columnInternalRefList?
    | (DELETE_SYMBOL | DROP_SYMBOL | EVENT_SYMBOL | EXECUTE_SYMBOL | FILE_SYMBOL | INDEX_SYMBOL | PROCESS_SYMBOL
       | PROXY_SYMBOL | RELOAD_SYMBOL | SHUTDOWN_SYMBOL | SUPER_SYMBOL | TRIGGER_SYMBOL | USAGE_SYMBOL)
    | GRANT_SYMBOL OPTION_SYMBOL
    | SHOW_SYMBOL DATABASES_SYMBOL
    | CREATE_SYMBOL (
        TEMPORARY_SYMBOL object=TABLES_SYMBOL
        | object=(ROUTINE_SYMBOL | TABLESPACE_SYMBOL | USER_SYMBOL | VIEW_SYMBOL)
    )?
    | LOCK_SYMBOL TABLES_SYMBOL
    | REPLICATION_SYMBOL (CLIENT_SYMBOL | replica)
    | SHOW_SYMBOL VIEW_SYMBOL
    | ALTER_SYMBOL ROUTINE_SYMBOL?
    | (CREATE_SYMBOL | DROP_SYMBOL) ROLE_SYMBOL
    ;

grantIdentifier
    : MULT_OPERATOR (DOT_SYMBOL MULT_OPERATOR)?
    | schemaRef (DOT_SYMBOL MULT_OPERATOR)?
    | tableRef
    | {this.isServerVersionGe80017()}? schemaRef DOT_SYMBOL tableRef
    ;

requireList
    : requireListElement (AND_SYMBOL? requireListElement)*
    ;

requireListElement
    : element=CIPHER_SYMBOL textString
    | element=ISSUER_SYMBOL textString
    | element=SUBJECT_SYMBOL textString
    ;

grantOption
    : option=GRANT_SYMBOL OPTION_SYMBOL
    | {this.isServerVersionLt80011()}? (
        option=MAX_QUERIES_PER_HOUR_SYMBOL ulong_number
        | option=MAX_UPDATES_PER_HOUR_SYMBOL ulong_number
        | option=MAX_CONNECTIONS_PER_HOUR_SYMBOL ulong_number
        | option=MAX_USER_CONNECTIONS_SYMBOL ulong_number
    )
    ;

setRoleStatement
    : SET_SYMBOL ROLE_SYMBOL roleList
    | SET_SYMBOL ROLE_SYMBOL (DEFAULT_SYMBOL | NONE_SYMBOL)
    | SET_SYMBOL DEFAULT_SYMBOL ROLE_SYMBOL (roleList | NONE_SYMBOL | ALL_SYMBOL) TO_SYMBOL roleList
    | SET_SYMBOL ROLE_SYMBOL ALL_SYMBOL (EXCEPT_SYMBOL roleList)?
    ;

roleList
    : role (COMMA_SYMBOL role)*
    ;

role
    : roleIdentifierOrText userVariable?
    ;
