// Data types, character sets and collations.
parser grammar dataTypes;

dataTypeDefinition
    : dataType EOF
    ;

dataType
    : type_=(BIGINT_SYMBOL | INT_SYMBOL | MEDIUMINT_SYMBOL | SMALLINT_SYMBOL | TINYINT_SYMBOL) fieldLength? fieldOptions?
    | (type_=REAL_SYMBOL | type_=DOUBLE_SYMBOL PRECISION_SYMBOL?) precision? fieldOptions?
    | type_=(DECIMAL_SYMBOL | FIXED_SYMBOL | FLOAT_SYMBOL | NUMERIC_SYMBOL) floatOptions? fieldOptions?
    | type_=BIT_SYMBOL fieldLength?
    | type_=(BOOLEAN_SYMBOL | BOOL_SYMBOL)
    | type_=CHAR_SYMBOL fieldLength? charsetWithOptBinary?
    | nchar fieldLength? BINARY_SYMBOL?
    | type_=BINARY_SYMBOL fieldLength?
    | (type_=CHAR_SYMBOL VARYING_SYMBOL | type_=VARCHAR_SYMBOL) fieldLength charsetWithOptBinary?
    | (
        type_=NATIONAL_SYMBOL VARCHAR_SYMBOL
        | type_=NVARCHAR_SYMBOL
        | type_=NCHAR_SYMBOL VARCHAR_SYMBOL
        | type_=NATIONAL_SYMBOL CHAR_SYMBOL VARYING_SYMBOL
        | type_=NCHAR_SYMBOL VARYING_SYMBOL
    ) fieldLength BINARY_SYMBOL?
    | type_=VARBINARY_SYMBOL fieldLength
    | type_=YEAR_SYMBOL fieldLength? fieldOptions?
    | type_=DATE_SYMBOL
    | type_=TIME_SYMBOL typeDatetimePrecision?
    | type_=TIMESTAMP_SYMBOL typeDatetimePrecision?
    | type_=DATETIME_SYMBOL typeDatetimePrecision?
    | type_=TINYBLOB_SYMBOL
    | type_=BLOB_SYMBOL fieldLength?
    | type_=(LONGBLOB_SYMBOL | MEDIUMBLOB_SYMBOL)
    | type_=LONG_SYMBOL VARBINARY_SYMBOL
    | type_=LONG_SYMBOL (CHAR_SYMBOL VARYING_SYMBOL | VARCHAR_SYMBOL)? charsetWithOptBinary?
    | type_=TINYTEXT_SYMBOL charsetWithOptBinary?
    | type_=TEXT_SYMBOL fieldLength? charsetWithOptBinary?
    | type_=MEDIUMTEXT_SYMBOL charsetWithOptBinary?
    | type_=LONGTEXT_SYMBOL charsetWithOptBinary?
    | type_=ENUM_SYMBOL stringList charsetWithOptBinary?
    | type_=SET_SYMBOL stringList charsetWithOptBinary?
    | type_=SERIAL_SYMBOL
    | type_=JSON_SYMBOL
    | type_=(GEOMETRYCOLLECTION_SYMBOL | GEOMETRY_SYMBOL | LINESTRING_SYMBOL | MULTILINESTRING_SYMBOL | MULTIPOINT_SYMBOL
        | MULTIPOLYGON_SYMBOL | POINT_SYMBOL | POLYGON_SYMBOL)
    ;

nchar
    : type_=NCHAR_SYMBOL
    | type_=NATIONAL_SYMBOL CHAR_SYMBOL
    ;

realType
    : type_=REAL_SYMBOL
    | type_=DOUBLE_SYMBOL PRECISION_SYMBOL?
    ;

fieldLength
    : OPEN_PAR_SYMBOL (real_ulonglong_number | DECIMAL_NUMBER) CLOSE_PAR_SYMBOL
    ;

fieldOptions
    : (SIGNED_SYMBOL | UNSIGNED_SYMBOL | ZEROFILL_SYMBOL)+
    ;

charsetWithOptBinary
    : ascii
    | unicode
    | BYTE_SYMBOL
    | charset charsetName BINARY_SYMBOL?
    | BINARY_SYMBOL (charset charsetName)?
    ;

ascii
    : ASCII_SYMBOL BINARY_SYMBOL?
    | BINARY_SYMBOL ASCII_SYMBOL
    ;

unicode
    : UNICODE_SYMBOL BINARY_SYMBOL?
    | BINARY_SYMBOL UNICODE_SYMBOL
    ;

wsNumCodepoints
    : OPEN_PAR_SYMBOL real_ulong_number CLOSE_PAR_SYMBOL
    ;

typeDatetimePrecision
    : OPEN_PAR_SYMBOL INT_NUMBER CLOSE_PAR_SYMBOL
    ;

functionDatetimePrecision
    :
    | parentheses
    | OPEN_PAR_SYMBOL INT_NUMBER CLOSE_PAR_SYMBOL
    ;

charsetName
    : textOrIdentifier
    | BINARY_SYMBOL
    | {this.isServerVersionLt80011()}? DEFAULT_SYMBOL
    ;

collationName
    : textOrIdentifier
    | {this.isServerVersionLt80011()}? DEFAULT_SYMBOL
    | {this.isServerVersionGe80018()}? BINARY_SYMBOL
    ;
