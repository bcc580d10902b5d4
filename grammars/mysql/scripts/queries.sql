-- [version=50700] [version=80017] [version=80031] [version=80200]
-- Everyday queries of the shop.
SELECT id, name, url, status, date, type FROM customers WHERE city = "Oslo" AND name LIKE 'A%' ORDER BY name LIMIT 10;

SELECT c.id, c.name AS "Full name", COUNT(*) number, IFNULL(SUM(o.total), 0) AS total
FROM customers c
LEFT JOIN orders o ON o.customer_id = c.id AND o.state NOT IN ('new', 'lost')
WHERE c.created_at >= DATE_SUB(NOW(), INTERVAL 30 DAY) AND NOT (c.blocked OR c.email IS NULL)
GROUP BY c.id, c.name
HAVING number > 3
ORDER BY total DESC, 1 ASC
LIMIT 5, 10;

SELECT DATE_FORMAT(created_at, '%Y-%m') AS month, SUM(IF(state = 'paid', total, 0)) AS paid, AVG(total) average,
       GROUP_CONCAT(DISTINCT state ORDER BY state DESC SEPARATOR ', ') AS states
FROM orders
WHERE created_at BETWEEN '2024-01-01' AND '2024-12-31 23:59:59'
GROUP BY month WITH ROLLUP;

SELECT o.*, (SELECT MAX(i.price) FROM order_items i WHERE i.order_id = o.id) AS dearest,
       CASE o.state WHEN 'new' THEN 0 WHEN 'paid' THEN 1 ELSE 2 END AS step,
       TIMESTAMPDIFF(HOUR, o.created_at, NOW()) hours, EXTRACT(YEAR FROM o.created_at) year
FROM orders AS o FORCE INDEX (idx_state)
WHERE (o.customer_id, o.total) IN (SELECT customer_id, MAX(total) FROM orders GROUP BY customer_id)
  AND EXISTS (SELECT 1 FROM customers WHERE id = o.customer_id AND data->>'$.address.city' <> '');

SELECT a.sku, b.sku FROM order_items a JOIN order_items b USING (order_id) WHERE a.line < b.line
UNION ALL
(SELECT sku, NULL FROM products WHERE price * 1.19 > 100 LIMIT 3)
ORDER BY 1;

SELECT id, MATCH (title, body) AGAINST ('+red -blue' IN BOOLEAN MODE) AS score
FROM articles
WHERE MATCH (title, body) AGAINST ('red');

SELECT @place := @place + 1 AS place, best.* FROM (SELECT @place := 0) start, (SELECT id FROM customers ORDER BY rating DESC) best;
SELECT COUNT(*), MAX(id) INTO @count, @last FROM orders;
SELECT email INTO OUTFILE '/tmp/mails.csv' FIELDS TERMINATED BY ',' ENCLOSED BY '"' LINES TERMINATED BY '\n' FROM customers;

INSERT INTO customers (email, name, created_at) VALUES
    ('ann@example.com', 'Ann', NOW()),
    ('bob@example.com', 'Bob "the builder"', DEFAULT)
ON DUPLICATE KEY UPDATE name = VALUES(name), visits = visits + 1;
INSERT IGNORE INTO archive (id, total) SELECT id, total FROM orders WHERE created_at < CURDATE() - INTERVAL 2 YEAR;
INSERT INTO logs SET at = NOW(), message = CONCAT('user ', CURRENT_USER());
REPLACE INTO settings (`key`, value) VALUES ('theme', 'dark');

UPDATE orders SET state = 'lost', note = NULL WHERE state = 'new' AND created_at < NOW() - INTERVAL 1 WEEK ORDER BY id LIMIT 100;
UPDATE customers c JOIN (SELECT customer_id, SUM(total) AS total FROM orders GROUP BY customer_id) t ON t.customer_id = c.id
SET c.balance = t.total, c.data = JSON_SET(c.data, '$.orders', t.total);

DELETE one FROM customers one INNER JOIN customers other WHERE one.id > other.id AND one.email = other.email;
DELETE FROM logs WHERE at < '2020-01-01' ORDER BY at LIMIT 10000;

LOAD DATA LOCAL INFILE '/tmp/prices.csv' REPLACE INTO TABLE products
    CHARACTER SET utf8mb4
    FIELDS TERMINATED BY ';' OPTIONALLY ENCLOSED BY '"'
    LINES TERMINATED BY '\r\n'
    IGNORE 1 LINES
    (sku, @price, name) SET price = REPLACE(@price, ',', '.'), changed_at = NOW();

START TRANSACTION;
SAVEPOINT before_bonus;
UPDATE customers SET balance = balance + 5 WHERE id = 42;
ROLLBACK TO SAVEPOINT before_bonus;
COMMIT;

LOCK TABLES products WRITE, orders AS o READ;
UNLOCK TABLES;
EXPLAIN FORMAT=JSON SELECT * FROM orders WHERE customer_id = 42;
