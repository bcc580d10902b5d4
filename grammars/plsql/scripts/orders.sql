SET SERVEROUTPUT ON
WHENEVER SQLERROR EXIT FAILURE ROLLBACK

CREATE OR REPLACE TYPE address_t FORCE AS OBJECT (
    street      VARCHAR2(100),
    city        VARCHAR2(50),
    postal_code VARCHAR2(10),
    country     CHAR(2),
    CONSTRUCTOR FUNCTION address_t (street VARCHAR2, city VARCHAR2) RETURN SELF AS RESULT,
    MEMBER FUNCTION one_line (separator IN VARCHAR2 := ', ') RETURN VARCHAR2,
    MEMBER PROCEDURE move_to (SELF IN OUT NOCOPY address_t, new_city IN VARCHAR2),
    STATIC FUNCTION unknown RETURN address_t,
    MAP MEMBER FUNCTION sort_key RETURN VARCHAR2
) NOT FINAL;
/

CREATE OR REPLACE TYPE BODY address_t AS
    CONSTRUCTOR FUNCTION address_t (street VARCHAR2, city VARCHAR2) RETURN SELF AS RESULT IS
    BEGIN
        SELF.street := street;
        SELF.city := INITCAP(city);
        SELF.country := 'DE';
        RETURN;
    END;

    MEMBER FUNCTION one_line (separator IN VARCHAR2 := ', ') RETURN VARCHAR2 IS
        l_text VARCHAR2(200);
    BEGIN
        l_text := street || separator || postal_code || ' ' || city;
        RETURN RTRIM(l_text, separator);
    END one_line;

    MEMBER PROCEDURE move_to (SELF IN OUT NOCOPY address_t, new_city IN VARCHAR2) IS
    BEGIN
        SELF.city := new_city;
        SELF.street := NULL;
    END;

    STATIC FUNCTION unknown RETURN address_t IS
    BEGIN
        RETURN NEW address_t(NULL, NULL, NULL, NULL);
    END;

    MAP MEMBER FUNCTION sort_key RETURN VARCHAR2 IS
    BEGIN
        RETURN country || postal_code;
    END;
END;
/

CREATE OR REPLACE TYPE company_address_t UNDER address_t (
    company VARCHAR2(100),
    OVERRIDING MEMBER FUNCTION one_line (separator IN VARCHAR2 := ', ') RETURN VARCHAR2
);
/

CREATE OR REPLACE TYPE id_list AS TABLE OF NUMBER(10);
/
CREATE TYPE phone_list AS VARRAY(5) OF VARCHAR2(25);
/

CREATE OR REPLACE PACKAGE order_api AUTHID DEFINER AS
    /* The public part. */
    c_open      CONSTANT VARCHAR2(10) := 'OPEN';
    c_max_lines CONSTANT PLS_INTEGER := 999;

    e_locked   EXCEPTION;
    e_no_stock EXCEPTION;
    PRAGMA EXCEPTION_INIT(e_locked, -54);
    PRAGMA EXCEPTION_INIT(e_no_stock, -20010);

    SUBTYPE t_amount IS NUMBER(12, 2);
    SUBTYPE t_percent IS PLS_INTEGER RANGE 0 .. 100 NOT NULL;

    TYPE t_line IS RECORD (
        product_id order_lines.product_id%TYPE,
        quantity   PLS_INTEGER NOT NULL := 1,
        price      t_amount DEFAULT 0
    );
    TYPE t_lines IS TABLE OF t_line INDEX BY PLS_INTEGER;
    TYPE t_totals IS TABLE OF t_amount INDEX BY VARCHAR2(30);
    TYPE t_cursor IS REF CURSOR RETURN orders%ROWTYPE;
    TYPE t_any_cursor IS REF CURSOR;

    CURSOR c_open_orders (p_customer_id IN NUMBER, p_since DATE DEFAULT SYSDATE - 30) RETURN orders%ROWTYPE;

    PROCEDURE create_order (
        p_customer_id IN  customers.customer_id%TYPE,
        p_lines       IN  t_lines,
        p_order_id    OUT NOCOPY orders.order_id%TYPE
    );
    PROCEDURE cancel_order (p_order_id IN NUMBER, p_reason IN VARCHAR2 DEFAULT NULL);
    PROCEDURE cancel_order (p_order_no IN VARCHAR2);
    FUNCTION total (p_order_id IN NUMBER, p_with_tax BOOLEAN := TRUE) RETURN t_amount;
    FUNCTION tax_rate (p_country VARCHAR2) RETURN NUMBER DETERMINISTIC PARALLEL_ENABLE;
    FUNCTION open_ids (p_customer_id NUMBER) RETURN id_list PIPELINED;
    FUNCTION setting (p_name VARCHAR2) RETURN VARCHAR2 RESULT_CACHE;
    PROCEDURE log_error (p_where VARCHAR2, p_message VARCHAR2);
END order_api;
/
SHOW ERRORS

CREATE OR REPLACE PACKAGE BODY order_api AS
    g_started  TIMESTAMP WITH TIME ZONE;
    g_user     VARCHAR2(128) := SYS_CONTEXT('USERENV', 'SESSION_USER');
    g_count    PLS_INTEGER := 0;
    TYPE t_cache IS TABLE OF VARCHAR2(4000) INDEX BY VARCHAR2(64);
    g_cache    t_cache;

    CURSOR c_open_orders (p_customer_id IN NUMBER, p_since DATE DEFAULT SYSDATE - 30) RETURN orders%ROWTYPE IS
        SELECT *
          FROM orders o
         WHERE o.customer_id = p_customer_id
           AND o.status = c_open
           AND o.ordered_at >= TRUNC(p_since)
         ORDER BY o.ordered_at DESC;

    -- declared before it is defined
    FUNCTION next_number (p_kind VARCHAR2) RETURN VARCHAR2;

    PROCEDURE log_error (p_where VARCHAR2, p_message VARCHAR2) IS
        PRAGMA AUTONOMOUS_TRANSACTION;
    BEGIN
        INSERT INTO error_log (logged_at, logged_by, place, message, stack)
        VALUES (SYSTIMESTAMP, g_user, p_where, SUBSTR(p_message, 1, 4000), DBMS_UTILITY.FORMAT_ERROR_BACKTRACE);
        COMMIT;
    EXCEPTION
        WHEN OTHERS THEN
            ROLLBACK;
    END log_error;

    PROCEDURE check_lines (p_lines IN t_lines) IS
        l_index PLS_INTEGER := p_lines.FIRST;
        l_seen  t_totals;
    BEGIN
        IF p_lines.COUNT = 0 OR p_lines IS NULL THEN
            RAISE_APPLICATION_ERROR(-20001, 'An order needs a line.');
        ELSIF p_lines.COUNT > c_max_lines THEN
            raise_application_error(-20002, 'Too many lines: ' || p_lines.COUNT || '.', TRUE);
        END IF;

        WHILE l_index IS NOT NULL LOOP
            IF p_lines(l_index).quantity <= 0 THEN
                RAISE VALUE_ERROR;
            END IF;
            IF l_seen.EXISTS(TO_CHAR(p_lines(l_index).product_id)) THEN
                NULL; -- twice the same product is allowed
            ELSE
                l_seen(TO_CHAR(p_lines(l_index).product_id)) := p_lines(l_index).price;
            END IF;
            l_index := p_lines.NEXT(l_index);
        END LOOP;
    END check_lines;

    PROCEDURE create_order (
        p_customer_id IN  customers.customer_id%TYPE,
        p_lines       IN  t_lines,
        p_order_id    OUT NOCOPY orders.order_id%TYPE
    ) IS
        l_customer customers%ROWTYPE;
        l_no       VARCHAR2(20);
        l_errors   NUMBER;
        e_bulk     EXCEPTION;
        PRAGMA EXCEPTION_INIT(e_bulk, -24381);
    BEGIN
        SAVEPOINT before_order;
        check_lines(p_lines);

        SELECT c.*
          INTO l_customer
          FROM customers c
         WHERE c.customer_id = p_customer_id
           FOR UPDATE NOWAIT;

        l_no := next_number('ORDER');
        INSERT INTO orders (order_id, order_no, customer_id, status, ordered_at)
        VALUES (orders_seq.NEXTVAL, l_no, l_customer.customer_id, c_open, SYSDATE)
        RETURNING order_id INTO p_order_id;

        FORALL i IN INDICES OF p_lines SAVE EXCEPTIONS
            INSERT INTO order_lines (order_id, line_no, product_id, quantity, price)
            VALUES (p_order_id, i, p_lines(i).product_id, p_lines(i).quantity, p_lines(i).price);

        g_count := g_count + SQL%ROWCOUNT;
        DBMS_OUTPUT.PUT_LINE('Order ' || l_no || ' has ' || SQL%ROWCOUNT || ' lines.');
    EXCEPTION
        WHEN NO_DATA_FOUND THEN
            ROLLBACK TO SAVEPOINT before_order;
            RAISE_APPLICATION_ERROR(-20003, 'There is no customer ' || p_customer_id || '.');
        WHEN e_bulk THEN
            l_errors := SQL%BULK_EXCEPTIONS.COUNT;
            FOR i IN 1 .. l_errors LOOP
                log_error('create_order', 'Line ' || SQL%BULK_EXCEPTIONS(i).ERROR_INDEX || ': '
                    || SQLERRM(-SQL%BULK_EXCEPTIONS(i).ERROR_CODE));
            END LOOP;
            ROLLBACK TO before_order;
            RAISE;
        WHEN e_locked OR DUP_VAL_ON_INDEX THEN
            ROLLBACK TO before_order;
            log_error(p_where => 'create_order', p_message => SQLERRM);
            RAISE;
    END create_order;

    PROCEDURE cancel_order (p_order_id IN NUMBER, p_reason IN VARCHAR2 DEFAULT NULL) IS
        l_status orders.status%TYPE;
    BEGIN
        BEGIN
            SELECT status INTO l_status FROM orders WHERE order_id = p_order_id;
        EXCEPTION
            WHEN NO_DATA_FOUND THEN
                RETURN;
            WHEN TOO_MANY_ROWS THEN
                l_status := NULL;
        END;

        CASE l_status
            WHEN 'OPEN' THEN
                UPDATE orders
                   SET status = 'CANCELLED', cancelled_at = SYSDATE, reason = NVL(p_reason, 'none given')
                 WHERE order_id = p_order_id;
            WHEN 'SHIPPED' THEN
                RAISE_APPLICATION_ERROR(-20004, 'Order ' || p_order_id || ' is on its way.');
            ELSE
                NULL;
        END CASE;

        CASE
            WHEN SQL%NOTFOUND THEN log_error('cancel_order', 'nothing changed');
            WHEN SQL%ROWCOUNT > 1 THEN RAISE PROGRAM_ERROR;
            ELSE COMMIT;
        END CASE;
    END cancel_order;

    PROCEDURE cancel_order (p_order_no IN VARCHAR2) IS
        l_id orders.order_id%TYPE;
    BEGIN
        SELECT MAX(order_id) INTO l_id FROM orders WHERE order_no = p_order_no;
        cancel_order(l_id);
    END;

    PROCEDURE cancel_all (p_customer_id IN NUMBER) IS
        l_ids id_list;
    BEGIN
        log_error('cancel_all', 'begins');
        BEGIN
            SELECT order_id BULK COLLECT INTO l_ids FROM orders WHERE customer_id = p_customer_id;
        END;
        FOR i IN 1 .. l_ids.COUNT LOOP
            cancel_order(l_ids(i), 'all');
        END LOOP;
    END;

    FUNCTION total (p_order_id IN NUMBER, p_with_tax BOOLEAN := TRUE) RETURN t_amount IS
        l_total   t_amount := 0;
        l_country customers.country%TYPE;
    BEGIN
        FOR r IN (SELECT l.quantity, l.price, c.country
                    FROM order_lines l
                    JOIN orders o ON o.order_id = l.order_id
                    LEFT JOIN customers c ON c.customer_id = o.customer_id
                   WHERE l.order_id = p_order_id)
        LOOP
            l_total := l_total + r.quantity * r.price;
            l_country := r.country;
        END LOOP;
        RETURN CASE WHEN p_with_tax THEN ROUND(l_total * (1 + tax_rate(l_country)), 2) ELSE l_total END;
    END total;

    FUNCTION tax_rate (p_country VARCHAR2) RETURN NUMBER DETERMINISTIC PARALLEL_ENABLE IS
    BEGIN
        RETURN CASE UPPER(p_country)
                   WHEN 'DE' THEN 0.19
                   WHEN 'FR' THEN 0.2
                   ELSE 0
               END;
    END tax_rate;

    FUNCTION open_ids (p_customer_id NUMBER) RETURN id_list PIPELINED IS
        l_order orders%ROWTYPE;
    BEGIN
        OPEN c_open_orders(p_customer_id);
        LOOP
            FETCH c_open_orders INTO l_order;
            EXIT WHEN c_open_orders%NOTFOUND;
            CONTINUE WHEN l_order.order_no LIKE 'TEST%';
            PIPE ROW (l_order.order_id);
        END LOOP;
        CLOSE c_open_orders;
        RETURN;
    EXCEPTION
        WHEN NO_DATA_NEEDED THEN
            IF c_open_orders%ISOPEN THEN
                CLOSE c_open_orders;
            END IF;
    END open_ids;

    FUNCTION setting (p_name VARCHAR2) RETURN VARCHAR2 RESULT_CACHE RELIES_ON (settings) IS
        l_value settings.value%TYPE;
    BEGIN
        SELECT value INTO l_value FROM settings WHERE name = p_name;
        RETURN l_value;
    EXCEPTION WHEN NO_DATA_FOUND THEN RETURN NULL;
    END;

    FUNCTION next_number (p_kind VARCHAR2) RETURN VARCHAR2 IS
        l_next NUMBER;
        l_sql  VARCHAR2(200);
    BEGIN
        l_sql := 'SELECT ' || DBMS_ASSERT.SIMPLE_SQL_NAME(p_kind || '_no_seq') || '.NEXTVAL FROM dual';
        EXECUTE IMMEDIATE l_sql INTO l_next;
        RETURN TO_CHAR(SYSDATE, 'YYYY') || '-' || LPAD(l_next, 6, '0');
    END next_number;

    PROCEDURE archive_orders (p_before IN DATE, p_batch IN PLS_INTEGER := 1000) IS
        TYPE t_ids IS TABLE OF orders.order_id%TYPE;
        TYPE t_rows IS TABLE OF ROWID;
        l_ids   t_ids;
        l_rows  t_rows := t_rows();
        l_moved PLS_INTEGER := 0;
        l_cur   SYS_REFCURSOR;
        l_stmt  CLOB;

        PROCEDURE report (p_text VARCHAR2) IS
        BEGIN
            DBMS_APPLICATION_INFO.SET_CLIENT_INFO(p_text);
        END;
    BEGIN
        l_stmt := q'[SELECT order_id, ROWID FROM orders WHERE ordered_at < :1 AND status <> 'OPEN']';
        OPEN l_cur FOR l_stmt USING p_before;
        <<batches>>
        LOOP
            FETCH l_cur BULK COLLECT INTO l_ids, l_rows LIMIT p_batch;
            EXIT batches WHEN l_ids.COUNT = 0;

            FORALL i IN 1 .. l_ids.COUNT
                INSERT INTO orders_archive SELECT * FROM orders WHERE order_id = l_ids(i);
            FORALL i IN l_rows.FIRST .. l_rows.LAST
                DELETE FROM orders WHERE ROWID = l_rows(i);

            FOR i IN REVERSE 1 .. l_ids.COUNT LOOP
                l_moved := l_moved + SQL%BULK_ROWCOUNT(i);
            END LOOP;
            COMMIT WRITE BATCH NOWAIT;
            report('moved ' || l_moved);
        END LOOP batches;
        CLOSE l_cur;

        l_ids.DELETE;
        l_rows.EXTEND(2);
        l_rows.TRIM;
    END archive_orders;

    FUNCTION monthly_report (p_year IN PLS_INTEGER) RETURN CLOB IS
        l_report CLOB;
        l_line   VARCHAR2(200);
        l_best   NUMBER := 0;
    BEGIN
        DBMS_LOB.CREATETEMPORARY(l_report, TRUE);
        FOR r IN (
            SELECT TO_CHAR(o.ordered_at, 'MM') AS month, COUNT(*) AS orders, SUM(o.total) AS total,
                   SUM(SUM(o.total)) OVER (ORDER BY TO_CHAR(o.ordered_at, 'MM')) AS so_far
              FROM orders o
             WHERE o.ordered_at >= TO_DATE(p_year || '-01-01', 'YYYY-MM-DD')
               AND o.ordered_at < TO_DATE(p_year + 1 || '-01-01', 'YYYY-MM-DD')
             GROUP BY TO_CHAR(o.ordered_at, 'MM')
             ORDER BY month
        ) LOOP
            l_line := r.month || ': ' || r.orders || ' orders, ' || TO_CHAR(r.total, 'FM999G999G990D00');
            IF r.total > l_best THEN
                l_best := r.total;
                l_line := l_line || ' *';
            END IF;
            DBMS_LOB.WRITEAPPEND(l_report, LENGTH(l_line) + 1, l_line || CHR(10));
        END LOOP;
        RETURN l_report;
    EXCEPTION
        WHEN OTHERS THEN
            IF DBMS_LOB.ISTEMPORARY(l_report) = 1 THEN
                DBMS_LOB.FREETEMPORARY(l_report);
            END IF;
            RAISE;
    END monthly_report;

    PROCEDURE merge_prices (p_factor IN NUMBER) IS
        l_ids id_list;
    BEGIN
        MERGE INTO prices p
        USING (SELECT product_id, price FROM price_import WHERE valid = 'Y') i
           ON (p.product_id = i.product_id)
         WHEN MATCHED THEN UPDATE SET p.price = i.price * p_factor
         WHEN NOT MATCHED THEN INSERT (product_id, price) VALUES (i.product_id, i.price);

        UPDATE products
           SET changed_at = SYSDATE
         WHERE product_id IN (SELECT COLUMN_VALUE FROM TABLE(l_ids))
        RETURNING product_id BULK COLLECT INTO l_ids;

        EXECUTE IMMEDIATE 'BEGIN refresh_prices(:a, :b); END;' USING IN p_factor, OUT g_count;
        EXECUTE IMMEDIATE 'TRUNCATE TABLE price_import';
        $IF $$trace_prices $THEN
            log_error('merge_prices', 'done');
        $END
    END merge_prices;
BEGIN
    g_started := SYSTIMESTAMP;
    g_cache('started') := TO_CHAR(g_started, 'YYYY-MM-DD HH24:MI:SS');
    IF g_user IS NULL THEN
        g_user := USER;
    END IF;
EXCEPTION
    WHEN OTHERS THEN
        log_error('start', SQLERRM);
END order_api;
/
SHOW ERRORS

CREATE OR REPLACE TRIGGER orders_bi
    BEFORE INSERT OR UPDATE OF status, reason ON orders
    REFERENCING OLD AS OLD NEW AS NEW
    FOR EACH ROW
    WHEN (new.status IS NOT NULL)
DECLARE
    l_now DATE := SYSDATE;
BEGIN
    IF INSERTING AND :new.order_id IS NULL THEN
        :new.order_id := orders_seq.NEXTVAL;
    ELSIF UPDATING('STATUS') AND :old.status <> :new.status THEN
        INSERT INTO order_history (order_id, old_status, new_status, changed_at)
        VALUES (:old.order_id, :old.status, :new.status, l_now);
    END IF;
    :new.changed_at := l_now;
END orders_bi;
/

CREATE OR REPLACE TRIGGER order_lines_ct
    FOR INSERT OR UPDATE OR DELETE ON order_lines
    COMPOUND TRIGGER

    TYPE t_ids IS TABLE OF BOOLEAN INDEX BY PLS_INTEGER;
    g_changed t_ids;

    PROCEDURE remember (p_id NUMBER) IS
    BEGIN
        g_changed(p_id) := TRUE;
    END;

    BEFORE STATEMENT IS
    BEGIN
        g_changed.DELETE;
    END BEFORE STATEMENT;

    AFTER EACH ROW IS
    BEGIN
        remember(COALESCE(:new.order_id, :old.order_id));
    END AFTER EACH ROW;

    AFTER STATEMENT IS
        l_id PLS_INTEGER := g_changed.FIRST;
    BEGIN
        WHILE l_id IS NOT NULL LOOP
            UPDATE orders SET total = order_api.total(l_id) WHERE order_id = l_id;
            l_id := g_changed.NEXT(l_id);
        END LOOP;
    END AFTER STATEMENT;
END order_lines_ct;
/

CREATE OR REPLACE TRIGGER order_view_io INSTEAD OF DELETE ON open_orders FOR EACH ROW
BEGIN
    order_api.cancel_order(:old.order_id);
END;
/

CREATE OR REPLACE TRIGGER no_drop BEFORE DROP OR TRUNCATE ON DATABASE
BEGIN
    IF ORA_DICT_OBJ_OWNER = 'SHOP' THEN
        RAISE_APPLICATION_ERROR(-20099, 'Not here: ' || ORA_DICT_OBJ_NAME);
    END IF;
END;
/

DECLARE
    l_lines order_api.t_lines;
    l_id    NUMBER;
BEGIN
    l_lines(1).product_id := 17;
    l_lines(1).quantity := 2;
    order_api.create_order(p_customer_id => 1, p_lines => l_lines, p_order_id => l_id);
    DBMS_OUTPUT.PUT_LINE(l_id);
    FOR r IN (SELECT object_name, object_type FROM user_objects WHERE status = 'INVALID') LOOP
        EXECUTE IMMEDIATE 'ALTER ' || r.object_type || ' ' || r.object_name || ' COMPILE';
    END LOOP;
EXCEPTION
    WHEN order_api.e_no_stock THEN
        DBMS_OUTPUT.PUT_LINE('sold out');
END;
/

ALTER PACKAGE order_api COMPILE BODY;
ALTER TRIGGER orders_bi DISABLE;
DROP TRIGGER no_drop;
COMMIT;
EXIT
