// CREATE TABLE, its columns, constraints and partitions.
parser grammar createTable;

createstmt
    : CREATE opttemp? TABLE (IF_P NOT EXISTS)? qualified_name (
        OPEN_PAREN opttableelementlist? CLOSE_PAREN optinherit? optpartitionspec? table_access_method_clause? optwith?
            oncommitoption? opttablespace?
        | OF any_name opttypedtableelementlist? optpartitionspec? table_access_method_clause? optwith? oncommitoption?
            opttablespace?
        | PARTITION OF qualified_name opttypedtableelementlist? partitionboundspec optpartitionspec?
            table_access_method_clause? optwith? oncommitoption? opttablespace?
    )
    ;

opttemp
    : TEMPORARY
    | TEMP
    | LOCAL (TEMP | TEMPORARY)
    | GLOBAL (TEMP | TEMPORARY)
    | UNLOGGED
    ;

opttableelementlist
    : tableelementlist
    ;

opttypedtableelementlist
    : OPEN_PAREN typedtableelementlist CLOSE_PAREN
    ;

tableelementlist
    : tableelement (COMMA tableelement)*
    ;

typedtableelementlist
    : typedtableelement (COMMA typedtableelement)*
    ;

// EXCLUDE begins a constraint, but can also be the name of a column: EXCLUDE (a WITH =), exclude int.
tableelement
    : tableconstraint
    | tablelikeclause
    | columnDef
    ;

typedtableelement
    : columnOptions
    | tableconstraint
    ;

columnDef
    : colid typename create_generic_options? colquallist
    ;

columnOptions
    : colid (WITH OPTIONS)? colquallist
    ;

colquallist
    : colconstraint*
    ;

colconstraint
    : CONSTRAINT name colconstraintelem
    | colconstraintelem
    | constraintattr
    | COLLATE any_name
    ;

colconstraintelem
    : NOT NULL_P
    | NULL_P
    | UNIQUE definition_? optconstablespace?
    | PRIMARY KEY definition_? optconstablespace?
    | CHECK OPEN_PAREN a_expr CLOSE_PAREN no_inherit_?
    | DEFAULT b_expr
    | GENERATED generated_when AS (IDENTITY_P optparenthesizedseqoptlist? | OPEN_PAREN a_expr CLOSE_PAREN STORED)
    | REFERENCES qualified_name column_list_? key_match? key_actions?
    ;

generated_when
    : ALWAYS
    | BY DEFAULT
    ;

constraintattr
    : DEFERRABLE
    | NOT DEFERRABLE
    | INITIALLY (DEFERRED | IMMEDIATE)
    ;

tablelikeclause
    : LIKE qualified_name tablelikeoptionlist
    ;

tablelikeoptionlist
    : ((INCLUDING | EXCLUDING) tablelikeoption)*
    ;

tablelikeoption
    : ALL
    | COMMENTS
    | CONSTRAINTS
    | DEFAULTS
    | IDENTITY_P
    | INDEXES
    | STATISTICS
    | STORAGE
    | GENERATED
    ;

tableconstraint
    : CONSTRAINT name constraintelem
    | constraintelem
    ;

constraintelem
    : CHECK OPEN_PAREN a_expr CLOSE_PAREN constraintattributespec
    | UNIQUE (
        OPEN_PAREN columnlist CLOSE_PAREN c_include_? definition_? optconstablespace? constraintattributespec
        | existingindex constraintattributespec
    )
    | PRIMARY KEY (
        OPEN_PAREN columnlist CLOSE_PAREN c_include_? definition_? optconstablespace? constraintattributespec
        | existingindex constraintattributespec
    )
    | EXCLUDE access_method_clause? OPEN_PAREN exclusionconstraintlist CLOSE_PAREN c_include_? definition_?
        optconstablespace? exclusionwhereclause? constraintattributespec
    | FOREIGN KEY OPEN_PAREN columnlist CLOSE_PAREN REFERENCES qualified_name column_list_? key_match? key_actions?
        constraintattributespec
    ;

no_inherit_
    : NO INHERIT
    ;

column_list_
    : OPEN_PAREN columnlist CLOSE_PAREN
    ;

columnlist
    : columnElem (COMMA columnElem)*
    ;

columnElem
    : colid
    ;

c_include_
    : INCLUDE OPEN_PAREN columnlist CLOSE_PAREN
    ;

key_match
    : MATCH (FULL | PARTIAL | SIMPLE)
    ;

exclusionconstraintlist
    : exclusionconstraintelem (COMMA exclusionconstraintelem)*
    ;

exclusionconstraintelem
    : index_elem WITH (any_operator | OPERATOR OPEN_PAREN any_operator CLOSE_PAREN)
    ;

exclusionwhereclause
    : WHERE OPEN_PAREN a_expr CLOSE_PAREN
    ;

key_actions
    : key_update
    | key_delete
    | key_update key_delete
    | key_delete key_update
    ;

key_update
    : ON UPDATE key_action
    ;

key_delete
    : ON DELETE_P key_action
    ;

key_action
    : NO ACTION
    | RESTRICT
    | CASCADE
    | SET (DEFAULT | NULL_P)
    ;

optinherit
    : INHERITS OPEN_PAREN qualified_name_list CLOSE_PAREN
    ;

optpartitionspec
    : partitionspec
    ;

partitionspec
    : PARTITION BY colid OPEN_PAREN part_params CLOSE_PAREN
    ;

part_params
    : part_elem (COMMA part_elem)*
    ;

part_elem
    : colid collate_? class_?
    | func_expr_windowless collate_? class_?
    | OPEN_PAREN a_expr CLOSE_PAREN collate_? class_?
    ;

table_access_method_clause
    : USING name
    ;

optwith
    : WITH reloptions
    | WITHOUT OIDS
    ;

oncommitoption
    : ON COMMIT (DROP | DELETE_P ROWS | PRESERVE ROWS)
    ;

opttablespace
    : TABLESPACE name
    ;

optconstablespace
    : USING INDEX TABLESPACE name
    ;

existingindex
    : USING INDEX name
    ;
