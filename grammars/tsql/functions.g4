// Function calls, built-in functions and the methods of XML and hierarchyid values.
parser grammar functions;

// If the arguments of a built-in function don't fit its own form, the word is read as the name of a user's function.
function_call
    : ranking_windowed_function # RANKING_WINDOWED_FUNC
    | aggregate_windowed_function # AGGREGATE_WINDOWED_FUNC
    | analytic_windowed_function # ANALYTIC_WINDOWED_FUNC
    | built_in_functions # BUILT_IN_FUNC
    | scalar_function_name LR_BRACKET expression_list_? RR_BRACKET # SCALAR_FUNCTION
    | freetext_function # FREE_TEXT
    | partition_function # PARTITION_FUNC
    | hierarchyid_static_method # HIERARCHYID_METHOD
    ;

partition_function
    : (database=id_ DOT)? DOLLAR_PARTITION DOT func_name=id_ LR_BRACKET expression RR_BRACKET
    ;

freetext_function
    : (CONTAINSTABLE | FREETEXTTABLE) LR_BRACKET table_name COMMA
        (full_column_name | LR_BRACKET full_column_name (COMMA full_column_name)* RR_BRACKET | STAR) COMMA expression
        (COMMA LANGUAGE expression)? (COMMA expression)? RR_BRACKET
    | (SEMANTICSIMILARITYTABLE | SEMANTICKEYPHRASETABLE) LR_BRACKET table_name COMMA
        (full_column_name | LR_BRACKET full_column_name (COMMA full_column_name)* RR_BRACKET | STAR) (COMMA expression)?
        RR_BRACKET
    | SEMANTICSIMILARITYDETAILSTABLE LR_BRACKET table_name COMMA full_column_name COMMA expression COMMA full_column_name COMMA
        expression RR_BRACKET
    ;

freetext_predicate
    : CONTAINS LR_BRACKET (
            full_column_name
            | LR_BRACKET full_column_name (COMMA full_column_name)* RR_BRACKET
            | STAR
            | PROPERTY LR_BRACKET full_column_name COMMA expression RR_BRACKET
        )
        COMMA expression RR_BRACKET
    | FREETEXT LR_BRACKET table_name COMMA
        (full_column_name | LR_BRACKET full_column_name (COMMA full_column_name)* RR_BRACKET | STAR) COMMA expression
        (COMMA LANGUAGE expression)? RR_BRACKET
    ;

json_key_value
    : json_key_name=expression COLON value_expression=expression
    ;

json_null_clause
    : (ABSENT | NULL_) ON NULL_
    ;

// TRIM: LEADING, TRAILING and BOTH aren't keywords, so an ID takes their place.
built_in_functions
    : APP_NAME LR_BRACKET RR_BRACKET # APP_NAME
    | APPLOCK_MODE LR_BRACKET database_principal=expression COMMA resource_name=expression COMMA lock_owner=expression
        RR_BRACKET # APPLOCK_MODE
    | APPLOCK_TEST LR_BRACKET database_principal=expression COMMA resource_name=expression COMMA lock_mode=expression COMMA
        lock_owner=expression RR_BRACKET # APPLOCK_TEST
    | ASSEMBLYPROPERTY LR_BRACKET assembly_name=expression COMMA property_name=expression RR_BRACKET # ASSEMBLYPROPERTY
    | COL_LENGTH LR_BRACKET table=expression COMMA column=expression RR_BRACKET # COL_LENGTH
    | COL_NAME LR_BRACKET table_id=expression COMMA column_id=expression RR_BRACKET # COL_NAME
    | COLUMNPROPERTY LR_BRACKET id=expression COMMA column=expression COMMA property=expression RR_BRACKET # COLUMNPROPERTY
    | DATABASEPROPERTYEX LR_BRACKET database=expression COMMA property=expression RR_BRACKET # DATABASEPROPERTYEX
    | DB_ID LR_BRACKET database_name=expression? RR_BRACKET # DB_ID
    | DB_NAME LR_BRACKET database_id=expression? RR_BRACKET # DB_NAME
    | FILE_ID LR_BRACKET file_name=expression RR_BRACKET # FILE_ID
    | FILE_IDEX LR_BRACKET file_name=expression RR_BRACKET # FILE_IDEX
    | FILE_NAME LR_BRACKET file_id=expression RR_BRACKET # FILE_NAME
    | FILEGROUP_ID LR_BRACKET filegroup_name=expression RR_BRACKET # FILEGROUP_ID
    | FILEGROUP_NAME LR_BRACKET filegroup_id=expression RR_BRACKET # FILEGROUP_NAME
    | FILEGROUPPROPERTY LR_BRACKET filegroup_name=expression COMMA property=expression RR_BRACKET # FILEGROUPPROPERTY
    | FILEPROPERTY LR_BRACKET file_name=expression COMMA property=expression RR_BRACKET # FILEPROPERTY
    | FILEPROPERTYEX LR_BRACKET name=expression COMMA property=expression RR_BRACKET # FILEPROPERTYEX
    | FULLTEXTCATALOGPROPERTY LR_BRACKET catalog_name=expression COMMA property=expression RR_BRACKET # FULLTEXTCATALOGPROPERTY
    | FULLTEXTSERVICEPROPERTY LR_BRACKET property=expression RR_BRACKET # FULLTEXTSERVICEPROPERTY
    | INDEX_COL LR_BRACKET table_or_view_name=expression COMMA index_id=expression COMMA key_id=expression RR_BRACKET
        # INDEX_COL
    | INDEXKEY_PROPERTY LR_BRACKET object_id=expression COMMA index_id=expression COMMA key_id=expression COMMA
        property=expression RR_BRACKET # INDEXKEY_PROPERTY
    | INDEXPROPERTY LR_BRACKET object_id=expression COMMA index_or_statistics_name=expression COMMA property=expression
        RR_BRACKET # INDEXPROPERTY
    | NEXT VALUE FOR sequence_name=table_name (OVER LR_BRACKET order_by_clause RR_BRACKET)? # NEXT_VALUE_FOR
    | OBJECT_DEFINITION LR_BRACKET object_id=expression RR_BRACKET # OBJECT_DEFINITION
    | OBJECT_ID LR_BRACKET object_name=expression (COMMA object_type=expression)? RR_BRACKET # OBJECT_ID
    | OBJECT_NAME LR_BRACKET object_id=expression (COMMA database_id=expression)? RR_BRACKET # OBJECT_NAME
    | OBJECT_SCHEMA_NAME LR_BRACKET object_id=expression (COMMA database_id=expression)? RR_BRACKET # OBJECT_SCHEMA_NAME
    | OBJECTPROPERTY LR_BRACKET id=expression COMMA property=expression RR_BRACKET # OBJECTPROPERTY
    | OBJECTPROPERTYEX LR_BRACKET id=expression COMMA property=expression RR_BRACKET # OBJECTPROPERTYEX
    | ORIGINAL_DB_NAME LR_BRACKET RR_BRACKET # ORIGINAL_DB_NAME
    | PARSENAME LR_BRACKET object_name=expression COMMA object_piece=expression RR_BRACKET # PARSENAME
    | SCHEMA_ID LR_BRACKET schema_name=expression? RR_BRACKET # SCHEMA_ID
    | SCHEMA_NAME LR_BRACKET schema_id=expression? RR_BRACKET # SCHEMA_NAME
    | SCOPE_IDENTITY LR_BRACKET RR_BRACKET # SCOPE_IDENTITY
    | SERVERPROPERTY LR_BRACKET property=expression RR_BRACKET # SERVERPROPERTY
    | STATS_DATE LR_BRACKET object_id=expression COMMA stats_id=expression RR_BRACKET # STATS_DATE
    | TYPE_ID LR_BRACKET type_name=expression RR_BRACKET # TYPE_ID
    | TYPE_NAME LR_BRACKET type_id=expression RR_BRACKET # TYPE_NAME
    | TYPEPROPERTY LR_BRACKET type_=expression COMMA property=expression RR_BRACKET # TYPEPROPERTY
    | ASCII LR_BRACKET character_expression=expression RR_BRACKET # ASCII
    | CHAR LR_BRACKET integer_expression=expression RR_BRACKET # CHAR
    | CHARINDEX LR_BRACKET expressionToFind=expression COMMA expressionToSearch=expression (COMMA start_location=expression)?
        RR_BRACKET # CHARINDEX
    | CONCAT LR_BRACKET string_value_1=expression COMMA string_value_2=expression (COMMA string_value_n+=expression)* RR_BRACKET
        # CONCAT
    | CONCAT_WS LR_BRACKET separator=expression COMMA argument_1=expression COMMA argument_2=expression
        (COMMA argument_n+=expression)* RR_BRACKET # CONCAT_WS
    | DIFFERENCE LR_BRACKET character_expression_1=expression COMMA character_expression_2=expression RR_BRACKET # DIFFERENCE
    | FORMAT LR_BRACKET value=expression COMMA format=expression (COMMA culture=expression)? RR_BRACKET # FORMAT
    | LEFT LR_BRACKET character_expression=expression COMMA integer_expression=expression RR_BRACKET # LEFT
    | LEN LR_BRACKET string_expression=expression RR_BRACKET # LEN
    | LOWER LR_BRACKET character_expression=expression RR_BRACKET # LOWER
    | LTRIM LR_BRACKET character_expression=expression RR_BRACKET # LTRIM
    | NCHAR LR_BRACKET integer_expression=expression RR_BRACKET # NCHAR
    | PATINDEX LR_BRACKET pattern=expression COMMA string_expression=expression RR_BRACKET # PATINDEX
    | QUOTENAME LR_BRACKET character_string=expression (COMMA quote_character=expression)? RR_BRACKET # QUOTENAME
    | REPLACE LR_BRACKET input=expression COMMA replacing=expression COMMA with_=expression RR_BRACKET # REPLACE
    | REPLICATE LR_BRACKET string_expression=expression COMMA integer_expression=expression RR_BRACKET # REPLICATE
    | REVERSE LR_BRACKET string_expression=expression RR_BRACKET # REVERSE
    | RIGHT LR_BRACKET character_expression=expression COMMA integer_expression=expression RR_BRACKET # RIGHT
    | RTRIM LR_BRACKET character_expression=expression RR_BRACKET # RTRIM
    | SOUNDEX LR_BRACKET character_expression=expression RR_BRACKET # SOUNDEX
    | SPACE_KEYWORD LR_BRACKET integer_expression=expression RR_BRACKET # SPACE
    | STR LR_BRACKET float_expression=expression (COMMA length=expression (COMMA decimal=expression)?)? RR_BRACKET # STR
    | STRING_AGG LR_BRACKET expr=expression COMMA separator=expression RR_BRACKET
        (WITHIN GROUP LR_BRACKET order_by_clause RR_BRACKET)? # STRINGAGG
    | STRING_ESCAPE LR_BRACKET text=expression COMMA type=expression RR_BRACKET # STRING_ESCAPE
    | STUFF LR_BRACKET character_expression=expression COMMA first=expression COMMA length=expression COMMA
        replacement=expression RR_BRACKET # STUFF
    | SUBSTRING LR_BRACKET expr=expression COMMA first=expression (COMMA length=expression)? RR_BRACKET # SUBSTRING
    | TRANSLATE LR_BRACKET character_expression=expression COMMA characters=expression COMMA translations=expression RR_BRACKET
        # TRANSLATE
    | TRIM LR_BRACKET (expression | ID (primitive_expression | full_column_name)) (FROM expression)? RR_BRACKET # TRIM
    | UNICODE LR_BRACKET character_expression=expression RR_BRACKET # UNICODE
    | UPPER LR_BRACKET character_expression=expression RR_BRACKET # UPPER
    | BINARY_CHECKSUM LR_BRACKET (STAR | expression_list_) RR_BRACKET # BINARY_CHECKSUM
    | CHECKSUM LR_BRACKET (STAR | expression_list_) RR_BRACKET # CHECKSUM
    | COMPRESS LR_BRACKET expr=expression RR_BRACKET # COMPRESS
    | CONNECTIONPROPERTY LR_BRACKET property=STRING RR_BRACKET # CONNECTIONPROPERTY
    | CONTEXT_INFO LR_BRACKET RR_BRACKET # CONTEXT_INFO
    | CURRENT_REQUEST_ID LR_BRACKET RR_BRACKET # CURRENT_REQUEST_ID
    | CURRENT_TRANSACTION_ID LR_BRACKET RR_BRACKET # CURRENT_TRANSACTION_ID
    | DECOMPRESS LR_BRACKET expr=expression RR_BRACKET # DECOMPRESS
    | ERROR_LINE LR_BRACKET RR_BRACKET # ERROR_LINE
    | ERROR_MESSAGE LR_BRACKET RR_BRACKET # ERROR_MESSAGE
    | ERROR_NUMBER LR_BRACKET RR_BRACKET # ERROR_NUMBER
    | ERROR_PROCEDURE LR_BRACKET RR_BRACKET # ERROR_PROCEDURE
    | ERROR_SEVERITY LR_BRACKET RR_BRACKET # ERROR_SEVERITY
    | ERROR_STATE LR_BRACKET RR_BRACKET # ERROR_STATE
    | FORMATMESSAGE LR_BRACKET (msg_number=DECIMAL | msg_string=STRING | msg_variable=LOCAL_ID) COMMA expression
        (COMMA expression)* RR_BRACKET # FORMATMESSAGE
    | GET_FILESTREAM_TRANSACTION_CONTEXT LR_BRACKET RR_BRACKET # GET_FILESTREAM_TRANSACTION_CONTEXT
    | GETANSINULL LR_BRACKET database=STRING? RR_BRACKET # GETANSINULL
    | HOST_ID LR_BRACKET RR_BRACKET # HOST_ID
    | HOST_NAME LR_BRACKET RR_BRACKET # HOST_NAME
    | ISNULL LR_BRACKET left=expression COMMA right=expression RR_BRACKET # ISNULL
    | ISNUMERIC LR_BRACKET expression RR_BRACKET # ISNUMERIC
    | MIN_ACTIVE_ROWVERSION LR_BRACKET RR_BRACKET # MIN_ACTIVE_ROWVERSION
    | NEWID LR_BRACKET RR_BRACKET # NEWID
    | NEWSEQUENTIALID LR_BRACKET RR_BRACKET # NEWSEQUENTIALID
    | ROWCOUNT_BIG LR_BRACKET RR_BRACKET # ROWCOUNT_BIG
    | SESSION_CONTEXT LR_BRACKET key=STRING RR_BRACKET # SESSION_CONTEXT
    | XACT_STATE LR_BRACKET RR_BRACKET # XACT_STATE
    | CAST LR_BRACKET expression AS data_type RR_BRACKET # CAST
    | TRY_CAST LR_BRACKET expression AS data_type RR_BRACKET # TRY_CAST
    | CONVERT LR_BRACKET convert_data_type=data_type COMMA convert_expression=expression (COMMA style=expression)? RR_BRACKET
        # CONVERT
    | COALESCE LR_BRACKET expression_list_ RR_BRACKET # COALESCE
    | CURSOR_ROWS # CURSOR_ROWS
    | FETCH_STATUS # FETCH_STATUS
    | CURSOR_STATUS LR_BRACKET scope=STRING COMMA cursor=expression RR_BRACKET # CURSOR_STATUS
    | CERT_ID LR_BRACKET cert_name=expression RR_BRACKET # CERT_ID
    | DATALENGTH LR_BRACKET expression RR_BRACKET # DATALENGTH
    | IDENT_CURRENT LR_BRACKET table_or_view=expression RR_BRACKET # IDENT_CURRENT
    | IDENT_INCR LR_BRACKET table_or_view=expression RR_BRACKET # IDENT_INCR
    | IDENT_SEED LR_BRACKET table_or_view=expression RR_BRACKET # IDENT_SEED
    | IDENTITY LR_BRACKET datatype=data_type (COMMA seed=DECIMAL COMMA increment=DECIMAL)? RR_BRACKET # IDENTITY
    | SQL_VARIANT_PROPERTY LR_BRACKET expr=expression COMMA property=STRING RR_BRACKET # SQL_VARIANT_PROPERTY
    | CURRENT_DATE LR_BRACKET RR_BRACKET # CURRENT_DATE
    | CURRENT_TIMESTAMP # CURRENT_TIMESTAMP
    | CURRENT_TIMEZONE LR_BRACKET RR_BRACKET # CURRENT_TIMEZONE
    | CURRENT_TIMEZONE_ID LR_BRACKET RR_BRACKET # CURRENT_TIMEZONE_ID
    | DATE_BUCKET LR_BRACKET datepart=dateparts_9 COMMA number_=expression COMMA date=expression (COMMA origin=expression)?
        RR_BRACKET # DATE_BUCKET
    | DATEADD LR_BRACKET datepart=dateparts_12 COMMA number_=expression COMMA date=expression RR_BRACKET # DATEADD
    | DATEDIFF LR_BRACKET datepart=dateparts_12 COMMA date_first=expression COMMA date_second=expression RR_BRACKET # DATEDIFF
    | DATEDIFF_BIG LR_BRACKET datepart=dateparts_12 COMMA startdate=expression COMMA enddate=expression RR_BRACKET
        # DATEDIFF_BIG
    | DATEFROMPARTS LR_BRACKET year=expression COMMA month=expression COMMA day=expression RR_BRACKET # DATEFROMPARTS
    | DATENAME LR_BRACKET datepart=dateparts_15 COMMA date=expression RR_BRACKET # DATENAME
    | DATEPART LR_BRACKET datepart=dateparts_15 COMMA date=expression RR_BRACKET # DATEPART
    | DATETIME2FROMPARTS LR_BRACKET year=expression COMMA month=expression COMMA day=expression COMMA hour=expression COMMA
        minute=expression COMMA seconds=expression COMMA fractions=expression COMMA precision=expression RR_BRACKET
        # DATETIME2FROMPARTS
    | DATETIMEFROMPARTS LR_BRACKET year=expression COMMA month=expression COMMA day=expression COMMA hour=expression COMMA
        minute=expression COMMA seconds=expression COMMA milliseconds=expression RR_BRACKET # DATETIMEFROMPARTS
    | DATETIMEOFFSETFROMPARTS LR_BRACKET year=expression COMMA month=expression COMMA day=expression COMMA hour=expression COMMA
        minute=expression COMMA seconds=expression COMMA fractions=expression COMMA hour_offset=expression COMMA
        minute_offset=expression COMMA precision=DECIMAL RR_BRACKET # DATETIMEOFFSETFROMPARTS
    | DATETRUNC LR_BRACKET datepart=dateparts_datetrunc COMMA date=expression RR_BRACKET # DATETRUNC
    | DAY LR_BRACKET date=expression RR_BRACKET # DAY
    | EOMONTH LR_BRACKET start_date=expression (COMMA month_to_add=expression)? RR_BRACKET # EOMONTH
    | GETDATE LR_BRACKET RR_BRACKET # GETDATE
    | GETUTCDATE LR_BRACKET RR_BRACKET # GETUTCDATE
    | ISDATE LR_BRACKET expression RR_BRACKET # ISDATE
    | MONTH LR_BRACKET date=expression RR_BRACKET # MONTH
    | SMALLDATETIMEFROMPARTS LR_BRACKET year=expression COMMA month=expression COMMA day=expression COMMA hour=expression COMMA
        minute=expression RR_BRACKET # SMALLDATETIMEFROMPARTS
    | SWITCHOFFSET LR_BRACKET datetimeoffset_expression=expression COMMA timezoneoffset_expression=expression RR_BRACKET
        # SWITCHOFFSET
    | SYSDATETIME LR_BRACKET RR_BRACKET # SYSDATETIME
    | SYSDATETIMEOFFSET LR_BRACKET RR_BRACKET # SYSDATETIMEOFFSET
    | SYSUTCDATETIME LR_BRACKET RR_BRACKET # SYSUTCDATETIME
    | TIMEFROMPARTS LR_BRACKET hour=expression COMMA minute=expression COMMA seconds=expression COMMA fractions=expression COMMA
        precision=DECIMAL RR_BRACKET # TIMEFROMPARTS
    | TODATETIMEOFFSET LR_BRACKET datetime_expression=expression COMMA timezoneoffset_expression=expression RR_BRACKET
        # TODATETIMEOFFSET
    | YEAR LR_BRACKET date=expression RR_BRACKET # YEAR
    | IDENTITY LR_BRACKET data_type COMMA seed=DECIMAL RR_BRACKET # IDENTITY
    | MIN_ACTIVE_ROWVERSION LR_BRACKET RR_BRACKET # MIN_ACTIVE_ROWVERSION
    | NULLIF LR_BRACKET left=expression COMMA right=expression RR_BRACKET # NULLIF
    | PARSE LR_BRACKET str=expression AS data_type (USING culture=expression)? RR_BRACKET # PARSE
    | xml_data_type_methods # XML_DATA_TYPE_FUNC
    | IIF LR_BRACKET cond=search_condition COMMA left=expression COMMA right=expression RR_BRACKET # IIF
    | ISJSON LR_BRACKET json_expr=expression (COMMA json_type_constraint=expression)? RR_BRACKET # ISJSON
    | JSON_OBJECT LR_BRACKET (key_value=json_key_value (COMMA key_value=json_key_value)*)? json_null_clause? RR_BRACKET
        # JSON_OBJECT
    | JSON_ARRAY LR_BRACKET expression_list_? json_null_clause? RR_BRACKET # JSON_ARRAY
    | JSON_VALUE LR_BRACKET expr=expression COMMA path=expression RR_BRACKET # JSON_VALUE
    | JSON_QUERY LR_BRACKET expr=expression (COMMA path=expression)? RR_BRACKET # JSON_QUERY
    | JSON_MODIFY LR_BRACKET expr=expression COMMA path=expression COMMA new_value=expression RR_BRACKET # JSON_MODIFY
    | JSON_PATH_EXISTS LR_BRACKET value_expression=expression COMMA sql_json_path=expression RR_BRACKET # JSON_PATH_EXISTS
    | ABS LR_BRACKET numeric_expression=expression RR_BRACKET # ABS
    | ACOS LR_BRACKET float_expression=expression RR_BRACKET # ACOS
    | ASIN LR_BRACKET float_expression=expression RR_BRACKET # ASIN
    | ATAN LR_BRACKET float_expression=expression RR_BRACKET # ATAN
    | ATN2 LR_BRACKET float_expression=expression COMMA float_expression=expression RR_BRACKET # ATN2
    | CEILING LR_BRACKET numeric_expression=expression RR_BRACKET # CEILING
    | COS LR_BRACKET float_expression=expression RR_BRACKET # COS
    | COT LR_BRACKET float_expression=expression RR_BRACKET # COT
    | DEGREES LR_BRACKET numeric_expression=expression RR_BRACKET # DEGREES
    | EXP LR_BRACKET float_expression=expression RR_BRACKET # EXP
    | FLOOR LR_BRACKET numeric_expression=expression RR_BRACKET # FLOOR
    | LOG LR_BRACKET float_expression=expression (COMMA base=expression)? RR_BRACKET # LOG
    | LOG10 LR_BRACKET float_expression=expression RR_BRACKET # LOG10
    | PI LR_BRACKET RR_BRACKET # PI
    | POWER LR_BRACKET float_expression=expression COMMA y=expression RR_BRACKET # POWER
    | RADIANS LR_BRACKET numeric_expression=expression RR_BRACKET # RADIANS
    | RAND LR_BRACKET seed=expression? RR_BRACKET # RAND
    | ROUND LR_BRACKET numeric_expression=expression COMMA length=expression (COMMA function_=expression)? RR_BRACKET # ROUND
    | SIGN LR_BRACKET numeric_expression=expression RR_BRACKET # MATH_SIGN
    | SIN LR_BRACKET float_expression=expression RR_BRACKET # SIN
    | SQRT LR_BRACKET float_expression=expression RR_BRACKET # SQRT
    | SQUARE LR_BRACKET float_expression=expression RR_BRACKET # SQUARE
    | TAN LR_BRACKET float_expression=expression RR_BRACKET # TAN
    | GREATEST LR_BRACKET expression_list_ RR_BRACKET # GREATEST
    | LEAST LR_BRACKET expression_list_ RR_BRACKET # LEAST
    | CERTENCODED LR_BRACKET certid=expression RR_BRACKET # CERTENCODED
    | CERTPRIVATEKEY LR_BRACKET certid=expression COMMA encryption_password=expression (COMMA decryption_pasword=expression)?
        RR_BRACKET # CERTPRIVATEKEY
    | CURRENT_USER # CURRENT_USER
    | DATABASE_PRINCIPAL_ID LR_BRACKET principal_name=expression? RR_BRACKET # DATABASE_PRINCIPAL_ID
    | HAS_DBACCESS LR_BRACKET database_name=expression RR_BRACKET # HAS_DBACCESS
    | HAS_PERMS_BY_NAME LR_BRACKET securable=expression COMMA securable_class=expression COMMA permission=expression
        (COMMA sub_securable=expression (COMMA sub_securable_class=expression)?)? RR_BRACKET # HAS_PERMS_BY_NAME
    | IS_MEMBER LR_BRACKET group_or_role=expression RR_BRACKET # IS_MEMBER
    | IS_ROLEMEMBER LR_BRACKET role=expression (COMMA database_principal=expression)? RR_BRACKET # IS_ROLEMEMBER
    | IS_SRVROLEMEMBER LR_BRACKET role=expression (COMMA login=expression)? RR_BRACKET # IS_SRVROLEMEMBER
    | LOGINPROPERTY LR_BRACKET login_name=expression COMMA property_name=expression RR_BRACKET # LOGINPROPERTY
    | ORIGINAL_LOGIN LR_BRACKET RR_BRACKET # ORIGINAL_LOGIN
    | PERMISSIONS LR_BRACKET (object_id=expression (COMMA column=expression)?)? RR_BRACKET # PERMISSIONS
    | PWDENCRYPT LR_BRACKET password=expression RR_BRACKET # PWDENCRYPT
    | PWDCOMPARE LR_BRACKET clear_text_password=expression COMMA password_hash=expression (COMMA version=expression)? RR_BRACKET
        # PWDCOMPARE
    | SESSION_USER # SESSION_USER
    | SESSIONPROPERTY LR_BRACKET option_name=expression RR_BRACKET # SESSIONPROPERTY
    | SUSER_ID LR_BRACKET login=expression? RR_BRACKET # SUSER_ID
    | SUSER_NAME LR_BRACKET server_user_sid=expression? RR_BRACKET # SUSER_SNAME
    | SUSER_SID LR_BRACKET (login=expression (COMMA param2=expression)?)? RR_BRACKET # SUSER_SID
    | SUSER_SNAME LR_BRACKET server_user_sid=expression? RR_BRACKET # SUSER_SNAME
    | SYSTEM_USER # SYSTEM_USER
    | USER # USER
    | USER_ID LR_BRACKET user=expression? RR_BRACKET # USER_ID
    | USER_NAME LR_BRACKET id=expression? RR_BRACKET # USER_NAME
    ;

xml_data_type_methods
    : value_method
    | query_method
    | exist_method
    | modify_method
    ;

dateparts_9
    : (
        YEAR
        | YEAR_ABBR
        | QUARTER
        | QUARTER_ABBR
        | MONTH
        | MONTH_ABBR
        | DAY
        | DAY_ABBR
        | WEEK
        | WEEK_ABBR
        | HOUR
        | HOUR_ABBR
        | MINUTE
        | MINUTE_ABBR
        | SECOND
        | SECOND_ABBR
        | MILLISECOND
        | MILLISECOND_ABBR
    )
    ;

dateparts_12
    : dateparts_9
    | DAYOFYEAR
    | DAYOFYEAR_ABBR
    | MICROSECOND
    | MICROSECOND_ABBR
    | NANOSECOND
    | NANOSECOND_ABBR
    ;

dateparts_15
    : dateparts_12
    | WEEKDAY
    | WEEKDAY_ABBR
    | TZOFFSET
    | TZOFFSET_ABBR
    | ISO_WEEK
    | ISO_WEEK_ABBR
    ;

dateparts_datetrunc
    : dateparts_9
    | DAYOFYEAR
    | DAYOFYEAR_ABBR
    | MICROSECOND
    | MICROSECOND_ABBR
    | ISO_WEEK
    | ISO_WEEK_ABBR
    ;

value_method
    : (
        loc_id=LOCAL_ID
        | value_id=full_column_name
        | eventdata=EVENTDATA LR_BRACKET RR_BRACKET
        | query=query_method
        | LR_BRACKET subquery RR_BRACKET
    )
        DOT call=value_call
    ;

value_call
    : (VALUE | VALUE_SQUARE_BRACKET) LR_BRACKET xquery=STRING COMMA sqltype=STRING RR_BRACKET
    ;

query_method
    : (loc_id=LOCAL_ID | value_id=full_column_name | LR_BRACKET subquery RR_BRACKET) DOT call=query_call
    ;

query_call
    : (QUERY | QUERY_SQUARE_BRACKET) LR_BRACKET xquery=STRING RR_BRACKET
    ;

exist_method
    : (loc_id=LOCAL_ID | value_id=full_column_name | LR_BRACKET subquery RR_BRACKET) DOT call=exist_call
    ;

exist_call
    : (EXIST | EXIST_SQUARE_BRACKET) LR_BRACKET xquery=STRING RR_BRACKET
    ;

modify_method
    : (loc_id=LOCAL_ID | value_id=full_column_name | LR_BRACKET subquery RR_BRACKET) DOT call=modify_call
    ;

modify_call
    : (MODIFY | MODIFY_SQUARE_BRACKET) LR_BRACKET xml_dml=STRING RR_BRACKET
    ;

hierarchyid_call
    : GETANCESTOR LR_BRACKET n=expression RR_BRACKET
    | GETDESCENDANT LR_BRACKET child1=expression COMMA child2=expression RR_BRACKET
    | GETLEVEL LR_BRACKET RR_BRACKET
    | ISDESCENDANTOF LR_BRACKET parent_=expression RR_BRACKET
    | GETREPARENTEDVALUE LR_BRACKET oldroot=expression COMMA newroot=expression RR_BRACKET
    | TOSTRING LR_BRACKET RR_BRACKET
    ;

hierarchyid_static_method
    : HIERARCHYID DOUBLE_COLON (GETROOT LR_BRACKET RR_BRACKET | PARSE LR_BRACKET input=expression RR_BRACKET)
    ;

nodes_method
    : (loc_id=LOCAL_ID | value_id=full_column_name | LR_BRACKET subquery RR_BRACKET) DOT NODES LR_BRACKET xquery=STRING
        RR_BRACKET
    ;

switch_section
    : WHEN expression THEN expression
    ;

switch_search_condition_section
    : WHEN search_condition THEN expression
    ;
