-- Everyday queries of a shop.
SELECT * FROM sales.orders ORDER BY ordered_at DESC LIMIT 100;
SELECT o.id, o.ordered_at, c.name
FROM sales.orders o
JOIN sales.customers c ON c.id = o.customer_id
WHERE o.status = 'open' AND o.ordered_at >= now() - interval '7 days'
ORDER BY o.ordered_at DESC, o.id
LIMIT 50 OFFSET 100;
SELECT c.country, count(*) AS orders, sum(o.total) AS total
FROM sales.orders o
JOIN sales.customers c ON c.id = o.customer_id
WHERE o.total > 0
GROUP BY c.country
HAVING count(*) > 10
ORDER BY total DESC;
SELECT name FROM sales.customers WHERE email IS NULL OR email ILIKE '%@example.org' ORDER BY name;
SELECT DISTINCT country FROM sales.customers WHERE country IS NOT NULL ORDER BY country ASC;
SELECT title, price FROM sales.products WHERE price BETWEEN 10 AND 20 AND category IN ('book', 'map');
SELECT c.name FROM sales.customers c LEFT JOIN sales.orders o ON o.customer_id = c.id WHERE o.id IS NULL;
SELECT c.name FROM sales.customers c WHERE NOT EXISTS (SELECT 1 FROM sales.orders o WHERE o.customer_id = c.id);
SELECT id, CASE WHEN total > 1000 THEN 'large' WHEN total > 100 THEN 'usual' ELSE 'small' END AS size FROM sales.orders;
SELECT date_trunc('month', ordered_at)::date AS month, sum(total) AS total FROM sales.orders GROUP BY month ORDER BY month;
SELECT id, row_number() OVER (PARTITION BY customer_id ORDER BY ordered_at DESC) AS place FROM sales.orders;
SELECT coalesce(email, 'none')::text AS email, total::numeric(12, 2) FROM sales.customers JOIN sales.orders USING (id);
SELECT details ->> 'colour' AS colour FROM sales.products WHERE details @> '{"size": 4}'::jsonb AND price::integer = 5;
SELECT name FROM sales.customers UNION ALL SELECT name FROM sales.suppliers ORDER BY name;
SELECT o.id, l.title FROM sales.orders o CROSS JOIN LATERAL (SELECT title FROM sales.lines WHERE order_id = o.id LIMIT 1) l;

WITH late AS (
    SELECT customer_id, count(*) AS orders FROM sales.orders WHERE due_on < current_date AND paid_on IS NULL GROUP BY customer_id
)
SELECT c.name, late.orders FROM late JOIN sales.customers c ON c.id = late.customer_id WHERE late.orders > 2 ORDER BY late.orders DESC;

INSERT INTO sales.customers (name, country, email) VALUES ('Mia', 'DK', 'mia@example.org') RETURNING id;
INSERT INTO sales.customers (name, country) VALUES ('Tom', 'SE'), ('Kim', NULL) ON CONFLICT DO NOTHING;
INSERT INTO sales.prices (sku, price) VALUES ('a', 5) ON CONFLICT (sku) DO UPDATE SET price = excluded.price WHERE prices.price < 5;
INSERT INTO sales.archive (id, total) SELECT id, total FROM sales.orders WHERE ordered_at < '2020-01-01';
UPDATE sales.customers SET email = NULL WHERE id = 1;
UPDATE sales.orders SET status = 'closed', closed_at = now() WHERE id = 5 AND status = 'open' RETURNING *;
UPDATE sales.orders o SET total = l.total FROM sales.large l WHERE l.id = o.id AND o.total IS NULL;
DELETE FROM sales.orders WHERE status = 'draft' AND ordered_at < now() - interval '30 days';
DELETE FROM sales.orders o USING sales.large l WHERE l.id = o.id;
CREATE TEMP TABLE large AS SELECT id, total FROM sales.orders WHERE total > 1000;
DROP TABLE IF EXISTS large;
TRUNCATE sales.import;
EXPLAIN ANALYZE SELECT * FROM sales.orders WHERE customer_id = 5;
EXPLAIN (ANALYZE, BUFFERS) SELECT count(*) FROM sales.orders;

BEGIN;
UPDATE sales.orders SET total = 0 WHERE total IS NULL;
COMMIT;
