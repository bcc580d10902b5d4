import type { DialectId } from "../../grammars/dialects.ts";

/**
 * Valid SQL that a grammar doesn't know, each form with the place where its parser complains: `»`. A statement whose mark
 * stands there is right as far as anybody can tell, and a mark elsewhere in it still counts. Without a `»` the form is a
 * statement that the grammar hardly knows at all.
 *
 * `*` is anything, `a|b` one of these words or signs, `x` any one word or name, `''` a string, `(...)` a pair of brackets.
 */
export const quietForms: Record<DialectId, string> = {
    tsql: `
        » BULK|DENY|RECEIVE|RESTORE|REVOKE *
        RECEIVE » *
        CREATE|ALTER EVENT SESSION *
        ADD|DROP SENSITIVITY *

        BACKUP * WITH » x *
        BACKUP * , » x *
        DBCC » *
        GRANT * » , *
        GRANT * » ENDPOINT|EXTERNAL *
        KILL » x *

        CREATE|ALTER|DROP » AGGREGATE|AVAILABILITY|JSON|SECURITY|SELECTIVE|SPATIAL|VECTOR *
        CREATE|ALTER|DROP EXTERNAL » DATA|FILE|LANGUAGE|MODEL|TABLE *
        CREATE|ALTER|DROP FULLTEXT » INDEX *
        CREATE|ALTER|DROP DATABASE AUDIT|ENCRYPTION|SCOPED » *
        ALTER AVAILABILITY GROUP * » *
        ALTER ENDPOINT * STATE = x »
        ALTER PARTITION FUNCTION * RANGE ( » *
        CREATE|ALTER RESOURCE|WORKLOAD * ( » *
        CREATE|ALTER LOGIN * » CHECK_EXPIRATION|CHECK_POLICY|CREDENTIAL|DEFAULT_DATABASE|DEFAULT_LANGUAGE|SID *
        CREATE|ALTER LOGIN * DEFAULT_LANGUAGE = » x *
        CREATE LOGIN * FROM » EXTERNAL *
        CREATE TYPE * » EXTERNAL|INDEX *
        CREATE TYPE * INDEX » *
        CREATE TYPE * WITH » ( *

        CREATE DATABASE x » AS SNAPSHOT *
        CREATE DATABASE * CONTAINS MEMORY_OPTIMIZED_DATA » *
        ALTER DATABASE x SET * » ( *
        ALTER DATABASE x SET * ( » *
        ALTER DATABASE x SET * » , *
        ALTER DATABASE x SET * AFTER x » SECONDS

        SELECT * FOR » SYSTEM_TIME *
        * IS » DISTINCT|NOT *
        * IS NOT » DISTINCT *
        * OVER » x *
        * OVER x » *
        * WINDOW » x AS *
        * FROM|JOIN|, » OPENDATASOURCE|OPENQUERY|OPENROWSET *
        * OPENDATASOURCE|OPENQUERY|OPENROWSET ( * » *
        * GROUP BY * WITH » CUBE|ROLLUP *
        * GROUP BY * WITH CUBE|ROLLUP » *
        * ORDER BY * » UNION *
        * OPTION ( * » *
        * XMLNAMESPACES ( * » *
        * CONTAINS|CONTAINSTABLE|FREETEXT|FREETEXTTABLE ( * » , LANGUAGE *
        * » { D|FN|T|TS *
        * » << *
        * » >> *
        * » < < *
        * » > > *
        * AI_GENERATE_EMBEDDINGS|JSON|REGEXP_LIKE|VECTOR ( * » *
        * » AI_GENERATE_EMBEDDINGS|REGEXP_LIKE ( *
        * REGEXP_LIKE (...) » *

        * » $EDGE_ID|$FROM_ID|$NODE_ID|$TO_ID *
        * $EDGE_ID|$FROM_ID|$NODE_ID|$TO_ID » *
        * MATCH » ( *
        CREATE TABLE * ) » AS EDGE|NODE *

        * x » : : *
        * : : » *
        * x . » x ( *
        * . x » ( *

        CREATE TABLE * GENERATED » *
        CREATE TABLE * PERIOD » FOR *
        CREATE TABLE * HASH » (|WITH *
        CREATE TABLE * WITH ( MEMORY_OPTIMIZED » *
        CREATE TABLE * » WITH ( CLUSTERED|DISTRIBUTION|HEAP *
        CREATE TABLE * INDEX x (...) , » *
        CREATE|ALTER TABLE * XML ( » *
        CREATE|ALTER TABLE * COLUMN_ENCRYPTION_KEY = » *
        CREATE|ALTER TABLE * REFERENCES x » *
        CREATE|ALTER TABLE * REFERENCES x . x » *
        CREATE|ALTER|DECLARE * SYS » . GEOGRAPHY|GEOMETRY|HIERARCHYID|SYSNAME *
        CREATE * INDEX * ) ON x ( » *
        CREATE * INDEX * ) ON x » ( *
        CREATE * INDEX * WITH » FILLFACTOR|PAD_INDEX *
        DROP INDEX * WITH » ( *

        ALTER TABLE * SET ( » *
        ALTER TABLE * WITH CHECK|NOCHECK ADD CONSTRAINT x » *
        ALTER TABLE * WITH CHECK|NOCHECK » CHECK|NOCHECK *
        ALTER TABLE * CONSTRAINT » ALL *
        ALTER TABLE * ADD » INDEX *
        ALTER TABLE * ALTER COLUMN * WITH » ( *
        ALTER TABLE * DEFAULT * WITH » VALUES *
        ALTER TABLE * DISABLE|ENABLE » CHANGE_TRACKING *
        ALTER TABLE * DROP * » IF *
        ALTER TABLE * DROP * WITH » ( *

        CREATE|ALTER PROC|PROCEDURE * » CURSOR|NOT|NULL *
        CREATE FUNCTION * RETURNS TABLE » ( *
        * IF » UPDATE ( *
        * UPDATE ( x ) » *
        DECLARE * , x » CURSOR *
        DECLARE * FOR » READ ONLY *
        DECLARE * VECTOR ( x , » *
        EXEC|EXECUTE * WITH » RECOMPILE|RESULT *
        EXEC|EXECUTE * WITH RECOMPILE|RESULT » *
        EXEC|EXECUTE ( * + » *
        RAISERROR (...) WITH x » , *
        SET x » , x *
        SET STATISTICS * » , *
    `,
    plpgsql: `
        ALTER OPERATOR|SUBSCRIPTION *
        ALTER SYSTEM RESET *
        ALTER ROLE|USER ALL *
        CREATE|ALTER PUBLICATION *
        MERGE *
        COPY|EXPLAIN|PREPARE|WITH * » MERGE *

        * » ALIAS|ASSERT|CONSTANT|DEBUG|DIAGNOSTICS|ELSIF|EXCEPTION|EXIT|FOREACH|GET|INFO|LOG|LOOP|NOTICE|OPEN *
        * » PERFORM|PRINT_STRICT_PARAMS|QUERY|RAISE|RECHECK|REVERSE|ROWTYPE|SLICE|SQLSTATE|STACKED|TYPE|WARNING|WHILE *
        * » USE_COLUMN|USE_VARIABLE|VARIABLE_CONFLICT *

        WITH * ) » CYCLE|SEARCH *
        * GROUP BY » ALL|DISTINCT *
        * USING (...) » AS *
        * AT » LOCAL *
        * NOT » NOT *
        * IS NOT FALSE|NULL|TRUE|UNKNOWN » IS *
        * IS FALSE|NULL|TRUE|UNKNOWN » IS *
        * IS * FALSE|NULL|TRUE|UNKNOWN IS » *
        * » @ x *
        * » B '' *
        * » UESCAPE *
        * JSON_TABLE » ( *
        * JSON_ARRAYAGG|JSON_OBJECTAGG » ( *
        * JSON|JSON_SCALAR|JSON_SERIALIZE ( » ) *
        * » XMLAGG|XMLCOMMENT|XMLTEXT|XMLVALIDATE|XML_IS_WELL_FORMED|XPATH|XPATH_EXISTS ( *
        * XMLATTRIBUTES (...) » , *
        * XMLROOT ( » *
        * » INDENT ) *

        CREATE * FUNCTION|PROCEDURE * » BEGIN|RETURN *
        CREATE OR REPLACE » CONSTRAINT|TRIGGER *
        CREATE OPERATOR » << *
        CREATE OPERATOR » >> *
        CREATE OPERATOR » < < *
        CREATE OPERATOR » > > *
        CREATE STATISTICS » ON *
        CREATE STATISTICS IF NOT EXISTS » ON *
        CREATE|ALTER TABLE * » COMPRESSION|STORAGE x *
        CREATE|ALTER TABLE * » VIRTUAL *
        CREATE|ALTER TABLE * SET DEFAULT|NULL » ( *
        CREATE|ALTER TABLE * UNIQUE » NULLS *

        ALTER DATABASE x » REFRESH *
        ALTER DOMAIN x ADD » NOT *
        ALTER TABLE * DETACH PARTITION * » CONCURRENTLY|FINALIZE *
        ALTER * SET » ACCESS METHOD *
        ALTER * SET » EXPRESSION *
        ALTER * SET STATISTICS|STORAGE » DEFAULT *
        * TO » CURRENT_ROLE *
        GRANT|REVOKE * » ADMIN|FALSE|GRANTED|INHERIT|SET|TRUE *
        GRANT|REVOKE * ON » PARAMETER *
        GRANT|REVOKE * ON PARAMETER » *
        SET SESSION AUTHORIZATION » DEFAULT *
    `,
    plsql: `
        ALTER SYSTEM *
        ALTER SESSION SET x = » *
        ALTER SESSION SET » EVENTS *
        ALTER SESSION SET EVENTS » *
        ALTER|DROP PLUGGABLE *
        CREATE USER x »
        CREATE|ALTER USER x » NO *
        CREATE|ALTER USER * IDENTIFIED BY » VALUES *
        CREATE|ALTER USER * IDENTIFIED BY VALUES » *
        NOAUDIT » *

        * » $ELSE|$ELSIF|$END|$ERROR|$IF|$THEN *
        * » $ x *

        * FROM » CONTAINERS|EXTERNAL *
        * CONTAINERS » ( *
        * FROM|, x . x » ( *
        * FROM x » ( *
        * ( » VALUES ( *
        * » MATCH_RECOGNIZE *
        * MATCH_RECOGNIZE » ( *
        * MATCH_RECOGNIZE ( * » *
        * GROUP BY ALL » *
        * » QUALIFY *
        * » ANNOTATIONS|COMPRESSION|CONNECT|CSV|DECODE|DISABLED|DOMAIN|FIXED|MODE|PKS|XDB *
        * APPROX_RANK|FIRST_VALUE|LAST_VALUE|NTH_VALUE ( * » *
        * JSON|JSON_ARRAY|JSON_ARRAYAGG|JSON_MERGEPATCH|JSON_OBJECT|JSON_OBJECTAGG|JSON_QUERY ( * » *
        * JSON_SERIALIZE|JSON_TABLE|JSON_TRANSFORM|JSON_VALUE ( * » *
        * JSON » { *
        * CLUSTER_DETAILS|CLUSTER_ID|CLUSTER_PROBABILITY|CLUSTER_SET|FEATURE_DETAILS|FEATURE_ID|FEATURE_SET ( * » *
        * FEATURE_VALUE|PREDICTION|PREDICTION_BOUNDS|PREDICTION_COST|PREDICTION_DETAILS ( * » *
        * PREDICTION_PROBABILITY|PREDICTION_SET ( * » *

        INSERT * VALUES (...) » , *
        MERGE|UPDATE * » FROM|RETURNING *
        EXPLAIN PLAN * FOR » *
        TRUNCATE * » DEFERRED *

        * FOR x IN * » , *
        * FOR x IN * » BY *
        * FOR x » x IN *
        * » INDICES|PAIRS|VALUES OF *
        * ( * = » > *
        * » => *
        * SELF » AS *
        * END » x
        * AS|IS » MLE *

        CREATE * TYPE * » DEFAULT|DETERMINISTIC|PARALLEL_ENABLE|PIPELINED *
        CREATE * TYPE * » := *
        CREATE * TYPE * FINAL » MEMBER|STATIC *
        CONSTRUCTOR|FINAL|MAP|MEMBER|ORDER|OVERRIDING|STATIC * » DEFAULT|DETERMINISTIC|PARALLEL_ENABLE|PIPELINED *
        FINAL » MEMBER|STATIC *

        CREATE » PLUGGABLE *
        CREATE|DROP » DOMAIN|HYBRID|JSON|MLE|PROPERTY|SEARCH|VECTOR *
        CREATE|DROP x » DOMAIN|DUALITY *
        CREATE OR REPLACE » JSON|MLE|PROPERTY *
        CREATE|ALTER|DROP * » EXISTS|IF|NOT *
        CREATE * VIEW * IDENTIFIER|OID » *
        CREATE * VIEW * IDENTIFIER|OID ( » *
        CREATE TABLE * ORGANIZATION EXTERNAL * » *
        CREATE TABLE * NESTED TABLE » TREAT *
        CREATE TABLE * NESTED TABLE TREAT » *
        CREATE|ALTER TABLE * VALUES LESS THAN ( » DATE|TIMESTAMP *
        CREATE|ALTER TABLE * VALUES LESS THAN ( DATE|TIMESTAMP » *

        ALTER * COMPILE * » *
        ALTER TABLE * » CLUSTERING|GENERATED|ONLINE|RESERVABLE *
        ALTER TABLE * MERGE PARTITIONS * » TO *
        ALTER TABLE * MODIFY » DEFAULT|LOB|NESTED *
        ALTER TABLE * UNUSED COLUMNS » *
        DROP INDEX * » FORCE|ONLINE *
    `,
    mysql: `
        * » CUBE|DENSE_RANK|EMPTY|EXCEPT|FUNCTION|GROUPS|LAG|LEAD|OF|OVER|RANK|RECURSIVE|ROW|ROW_NUMBER|SYSTEM|WINDOW *
        CHANGE|PURGE|RESET|SHOW » MASTER|SLAVE *
        START|STOP » SLAVE *
        CREATE TABLE * » TYPE = *
        EXPLAIN EXTENDED » *
        FLUSH TABLES x » . *
        GRANT * » IDENTIFIED *
        SET PASSWORD * = » PASSWORD *
        * AS » _ *
    `,
};
