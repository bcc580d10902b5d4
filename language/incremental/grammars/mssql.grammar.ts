import type { Grammar } from "./grammar.ts";

/**
 * Few scripts have semicolons. So a word like DECLARE or SELECT begins a statement if it begins a line, unless the text before it is
 * incomplete: after a comma or an operator, after UNION or AS, after an INSERT without its rows.
 */
export const mssql: Grammar = {
    lexer: { nameQuotes: '"[', stringQuotes: "", nameStarts: "#", nameParts: "#@", variableSigns: "@$", nestedComments: true, money: true },
    words: {
        // Words that begin a statement, unless something is still open.
        start: `
            BACKUP BREAK CHECKPOINT CLOSE COMMIT CONTINUE DBCC DEALLOCATE DECLARE DELETE DENY DROP FETCH GOTO GRANT IF KILL OPEN
            PRINT RAISERROR RECONFIGURE RESTORE RETURN REVERT REVOKE ROLLBACK SAVE SHUTDOWN THROW TRUNCATE USE WAITFOR WHILE`,
        select: "SELECT EXEC EXECUTE",
        insert: "INSERT",
        update: "UPDATE MERGE",
        // Words that leave a statement open.
        link: "ALL AND EXCEPT FOR INTERSECT NOT OR ROW ROWS THEN UNION",
        // Objects that are created with a body.
        kind: "FUNCTION PROC PROCEDURE TRIGGER VIEW",
        transaction: "CONVERSATION DIALOG DISTRIBUTED TRAN TRANSACTION",
        keyword: `
            ADD AFTER ANY APPLY ASC AUTHORIZATION BETWEEN BROWSE BULK BY CASCADE CHECK CLUSTERED COLLATE COLUMN COLUMNSTORE
            COMPUTE CONSTRAINT CONTAINS CROSS CURRENT CURRENT_DATE CURRENT_TIME CURRENT_TIMESTAMP CURRENT_USER CURSOR DATABASE
            DEFAULT DESC DISABLE DISTINCT ENABLE ESCAPE EXISTS EXTERNAL FILLFACTOR FIRST FOLLOWING FOREIGN FREETEXT FROM FULL
            GROUP GROUPING HAVING HOLDLOCK IDENTITY IDENTITY_INSERT IDENTITYCOL IN INCLUDE INDEX INNER INSTEAD INTO IS JOIN KEY
            LAST LEFT LIKE LOGIN MATCHED NATIONAL NEXT NOCHECK NOCOUNT NOLOCK NONCLUSTERED NULL NULLIF OF OFF OFFSET ON ONLY
            OPTION ORDER OUTER OUTPUT OVER PARTITION PERCENT PERSISTED PIVOT PRECEDING PRIMARY PRIOR RANGE READ READONLY
            RECOMPILE REFERENCES REPLICATION RETURNS RIGHT ROLE ROWCOUNT ROWGUIDCOL SCHEMA SCHEMABINDING SEQUENCE SESSION_USER
            SOURCE STATISTICS SYNONYM SYSTEM_USER TABLE TABLESAMPLE TARGET TO TOP TSEQUAL UNBOUNDED UNIQUE UNPIVOT USER USING
            WHEN WHERE WITHIN WORK XACT_ABORT
            BIGINT BINARY BIT CHAR DATE DATETIME DATETIME2 DATETIMEOFFSET DECIMAL FLOAT GEOGRAPHY GEOMETRY HIERARCHYID IMAGE
            INT INTEGER MONEY NCHAR NTEXT NUMERIC NVARCHAR REAL ROWVERSION SMALLDATETIME SMALLINT SMALLMONEY SQL_VARIANT
            SYSNAME TEXT TIME TINYINT UNIQUEIDENTIFIER VARBINARY VARCHAR XML
            ALWAYS ANSI_NULLS ANSI_PADDING ANSI_WARNINGS ARITHABORT CHANGE_TRACKING COMMITTED CUBE DEADLOCK_PRIORITY FAST_FORWARD
            FILEGROUP FORCESCAN FORCESEEK FORWARD_ONLY GENERATED ISOLATION KEYSET LOCK_TIMEOUT MAXDOP MEMORY_OPTIMIZED NOEXPAND
            NOWAIT PAGLOCK QUOTED_IDENTIFIER READCOMMITTED READPAST READUNCOMMITTED READ_ONLY REPEATABLE REPEATABLEREAD ROLLUP
            ROWLOCK SCROLL SERIALIZABLE SNAPSHOT SYSTEM_TIME SYSTEM_VERSIONING TABLOCK TABLOCKX TRUNCATE_ONLY UNCOMMITTED UPDLOCK
            XLOCK`,
        function: `
            ABS ACOS ASCII ASIN ATAN ATN2 AVG CAST CEILING CHAR CHARINDEX CHECKSUM CHECKSUM_AGG CHOOSE COALESCE COL_LENGTH
            COL_NAME COLUMNPROPERTY CONCAT CONCAT_WS CONVERT COS COT COUNT COUNT_BIG CUME_DIST DATABASEPROPERTYEX DATALENGTH
            DATEADD DATEDIFF DATEDIFF_BIG DATEFROMPARTS DATENAME DATEPART DATETIME2FROMPARTS DATETIMEFROMPARTS DATETRUNC DAY
            DB_ID DB_NAME DEGREES DENSE_RANK DIFFERENCE EOMONTH ERROR_LINE ERROR_MESSAGE ERROR_NUMBER ERROR_PROCEDURE
            ERROR_SEVERITY ERROR_STATE EXP FIRST_VALUE FLOOR FORMAT GENERATE_SERIES GETDATE GETUTCDATE GREATEST GROUPING
            GROUPING_ID HASHBYTES HOST_NAME IDENT_CURRENT IIF INDEXPROPERTY ISDATE ISJSON ISNULL ISNUMERIC JSON_ARRAY
            JSON_MODIFY JSON_OBJECT JSON_QUERY JSON_VALUE LAG LAST_VALUE LEAD LEAST LEFT LEN LOG LOG10 LOWER LTRIM MAX MIN
            MONTH NCHAR NEWID NEWSEQUENTIALID NTILE NULLIF OBJECT_DEFINITION OBJECT_ID OBJECT_NAME OBJECT_SCHEMA_NAME
            OBJECTPROPERTY OBJECTPROPERTYEX OPENJSON OPENQUERY OPENROWSET OPENXML ORIGINAL_LOGIN PARSE PARSENAME PATINDEX
            PERCENT_RANK PERCENTILE_CONT PERCENTILE_DISC PI POWER QUOTENAME RADIANS RAND RANK REPLACE REPLICATE REVERSE RIGHT
            ROUND ROW_NUMBER RTRIM SCHEMA_ID SCHEMA_NAME SCOPE_IDENTITY SERVERPROPERTY SIGN SIN SOUNDEX SPACE SQRT SQUARE
            STDEV STDEVP STR STRING_AGG STRING_ESCAPE STRING_SPLIT STUFF SUBSTRING SUM SUSER_ID SUSER_NAME SUSER_SNAME
            SWITCHOFFSET SYSDATETIME SYSDATETIMEOFFSET SYSUTCDATETIME TAN TIMEFROMPARTS TODATETIMEOFFSET TRANSLATE TRIM
            TRY_CAST TRY_CONVERT TRY_PARSE TYPE_ID TYPE_NAME UNICODE UPPER USER_ID USER_NAME VAR VARP XACT_STATE YEAR`,
    },
    rules: {
        script: "(_step | GO | END | TRY | CATCH | transaction)*",
        _step: `";" | statement | module | block`,
        block: "BEGIN (TRY | CATCH)? _step* (END (TRY | CATCH)?)?",
        // Everything up to GO belongs to the module.
        module: "_creation kind _head* (AS _step*)?",
        statement: `
            (_word | VALUES | kind | _link | _opening) _rest
            | BEGIN transaction _rest
            | (insert | ^insert) _rows
            | (update | ^update) _settings
            | _creation (_object _settings)?
            | WITH _piece* (^select _rest | ^insert _rows | ^update _settings)?`,
        _creation: "CREATE | ^CREATE | ALTER | ^ALTER | (CREATE | ^CREATE) link (ALTER | ^ALTER)",
        _object: `_word | VALUES | _link | WITH | TRY | CATCH | transaction | insert | update | CREATE`,
        // A later INSERT or UPDATE in the statement, as after WHEN MATCHED THEN, also waits for its rows or its SET.
        _rest: "_part* incomplete?",
        _part: "_word | _phrase | VALUES | _link _opening?",
        incomplete: "(insert | _link ^insert) _rows | (update | _link ^update) _settings",
        // Up to its rows or its SET, a statement can contain words that would otherwise begin another.
        _rows: "_piece* ((VALUES | ^select) _rest)?",
        _settings: "_piece* (^SET _rest)?",
        _piece: "_word | _phrase | _link (_opening | ^insert | ^update)? | insert | update",
        // Ends at the first AS.
        _head: `_word | _phrase | insert | update | (link | operator | ",") (_opening | ^insert | ^update)?`,
        _opening: "^start | ^select | ^SET | ^ELSE",
        _phrase: "WITH | CREATE | ALTER | TRY | CATCH | transaction | kind",
        _link: `link | AS | operator | ","`,
        _word: `name | variable | string | number | keyword | function | start | select | SET | ELSE | "." | ")" | group | case`,
        _inner: `
            name | variable | string | number | keyword | function | start | select | SET | ELSE | "." | group | case | _phrase | _link | VALUES
            | insert | update | ^select | ^insert | ^update | ^SET | ^ELSE`,
        group: `"(" _inner* ")"?`,
        case: "CASE _inner* END?",
    },
};
