// Statistics, tables created from queries, sequences, languages and tablespaces.
parser grammar sequences;

createstatsstmt
    : CREATE STATISTICS (IF_P NOT EXISTS)? any_name name_list_? ON expr_list FROM from_list
    ;

alterstatsstmt
    : ALTER STATISTICS (IF_P EXISTS)? any_name SET STATISTICS signediconst
    ;

createasstmt
    : CREATE opttemp? TABLE (IF_P NOT EXISTS)? create_as_target AS selectstmt with_data_?
    ;

create_as_target
    : qualified_name column_list_? table_access_method_clause? optwith? oncommitoption? opttablespace?
    ;

with_data_
    : WITH (DATA_P | NO DATA_P)
    ;

creatematviewstmt
    : CREATE optnolog? MATERIALIZED VIEW (IF_P NOT EXISTS)? create_mv_target AS selectstmt with_data_?
    ;

create_mv_target
    : qualified_name column_list_? table_access_method_clause? reloptions_? opttablespace?
    ;

optnolog
    : UNLOGGED
    ;

refreshmatviewstmt
    : REFRESH MATERIALIZED VIEW concurrently_? qualified_name with_data_?
    ;

createseqstmt
    : CREATE opttemp? SEQUENCE (IF_P NOT EXISTS)? qualified_name optseqoptlist?
    ;

alterseqstmt
    : ALTER SEQUENCE (IF_P EXISTS)? qualified_name seqoptlist
    ;

optseqoptlist
    : seqoptlist
    ;

optparenthesizedseqoptlist
    : OPEN_PAREN seqoptlist CLOSE_PAREN
    ;

seqoptlist
    : seqoptelem+
    ;

seqoptelem
    : AS simpletypename
    | CACHE numericonly
    | CYCLE
    | INCREMENT by_? numericonly
    | MAXVALUE numericonly
    | MINVALUE numericonly
    | NO (CYCLE | MAXVALUE | MINVALUE)
    | OWNED BY any_name
    | SEQUENCE NAME_P any_name
    | START with_? numericonly
    | RESTART with_? numericonly?
    ;

by_
    : BY
    ;

numericonly
    : fconst
    | PLUS fconst
    | MINUS fconst
    | signediconst
    ;

numericonly_list
    : numericonly (COMMA numericonly)*
    ;

createplangstmt
    : CREATE or_replace_? trusted_? procedural_? LANGUAGE name (HANDLER handler_name inline_handler_? validator_?)?
    ;

trusted_
    : TRUSTED
    ;

handler_name
    : name attrs?
    ;

inline_handler_
    : INLINE_P handler_name
    ;

validator_clause
    : VALIDATOR handler_name
    | NO VALIDATOR
    ;

validator_
    : validator_clause
    ;

procedural_
    : PROCEDURAL
    ;

createtablespacestmt
    : CREATE TABLESPACE name opttablespaceowner? LOCATION sconst reloptions_?
    ;
