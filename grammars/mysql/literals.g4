// Numbers, strings and other literals.
parser grammar literals;

ulong_number
    : (INT_NUMBER | LONG_NUMBER | ULONGLONG_NUMBER | HEX_NUMBER | DECIMAL_NUMBER | FLOAT_NUMBER)
    ;

real_ulong_number
    : (INT_NUMBER | LONG_NUMBER | ULONGLONG_NUMBER | HEX_NUMBER)
    ;

ulonglongNumber
    : (INT_NUMBER | LONG_NUMBER | ULONGLONG_NUMBER | DECIMAL_NUMBER | FLOAT_NUMBER)
    ;

real_ulonglong_number
    : INT_NUMBER
    | {this.isServerVersionGe80017()}? HEX_NUMBER
    | ULONGLONG_NUMBER
    | LONG_NUMBER
    ;

signedLiteral
    : literal
    | PLUS_OPERATOR ulong_number
    | MINUS_OPERATOR ulong_number
    ;

signedLiteralOrNull
    : signedLiteral
    | {this.isServerVersionGe80024()}? nullAsLiteral
    ;

literal
    : textLiteral
    | numLiteral
    | temporalLiteral
    | nullLiteral
    | boolLiteral
    | UNDERSCORE_CHARSET? (HEX_NUMBER | BIN_NUMBER)
    ;

literalOrNull
    : literal
    | {this.isServerVersionGe80024()}? nullAsLiteral
    ;

nullAsLiteral
    : NULL_SYMBOL
    ;

stringList
    : OPEN_PAR_SYMBOL textString (COMMA_SYMBOL textString)* CLOSE_PAR_SYMBOL
    ;

textStringLiteral
    : value=SINGLE_QUOTED_TEXT
    | {this.isTextStringLiteral()}? value=DOUBLE_QUOTED_TEXT
    ;

textString
    : textStringLiteral
    | HEX_NUMBER
    | BIN_NUMBER
    ;

textStringHash
    : textStringLiteral
    | {this.isServerVersionGe80017()}? HEX_NUMBER
    ;

// Several strings in a row are one string.
textLiteral
    : (UNDERSCORE_CHARSET? textStringLiteral | NCHAR_TEXT) textStringLiteral*
    ;

textStringNoLinebreak
    : textStringLiteral
    ;

textStringLiteralList
    : textStringLiteral (COMMA_SYMBOL textStringLiteral)*
    ;

numLiteral
    : int64Literal
    | DECIMAL_NUMBER
    | FLOAT_NUMBER
    ;

boolLiteral
    : (FALSE_SYMBOL | TRUE_SYMBOL)
    ;

nullLiteral
    : (NULL2_SYMBOL | NULL_SYMBOL)
    ;

int64Literal
    : (INT_NUMBER | LONG_NUMBER | ULONGLONG_NUMBER)
    ;

temporalLiteral
    : DATE_SYMBOL SINGLE_QUOTED_TEXT
    | TIME_SYMBOL SINGLE_QUOTED_TEXT
    | TIMESTAMP_SYMBOL SINGLE_QUOTED_TEXT
    ;

floatOptions
    : fieldLength
    | precision
    ;

standardFloatOptions
    : fieldLength
    ;

precision
    : OPEN_PAR_SYMBOL INT_NUMBER COMMA_SYMBOL INT_NUMBER CLOSE_PAR_SYMBOL
    ;
