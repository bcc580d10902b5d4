// Domains, text search, conversions, CLUSTER, VACUUM and ANALYZE.
parser grammar maintenance;

createdomainstmt
    : CREATE DOMAIN_P any_name as_? typename colquallist
    ;

alterdomainstmt
    : ALTER DOMAIN_P any_name (
        alter_column_default
        | DROP NOT NULL_P
        | SET NOT NULL_P
        | ADD_P tableconstraint
        | DROP CONSTRAINT (IF_P EXISTS)? name drop_behavior_?
        | VALIDATE CONSTRAINT name
    )
    ;

as_
    : AS
    ;

altertsdictionarystmt
    : ALTER TEXT_P SEARCH DICTIONARY any_name definition
    ;

altertsconfigurationstmt
    : ALTER TEXT_P SEARCH CONFIGURATION any_name ADD_P MAPPING FOR name_list any_with any_name_list_
    | ALTER TEXT_P SEARCH CONFIGURATION any_name ALTER MAPPING FOR name_list any_with any_name_list_
    | ALTER TEXT_P SEARCH CONFIGURATION any_name ALTER MAPPING REPLACE any_name any_with any_name
    | ALTER TEXT_P SEARCH CONFIGURATION any_name ALTER MAPPING FOR name_list REPLACE any_name any_with any_name
    | ALTER TEXT_P SEARCH CONFIGURATION any_name DROP MAPPING FOR name_list
    | ALTER TEXT_P SEARCH CONFIGURATION any_name DROP MAPPING IF_P EXISTS FOR name_list
    ;

any_with
    : WITH
    ;

createconversionstmt
    : CREATE default_? CONVERSION_P any_name FOR sconst TO sconst FROM any_name
    ;

clusterstmt
    : CLUSTER verbose_? qualified_name cluster_index_specification?
    | CLUSTER verbose_?
    | CLUSTER verbose_? name ON qualified_name
    ;

cluster_index_specification
    : USING name
    ;

vacuumstmt
    : VACUUM full_? freeze_? verbose_? analyze_? vacuum_relation_list_?
    | VACUUM OPEN_PAREN vac_analyze_option_list CLOSE_PAREN vacuum_relation_list_?
    ;

analyzestmt
    : analyze_keyword verbose_? vacuum_relation_list_?
    | analyze_keyword OPEN_PAREN vac_analyze_option_list CLOSE_PAREN vacuum_relation_list_?
    ;

utility_option_list
    : utility_option_elem (COMMA utility_option_elem)*
    ;

vac_analyze_option_list
    : vac_analyze_option_elem (COMMA vac_analyze_option_elem)*
    ;

analyze_keyword
    : ANALYSE
    | ANALYZE
    ;

utility_option_elem
    : utility_option_name utility_option_arg?
    ;

utility_option_name
    : nonreservedword
    | analyze_keyword
    | FORMAT_LA
    ;

utility_option_arg
    : boolean_or_string_
    | numericonly
    ;

vac_analyze_option_elem
    : vac_analyze_option_name vac_analyze_option_arg?
    ;

vac_analyze_option_name
    : nonreservedword
    | analyze_keyword
    ;

vac_analyze_option_arg
    : boolean_or_string_
    | numericonly
    ;

analyze_
    : analyze_keyword
    ;

verbose_
    : VERBOSE
    ;

full_
    : FULL
    ;

freeze_
    : FREEZE
    ;

name_list_
    : OPEN_PAREN name_list CLOSE_PAREN
    ;

vacuum_relation
    : qualified_name name_list_?
    ;

vacuum_relation_list
    : vacuum_relation (COMMA vacuum_relation)*
    ;

vacuum_relation_list_
    : vacuum_relation_list
    ;
