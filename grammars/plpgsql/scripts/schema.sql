-- The schema of a small shop. Run it in an empty database:
--   psql -v ON_ERROR_STOP=1 -f schema.sql shop
\set ON_ERROR_STOP on

BEGIN;

SET LOCAL client_min_messages TO warning;
SET LOCAL lock_timeout = '5s';

CREATE EXTENSION IF NOT EXISTS citext;
CREATE EXTENSION IF NOT EXISTS pg_trgm WITH SCHEMA public;
CREATE EXTENSION IF NOT EXISTS btree_gist;

CREATE SCHEMA IF NOT EXISTS sales;
CREATE SCHEMA stock AUTHORIZATION CURRENT_USER;
COMMENT ON SCHEMA sales IS 'Customers, orders and what they pay';

CREATE TYPE sales.order_status AS ENUM ('draft', 'open', 'shipped', 'cancelled');
CREATE TYPE sales.address AS (street text, city varchar(80), zip char(5), country char(2));
CREATE DOMAIN sales.email AS citext
    CONSTRAINT email_has_at CHECK (VALUE ~ '^[^@\s]+@[^@\s]+$');
CREATE DOMAIN sales.amount numeric(12, 2) NOT NULL DEFAULT 0 CHECK (VALUE >= 0);

CREATE SEQUENCE sales.invoice_numbers AS bigint START WITH 1000 INCREMENT BY 1 NO MAXVALUE CACHE 20;

CREATE TABLE sales.customers (
    id bigint GENERATED ALWAYS AS IDENTITY PRIMARY KEY,
    public_id uuid NOT NULL DEFAULT gen_random_uuid() UNIQUE,
    name text NOT NULL,
    email sales.email,
    billing sales.address,
    tags text[] NOT NULL DEFAULT '{}',
    settings jsonb NOT NULL DEFAULT '{}'::jsonb,
    "Discount %" numeric(5, 2) CHECK ("Discount %" BETWEEN 0 AND 100),
    created_at timestamptz NOT NULL DEFAULT now(),
    updated_at timestamp with time zone,
    search tsvector GENERATED ALWAYS AS (to_tsvector('simple'::regconfig, coalesce(name, ''))) STORED
);

CREATE TABLE sales.orders (
    id bigserial,
    customer_id bigint NOT NULL REFERENCES sales.customers (id) ON UPDATE CASCADE ON DELETE RESTRICT,
    status sales.order_status NOT NULL DEFAULT 'draft',
    ordered_on date NOT NULL DEFAULT CURRENT_DATE,
    total sales.amount,
    note varchar(500) COLLATE "C",
    owner name DEFAULT CURRENT_USER,
    CONSTRAINT orders_pk PRIMARY KEY (id, ordered_on),
    CONSTRAINT orders_total_check CHECK (status <> 'shipped' OR total > 0) NOT VALID
) PARTITION BY RANGE (ordered_on);

CREATE TABLE sales.orders_2023 PARTITION OF sales.orders FOR VALUES FROM ('2023-01-01') TO ('2024-01-01');
CREATE TABLE sales.orders_2024 PARTITION OF sales.orders
    FOR VALUES FROM ('2024-01-01') TO ('2025-01-01') WITH (fillfactor = 90);
CREATE TABLE sales.orders_rest PARTITION OF sales.orders DEFAULT;

CREATE UNLOGGED TABLE stock.cart_items (
    session uuid NOT NULL,
    product_id integer NOT NULL,
    quantity smallint NOT NULL DEFAULT 1 CHECK (quantity > 0),
    PRIMARY KEY (session, product_id)
) WITH (autovacuum_enabled = true, fillfactor = 70);

CREATE TABLE stock.products (
    id serial PRIMARY KEY,
    sku text NOT NULL,
    title text NOT NULL,
    price numeric(10, 2) NOT NULL,
    weight double precision,
    dimensions real[3],
    available daterange,
    UNIQUE (sku) INCLUDE (title),
    EXCLUDE USING gist (sku WITH =, available WITH &&) WHERE (available IS NOT NULL)
);

CREATE TABLE stock.movements (
    LIKE stock.cart_items INCLUDING DEFAULTS INCLUDING CONSTRAINTS EXCLUDING INDEXES,
    moved_at timestamp(3) without time zone DEFAULT (now() AT TIME ZONE 'utc') NOT NULL,
    reason text DEFAULT 'sale'::text,
    FOREIGN KEY (product_id) REFERENCES stock.products ON DELETE SET NULL DEFERRABLE INITIALLY DEFERRED
);

ALTER TABLE stock.cart_items
    ADD CONSTRAINT cart_items_product_fk FOREIGN KEY (product_id) REFERENCES stock.products (id) MATCH SIMPLE,
    ADD COLUMN IF NOT EXISTS added_at timestamptz DEFAULT now(),
    ALTER COLUMN quantity TYPE integer USING quantity::integer,
    ALTER COLUMN quantity SET STATISTICS 500;

CREATE INDEX customers_name_trgm ON sales.customers USING gin (name gin_trgm_ops);
CREATE UNIQUE INDEX IF NOT EXISTS customers_email_key ON sales.customers (lower(email::text)) WHERE email IS NOT NULL;
CREATE INDEX orders_open_idx ON sales.orders (customer_id, ordered_on DESC NULLS LAST) INCLUDE (total)
    WHERE status IN ('open', 'shipped');
CREATE INDEX ON sales.customers ((settings ->> 'language'), created_at);
CREATE STATISTICS sales.orders_stats (dependencies, ndistinct) ON customer_id, status FROM sales.orders;

CREATE VIEW sales.open_orders WITH (security_barrier = true) AS
SELECT o.id, o.ordered_on, c.name AS customer, o.total
FROM sales.orders AS o
JOIN sales.customers c ON c.id = o.customer_id
WHERE o.status = 'open';

CREATE OR REPLACE VIEW stock.cheap_products AS
SELECT * FROM stock.products WHERE price < 10 WITH LOCAL CHECK OPTION;

CREATE MATERIALIZED VIEW sales.monthly_totals AS
SELECT date_trunc('month', ordered_on)::date AS month, sum(total) AS total, count(*) FILTER (WHERE status = 'cancelled') AS cancelled
FROM sales.orders
GROUP BY 1
WITH NO DATA;
CREATE UNIQUE INDEX ON sales.monthly_totals (month);

CREATE FUNCTION sales.touch() RETURNS trigger
LANGUAGE plpgsql
AS $$
BEGIN
    IF NEW IS DISTINCT FROM OLD THEN
        NEW.updated_at := now();
    END IF;
    RETURN NEW;
END;
$$;

CREATE OR REPLACE FUNCTION sales.order_total(order_id bigint, OUT net numeric, OUT gross numeric, tax numeric DEFAULT 0.19)
    RETURNS record
    LANGUAGE sql
    STABLE PARALLEL SAFE
    SET search_path = sales, pg_temp
AS $body$
    SELECT o.total, round(o.total * (1 + $2), 2) FROM orders o WHERE o.id = $1;
$body$;

CREATE OR REPLACE FUNCTION sales.find_customers(term text, VARIADIC only_tags text[] DEFAULT NULL)
RETURNS TABLE (id bigint, name text, rank real) AS
$$
DECLARE
    query constant tsquery := plainto_tsquery('simple', term);
BEGIN
    RETURN QUERY
        SELECT c.id, c.name, ts_rank(c.search, query) FROM sales.customers c
        WHERE c.search @@ query AND (only_tags IS NULL OR c.tags && only_tags);
END
$$ LANGUAGE plpgsql STABLE SECURITY DEFINER COST 50 ROWS 20;

CREATE PROCEDURE sales.cancel_order(IN order_id bigint, INOUT done boolean DEFAULT false)
LANGUAGE plpgsql AS $$
BEGIN
    UPDATE sales.orders SET status = 'cancelled' WHERE id = order_id AND status <> 'shipped';
    done := FOUND;
END $$;

CREATE AGGREGATE sales.product(double precision) (SFUNC = float8mul, STYPE = double precision, INITCOND = '1');

CREATE TRIGGER customers_touch
    BEFORE UPDATE OF name, email ON sales.customers
    FOR EACH ROW
    WHEN (OLD.name IS DISTINCT FROM NEW.name OR OLD.email IS DISTINCT FROM NEW.email)
    EXECUTE FUNCTION sales.touch();

CREATE CONSTRAINT TRIGGER orders_check AFTER INSERT OR UPDATE ON sales.customers
    DEFERRABLE INITIALLY DEFERRED
    FOR EACH ROW EXECUTE PROCEDURE sales.touch();

CREATE RULE no_delete AS ON DELETE TO stock.products DO INSTEAD NOTHING;

ALTER TABLE sales.customers ENABLE ROW LEVEL SECURITY;
CREATE POLICY own_customers ON sales.customers
    AS PERMISSIVE FOR SELECT TO PUBLIC
    USING (settings ->> 'owner' = current_user OR pg_has_role('shop_admin', 'member'));
CREATE POLICY no_anonymous ON sales.customers AS RESTRICTIVE FOR ALL USING (true) WITH CHECK (email IS NOT NULL);

GRANT USAGE ON SCHEMA sales, stock TO shop_reader, shop_writer;
GRANT SELECT ON ALL TABLES IN SCHEMA sales TO shop_reader;
GRANT SELECT (id, name), INSERT, UPDATE (name, email) ON sales.customers TO shop_writer WITH GRANT OPTION;
GRANT EXECUTE ON FUNCTION sales.order_total(bigint, numeric) TO PUBLIC;
GRANT USAGE, SELECT ON ALL SEQUENCES IN SCHEMA sales TO shop_writer;
REVOKE ALL ON sales.orders FROM PUBLIC;
ALTER DEFAULT PRIVILEGES IN SCHEMA sales GRANT SELECT ON TABLES TO shop_reader;

COMMENT ON TABLE sales.customers IS 'Who buys';
COMMENT ON COLUMN sales.customers."Discount %" IS 'On every order; it''s not for resellers';
COMMENT ON FUNCTION sales.order_total(bigint, numeric) IS NULL;

INSERT INTO stock.products (sku, title, price, available) VALUES
    ('A-1', 'Lamp', 19.90, '[2024-01-01,)'),
    ('A-2', E'Chair\n(blue)', 49, NULL),
    ('A-3', U&'T\00FCrschild', 5.5, daterange('2024-01-01', '2024-12-31', '[]'));

COMMIT;
