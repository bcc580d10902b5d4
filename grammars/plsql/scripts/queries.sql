-- Everyday queries of a warehouse.

SELECT s.shipment_id AS id, t.site_name "Site", s.weight_kg * 1000 AS grams
  FROM shipments s, sites t
 WHERE t.site_id(+) = s.site_id
   AND s.sent_on BETWEEN DATE '2024-01-01' AND DATE '2024-12-31'
   AND s.sent_on > TIMESTAMP '2024-06-01 12:00:00' - INTERVAL '2' DAY
   AND s.status NOT IN ('LOST', 'NEW')
 ORDER BY s.sent_on DESC NULLS LAST, 1;

SELECT /*+ INDEX(a articles_pk) */ a.title, l.quantity, NVL(a.price, 0) * l.quantity AS value
  FROM shipment_lines l
 INNER JOIN articles a ON a.article_id = l.article_id
  LEFT OUTER JOIN stock USING (article_id)
 CROSS JOIN versions
 WHERE a.sku LIKE :sku || '\_%' ESCAPE '\'
   AND (l.quantity, a.price) NOT IN (SELECT quantity, price FROM samples)
   FOR UPDATE OF l.quantity SKIP LOCKED;

SELECT country, COUNT(*) AS sites, MIN(opened_on), ROUND(AVG(is_open), 2)
  FROM sites
 GROUP BY country
HAVING COUNT(*) > 1
 ORDER BY sites DESC
OFFSET 10 ROWS FETCH NEXT 5 ROWS ONLY;

SELECT region, site_id, SUM(quantity), GROUPING_ID(region, site_id) FROM stock GROUP BY ROLLUP (region, site_id);

-- who reports to whom
SELECT LEVEL, LPAD(' ', 2 * (LEVEL - 1)) || name AS person, SYS_CONNECT_BY_PATH(name, '/') AS path,
       CONNECT_BY_ROOT name AS boss, CONNECT_BY_ISLEAF AS is_last
  FROM staff
 START WITH manager_id IS NULL
CONNECT BY NOCYCLE PRIOR staff_id = manager_id
 ORDER SIBLINGS BY name;

SELECT DATE '2024-01-01' + LEVEL - 1 AS day FROM dual CONNECT BY LEVEL <= 366;

WITH parts (part_id, whole_id, depth) AS (
    SELECT part_id, whole_id, 1 FROM bill_of_material WHERE whole_id IS NULL
    UNION ALL
    SELECT b.part_id, b.whole_id, p.depth + 1 FROM bill_of_material b JOIN parts p ON p.part_id = b.whole_id
)
SEARCH DEPTH FIRST BY part_id SET place
CYCLE part_id SET is_cycle TO 'Y' DEFAULT 'N'
SELECT * FROM parts ORDER BY place;

SELECT site_id, sent_on, weight_kg,
       RANK() OVER (PARTITION BY site_id ORDER BY weight_kg DESC) AS place,
       SUM(weight_kg) OVER (PARTITION BY site_id ORDER BY sent_on ROWS BETWEEN UNBOUNDED PRECEDING AND CURRENT ROW) AS so_far,
       AVG(weight_kg) OVER (ORDER BY sent_on RANGE BETWEEN INTERVAL '7' DAY PRECEDING AND CURRENT ROW) AS week,
       LAG(weight_kg, 1, 0) OVER (ORDER BY sent_on) AS previous,
       FIRST_VALUE(weight_kg) IGNORE NULLS OVER (PARTITION BY site_id ORDER BY sent_on) AS first,
       STDDEV_POP(weight_kg) OVER (PARTITION BY site_id) AS spread
  FROM shipments;

SELECT site_id, LISTAGG(status, ', ') WITHIN GROUP (ORDER BY status) AS states,
       MAX(weight_kg) KEEP (DENSE_RANK LAST ORDER BY sent_on) AS last_weight
  FROM shipments
 GROUP BY site_id;

-- forecast for next year
SELECT region, article, year, sold
  FROM yearly_sales
 MODEL RETURN UPDATED ROWS
       PARTITION BY (region)
       DIMENSION BY (article, year)
       MEASURES (quantity AS sold, 0 AS growth)
       RULES UPSERT SEQUENTIAL ORDER (
           growth[ANY, 2024] = sold[CV(), 2024] / NULLIF(sold[CV(), 2023], 0),
           sold['lamp', 2025] = ROUND(sold['lamp', 2024] * growth['lamp', 2024]),
           sold[FOR article IN ('chair', 'table'), 2025] = SUM(sold)[CV(), year BETWEEN 2020 AND 2024] / 5
       )
 ORDER BY region, article, year;

SELECT *
  FROM (SELECT region, TO_CHAR(sold_on, 'Q') AS quarter, amount FROM sales)
 PIVOT (SUM(amount) AS total, COUNT(*) AS sales FOR quarter IN ('1' AS spring, '2' AS summer, '3' AS autumn, '4' AS winter))
  LEFT JOIN regions ON regions.code = region;

SELECT * FROM budgets UNPIVOT INCLUDE NULLS (amount FOR month IN (jan AS 1, feb AS 2, mar AS 3)) b WHERE b.amount > 0;

SELECT x.code, j.width
  FROM articles a,
       XMLTABLE('/codes/code' PASSING a.codes COLUMNS code VARCHAR2(20) PATH '@value') x,
       JSON_TABLE(a.attributes, '$.size[*]' COLUMNS (width NUMBER PATH '$.width')) j;

SELECT * FROM shipments AS OF TIMESTAMP SYSTIMESTAMP - INTERVAL '10' MINUTE WHERE shipment_id = 4711;

SELECT article_id FROM stock WHERE quantity = (SELECT MAX(quantity) FROM stock)
 UNION SELECT article_id FROM shipment_lines
 MINUS SELECT article_id FROM articles WHERE price IS NULL;

SELECT CASE WHEN quantity = 0 THEN 'none' WHEN quantity < 10 THEN 'few' ELSE 'many' END AS amount,
       DECODE(region, 'DK', 'north', 'IT', 'south', 'elsewhere') AS place,
       EXTRACT(YEAR FROM SYSDATE) AS year,
       CAST(quantity AS VARCHAR2(10)) AS text,
       XMLELEMENT("stock", XMLATTRIBUTES(site_id AS "site"), XMLFOREST(region, quantity)) AS xml,
       JSON_OBJECT('site' VALUE site_id, 'quantity' VALUE quantity) AS json
  FROM stock
 WHERE EXISTS (SELECT 1 FROM sites s WHERE s.site_id = stock.site_id) AND ROWNUM <= 100;

MERGE INTO stock s
USING (SELECT site_id, article_id, SUM(quantity) AS quantity FROM deliveries GROUP BY site_id, article_id) d
   ON (s.site_id = d.site_id AND s.article_id = d.article_id)
 WHEN MATCHED THEN UPDATE SET s.quantity = s.quantity + d.quantity DELETE WHERE s.quantity = 0
 WHEN NOT MATCHED THEN INSERT (site_id, article_id, quantity) VALUES (d.site_id, d.article_id, d.quantity)
  LOG ERRORS INTO stock_errors ('delivery') REJECT LIMIT UNLIMITED;

UPDATE stock s
   SET (s.quantity, s.region) = (SELECT SUM(l.quantity), MIN(l.region) FROM locations l WHERE l.site_id = s.site_id)
 WHERE s.quantity IS NULL;

DELETE FROM shipments WHERE status = 'LOST' AND sent_on < ADD_MONTHS(SYSDATE, -24);
COMMIT;
