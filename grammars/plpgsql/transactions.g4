// Rewrite rules, notifications, transactions, views and databases.
parser grammar transactions;

dropsubscriptionstmt
    : DROP SUBSCRIPTION name drop_behavior_?
    | DROP SUBSCRIPTION IF_P EXISTS name drop_behavior_?
    ;

rulestmt
    : CREATE or_replace_? RULE name AS ON event TO qualified_name where_clause? DO instead_? ruleactionlist
    ;

// A single query in parentheses is a statement. With anything more, the parentheses contain a list.
ruleactionlist
    : NOTHING
    | ruleactionstmt
    | OPEN_PAREN ruleactionmulti CLOSE_PAREN
    ;

ruleactionmulti
    : ruleactionstmtOrEmpty? (SEMI ruleactionstmtOrEmpty?)*
    ;

ruleactionstmt
    : selectstmt
    | insertstmt
    | updatestmt
    | deletestmt
    | notifystmt
    ;

ruleactionstmtOrEmpty
    : ruleactionstmt
    ;

event
    : SELECT
    | DELETE_P
    | INSERT
    | UPDATE
    ;

instead_
    : ALSO
    | INSTEAD
    ;

notifystmt
    : NOTIFY colid notify_payload?
    ;

notify_payload
    : COMMA sconst
    ;

listenstmt
    : LISTEN colid
    ;

unlistenstmt
    : UNLISTEN colid
    | UNLISTEN STAR
    ;

transactionstmt
    : ABORT_P transaction_? transaction_chain_?
    | BEGIN_P transaction_? transaction_mode_list_or_empty?
    | START TRANSACTION transaction_mode_list_or_empty?
    | COMMIT transaction_? transaction_chain_?
    | END_P transaction_? transaction_chain_?
    | ROLLBACK transaction_? transaction_chain_?
    | SAVEPOINT colid
    | RELEASE SAVEPOINT colid
    | RELEASE colid
    | ROLLBACK transaction_? TO SAVEPOINT colid
    | ROLLBACK transaction_? TO colid
    | PREPARE TRANSACTION sconst
    | COMMIT PREPARED sconst
    | ROLLBACK PREPARED sconst
    ;

transaction_
    : TRANSACTION
    | WORK
    ;

transaction_mode_item
    : ISOLATION LEVEL iso_level
    | READ ONLY
    | READ WRITE
    | DEFERRABLE
    | NOT DEFERRABLE
    ;

transaction_mode_list
    : transaction_mode_item (COMMA? transaction_mode_item)*
    ;

transaction_mode_list_or_empty
    : transaction_mode_list
    ;

transaction_chain_
    : AND NO? CHAIN
    ;

viewstmt
    : CREATE (OR REPLACE)? opttemp? (
        VIEW qualified_name column_list_? reloptions_?
        | RECURSIVE VIEW qualified_name OPEN_PAREN columnlist CLOSE_PAREN reloptions_?
    ) AS selectstmt check_option_?
    ;

check_option_
    : WITH (CASCADED | LOCAL)? CHECK OPTION
    ;

loadstmt
    : LOAD file_name
    ;

createdbstmt
    : CREATE DATABASE name with_? createdb_opt_list?
    ;

createdb_opt_list
    : createdb_opt_items
    ;

createdb_opt_items
    : createdb_opt_item+
    ;

createdb_opt_item
    : createdb_opt_name equal_? (signediconst | boolean_or_string_ | DEFAULT)
    ;

createdb_opt_name
    : identifier
    | CONNECTION LIMIT
    | ENCODING
    | LOCATION
    | OWNER
    | TABLESPACE
    | TEMPLATE
    ;

equal_
    : EQUAL
    ;

alterdatabasestmt
    : ALTER DATABASE name (WITH createdb_opt_list? | createdb_opt_list? | SET TABLESPACE name)
    ;

alterdatabasesetstmt
    : ALTER DATABASE name setresetclause
    ;

dropdbstmt
    : DROP DATABASE (IF_P EXISTS)? name (with_? OPEN_PAREN drop_option_list CLOSE_PAREN)?
    ;

drop_option_list
    : drop_option (COMMA drop_option)*
    ;

drop_option
    : FORCE
    ;

altercollationstmt
    : ALTER COLLATION any_name REFRESH VERSION_P
    ;

altersystemstmt
    : ALTER SYSTEM_P (RESET | SET) generic_set
    ;
