--
-- PostgreSQL database dump
--

\restrict k3y

-- Dumped from database version 15.18
-- Dumped by pg_dump version 15.18

SET statement_timeout = 0;
SET lock_timeout = 0;
SET idle_in_transaction_session_timeout = 0;
SET client_encoding = 'UTF8';
SET standard_conforming_strings = on;
SELECT pg_catalog.set_config('search_path', '', false);
SET check_function_bodies = false;
SET xmloption = content;
SET client_min_messages = warning;
SET row_security = off;

--
-- Name: sales; Type: SCHEMA; Schema: -; Owner: postgres
--

CREATE SCHEMA sales;


ALTER SCHEMA sales OWNER TO postgres;

--
-- Name: SCHEMA sales; Type: COMMENT; Schema: -; Owner: postgres
--

COMMENT ON SCHEMA sales IS 'Customers, orders and what they pay';


--
-- Name: stock; Type: SCHEMA; Schema: -; Owner: postgres
--

CREATE SCHEMA stock;


ALTER SCHEMA stock OWNER TO postgres;

--
-- Name: btree_gist; Type: EXTENSION; Schema: -; Owner: -
--

CREATE EXTENSION IF NOT EXISTS btree_gist WITH SCHEMA public;


--
-- Name: EXTENSION btree_gist; Type: COMMENT; Schema: -; Owner: 
--

COMMENT ON EXTENSION btree_gist IS 'support for indexing common datatypes in GiST';


--
-- Name: citext; Type: EXTENSION; Schema: -; Owner: -
--

CREATE EXTENSION IF NOT EXISTS citext WITH SCHEMA public;


--
-- Name: EXTENSION citext; Type: COMMENT; Schema: -; Owner: 
--

COMMENT ON EXTENSION citext IS 'data type for case-insensitive character strings';


--
-- Name: pg_trgm; Type: EXTENSION; Schema: -; Owner: -
--

CREATE EXTENSION IF NOT EXISTS pg_trgm WITH SCHEMA public;


--
-- Name: EXTENSION pg_trgm; Type: COMMENT; Schema: -; Owner: 
--

COMMENT ON EXTENSION pg_trgm IS 'text similarity measurement and index searching based on trigrams';


--
-- Name: address; Type: TYPE; Schema: sales; Owner: postgres
--

CREATE TYPE sales.address AS (
	street text,
	city character varying(80),
	zip character(5),
	country character(2)
);


ALTER TYPE sales.address OWNER TO postgres;

--
-- Name: amount; Type: DOMAIN; Schema: sales; Owner: postgres
--

CREATE DOMAIN sales.amount AS numeric(12,2) NOT NULL DEFAULT 0
	CONSTRAINT amount_check CHECK ((VALUE >= (0)::numeric));


ALTER DOMAIN sales.amount OWNER TO postgres;

--
-- Name: email; Type: DOMAIN; Schema: sales; Owner: postgres
--

CREATE DOMAIN sales.email AS public.citext
	CONSTRAINT email_has_at CHECK ((VALUE OPERATOR(public.~) '^[^@\s]+@[^@\s]+$'::public.citext));


ALTER DOMAIN sales.email OWNER TO postgres;

--
-- Name: order_status; Type: TYPE; Schema: sales; Owner: postgres
--

CREATE TYPE sales.order_status AS ENUM (
    'draft',
    'open',
    'shipped',
    'cancelled'
);


ALTER TYPE sales.order_status OWNER TO postgres;

--
-- Name: cancel_order(bigint, boolean); Type: PROCEDURE; Schema: sales; Owner: postgres
--

CREATE PROCEDURE sales.cancel_order(IN order_id bigint, INOUT done boolean DEFAULT false)
    LANGUAGE plpgsql
    AS $$
BEGIN
    UPDATE sales.orders SET status = 'cancelled' WHERE id = order_id AND status <> 'shipped';
    done := FOUND;
END $$;


ALTER PROCEDURE sales.cancel_order(IN order_id bigint, INOUT done boolean) OWNER TO postgres;

--
-- Name: find_customers(text, text[]); Type: FUNCTION; Schema: sales; Owner: postgres
--

CREATE FUNCTION sales.find_customers(term text, VARIADIC only_tags text[] DEFAULT NULL::text[]) RETURNS TABLE(id bigint, name text, rank real)
    LANGUAGE plpgsql STABLE SECURITY DEFINER COST 50 ROWS 20
    AS $$
DECLARE
    query constant tsquery := plainto_tsquery('simple', term);
BEGIN
    RETURN QUERY
        SELECT c.id, c.name, ts_rank(c.search, query) FROM sales.customers c
        WHERE c.search @@ query AND (only_tags IS NULL OR c.tags && only_tags);
END
$$;


ALTER FUNCTION sales.find_customers(term text, VARIADIC only_tags text[]) OWNER TO postgres;

--
-- Name: order_total(bigint, numeric); Type: FUNCTION; Schema: sales; Owner: postgres
--

CREATE FUNCTION sales.order_total(order_id bigint, OUT net numeric, OUT gross numeric, tax numeric DEFAULT 0.19) RETURNS record
    LANGUAGE sql STABLE PARALLEL SAFE
    SET search_path TO 'sales', 'pg_temp'
    AS $_$
    SELECT o.total, round(o.total * (1 + $2), 2) FROM orders o WHERE o.id = $1;
$_$;


ALTER FUNCTION sales.order_total(order_id bigint, OUT net numeric, OUT gross numeric, tax numeric) OWNER TO postgres;

--
-- Name: touch(); Type: FUNCTION; Schema: sales; Owner: postgres
--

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


ALTER FUNCTION sales.touch() OWNER TO postgres;

--
-- Name: product(double precision); Type: AGGREGATE; Schema: sales; Owner: postgres
--

CREATE AGGREGATE sales.product(double precision) (
    SFUNC = float8mul,
    STYPE = double precision,
    INITCOND = '1'
);


ALTER AGGREGATE sales.product(double precision) OWNER TO postgres;

SET default_tablespace = '';

SET default_table_access_method = heap;

--
-- Name: customers; Type: TABLE; Schema: sales; Owner: postgres
--

CREATE TABLE sales.customers (
    id bigint NOT NULL,
    public_id uuid DEFAULT gen_random_uuid() NOT NULL,
    name text NOT NULL,
    email sales.email,
    billing sales.address,
    tags text[] DEFAULT '{}'::text[] NOT NULL,
    settings jsonb DEFAULT '{}'::jsonb NOT NULL,
    "Discount %" numeric(5,2),
    created_at timestamp with time zone DEFAULT now() NOT NULL,
    updated_at timestamp with time zone,
    search tsvector GENERATED ALWAYS AS (to_tsvector('simple'::regconfig, COALESCE(name, ''::text))) STORED,
    CONSTRAINT "customers_Discount %_check" CHECK ((("Discount %" >= (0)::numeric) AND ("Discount %" <= (100)::numeric)))
);


ALTER TABLE sales.customers OWNER TO postgres;

--
-- Name: TABLE customers; Type: COMMENT; Schema: sales; Owner: postgres
--

COMMENT ON TABLE sales.customers IS 'Who buys';


--
-- Name: COLUMN customers."Discount %"; Type: COMMENT; Schema: sales; Owner: postgres
--

COMMENT ON COLUMN sales.customers."Discount %" IS 'On every order; it''s not for resellers';


--
-- Name: customers_id_seq; Type: SEQUENCE; Schema: sales; Owner: postgres
--

ALTER TABLE sales.customers ALTER COLUMN id ADD GENERATED ALWAYS AS IDENTITY (
    SEQUENCE NAME sales.customers_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1
);


--
-- Name: invoice_numbers; Type: SEQUENCE; Schema: sales; Owner: postgres
--

CREATE SEQUENCE sales.invoice_numbers
    START WITH 1000
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 20;


ALTER TABLE sales.invoice_numbers OWNER TO postgres;

--
-- Name: orders; Type: TABLE; Schema: sales; Owner: postgres
--

CREATE TABLE sales.orders (
    id bigint NOT NULL,
    customer_id bigint NOT NULL,
    status sales.order_status DEFAULT 'draft'::sales.order_status NOT NULL,
    ordered_on date DEFAULT CURRENT_DATE NOT NULL,
    total sales.amount,
    note character varying(500) COLLATE pg_catalog."C",
    owner name DEFAULT CURRENT_USER,
    CONSTRAINT orders_total_check CHECK (((status <> 'shipped'::sales.order_status) OR ((total)::numeric > (0)::numeric)))
)
PARTITION BY RANGE (ordered_on);


ALTER TABLE sales.orders OWNER TO postgres;

--
-- Name: monthly_totals; Type: MATERIALIZED VIEW; Schema: sales; Owner: postgres
--

CREATE MATERIALIZED VIEW sales.monthly_totals AS
 SELECT (date_trunc('month'::text, (orders.ordered_on)::timestamp with time zone))::date AS month,
    sum((orders.total)::numeric) AS total,
    count(*) FILTER (WHERE (orders.status = 'cancelled'::sales.order_status)) AS cancelled
   FROM sales.orders
  GROUP BY ((date_trunc('month'::text, (orders.ordered_on)::timestamp with time zone))::date)
  WITH NO DATA;


ALTER TABLE sales.monthly_totals OWNER TO postgres;

--
-- Name: open_orders; Type: VIEW; Schema: sales; Owner: postgres
--

CREATE VIEW sales.open_orders WITH (security_barrier='true') AS
 SELECT o.id,
    o.ordered_on,
    c.name AS customer,
    o.total
   FROM (sales.orders o
     JOIN sales.customers c ON ((c.id = o.customer_id)))
  WHERE (o.status = 'open'::sales.order_status);


ALTER TABLE sales.open_orders OWNER TO postgres;

--
-- Name: orders_id_seq; Type: SEQUENCE; Schema: sales; Owner: postgres
--

CREATE SEQUENCE sales.orders_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;


ALTER TABLE sales.orders_id_seq OWNER TO postgres;

--
-- Name: orders_id_seq; Type: SEQUENCE OWNED BY; Schema: sales; Owner: postgres
--

ALTER SEQUENCE sales.orders_id_seq OWNED BY sales.orders.id;


--
-- Name: orders_2023; Type: TABLE; Schema: sales; Owner: postgres
--

CREATE TABLE sales.orders_2023 (
    id bigint DEFAULT nextval('sales.orders_id_seq'::regclass) NOT NULL,
    customer_id bigint NOT NULL,
    status sales.order_status DEFAULT 'draft'::sales.order_status NOT NULL,
    ordered_on date DEFAULT CURRENT_DATE NOT NULL,
    total sales.amount,
    note character varying(500) COLLATE pg_catalog."C",
    owner name DEFAULT CURRENT_USER,
    CONSTRAINT orders_total_check CHECK (((status <> 'shipped'::sales.order_status) OR ((total)::numeric > (0)::numeric)))
);


ALTER TABLE sales.orders_2023 OWNER TO postgres;

--
-- Name: orders_2024; Type: TABLE; Schema: sales; Owner: postgres
--

CREATE TABLE sales.orders_2024 (
    id bigint DEFAULT nextval('sales.orders_id_seq'::regclass) NOT NULL,
    customer_id bigint NOT NULL,
    status sales.order_status DEFAULT 'draft'::sales.order_status NOT NULL,
    ordered_on date DEFAULT CURRENT_DATE NOT NULL,
    total sales.amount,
    note character varying(500) COLLATE pg_catalog."C",
    owner name DEFAULT CURRENT_USER,
    CONSTRAINT orders_total_check CHECK (((status <> 'shipped'::sales.order_status) OR ((total)::numeric > (0)::numeric)))
)
WITH (fillfactor='90');


ALTER TABLE sales.orders_2024 OWNER TO postgres;

--
-- Name: orders_rest; Type: TABLE; Schema: sales; Owner: postgres
--

CREATE TABLE sales.orders_rest (
    id bigint DEFAULT nextval('sales.orders_id_seq'::regclass) NOT NULL,
    customer_id bigint NOT NULL,
    status sales.order_status DEFAULT 'draft'::sales.order_status NOT NULL,
    ordered_on date DEFAULT CURRENT_DATE NOT NULL,
    total sales.amount,
    note character varying(500) COLLATE pg_catalog."C",
    owner name DEFAULT CURRENT_USER,
    CONSTRAINT orders_total_check CHECK (((status <> 'shipped'::sales.order_status) OR ((total)::numeric > (0)::numeric)))
);


ALTER TABLE sales.orders_rest OWNER TO postgres;

--
-- Name: cart_items; Type: TABLE; Schema: stock; Owner: postgres
--

CREATE UNLOGGED TABLE stock.cart_items (
    session uuid NOT NULL,
    product_id integer NOT NULL,
    quantity integer DEFAULT 1 NOT NULL,
    added_at timestamp with time zone DEFAULT now(),
    CONSTRAINT cart_items_quantity_check CHECK ((quantity > 0))
)
WITH (autovacuum_enabled='true', fillfactor='70');
ALTER TABLE ONLY stock.cart_items ALTER COLUMN quantity SET STATISTICS 500;


ALTER TABLE stock.cart_items OWNER TO postgres;

--
-- Name: products; Type: TABLE; Schema: stock; Owner: postgres
--

CREATE TABLE stock.products (
    id integer NOT NULL,
    sku text NOT NULL,
    title text NOT NULL,
    price numeric(10,2) NOT NULL,
    weight double precision,
    dimensions real[],
    available daterange
);


ALTER TABLE stock.products OWNER TO postgres;

--
-- Name: cheap_products; Type: VIEW; Schema: stock; Owner: postgres
--

CREATE VIEW stock.cheap_products AS
 SELECT products.id,
    products.sku,
    products.title,
    products.price,
    products.weight,
    products.dimensions,
    products.available
   FROM stock.products
  WHERE (products.price < (10)::numeric)
  WITH LOCAL CHECK OPTION;


ALTER TABLE stock.cheap_products OWNER TO postgres;

--
-- Name: movements; Type: TABLE; Schema: stock; Owner: postgres
--

CREATE TABLE stock.movements (
    session uuid NOT NULL,
    product_id integer NOT NULL,
    quantity smallint DEFAULT 1 NOT NULL,
    moved_at timestamp(3) without time zone DEFAULT (now() AT TIME ZONE 'utc'::text) NOT NULL,
    reason text DEFAULT 'sale'::text,
    CONSTRAINT cart_items_quantity_check CHECK ((quantity > 0))
);


ALTER TABLE stock.movements OWNER TO postgres;

--
-- Name: products_id_seq; Type: SEQUENCE; Schema: stock; Owner: postgres
--

CREATE SEQUENCE stock.products_id_seq
    AS integer
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;


ALTER TABLE stock.products_id_seq OWNER TO postgres;

--
-- Name: products_id_seq; Type: SEQUENCE OWNED BY; Schema: stock; Owner: postgres
--

ALTER SEQUENCE stock.products_id_seq OWNED BY stock.products.id;


--
-- Name: orders_2023; Type: TABLE ATTACH; Schema: sales; Owner: postgres
--

ALTER TABLE ONLY sales.orders ATTACH PARTITION sales.orders_2023 FOR VALUES FROM ('2023-01-01') TO ('2024-01-01');


--
-- Name: orders_2024; Type: TABLE ATTACH; Schema: sales; Owner: postgres
--

ALTER TABLE ONLY sales.orders ATTACH PARTITION sales.orders_2024 FOR VALUES FROM ('2024-01-01') TO ('2025-01-01');


--
-- Name: orders_rest; Type: TABLE ATTACH; Schema: sales; Owner: postgres
--

ALTER TABLE ONLY sales.orders ATTACH PARTITION sales.orders_rest DEFAULT;


--
-- Name: orders id; Type: DEFAULT; Schema: sales; Owner: postgres
--

ALTER TABLE ONLY sales.orders ALTER COLUMN id SET DEFAULT nextval('sales.orders_id_seq'::regclass);


--
-- Name: products id; Type: DEFAULT; Schema: stock; Owner: postgres
--

ALTER TABLE ONLY stock.products ALTER COLUMN id SET DEFAULT nextval('stock.products_id_seq'::regclass);


--
-- Data for Name: customers; Type: TABLE DATA; Schema: sales; Owner: postgres
--

COPY sales.customers (id, public_id, name, email, billing, tags, settings, "Discount %", created_at, updated_at) FROM stdin;
1	7d1f0f2e-52a4-4f0b-9c7e-0b5c2f3f6a01	O'Hara & Söhne; GmbH	info@ohara.example	("Hafenstraße 1",Kiel,24103,DE)	{vip,"a, b"}	{"mail": {"language": "de"}}	\N	2024-01-02 10:00:00+00	\N
2	7d1f0f2e-52a4-4f0b-9c7e-0b5c2f3f6a02	Tab\there \\ and $$	\N	\N	{}	{}	\N	2024-02-03 11:30:00+00	\N
\.


--
-- Data for Name: orders_2023; Type: TABLE DATA; Schema: sales; Owner: postgres
--

COPY sales.orders_2023 (id, customer_id, status, ordered_on, total, note, owner) FROM stdin;
1	1	open	2023-05-06	12.50	\N	anna
\.


--
-- Data for Name: orders_2024; Type: TABLE DATA; Schema: sales; Owner: postgres
--

COPY sales.orders_2024 (id, customer_id, status, ordered_on, total, note, owner) FROM stdin;
2	1	shipped	2024-05-06	99.00	two\nlines	anna
\.


--
-- Data for Name: orders_rest; Type: TABLE DATA; Schema: sales; Owner: postgres
--

COPY sales.orders_rest (id, customer_id, status, ordered_on, total, note, owner) FROM stdin;
3	2	draft	2025-01-01	0.00	\\.	anna
\.


--
-- Data for Name: cart_items; Type: TABLE DATA; Schema: stock; Owner: postgres
--

COPY stock.cart_items (session, product_id, quantity, added_at) FROM stdin;
\.


--
-- Data for Name: movements; Type: TABLE DATA; Schema: stock; Owner: postgres
--

COPY stock.movements (session, product_id, quantity, moved_at, reason) FROM stdin;
\.


--
-- Data for Name: products; Type: TABLE DATA; Schema: stock; Owner: postgres
--

COPY stock.products (id, sku, title, price, weight, dimensions, available) FROM stdin;
1	A-1	Lamp	19.90	\N	\N	[2024-01-01,)
2	A-2	Chair\n(blue)	49.00	\N	\N	\N
3	A-3	Türschild	5.50	\N	\N	[2024-01-01,2025-01-01)
\.


--
-- Name: customers_id_seq; Type: SEQUENCE SET; Schema: sales; Owner: postgres
--

SELECT pg_catalog.setval('sales.customers_id_seq', 2, true);


--
-- Name: invoice_numbers; Type: SEQUENCE SET; Schema: sales; Owner: postgres
--

SELECT pg_catalog.setval('sales.invoice_numbers', 1000, false);


--
-- Name: orders_id_seq; Type: SEQUENCE SET; Schema: sales; Owner: postgres
--

SELECT pg_catalog.setval('sales.orders_id_seq', 3, true);


--
-- Name: products_id_seq; Type: SEQUENCE SET; Schema: stock; Owner: postgres
--

SELECT pg_catalog.setval('stock.products_id_seq', 3, true);


--
-- Name: customers customers_pkey; Type: CONSTRAINT; Schema: sales; Owner: postgres
--

ALTER TABLE ONLY sales.customers
    ADD CONSTRAINT customers_pkey PRIMARY KEY (id);


--
-- Name: customers customers_public_id_key; Type: CONSTRAINT; Schema: sales; Owner: postgres
--

ALTER TABLE ONLY sales.customers
    ADD CONSTRAINT customers_public_id_key UNIQUE (public_id);


--
-- Name: orders orders_pk; Type: CONSTRAINT; Schema: sales; Owner: postgres
--

ALTER TABLE ONLY sales.orders
    ADD CONSTRAINT orders_pk PRIMARY KEY (id, ordered_on);


--
-- Name: orders_2023 orders_2023_pkey; Type: CONSTRAINT; Schema: sales; Owner: postgres
--

ALTER TABLE ONLY sales.orders_2023
    ADD CONSTRAINT orders_2023_pkey PRIMARY KEY (id, ordered_on);


--
-- Name: orders_2024 orders_2024_pkey; Type: CONSTRAINT; Schema: sales; Owner: postgres
--

ALTER TABLE ONLY sales.orders_2024
    ADD CONSTRAINT orders_2024_pkey PRIMARY KEY (id, ordered_on);


--
-- Name: orders_rest orders_rest_pkey; Type: CONSTRAINT; Schema: sales; Owner: postgres
--

ALTER TABLE ONLY sales.orders_rest
    ADD CONSTRAINT orders_rest_pkey PRIMARY KEY (id, ordered_on);


--
-- Name: cart_items cart_items_pkey; Type: CONSTRAINT; Schema: stock; Owner: postgres
--

ALTER TABLE ONLY stock.cart_items
    ADD CONSTRAINT cart_items_pkey PRIMARY KEY (session, product_id);


--
-- Name: products products_pkey; Type: CONSTRAINT; Schema: stock; Owner: postgres
--

ALTER TABLE ONLY stock.products
    ADD CONSTRAINT products_pkey PRIMARY KEY (id);


--
-- Name: products products_sku_available_excl; Type: CONSTRAINT; Schema: stock; Owner: postgres
--

ALTER TABLE ONLY stock.products
    ADD CONSTRAINT products_sku_available_excl EXCLUDE USING gist (sku WITH =, available WITH &&) WHERE ((available IS NOT NULL));


--
-- Name: products products_sku_title_key; Type: CONSTRAINT; Schema: stock; Owner: postgres
--

ALTER TABLE ONLY stock.products
    ADD CONSTRAINT products_sku_title_key UNIQUE (sku) INCLUDE (title);


--
-- Name: customers_email_key; Type: INDEX; Schema: sales; Owner: postgres
--

CREATE UNIQUE INDEX customers_email_key ON sales.customers USING btree (lower((email)::text)) WHERE (email IS NOT NULL);


--
-- Name: customers_expr_created_at_idx; Type: INDEX; Schema: sales; Owner: postgres
--

CREATE INDEX customers_expr_created_at_idx ON sales.customers USING btree (((settings ->> 'language'::text)), created_at);


--
-- Name: customers_name_trgm; Type: INDEX; Schema: sales; Owner: postgres
--

CREATE INDEX customers_name_trgm ON sales.customers USING gin (name public.gin_trgm_ops);


--
-- Name: monthly_totals_month_idx; Type: INDEX; Schema: sales; Owner: postgres
--

CREATE UNIQUE INDEX monthly_totals_month_idx ON sales.monthly_totals USING btree (month);


--
-- Name: orders_open_idx; Type: INDEX; Schema: sales; Owner: postgres
--

CREATE INDEX orders_open_idx ON ONLY sales.orders USING btree (customer_id, ordered_on DESC NULLS LAST) INCLUDE (total) WHERE (status = ANY (ARRAY['open'::sales.order_status, 'shipped'::sales.order_status]));


--
-- Name: orders_2023_customer_id_ordered_on_total_idx; Type: INDEX; Schema: sales; Owner: postgres
--

CREATE INDEX orders_2023_customer_id_ordered_on_total_idx ON sales.orders_2023 USING btree (customer_id, ordered_on DESC NULLS LAST) INCLUDE (total) WHERE (status = ANY (ARRAY['open'::sales.order_status, 'shipped'::sales.order_status]));


--
-- Name: orders_2024_customer_id_ordered_on_total_idx; Type: INDEX; Schema: sales; Owner: postgres
--

CREATE INDEX orders_2024_customer_id_ordered_on_total_idx ON sales.orders_2024 USING btree (customer_id, ordered_on DESC NULLS LAST) INCLUDE (total) WHERE (status = ANY (ARRAY['open'::sales.order_status, 'shipped'::sales.order_status]));


--
-- Name: orders_rest_customer_id_ordered_on_total_idx; Type: INDEX; Schema: sales; Owner: postgres
--

CREATE INDEX orders_rest_customer_id_ordered_on_total_idx ON sales.orders_rest USING btree (customer_id, ordered_on DESC NULLS LAST) INCLUDE (total) WHERE (status = ANY (ARRAY['open'::sales.order_status, 'shipped'::sales.order_status]));


--
-- Name: orders_2023_customer_id_ordered_on_total_idx; Type: INDEX ATTACH; Schema: sales; Owner: postgres
--

ALTER INDEX sales.orders_open_idx ATTACH PARTITION sales.orders_2023_customer_id_ordered_on_total_idx;


--
-- Name: orders_2023_pkey; Type: INDEX ATTACH; Schema: sales; Owner: postgres
--

ALTER INDEX sales.orders_pk ATTACH PARTITION sales.orders_2023_pkey;


--
-- Name: orders_2024_customer_id_ordered_on_total_idx; Type: INDEX ATTACH; Schema: sales; Owner: postgres
--

ALTER INDEX sales.orders_open_idx ATTACH PARTITION sales.orders_2024_customer_id_ordered_on_total_idx;


--
-- Name: orders_2024_pkey; Type: INDEX ATTACH; Schema: sales; Owner: postgres
--

ALTER INDEX sales.orders_pk ATTACH PARTITION sales.orders_2024_pkey;


--
-- Name: orders_rest_customer_id_ordered_on_total_idx; Type: INDEX ATTACH; Schema: sales; Owner: postgres
--

ALTER INDEX sales.orders_open_idx ATTACH PARTITION sales.orders_rest_customer_id_ordered_on_total_idx;


--
-- Name: orders_rest_pkey; Type: INDEX ATTACH; Schema: sales; Owner: postgres
--

ALTER INDEX sales.orders_pk ATTACH PARTITION sales.orders_rest_pkey;


--
-- Name: orders_stats; Type: STATISTICS; Schema: sales; Owner: postgres
--

CREATE STATISTICS sales.orders_stats (ndistinct, dependencies) ON customer_id, status FROM sales.orders;


ALTER STATISTICS sales.orders_stats OWNER TO postgres;

--
-- Name: products no_delete; Type: RULE; Schema: stock; Owner: postgres
--

CREATE RULE no_delete AS
    ON DELETE TO stock.products DO INSTEAD NOTHING;


--
-- Name: customers customers_touch; Type: TRIGGER; Schema: sales; Owner: postgres
--

CREATE TRIGGER customers_touch BEFORE UPDATE OF name, email ON sales.customers FOR EACH ROW WHEN (((old.name IS DISTINCT FROM new.name) OR ((old.email)::public.citext IS DISTINCT FROM (new.email)::public.citext))) EXECUTE FUNCTION sales.touch();


--
-- Name: customers orders_check; Type: TRIGGER; Schema: sales; Owner: postgres
--

CREATE CONSTRAINT TRIGGER orders_check AFTER INSERT OR UPDATE ON sales.customers DEFERRABLE INITIALLY DEFERRED FOR EACH ROW EXECUTE FUNCTION sales.touch();


--
-- Name: orders orders_customer_id_fkey; Type: FK CONSTRAINT; Schema: sales; Owner: postgres
--

ALTER TABLE sales.orders
    ADD CONSTRAINT orders_customer_id_fkey FOREIGN KEY (customer_id) REFERENCES sales.customers(id) ON UPDATE CASCADE ON DELETE RESTRICT;


--
-- Name: cart_items cart_items_product_fk; Type: FK CONSTRAINT; Schema: stock; Owner: postgres
--

ALTER TABLE ONLY stock.cart_items
    ADD CONSTRAINT cart_items_product_fk FOREIGN KEY (product_id) REFERENCES stock.products(id);


--
-- Name: movements movements_product_id_fkey; Type: FK CONSTRAINT; Schema: stock; Owner: postgres
--

ALTER TABLE ONLY stock.movements
    ADD CONSTRAINT movements_product_id_fkey FOREIGN KEY (product_id) REFERENCES stock.products(id) ON DELETE SET NULL DEFERRABLE INITIALLY DEFERRED;


--
-- Name: customers; Type: ROW SECURITY; Schema: sales; Owner: postgres
--

ALTER TABLE sales.customers ENABLE ROW LEVEL SECURITY;

--
-- Name: customers no_anonymous; Type: POLICY; Schema: sales; Owner: postgres
--

CREATE POLICY no_anonymous ON sales.customers AS RESTRICTIVE USING (true) WITH CHECK ((email IS NOT NULL));


--
-- Name: customers own_customers; Type: POLICY; Schema: sales; Owner: postgres
--

CREATE POLICY own_customers ON sales.customers FOR SELECT USING ((((settings ->> 'owner'::text) = CURRENT_USER) OR pg_has_role('shop_admin'::name, 'member'::text)));


--
-- Name: SCHEMA sales; Type: ACL; Schema: -; Owner: postgres
--

GRANT USAGE ON SCHEMA sales TO shop_reader;
GRANT USAGE ON SCHEMA sales TO shop_writer;


--
-- Name: SCHEMA stock; Type: ACL; Schema: -; Owner: postgres
--

GRANT USAGE ON SCHEMA stock TO shop_reader;
GRANT USAGE ON SCHEMA stock TO shop_writer;


--
-- Name: TABLE customers; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT ON TABLE sales.customers TO shop_reader;
GRANT INSERT ON TABLE sales.customers TO shop_writer WITH GRANT OPTION;


--
-- Name: COLUMN customers.id; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT(id) ON TABLE sales.customers TO shop_writer WITH GRANT OPTION;


--
-- Name: COLUMN customers.name; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT(name),UPDATE(name) ON TABLE sales.customers TO shop_writer WITH GRANT OPTION;


--
-- Name: COLUMN customers.email; Type: ACL; Schema: sales; Owner: postgres
--

GRANT UPDATE(email) ON TABLE sales.customers TO shop_writer WITH GRANT OPTION;


--
-- Name: SEQUENCE customers_id_seq; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT,USAGE ON SEQUENCE sales.customers_id_seq TO shop_writer;


--
-- Name: SEQUENCE invoice_numbers; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT,USAGE ON SEQUENCE sales.invoice_numbers TO shop_writer;


--
-- Name: TABLE orders; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT ON TABLE sales.orders TO shop_reader;


--
-- Name: TABLE monthly_totals; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT ON TABLE sales.monthly_totals TO shop_reader;


--
-- Name: TABLE open_orders; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT ON TABLE sales.open_orders TO shop_reader;


--
-- Name: SEQUENCE orders_id_seq; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT,USAGE ON SEQUENCE sales.orders_id_seq TO shop_writer;


--
-- Name: TABLE orders_2023; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT ON TABLE sales.orders_2023 TO shop_reader;


--
-- Name: TABLE orders_2024; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT ON TABLE sales.orders_2024 TO shop_reader;


--
-- Name: TABLE orders_rest; Type: ACL; Schema: sales; Owner: postgres
--

GRANT SELECT ON TABLE sales.orders_rest TO shop_reader;


--
-- Name: DEFAULT PRIVILEGES FOR TABLES; Type: DEFAULT ACL; Schema: sales; Owner: postgres
--

ALTER DEFAULT PRIVILEGES FOR ROLE postgres IN SCHEMA sales GRANT SELECT ON TABLES  TO shop_reader;


--
-- Name: monthly_totals; Type: MATERIALIZED VIEW DATA; Schema: sales; Owner: postgres
--

REFRESH MATERIALIZED VIEW sales.monthly_totals;


--
-- PostgreSQL database dump complete
--

\unrestrict k3y

