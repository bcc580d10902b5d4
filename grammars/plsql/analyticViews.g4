// Sequences, ALTER SESSION, analytic views and attribute dimensions.
parser grammar analyticViews;

drop_sequence
    : DROP SEQUENCE sequence_name
    ;

alter_sequence
    : ALTER SEQUENCE sequence_name sequence_spec+
    ;

alter_session
    : ALTER SESSION (
        ADVISE (COMMIT | NOTHING | ROLLBACK)
        | CLOSE DATABASE LINK parameter_name
        | enable_or_disable COMMIT IN PROCEDURE
        | enable_or_disable GUARD
        | (enable_or_disable | FORCE) PARALLEL (DDL | DML | QUERY) (PARALLEL (literal | parameter_name))?
        | SET alter_session_set_clause
    )
    ;

alter_session_set_clause
    : (parameter_name EQUALS_OP parameter_value)+
    | EDITION EQUALS_OP en=id_expression
    | CONTAINER EQUALS_OP cn=id_expression (SERVICE EQUALS_OP sn=id_expression)?
    | ROW ARCHIVAL VISIBILITY EQUALS_OP (ACTIVE | ALL)
    | DEFAULT_COLLATION EQUALS_OP (c=id_expression | NONE)
    ;

create_sequence
    : CREATE SEQUENCE (IF NOT EXISTS)? sequence_name sequence_spec* (SHARING EQUALS_OP (METADATA | DATA | NONE))?
    ;

sequence_spec
    : INCREMENT BY UNSIGNED_INTEGER
    | sequence_start_clause
    | MAXVALUE UNSIGNED_INTEGER
    | NOMAXVALUE
    | MINVALUE UNSIGNED_INTEGER
    | NOMINVALUE
    | CYCLE
    | NOCYCLE
    | CACHE UNSIGNED_INTEGER
    | NOCACHE
    | ORDER
    | NOORDER
    | KEEP
    | NOKEEP
    | SCALE (EXTEND | NOEXTEND)?
    | NOSCALE
    | SHARD (EXTEND | NOEXTEND)?
    | NOSHARD
    | SESSION
    | GLOBAL
    ;

sequence_start_clause
    : START WITH UNSIGNED_INTEGER
    ;

create_analytic_view
    : CREATE (OR REPLACE)? (FORCE | NOFORCE)? ANALYTIC VIEW av=id_expression (SHARING EQUALS_OP (METADATA | NONE))?
        classification_clause* cav_using_clause? dim_by_clause? measures_clause? default_measure_clause?
        default_aggregate_clause? cache_clause? fact_columns_clause? qry_transform_clause?
    ;

// Clauses can follow one another, so the longer form is tried first: it keeps the items together with the caption before them.
classification_clause
    : (caption_clause description_clause? | description_clause)? classification_item+
    | caption_clause description_clause?
    | description_clause
    ;

caption_clause
    : CAPTION c=quoted_string
    ;

description_clause
    : DESCRIPTION d=quoted_string
    ;

classification_item
    : CLASSIFICATION cn=id_expression (VALUE cv=quoted_string)? (LANGUAGE language)?
    ;

language
    : id_expression
    | quoted_string
    ;

cav_using_clause
    : USING (schema_name PERIOD)? t=id_expression REMOTE? (AS? ta=id_expression)?
    ;

dim_by_clause
    : DIMENSION BY LEFT_PAREN dim_key (COMMA dim_key)* RIGHT_PAREN
    ;

dim_key
    : dim_ref classification_clause* KEY (
        LEFT_PAREN (a=id_expression PERIOD)? f=column_name (COMMA (a=id_expression PERIOD)? f=column_name)* RIGHT_PAREN
        | (a=id_expression PERIOD)? f=column_name
    ) REFERENCES DISTINCT? (LEFT_PAREN attribute_name COMMA attribute_name RIGHT_PAREN | attribute_name)
        HIERARCHIES LEFT_PAREN hier_ref (COMMA hier_ref)* RIGHT_PAREN
    ;

dim_ref
    : (schema_name PERIOD)? ad=id_expression (AS? da=id_expression)?
    ;

hier_ref
    : (schema_name PERIOD)? h=id_expression (AS? ha=id_expression)? DEFAULT?
    ;

measures_clause
    : MEASURES LEFT_PAREN av_measure (COMMA av_measure)* RIGHT_PAREN
    ;

av_measure
    : mn=id_expression (base_meas_clause | calc_meas_clause)?
    ;

base_meas_clause
    : FACT bm=id_expression meas_aggregate_clause?
    ;

meas_aggregate_clause
    : AGGREGATE BY aggregate_function_name
    ;

calc_meas_clause
    : AS LEFT_PAREN expression RIGHT_PAREN
    ;

default_measure_clause
    : DEFAULT MEASURE m=id_expression
    ;

default_aggregate_clause
    : DEFAULT AGGREGATE BY aggregate_function_name
    ;

cache_clause
    : CACHE cache_specification (COMMA cache_specification)*
    ;

cache_specification
    : MEASURE GROUP (
        ALL
        | LEFT_PAREN id_expression (COMMA id_expression)* RIGHT_PAREN levels_clause (COMMA levels_clause)*
    )
    ;

levels_clause
    : LEVELS LEFT_PAREN level_specification (COMMA level_specification)* RIGHT_PAREN level_group_type
    ;

level_specification
    : LEFT_PAREN ((d=id_expression PERIOD)? h=id_expression PERIOD)? l=id_expression RIGHT_PAREN
    ;

level_group_type
    : DYNAMIC
    | MATERIALIZED (USING (schema_name PERIOD)? t=id_expression)?
    ;

fact_columns_clause
    : FACT COLUMN f=column_name (AS? fa=id_expression (COMMA AS? fa=id_expression)*)?
    ;

qry_transform_clause
    : ENABLE QUERY TRANSFORM (RELY | NORELY)?
    ;

create_attribute_dimension
    : CREATE (OR REPLACE)? (FORCE | NOFORCE)? ATTRIBUTE DIMENSION (schema_name PERIOD)? ad=id_expression
        (SHARING EQUALS_OP (METADATA | NONE))? classification_clause* (DIMENSION TYPE (STANDARD | TIME))?
        ad_using_clause attributes_clause ad_level_clause+ all_clause?
    ;

ad_using_clause
    : USING source_clause (COMMA source_clause)* join_path_clause*
    ;

source_clause
    : (schema_name PERIOD)? ftov=id_expression REMOTE? (AS? a=id_expression)?
    ;

join_path_clause
    : JOIN PATH jpn=id_expression ON join_condition
    ;

join_condition
    : join_condition_item (AND join_condition_item)*
    ;

join_condition_item
    : (a=id_expression PERIOD)? column_name EQUALS_OP (b=id_expression PERIOD)? column_name
    ;

attributes_clause
    : ATTRIBUTES LEFT_PAREN ad_attributes_clause (COMMA ad_attributes_clause)* RIGHT_PAREN
    ;

ad_attributes_clause
    : (a=id_expression PERIOD)? column_name (AS? an=id_expression)? classification_clause*
    ;

ad_level_clause
    : LEVEL l=id_expression (NOT NULL_ | SKIP_ WHEN NULL_)? (
        LEVEL TYPE
            (STANDARD | YEARS | HALF_YEARS | QUARTERS | MONTHS | WEEKS | DAYS | HOURS | MINUTES | SECONDS)
    )? classification_clause* key_clause alternate_key_clause?
        (MEMBER NAME expression)? (MEMBER CAPTION expression)? (MEMBER DESCRIPTION expression)?
        (ORDER BY (MIN | MAX)? dim_order_clause (COMMA (MIN | MAX)? dim_order_clause)*)?
        (DETERMINES LEFT_PAREN id_expression (COMMA id_expression)* RIGHT_PAREN)?
    ;

key_clause
    : KEY (id_expression | LEFT_PAREN id_expression (COMMA id_expression)* RIGHT_PAREN)
    ;

alternate_key_clause
    : ALTERNATE key_clause
    ;

dim_order_clause
    : a=id_expression (ASC | DESC)? (NULLS (FIRST | LAST))?
    ;

all_clause
    : ALL MEMBER (
        NAME expression (MEMBER CAPTION expression)?
        | CAPTION expression (MEMBER DESCRIPTION expression)?
        | DESCRIPTION expression
    )
    ;
