// Dimensions, directories, libraries, Java sources and views.
parser grammar views;

create_dimension
    : CREATE DIMENSION identifier level_clause+ (hierarchy_clause | attribute_clause | extended_attribute_clause)+
    ;

create_directory
    : CREATE (OR REPLACE)? DIRECTORY directory_name (SHARING EQUALS_OP (METADATA | NONE))? AS directory_path
    ;

directory_name
    : regular_id
    ;

directory_path
    : CHAR_STRING
    ;

create_inmemory_join_group
    : CREATE INMEMORY JOIN GROUP (schema_name PERIOD)? jg=id_expression
        LEFT_PAREN (schema_name PERIOD)? t=id_expression LEFT_PAREN c=id_expression RIGHT_PAREN
        COMMA (schema_name PERIOD)? t=id_expression LEFT_PAREN c=id_expression RIGHT_PAREN
        (COMMA (schema_name PERIOD)? t=id_expression LEFT_PAREN c=id_expression RIGHT_PAREN)* RIGHT_PAREN
    ;

drop_hierarchy
    : DROP HIERARCHY (schema_name PERIOD)? hn=id_expression
    ;

alter_library
    : ALTER LIBRARY library_name (
        COMPILE library_debug? compiler_parameters_clause* (REUSE SETTINGS)?
        | library_editionable
    )
    ;

drop_java
    : DROP JAVA (SOURCE | CLASS | RESOURCE) (schema_name PERIOD)? id_expression
    ;

drop_library
    : DROP LIBRARY library_name
    ;

// Java source contains semicolons too, so it ends at the first one after which the script continues as PL/SQL. The slash
// that ends a statement comes after a semicolon or a curly bracket; a comment has two slashes, and a division has an
// operand before it.
create_java
    : CREATE (OR REPLACE)? (AND (RESOLVE | COMPILE))? NOFORCE? JAVA (
        (SOURCE | RESOURCE) NAMED (schema_name PERIOD)? id_expression
        | CLASS (SCHEMA schema_name)?
    ) (SHARING EQUALS_OP (METADATA | NONE))? invoker_rights_clause?
        (RESOLVER LEFT_PAREN (LEFT_PAREN match_string COMMA? (schema_name | MINUS_SIGN) RIGHT_PAREN)+ RIGHT_PAREN)? (
        USING (
            BFILE LEFT_PAREN directory_name COMMA CHAR_STRING RIGHT_PAREN
            | (CLOB | BLOB | BFILE) subquery
            | CHAR_STRING
        )
        | AS (~SOLIDUS | (SOLIDUS | ~(SOLIDUS | SEMICOLON | RIGHT_CURLY_PAREN)) SOLIDUS)+?
    )
    ;

create_library
    : CREATE (OR REPLACE)? (EDITIONABLE | NONEDITIONABLE)? LIBRARY plsql_library_source
    ;

plsql_library_source
    : library_name (IS | AS) quoted_string (IN directory_name)? (AGENT quoted_string)? (CREDENTIAL credential_name)?
    ;

credential_name
    : (id_expression PERIOD)? id_expression
    ;

library_editionable
    : {this.isVersion12()}? (EDITIONABLE | NONEDITIONABLE)
    ;

library_debug
    : {this.isVersion12()}? DEBUG
    ;

compiler_parameters_clause
    : parameter_name EQUALS_OP parameter_value
    ;

parameter_value
    : regular_id
    | CHAR_STRING
    ;

library_name
    : (regular_id PERIOD)? regular_id
    ;

alter_dimension
    : ALTER DIMENSION identifier (
        (ADD (level_clause | hierarchy_clause | attribute_clause | extended_attribute_clause))+
        | (
            DROP (
                LEVEL identifier (RESTRICT | CASCADE)?
                | HIERARCHY identifier
                | ATTRIBUTE identifier (LEVEL identifier (COLUMN column_name (COMMA COLUMN column_name)*)?)?
            )
        )+
        | COMPILE
    )
    ;

level_clause
    : LEVEL identifier IS (column_name | paren_column_list) (SKIP_ WHEN NULL_)?
    ;

hierarchy_clause
    : HIERARCHY identifier LEFT_PAREN identifier (CHILD OF identifier)+ dimension_join_clause? RIGHT_PAREN
    ;

dimension_join_clause
    : (JOIN KEY column_one_or_more_sub_clause REFERENCES identifier)+
    ;

attribute_clause
    : (ATTRIBUTE identifier DETERMINES column_one_or_more_sub_clause)+
    ;

extended_attribute_clause
    : ATTRIBUTE identifier (LEVEL identifier DETERMINES column_one_or_more_sub_clause)+
    ;

column_one_or_more_sub_clause
    : column_name
    | paren_column_list
    ;

alter_view
    : ALTER VIEW tableview_name (
        ADD out_of_line_constraint
        | MODIFY CONSTRAINT constraint_name (RELY | NORELY)
        | DROP (
            CONSTRAINT constraint_name
            | PRIMARY KEY
            | UNIQUE LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
        )
        | COMPILE
        | READ (ONLY | WRITE)
        | alter_view_editionable?
    )
    ;

alter_view_editionable
    : {this.isVersion12()}? (EDITIONABLE | NONEDITIONABLE)
    ;

create_view
    : CREATE (OR REPLACE)? (NO? FORCE)? editioning_clause? VIEW (schema_name PERIOD)? v=id_expression (IF NOT EXISTS)?
        (SHARING EQUALS_OP (METADATA | EXTENDED? DATA | NONE))? view_options? (DEFAULT COLLATION cn=id_expression)?
        (BEQUEATH (CURRENT_USER | DEFINER))? AS select_only_statement subquery_restriction_clause?
        (CONTAINER_MAP | CONTAINERS_DEFAULT)?
    ;

editioning_clause
    : EDITIONING
    | EDITIONABLE EDITIONING?
    | NONEDITIONABLE
    ;

// XMLTYPE is an ordinary type name, so most views of that type are object views.
view_options
    : view_alias_constraint
    | object_view_clause
    | xmltype_view_clause
    ;

// CONSTRAINT, PRIMARY and FOREIGN can also be names of columns, so constraints are tried first.
view_alias_constraint
    : LEFT_PAREN (COMMA? (out_of_line_constraint | table_alias inline_constraint*))+ RIGHT_PAREN
    ;

object_view_clause
    : OF (schema_name PERIOD)? tn=id_expression (
        WITH OBJECT (IDENTIFIER | ID) (DEFAULT | LEFT_PAREN REGULAR_ID (COMMA REGULAR_ID)* RIGHT_PAREN)
        | UNDER (schema_name PERIOD)? sv=id_expression
    ) (LEFT_PAREN (COMMA? (out_of_line_constraint | REGULAR_ID inline_constraint))+ RIGHT_PAREN)*
    ;

inline_constraint
    : (CONSTRAINT constraint_name)? (NOT? NULL_ | UNIQUE | PRIMARY KEY | references_clause | check_constraint)
        constraint_state?
    ;

inline_ref_constraint
    : SCOPE IS tableview_name
    | WITH ROWID
    | (CONSTRAINT constraint_name)? references_clause constraint_state?
    ;

// FOREIGN KEY gets here only if the commas between its columns are missing.
out_of_line_ref_constraint
    : SCOPE FOR LEFT_PAREN ref_col_or_attr=regular_id RIGHT_PAREN IS tableview_name
    | REF LEFT_PAREN ref_col_or_attr=regular_id RIGHT_PAREN WITH ROWID
    | (CONSTRAINT constraint_name)? FOREIGN KEY LEFT_PAREN (COMMA? ref_col_or_attr=regular_id)+ RIGHT_PAREN references_clause
        constraint_state?
    ;

out_of_line_constraint
    : ((CONSTRAINT | CONSTRAINTS) constraint_name)? (
        UNIQUE LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
        | PRIMARY KEY LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
        | foreign_key_clause
        | CHECK LEFT_PAREN condition RIGHT_PAREN
    ) constraint_state? parallel_clause?
    ;

constraint_state
    : (
        NOT? DEFERRABLE
        | INITIALLY (DEFERRED | IMMEDIATE)
        | (NORELY | RELY)
        | (DISABLE | ENABLE)
        | (NOVALIDATE | VALIDATE)
        | using_index_clause
    )+
    ;

xmltype_view_clause
    : OF XMLTYPE xml_schema_spec? WITH OBJECT (IDENTIFIER | ID)
        (DEFAULT | LEFT_PAREN expression (COMMA expression)* RIGHT_PAREN)
    ;

xml_schema_spec
    : (XMLSCHEMA xml_schema_url)? ELEMENT (element | xml_schema_url HASH_OP element)
        (STORE ALL VARRAYS AS (LOBS | TABLES))? (allow_or_disallow NONSCHEMA)? (allow_or_disallow ANYSCHEMA)?
    ;

xml_schema_url
    : DELIMITED_ID
    ;

element
    : id_expression
    ;
