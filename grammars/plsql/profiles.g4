// Profiles, outlines, restore points and roles.
parser grammar profiles;

create_profile
    : CREATE MANDATORY? PROFILE p=id_expression LIMIT (resource_parameters | password_parameters)+ container_clause?
    ;

resource_parameters
    : (
        COMPOSITE_LIMIT | CONNECT_TIME | CPU_PER_CALL | CPU_PER_SESSION | IDLE_TIME | LOGICAL_READS_PER_CALL
        | LOGICAL_READS_PER_SESSION | SESSIONS_PER_USER
    ) (UNSIGNED_INTEGER | UNLIMITED | DEFAULT)
    | PRIVATE_SGA (size_clause | UNLIMITED | DEFAULT)
    ;

// Times are in days, so an hour is 1/24.
password_parameters
    : (
        FAILED_LOGIN_ATTEMPTS | INACTIVE_ACCOUNT_TIME | PASSWORD_GRACE_TIME | PASSWORD_LIFE_TIME | PASSWORD_LOCK_TIME
        | PASSWORD_REUSE_MAX | PASSWORD_REUSE_TIME | PASSWORD_ROLLOVER_TIME
    ) (numeric ((ASTERISK | SOLIDUS) numeric)* | UNLIMITED | DEFAULT)
    | PASSWORD_VERIFY_FUNCTION (id_expression | NULL_ | DEFAULT)
    ;

create_lockdown_profile
    : CREATE LOCKDOWN PROFILE id_expression (static_base_profile | dynamic_base_profile)?
    ;

static_base_profile
    : FROM bp=id_expression
    ;

dynamic_base_profile
    : INCLUDING bp=id_expression
    ;

create_outline
    : CREATE (OR REPLACE)? (PUBLIC | PRIVATE)? OUTLINE o=id_expression? (FROM (PUBLIC | PRIVATE)? so=id_expression)?
        (FOR CATEGORY c=id_expression)? (ON statement)?
    ;

create_restore_point
    : CREATE CLEAN? RESTORE POINT rp=id_expression (FOR PLUGGABLE DATABASE pdb=id_expression)?
        (AS OF (SCN | TIMESTAMP) expression)? (PRESERVE | GUARANTEE FLASHBACK DATABASE)?
    ;

create_role
    : CREATE ROLE role_name role_identified_clause? container_clause?
    ;
