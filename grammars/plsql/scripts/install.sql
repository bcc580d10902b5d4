REM Installs the warehouse. Don't run it twice.
rem ---------------------------------------------
SET SERVEROUTPUT ON
SET DEFINE OFF FEEDBACK ON
SET LINESIZE 200 PAGESIZE 0
SET SQLPROMPT 'install> '
WHENEVER SQLERROR EXIT SQL.SQLCODE ROLLBACK
WHENEVER OSERROR EXIT FAILURE
TIMING START install

PROMPT Creating the user; this can't take long...

CREATE USER store IDENTIFIED BY "change_me" DEFAULT TABLESPACE app_data TEMPORARY TABLESPACE temp QUOTA UNLIMITED ON app_data;
GRANT CONNECT, RESOURCE TO store;
GRANT CREATE SESSION, CREATE ANY VIEW, ALTER SYSTEM TO store WITH ADMIN OPTION;
CREATE ROLE store_reader;
PROMPT

PROMPT Creating the tables
ALTER SESSION SET CURRENT_SCHEMA = store;
ALTER SESSION SET NLS_DATE_FORMAT = 'YYYY-MM-DD';
@@schema.sql

CREATE TABLE versions (
    version      VARCHAR2(10) NOT NULL PRIMARY KEY,
    installed_on DATE DEFAULT SYSDATE
);
INSERT INTO versions (version) VALUES ('2.0');
INSERT INTO versions VALUES ('2.1', DATE '2024-05-01');
INSERT ALL
    INTO sites (site_id, site_name) VALUES (1, 'Main hall')
    INTO sites (site_id, site_name) VALUES (2, q'[Children's corner]')
SELECT * FROM dual;
COMMIT;

PROMPT Creating the code
@@orders.pks
@@orders.pkb

CREATE OR REPLACE PROCEDURE log_step (p_text IN VARCHAR2) AS
    PRAGMA AUTONOMOUS_TRANSACTION;
BEGIN
    INSERT INTO steps (text, done_at) VALUES (p_text, SYSTIMESTAMP);
    COMMIT;
END log_step;
/
SHOW ERRORS

CREATE OR REPLACE FUNCTION days_between (p_from DATE, p_to DATE DEFAULT SYSDATE) RETURN NUMBER DETERMINISTIC IS
BEGIN
    RETURN TRUNC(p_to) - TRUNC(p_from);
END;
/
SHOW ERRORS

CREATE OR REPLACE JAVA SOURCE NAMED "Codes" AS
public class Codes {
    // The last digit makes the sum a multiple of ten.
    public static int check(String code) {
        int sum = 0;
        for (int i = 0; i < code.length(); i++) {
            sum += (code.charAt(i) - '0') * (i % 2 == 0 ? 1 : 3);
        }
        return (10 - sum % 10) % 10;
    }
}
/

CREATE OR REPLACE PUBLIC SYNONYM log_step FOR store.log_step;
GRANT EXECUTE ON log_step TO PUBLIC;
GRANT SELECT, INSERT, UPDATE (status) ON shipments TO store_reader;

PROMPT Filling the tables
SET FEEDBACK OFF
DECLARE
    l_count PLS_INTEGER;
BEGIN
    SELECT COUNT(*) INTO l_count FROM user_tables WHERE table_name = 'OLD_STOCK';
    IF l_count > 0 THEN
        EXECUTE IMMEDIATE 'INSERT INTO stock SELECT * FROM old_stock WHERE quantity > :least' USING 0;
        log_step('copied ' || SQL%ROWCOUNT || ' rows');
        EXECUTE IMMEDIATE 'DROP TABLE old_stock PURGE';
    END IF;
    DBMS_STATS.GATHER_SCHEMA_STATS(ownname => 'STORE', cascade => TRUE);
EXCEPTION
    WHEN OTHERS THEN
        DBMS_OUTPUT.PUT_LINE(SQLERRM);
        ROLLBACK;
        RAISE;
END;
/

BEGIN
    DBMS_SCHEDULER.CREATE_JOB(
        job_name        => 'NIGHTLY_STOCK',
        job_type        => 'STORED_PROCEDURE',
        job_action      => 'store.recount',
        start_date      => SYSTIMESTAMP,
        repeat_interval => 'FREQ=DAILY; BYHOUR=3',
        enabled         => TRUE
    );
END;
/

SET TRANSACTION READ ONLY;
SELECT object_type, COUNT(*) FROM user_objects WHERE status = 'INVALID' GROUP BY object_type;
COMMIT;

CLEAR SCREEN
TIMING STOP
PROMPT Done.
EXIT
