// DROP of views, tablespaces and other objects, comments and synonyms.
parser grammar dropsAndSynonyms;

drop_tablespace
    : DROP TABLESPACE ts=id_expression (IF EXISTS)? ((DROP | KEEP) QUOTA?)? including_contents_clause?
    ;

drop_tablespace_set
    : DROP TABLESPACE SET tss=id_expression including_contents_clause?
    ;

including_contents_clause
    : INCLUDING CONTENTS ((AND | KEEP) DATAFILES)? (CASCADE CONSTRAINTS)?
    ;

drop_view
    : DROP VIEW tableview_name (IF EXISTS)? (CASCADE CONSTRAINT)?
    ;

comment_on_column
    : COMMENT ON COLUMN column_name IS quoted_string
    ;

enable_or_disable
    : ENABLE
    | DISABLE
    ;

allow_or_disallow
    : ALLOW
    | DISALLOW
    ;

alter_synonym
    : ALTER PUBLIC? SYNONYM (schema_name PERIOD)? synonym_name (EDITIONABLE | NONEDITIONABLE | COMPILE)
    ;

create_synonym
    : CREATE (OR REPLACE)? PUBLIC SYNONYM synonym_name FOR (schema_name PERIOD)? schema_object_name (AT_SIGN link_name)?
    | CREATE (OR REPLACE)? SYNONYM (schema_name PERIOD)? synonym_name FOR (schema_name PERIOD)? schema_object_name
        (AT_SIGN (schema_name PERIOD)? link_name)?
    ;

drop_synonym
    : DROP PUBLIC? SYNONYM (schema_name PERIOD)? synonym_name FORCE?
    ;

create_spfile
    : CREATE SPFILE (EQUALS_OP spfile_name)? FROM (PFILE (EQUALS_OP pfile_name)? (AS COPY)? | MEMORY)
    ;

spfile_name
    : CHAR_STRING
    ;

pfile_name
    : CHAR_STRING
    ;

comment_on_table
    : COMMENT ON TABLE tableview_name IS quoted_string
    ;

comment_on_materialized
    : COMMENT ON MATERIALIZED VIEW tableview_name IS quoted_string
    ;

alter_analytic_view
    : ALTER ANALYTIC VIEW (schema_name PERIOD)? av=id_expression
        (RENAME TO id_expression | COMPILE | alter_add_cache_clause | alter_drop_cache_clause)
    ;

alter_add_cache_clause
    : ADD CACHE MEASURE GROUP (ALL | LEFT_PAREN (ALL | measure_list) RIGHT_PAREN)
        (LEVELS LEFT_PAREN levels_item (COMMA levels_item)* RIGHT_PAREN)?
    ;

levels_item
    : ((d=id_expression PERIOD)? h=id_expression PERIOD)? l=id_expression
    ;

measure_list
    : id_expression (COMMA id_expression)*
    ;

alter_drop_cache_clause
    : DROP CACHE MEASURE GROUP (ALL | LEFT_PAREN (ALL | measure_list) RIGHT_PAREN)
        (LEVELS LEFT_PAREN levels_item (COMMA levels_item)* RIGHT_PAREN)?
    ;

alter_attribute_dimension
    : ALTER ATTRIBUTE DIMENSION (schema_name PERIOD)? ad=id_expression (RENAME TO nad=id_expression | COMPILE)
    ;

alter_audit_policy
    : ALTER AUDIT POLICY p=id_expression ADD? (
        privilege_audit_clause? action_audit_clause? role_audit_clause?
        | (ONLY TOPLEVEL)?
    ) DROP? (
        privilege_audit_clause? action_audit_clause? role_audit_clause?
        | (ONLY TOPLEVEL)?
    ) (CONDITION (DROP | CHAR_STRING EVALUATE PER (INSTANCE | SESSION | STATEMENT)))?
    ;

alter_cluster
    : ALTER CLUSTER cluster_name (
        physical_attributes_clause
        | SIZE size_clause
        | allocate_extent_clause
        | deallocate_unused_clause
        | cache_or_nocache
    )+ parallel_clause?
    ;

drop_analytic_view
    : DROP ANALYTIC VIEW (schema_name PERIOD)? av=id_expression
    ;

drop_attribute_dimension
    : DROP ATTRIBUTE DIMENSION (schema_name PERIOD)? ad=id_expression
    ;

drop_audit_policy
    : DROP AUDIT POLICY p=id_expression
    ;

drop_flashback_archive
    : DROP FLASHBACK ARCHIVE fa=id_expression
    ;

drop_cluster
    : DROP CLUSTER cluster_name (INCLUDING TABLES (CASCADE CONSTRAINTS)?)?
    ;

drop_context
    : DROP CONTEXT ns=id_expression
    ;

drop_directory
    : DROP DIRECTORY dn=id_expression
    ;

drop_diskgroup
    : DROP DISKGROUP dgn=id_expression ((FORCE? INCLUDING | EXCLUDING) CONTENTS)?
    ;

drop_edition
    : DROP EDITION e=id_expression CASCADE?
    ;

truncate_cluster
    : TRUNCATE CLUSTER cluster_name ((DROP | REUSE) STORAGE)?
    ;

cache_or_nocache
    : CACHE
    | NOCACHE
    ;
