// External tables, logging and space of tables, TRUNCATE TABLE and DROP TABLE.
parser grammar externalTables;

heap_org_table_clause
    : table_compression? inmemory_table_clause? ilm_clause?
    ;

external_table_clause
    : LEFT_PAREN (TYPE access_driver_type)? external_table_data_props RIGHT_PAREN parallel_clause?
        (REJECT LIMIT (numeric | UNLIMITED))? inmemory_table_clause?
    ;

access_driver_type
    : ORACLE_DATAPUMP
    | ORACLE_HDFS
    | ORACLE_HIVE
    | ORACLE_LOADER
    ;

external_table_data_props
    : (DEFAULT DIRECTORY external_table_directory)? (
        ACCESS PARAMETERS (
            LEFT_PAREN CHAR_STRING RIGHT_PAREN
            | LEFT_PAREN external_table_data_format+ RIGHT_PAREN
            | USING CLOB select_only_statement
        )
    )? (LOCATION LEFT_PAREN external_table_directory (COMMA external_table_directory)* RIGHT_PAREN)?
    ;

// Options after RECORDS DELIMITED BY NEWLINE are a separate record clause.
external_table_data_format
    : RECORDS DELIMITED BY NEWLINE_
    | COLUMN TRANSFORMS LEFT_PAREN external_table_transform (COMMA external_table_transform)* RIGHT_PAREN
    | external_table_records
    | external_table_fields
    | external_table_datapump
    | external_table_hive
    ;

// The locations of LOB files repeat the word: `doc FROM FROM (dir:'a')`.
external_table_transform
    : column_name FROM (
        NULL_
        | CONSTANT quoted_string
        | (CONCAT | LOBFILE) (external_table_field | CONSTANT quoted_string)
        | (
            FROM LEFT_PAREN external_table_directory (COMMA external_table_directory)* RIGHT_PAREN
            | CLOB
            | BLOB
            | CHARACTERSET EQUALS_OP char_set_name
        )
        | STARTOF external_table_field_list LEFT_PAREN UNSIGNED_INTEGER RIGHT_PAREN
    )
    ;

external_table_field
    : column_name type_name? (NOT NULL_)? default_value_part?
    ;

external_table_field_list
    : external_table_fields_clause (COMMA external_table_fields_clause)*
    ;

external_table_fields_clause
    : external_table_field (
        external_table_position_clause
        | external_table_datatype_clause
        | external_table_init_clause
        | external_table_lls_clause
    )*
    ;

external_table_position_clause
    : POSITION? LEFT_PAREN ASTERISK? (PLUS_SIGN | MINUS_SIGN)? UNSIGNED_INTEGER?
        (BINDVAR | COLON (PLUS_SIGN | MINUS_SIGN)? UNSIGNED_INTEGER) RIGHT_PAREN
    ;

external_table_datatype_clause
    : UNSIGNED? INTEGER EXTERNAL? UNSIGNED_INTEGER? external_table_delimit_clause?
    | (DECIMAL | ZONED) (
        LEFT_PAREN UNSIGNED_INTEGER (COMMA UNSIGNED_INTEGER)? RIGHT_PAREN
        | EXTERNAL (LEFT_PAREN UNSIGNED_INTEGER RIGHT_PAREN)? external_table_delimit_clause?
    )
    | ORACLE_DATE
    | ORACLE_NUMBER COUNTED?
    | FLOAT EXTERNAL? UNSIGNED_INTEGER? external_table_delimit_clause?
    | DOUBLE
    | BINARY_FLOAT EXTERNAL? UNSIGNED_INTEGER? external_table_delimit_clause?
    | BINARY_DOUBLE
    | RAW UNSIGNED_INTEGER?
    | CHAR EXTERNAL? (LEFT_PAREN UNSIGNED_INTEGER RIGHT_PAREN)? external_table_delimit_clause? external_table_trim_clause?
        external_table_date_format_clause?
    | (VARCHAR | VARCHARC | VARRAW | VARRAWC) LEFT_PAREN (UNSIGNED_INTEGER COMMA)? UNSIGNED_INTEGER RIGHT_PAREN
    ;

external_table_delimit_clause
    : ENCLOSED BY quoted_string (AND quoted_string)?
    | TERMINATED BY (quoted_string | WHITESPACE) (OPTIONALLY? ENCLOSED BY quoted_string (AND quoted_string)?)?
    ;

external_table_trim_clause
    : LDRTRIM
    | LRTRIM
    | LTRIM
    | NOTRIM
    | RTRIM
    ;

external_table_date_format_clause
    : DATE_FORMAT? (DATE | TIMESTAMP (WITH LOCAL? TIME ZONE)? MASK quoted_string | INTERVAL (DAY_TO_SECOND | YEAR_TO_MONTH))
    ;

external_table_init_clause
    : (DEFAULTIF | NULLIF) external_table_condition_clause
    ;

// In a position like `(1:4)`, the second number is read as a numbered variable.
external_table_condition_clause
    : LEFT_PAREN external_table_condition_clause RIGHT_PAREN
    | external_table_condition_clause (AND | OR) external_table_condition_clause
    | (field_spec | LEFT_PAREN UNSIGNED_INTEGER (BINDVAR | bind_variable) RIGHT_PAREN) relational_operator
        (quoted_string | HEX_STRING_LIT | BLANKS)
    ;

external_table_lls_clause
    : LLS external_table_directory
    ;

external_table_records
    : RECORDS (
        FIXED UNSIGNED_INTEGER
        | VARIABLE UNSIGNED_INTEGER
        | DELIMITED BY (DETECTED? NEWLINE_ | quoted_string)
        | XMLTAG LEFT_PAREN? id_expression (COMMA id_expression)* RIGHT_PAREN?
    ) external_table_record_options_clause*
    | external_table_record_options_clause+
    ;

external_table_record_options_clause
    : CHARACTERSET char_set_name
    | EXTERNAL VARIABLE DATA
    | PREPROCESSOR external_table_directory
    | DATA IS (BIG | LITTLE) ENDIAN
    | BYTEORDERMARK (CHECK | NOCHECK)
    | STRING SIZES ARE IN (BYTES | CHARACTERS)
    | LOAD WHEN external_table_condition_clause
    | external_table_output_files
    | READSIZE EQUALS_OP? UNSIGNED_INTEGER
    | DISABLE_DIRECTORY_LINK_CHECK
    | DATE_CACHE UNSIGNED_INTEGER
    | SKIP_ UNSIGNED_INTEGER
    | IO_OPTIONS (DIRECTIO | NODIRECTIO)
    | (DNFS_DISABLE | DNFS_ENABLE)
    | DNFS_READBUFFERS UNSIGNED_INTEGER
    ;

external_table_output_files
    : NOBADFILE
    | NODISCARDFILE
    | NOLOGFILE
    | (BADFILE | DISCARDFILE | LOGFILE) external_table_directory? filename
    ;

// Either bracket around the fields can be missing.
external_table_fields
    : FIELDS IGNORE_CHARS_AFTER_EOR? (CSV (WITH | WITHOUT) EMBEDDED)? external_table_delimit_clause?
        external_table_trim_clause? (ALL FIELDS OVERRIDE THESE FIELDS)? (MISSING FIELD VALUES ARE NULL_)?
        (REJECT ROWS WITH ALL NULL_ FIELDS)? (DATE_FORMAT (DATE | TIMESTAMP) MASK quoted_string)?
        (NULLIF (EQUALS_OP | NOT_EQUAL_OP) (quoted_string | HEX_STRING_LIT | BLANKS) | NONULLIF)? LEFT_PAREN?
        external_table_field_list? RIGHT_PAREN?
    ;

external_table_datapump
    : ENCRYPTION (ENABLED | DISABLED)
    | NOLOGFILE
    | LOGFILE external_table_directory? filename
    | COMPRESSION (ENABLED (BASIC | HIGH | LOW | MEDIUM)? | DISABLED)?
    | HADOOP_TRAILERS (ENABLED | DISABLED) VERSION (COMPATIBLE | LATEST | quoted_string)
    | NOLOG
    | DEBUG EQUALS_OP LEFT_PAREN UNSIGNED_INTEGER COMMA UNSIGNED_INTEGER RIGHT_PAREN
    | DATAPUMP INTERNAL TABLE tableview_name
    | TEMPLATE_TABLE tableview_name
    | JOB LEFT_PAREN schema_name COMMA tableview_name COMMA UNSIGNED_INTEGER RIGHT_PAREN
    | WORKERID UNSIGNED_INTEGER
    | PARALLEL UNSIGNED_INTEGER
    | VERSION quoted_string
    | ENCRYPTPASSWORDISNULL
    | DBLINK quoted_string
    ;

// Each parameter contains the next one.
external_table_hive
    : id_expression (PERIOD id_expression)* (COLON | EQUALS_OP) (
        tableview_name
        | external_table_hive_parameter_map
        | LEFT_BRACKET external_table_hive_parameter_map (COMMA external_table_hive_parameter_map)* RIGHT_BRACKET
        | external_table_field datatype (COMMENT quoted_string)? (COMMA COMMENT quoted_string)*
        | SEQUENCEFILE
        | TEXTFILE
        | RCFILE
        | ORC
        | PARQUET
        | INPUTFORMAT quoted_string OUTPUTFORMAT quoted_string
        | external_table_directory
        | DELIMITED? (
            FIELDS TERMINATED BY CHARACTER ESCAPED BY CHARACTER
            | (COLLECTION ITEMS | MAP KEYS | LINES) TERMINATED BY CHARACTER
            | NULL_ DEFINED AS CHARACTER
        )
        | SERDE quoted_string
            (WITH SERDEPROPERTIES quoted_string EQUALS_OP quoted_string (COMMA quoted_string EQUALS_OP quoted_string)*)?
    ) external_table_hive?
    ;

external_table_hive_parameter_map
    : LEFT_CURLY_PAREN external_table_hive_parameter_map_entry (COMMA external_table_hive_parameter_map_entry)*
        RIGHT_CURLY_PAREN
    ;

external_table_hive_parameter_map_entry
    : id_expression BINDVAR
    | id_expression COLON LEFT_BRACKET id_expression (COMMA id_expression)* RIGHT_BRACKET
    | LEFT_BRACKET id_expression (COMMA id_expression)* RIGHT_BRACKET
    ;

external_table_directory
    : directory_name COLON CHAR_STRING
    | (directory_name object_name? COLON)? CHAR_STRING
    | quoted_string
    | variable_name
    ;

row_movement_clause
    : (ENABLE | DISABLE)? ROW MOVEMENT
    ;

flashback_archive_clause
    : FLASHBACK ARCHIVE (fa=id_expression)?
    | NO FLASHBACK ARCHIVE
    ;

log_grp
    : id_expression
    ;

supplemental_table_logging
    : ADD SUPPLEMENTAL LOG (supplemental_log_grp_clause | supplemental_id_key_clause)
        (COMMA SUPPLEMENTAL LOG (supplemental_log_grp_clause | supplemental_id_key_clause))*
    | DROP SUPPLEMENTAL LOG
        (supplemental_id_key_clause | GROUP log_grp) (COMMA SUPPLEMENTAL LOG (supplemental_id_key_clause | GROUP log_grp))*
    ;

supplemental_log_grp_clause
    : GROUP log_grp LEFT_PAREN column_name (NO LOG)? (COMMA column_name (NO LOG)?)* RIGHT_PAREN ALWAYS?
    ;

supplemental_id_key_clause
    : DATA LEFT_PAREN (COMMA? (ALL | PRIMARY KEY | UNIQUE INDEX? | FOREIGN KEY))+ RIGHT_PAREN COLUMNS
    ;

allocate_extent_clause
    : ALLOCATE EXTENT
        (LEFT_PAREN (SIZE size_clause | DATAFILE datafile=CHAR_STRING | INSTANCE inst_num=UNSIGNED_INTEGER)+ RIGHT_PAREN)?
    ;

deallocate_unused_clause
    : DEALLOCATE UNUSED (KEEP size_clause)?
    ;

shrink_clause
    : SHRINK SPACE_KEYWORD COMPACT? CASCADE? CHECK?
    ;

records_per_block_clause
    : (MINIMIZE | NOMINIMIZE)? RECORDS_PER_BLOCK
    ;

upgrade_table_clause
    : UPGRADE NOT? INCLUDING DATA column_properties
    ;

truncate_table
    : TRUNCATE TABLE tableview_name ((PRESERVE | PURGE) (MATERIALIZED VIEW LOG)?)? ((DROP ALL? | REUSE) STORAGE)? CASCADE?
    ;

drop_table
    : DROP TABLE tableview_name (IF EXISTS)? (AS tableview_name)? (CASCADE (CONSTRAINT | CONSTRAINTS))? PURGE?
        (AS table_alias)? FORCE?
    ;
