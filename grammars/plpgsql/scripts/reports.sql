-- The shop's monthly reports.

-- Revenue by month, its share of the year and the running total.
WITH monthly AS (
    SELECT date_trunc('month', o.ordered_on)::date AS month,
           sum(o.total) AS revenue,
           count(DISTINCT o.customer_id) AS customers
    FROM sales.orders o
    WHERE o.ordered_on >= date_trunc('year', now()) - INTERVAL '1 year'
      AND o.ordered_on < now() + '1 day'::interval
      AND o.status NOT IN ('draft', 'cancelled')
    GROUP BY 1
)
SELECT to_char(month, 'YYYY-MM') AS month,
       revenue,
       round(100.0 * revenue / sum(revenue) OVER (PARTITION BY extract(year FROM month)), 1) AS percent,
       sum(revenue) OVER (ORDER BY month ROWS BETWEEN UNBOUNDED PRECEDING AND CURRENT ROW) AS running,
       revenue - lag(revenue, 1, 0::numeric) OVER w AS change,
       rank() OVER (ORDER BY revenue DESC) AS place
FROM monthly
WINDOW w AS (ORDER BY month)
ORDER BY month;

-- The three latest orders of each customer.
SELECT c.id, c.name, latest.*
FROM sales.customers AS c
LEFT JOIN LATERAL (
    SELECT o.id AS order_id, o.ordered_on, o.total
    FROM sales.orders o
    WHERE o.customer_id = c.id
    ORDER BY o.ordered_on DESC, o.id DESC
    LIMIT 3
) AS latest ON true
WHERE c.name ILIKE '%gmbh%' OR c.email ~* '\.de$'
ORDER BY c.name COLLATE "C", latest.ordered_on DESC NULLS LAST
FETCH FIRST 50 ROWS ONLY;

-- Totals by status and year, with subtotals.
SELECT coalesce(o.status::text, 'all') AS status, date_part('year', o.ordered_on) AS year,
       grouping(o.status) AS is_total, sum(o.total), avg(o.total)::numeric(10, 2),
       percentile_cont(0.5) WITHIN GROUP (ORDER BY o.total) AS median
FROM sales.orders o
GROUP BY GROUPING SETS ((o.status, date_part('year', o.ordered_on)), (o.status), ())
HAVING sum(o.total) > 0
ORDER BY 1, 2;

SELECT status, ordered_on, sum(total) FROM sales.orders GROUP BY ROLLUP (status, ordered_on);
SELECT status, customer_id, count(*) FROM sales.orders GROUP BY CUBE (status, customer_id);

-- Who reports to whom.
WITH RECURSIVE chain (id, name, manager_id, path, depth) AS (
    SELECT e.id, e.name, e.manager_id, ARRAY[e.id], 1
    FROM staff e
    WHERE e.manager_id IS NULL
    UNION ALL
    SELECT e.id, e.name, e.manager_id, chain.path || e.id, chain.depth + 1
    FROM staff e
    JOIN chain ON e.manager_id = chain.id
    WHERE NOT e.id = ANY (chain.path)
)
SELECT repeat('  ', depth - 1) || name AS name, path[1:2] FROM chain ORDER BY path;

-- Days without an order, including those that no row contains.
SELECT d::date AS day
FROM generate_series('2024-01-01'::date, '2024-12-31', interval '1 day') AS d
WHERE extract(isodow FROM d) < 6
  AND NOT EXISTS (SELECT 1 FROM sales.orders o WHERE o.ordered_on = d::date)
EXCEPT
SELECT day FROM holidays;

-- The customers' settings, one row for each setting.
SELECT c.id, s.key, s.value, s.value #>> '{theme,name}' AS theme, c.settings -> 'mail' ->> 'language' AS language
FROM sales.customers c
CROSS JOIN jsonb_each(c.settings) WITH ORDINALITY AS s (key, value, place)
WHERE c.settings @> '{"newsletter": true}' AND c.settings ? 'mail' AND NOT c.settings ?| array['blocked', 'gone'];

SELECT * FROM json_to_recordset('[{"a": 1, "b": "x"}]') AS x (a int, b text);

-- Orders at night, in Berlin time.
SELECT o.id, m.moved_at AT TIME ZONE 'UTC' AT TIME ZONE 'Europe/Berlin' AS moved_at
FROM sales.orders o, stock.movements m
WHERE m.moved_at AT TIME ZONE 'UTC' >= timestamptz '2024-01-01 00:00+01'
  AND (m.moved_at AT TIME ZONE 'Europe/Berlin')::time NOT BETWEEN time '06:00' AND time '22:00'
  AND m.reason IS DISTINCT FROM 'sale'
  AND m.reason NOT LIKE '%!_test' ESCAPE '!'
  AND (m.product_id, m.quantity) IN (VALUES (1, 2), (3, 4));

SELECT product_id,
       CASE WHEN sum(quantity) > 100 THEN 'much' WHEN sum(quantity) IS NULL THEN NULL ELSE 'little' END AS sold,
       string_agg(DISTINCT reason, ', ' ORDER BY reason) AS reasons,
       array_agg(quantity ORDER BY moved_at DESC) AS quantities,
       max(moved_at) FILTER (WHERE reason = 'return') AS last_return,
       trim(both ' ' from max(reason)), substring(max(reason) from 1 for 3), position('a' in max(reason)),
       overlay(max(reason) placing 'x' from 2), cast(sum(quantity) AS text)
FROM stock.movements TABLESAMPLE SYSTEM (10) REPEATABLE (1)
WHERE moved_at > now() - make_interval(days => 30)
GROUP BY product_id
ORDER BY sum(quantity) DESC
LIMIT 20 OFFSET 0;

SELECT DISTINCT ON (customer_id) customer_id, id, total FROM sales.orders ORDER BY customer_id, ordered_on DESC;

EXPLAIN (ANALYZE, BUFFERS, COSTS off, FORMAT JSON)
SELECT * FROM stock.products p NATURAL LEFT JOIN stock.cart_items FULL OUTER JOIN stock.movements m USING (product_id) WHERE p.price > ALL (SELECT 5);
