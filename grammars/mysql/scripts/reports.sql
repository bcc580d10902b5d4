-- [version=80017] [version=80031] [version=80200]
-- Reports that need the features of version 8.
WITH RECURSIVE days (day) AS (
    SELECT CAST('2024-01-01' AS DATE)
    UNION ALL
    SELECT day + INTERVAL 1 DAY FROM days WHERE day < '2024-12-31'
),
sales AS (
    SELECT DATE(created_at) AS day, SUM(total) AS total, COUNT(DISTINCT customer_id) AS buyers FROM orders GROUP BY DATE(created_at)
)
SELECT d.day, COALESCE(s.total, 0) AS total,
       SUM(s.total) OVER (ORDER BY d.day) AS running,
       AVG(s.total) OVER (ORDER BY d.day RANGE BETWEEN INTERVAL 6 DAY PRECEDING AND CURRENT ROW) AS week_average,
       s.total - LAG(s.total, 1, 0) OVER w AS change_of_total,
       FIRST_VALUE(s.total) OVER (PARTITION BY MONTH(d.day) ORDER BY d.day ROWS UNBOUNDED PRECEDING) AS first_of_month
FROM days AS d
LEFT JOIN sales AS s USING (day)
WINDOW w AS (ORDER BY d.day);

SELECT ranked.*
FROM (
    SELECT o.id, o.customer_id, o.total,
           ROW_NUMBER() OVER (PARTITION BY o.customer_id ORDER BY o.total DESC, o.id) AS place,
           NTILE(4) OVER (ORDER BY o.total) AS quarter_of_all,
           PERCENT_RANK() OVER (ORDER BY o.total) AS share
    FROM orders o
) AS ranked
WHERE ranked.place <= 3;

SELECT c.id, item.place, item.sku, item.price, item.tag
FROM carts c,
     JSON_TABLE(c.content, '$.items[*]' COLUMNS (
         place FOR ORDINALITY,
         sku VARCHAR(40) PATH '$.sku',
         price DECIMAL(10, 2) PATH '$.price' DEFAULT '0' ON EMPTY NULL ON ERROR,
         NESTED PATH '$.tags[*]' COLUMNS (tag VARCHAR(20) PATH '$')
     )) AS item
WHERE 'gift' MEMBER OF (c.content->'$.marks');

SELECT c.name, latest.total
FROM customers c, LATERAL (SELECT o.total FROM orders o WHERE o.customer_id = c.id ORDER BY o.id DESC LIMIT 1) AS latest;

SELECT state, GROUPING(state) AS is_sum, JSON_ARRAYAGG(id) AS ids, JSON_OBJECTAGG(id, total) AS totals
FROM orders
GROUP BY state WITH ROLLUP;

WITH lost AS (SELECT id FROM orders WHERE state = 'lost')
DELETE FROM orders WHERE id IN (SELECT id FROM lost);

/*!80019 INSERT INTO stock (sku, number) VALUES ('a-1', 5), ('a-2', 7) AS new ON DUPLICATE KEY UPDATE number = stock.number + new.number */;
/*!80019 SELECT * FROM (VALUES ROW(1, 'one'), ROW(2, 'two')) AS words (number, word) */;
/*!80031 SELECT sku FROM products EXCEPT SELECT sku FROM order_items */;
/*!80031 SELECT id FROM orders WHERE state = 'new' ORDER BY id LIMIT 10 FOR UPDATE SKIP LOCKED */;
/*!80018 EXPLAIN ANALYZE SELECT COUNT(*) FROM orders */;
