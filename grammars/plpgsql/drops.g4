// DROP, TRUNCATE, COMMENT, SECURITY LABEL and FETCH.
parser grammar drops;

dropstmt
    : DROP object_type_any_name IF_P EXISTS any_name_list_ drop_behavior_?
    | DROP object_type_any_name any_name_list_ drop_behavior_?
    | DROP drop_type_name IF_P EXISTS name_list drop_behavior_?
    | DROP drop_type_name name_list drop_behavior_?
    | DROP object_type_name_on_any_name name ON any_name drop_behavior_?
    | DROP object_type_name_on_any_name IF_P EXISTS name ON any_name drop_behavior_?
    | DROP TYPE_P type_name_list drop_behavior_?
    | DROP TYPE_P IF_P EXISTS type_name_list drop_behavior_?
    | DROP DOMAIN_P type_name_list drop_behavior_?
    | DROP DOMAIN_P IF_P EXISTS type_name_list drop_behavior_?
    | DROP INDEX CONCURRENTLY any_name_list_ drop_behavior_?
    | DROP INDEX CONCURRENTLY IF_P EXISTS any_name_list_ drop_behavior_?
    ;

object_type_any_name
    : TABLE
    | SEQUENCE
    | VIEW
    | MATERIALIZED VIEW
    | INDEX
    | FOREIGN TABLE
    | COLLATION
    | CONVERSION_P
    | STATISTICS
    | TEXT_P SEARCH PARSER
    | TEXT_P SEARCH DICTIONARY
    | TEXT_P SEARCH TEMPLATE
    | TEXT_P SEARCH CONFIGURATION
    ;

object_type_name
    : drop_type_name
    | DATABASE
    | ROLE
    | SUBSCRIPTION
    | TABLESPACE
    ;

drop_type_name
    : ACCESS METHOD
    | EVENT TRIGGER
    | EXTENSION
    | FOREIGN DATA_P WRAPPER
    | procedural_? LANGUAGE
    | PUBLICATION
    | SCHEMA
    | SERVER
    ;

object_type_name_on_any_name
    : RULE
    | TRIGGER
    | POLICY
    ;

any_name_list_
    : any_name (COMMA any_name)*
    ;

any_name
    : colid attrs?
    ;

attrs
    : DOT attr_name (DOT attr_name)*
    ;

type_name_list
    : typename (COMMA typename)*
    ;

truncatestmt
    : TRUNCATE table_? relation_expr_list restart_seqs_? drop_behavior_?
    ;

restart_seqs_
    : CONTINUE_P IDENTITY_P
    | RESTART IDENTITY_P
    ;

commentstmt
    : COMMENT ON object_type_any_name any_name IS comment_text
    | COMMENT ON COLUMN any_name IS comment_text
    | COMMENT ON object_type_name name IS comment_text
    | COMMENT ON TYPE_P typename IS comment_text
    | COMMENT ON DOMAIN_P typename IS comment_text
    | COMMENT ON AGGREGATE aggregate_with_argtypes IS comment_text
    | COMMENT ON FUNCTION function_with_argtypes IS comment_text
    | COMMENT ON OPERATOR operator_with_argtypes IS comment_text
    | COMMENT ON CONSTRAINT name ON any_name IS comment_text
    | COMMENT ON CONSTRAINT name ON DOMAIN_P any_name IS comment_text
    | COMMENT ON object_type_name_on_any_name name ON any_name IS comment_text
    | COMMENT ON PROCEDURE function_with_argtypes IS comment_text
    | COMMENT ON ROUTINE function_with_argtypes IS comment_text
    | COMMENT ON TRANSFORM FOR typename LANGUAGE name IS comment_text
    | COMMENT ON OPERATOR CLASS any_name USING name IS comment_text
    | COMMENT ON OPERATOR FAMILY any_name USING name IS comment_text
    | COMMENT ON LARGE_P OBJECT_P numericonly IS comment_text
    | COMMENT ON CAST OPEN_PAREN typename AS typename CLOSE_PAREN IS comment_text
    ;

comment_text
    : sconst
    | NULL_P
    ;

seclabelstmt
    : SECURITY LABEL provider_? ON object_type_any_name any_name IS security_label
    | SECURITY LABEL provider_? ON COLUMN any_name IS security_label
    | SECURITY LABEL provider_? ON object_type_name name IS security_label
    | SECURITY LABEL provider_? ON TYPE_P typename IS security_label
    | SECURITY LABEL provider_? ON DOMAIN_P typename IS security_label
    | SECURITY LABEL provider_? ON AGGREGATE aggregate_with_argtypes IS security_label
    | SECURITY LABEL provider_? ON FUNCTION function_with_argtypes IS security_label
    | SECURITY LABEL provider_? ON LARGE_P OBJECT_P numericonly IS security_label
    | SECURITY LABEL provider_? ON PROCEDURE function_with_argtypes IS security_label
    | SECURITY LABEL provider_? ON ROUTINE function_with_argtypes IS security_label
    ;

provider_
    : FOR nonreservedword_or_sconst
    ;

security_label
    : sconst
    | NULL_P
    ;

fetchstmt
    : FETCH fetch_args
    | MOVE fetch_args
    ;

// The words for a direction can also be cursors: `FETCH NEXT` reads from the cursor called next.
fetch_args
    : cursor_name
    | from_in cursor_name
    | NEXT from_in_? cursor_name
    | PRIOR from_in_? cursor_name
    | FIRST_P from_in_? cursor_name
    | LAST_P from_in_? cursor_name
    | ABSOLUTE_P signediconst from_in_? cursor_name
    | RELATIVE_P signediconst from_in_? cursor_name
    | signediconst from_in_? cursor_name
    | ALL from_in_? cursor_name
    | FORWARD from_in_? cursor_name
    | FORWARD signediconst from_in_? cursor_name
    | FORWARD ALL from_in_? cursor_name
    | BACKWARD from_in_? cursor_name
    | BACKWARD signediconst from_in_? cursor_name
    | BACKWARD ALL from_in_? cursor_name
    ;

from_in
    : FROM
    | IN_P
    ;

from_in_
    : from_in
    ;
