-- The work of a DBA: roles, settings, maintenance, archives.

CREATE ROLE shop_reader NOLOGIN;
CREATE ROLE shop_writer WITH NOLOGIN IN ROLE shop_reader;
CREATE USER anna WITH LOGIN PASSWORD 'secret' VALID UNTIL '2026-01-01' CONNECTION LIMIT 10 IN ROLE shop_writer;
ALTER ROLE anna SET search_path TO sales, public;
ALTER ROLE anna IN DATABASE shop SET statement_timeout = '30s';
ALTER USER anna WITH PASSWORD 'more secret' CREATEDB;
GRANT shop_reader TO anna WITH ADMIN OPTION;
REVOKE shop_writer FROM anna CASCADE;

CREATE DATABASE shop WITH OWNER = anna ENCODING = 'UTF8' LC_COLLATE = 'C' TEMPLATE = template0 TABLESPACE = pg_default CONNECTION LIMIT = -1;
ALTER DATABASE shop SET timezone TO 'UTC';
ALTER SYSTEM SET shared_buffers = '4GB';
ALTER SYSTEM SET log_min_duration_statement = 250;
SELECT pg_reload_conf();

\c shop
SET search_path = sales, public;
SET statement_timeout = 0;
SET SESSION work_mem TO '64MB';
SET TIME ZONE 'Europe/Berlin';
SHOW all;
SHOW server_version;
RESET work_mem;

-- Blocked sessions and the sessions that block them.
SELECT a.pid, a.usename, a.state, now() - a.query_start AS runs_for, pg_blocking_pids(a.pid) AS waits_for, left(a.query, 100) AS query
FROM pg_stat_activity a
WHERE a.state <> 'idle' AND a.pid <> pg_backend_pid()
ORDER BY a.query_start;
SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE state = 'idle in transaction' AND state_change < now() - interval '1 hour';

SELECT n.nspname || '.' || c.relname AS "table", pg_size_pretty(pg_total_relation_size(c.oid)) AS size, c.reltuples::bigint
FROM pg_catalog.pg_class c
LEFT JOIN pg_namespace n ON n.oid = c.relnamespace
WHERE c.relkind IN ('r', 'm') AND n.nspname !~ '^pg_' AND c.oid = 'sales.orders'::regclass
ORDER BY pg_total_relation_size(c.oid) DESC
LIMIT 10;

VACUUM (VERBOSE, ANALYZE) sales.orders;
VACUUM FULL stock.movements;
ANALYZE sales.customers (name, email);
REINDEX TABLE CONCURRENTLY sales.customers;
CLUSTER sales.customers USING customers_pkey;
REFRESH MATERIALIZED VIEW CONCURRENTLY sales.monthly_totals;
CREATE INDEX CONCURRENTLY IF NOT EXISTS movements_moved_at_idx ON stock.movements USING brin (moved_at) WITH (pages_per_range = 32);
DROP INDEX CONCURRENTLY IF EXISTS stock.movements_moved_at_idx;
CHECKPOINT;

-- Moves last year's orders to the archive.
CREATE SCHEMA IF NOT EXISTS archive;
BEGIN ISOLATION LEVEL REPEATABLE READ;
LOCK TABLE sales.orders IN SHARE ROW EXCLUSIVE MODE;
CREATE TABLE archive.orders_2023 AS TABLE sales.orders_2023 WITH DATA;
WITH moved AS (
    DELETE FROM sales.orders o USING sales.customers c
    WHERE o.customer_id = c.id AND o.ordered_on < '2023-01-01'
    RETURNING o.*
)
INSERT INTO archive.orders SELECT * FROM moved;
ALTER TABLE sales.orders DETACH PARTITION sales.orders_2023;
SAVEPOINT before_drop;
DROP TABLE IF EXISTS sales.orders_2023, sales.orders_2022 CASCADE;
ROLLBACK TO SAVEPOINT before_drop;
RELEASE SAVEPOINT before_drop;
COMMIT;

-- Imports the supplier's new prices.
CREATE TEMP TABLE prices (sku text PRIMARY KEY, price numeric) ON COMMIT PRESERVE ROWS;
COPY prices (sku, price) FROM STDIN WITH (FORMAT csv, HEADER, DELIMITER ';', NULL '', ENCODING 'UTF8');
sku;price
A-1;20.50
"it's; new";7
\.
\copy prices from 'prices.csv' with csv header

INSERT INTO stock.products AS p (sku, title, price)
SELECT sku, sku, price FROM prices
ON CONFLICT (sku) DO UPDATE SET price = excluded.price, title = coalesce(p.title, excluded.title)
WHERE p.price IS DISTINCT FROM excluded.price
RETURNING p.id, p.price AS new_price;

INSERT INTO stock.cart_items DEFAULT VALUES ON CONFLICT ON CONSTRAINT cart_items_pkey DO NOTHING;

MERGE INTO stock.products AS p
USING prices AS n ON p.sku = n.sku
WHEN MATCHED AND n.price > 0 THEN
    UPDATE SET price = n.price
WHEN NOT MATCHED THEN
    INSERT (sku, title, price) VALUES (n.sku, n.sku, n.price);

UPDATE stock.products SET (price, title) = (SELECT n.price, upper(title) FROM prices n WHERE n.sku = products.sku)
FROM prices
WHERE products.sku = prices.sku AND products.price <> prices.price;
TRUNCATE TABLE prices, stock.cart_items RESTART IDENTITY CASCADE;

COPY (SELECT * FROM sales.orders WHERE status = 'open') TO '/tmp/open.csv' WITH CSV HEADER;
COPY sales.customers TO PROGRAM 'gzip > /tmp/customers.gz';

DO $$
DECLARE
    part regclass;
BEGIN
    FOR part IN SELECT inhrelid FROM pg_inherits WHERE inhparent = 'sales.orders'::regclass LOOP
        EXECUTE format('ANALYZE %s', part);
        RAISE NOTICE 'analyzed %', part;
    END LOOP;
END
$$;

PREPARE open_orders (bigint, date) AS SELECT * FROM sales.orders WHERE customer_id = $1 AND ordered_on > $2;
EXECUTE open_orders (42, '2024-01-01');
DEALLOCATE open_orders;

BEGIN;
DECLARE latest NO SCROLL CURSOR FOR SELECT * FROM sales.orders ORDER BY id DESC FOR UPDATE SKIP LOCKED;
FETCH FORWARD 100 FROM latest;
UPDATE sales.orders SET note = NULL WHERE CURRENT OF latest;
CLOSE latest;
END;

CALL sales.cancel_order(17);
CREATE PUBLICATION shop_changes FOR TABLE sales.orders, sales.customers WITH (publish = 'insert, update');
CREATE SUBSCRIPTION shop_copy CONNECTION 'host=db1 dbname=shop' PUBLICATION shop_changes WITH (copy_data = false);
SELECT slot_name, pg_wal_lsn_diff(pg_current_wal_lsn(), restart_lsn) AS behind FROM pg_replication_slots \gx
LISTEN orders;
NOTIFY orders, 'done';
REASSIGN OWNED BY anna TO CURRENT_USER;
DROP OWNED BY anna;
DROP ROLE IF EXISTS anna;
