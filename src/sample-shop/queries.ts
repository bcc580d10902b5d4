/** These queries run unchanged on the sample's tables. */
export const firstQuery = `-- Which customers owe the shop the most?
SELECT c.name, c.city, count(*) AS invoices, sum(i.total - i.paid) AS owed
FROM invoice AS i
JOIN customer AS c ON c.customer_id = i.customer_id
WHERE i.paid < i.total
GROUP BY c.customer_id
ORDER BY owed DESC
LIMIT 20;`;

/**
 * All of these open as one script in a single tab, so each needs its closing semicolon.
 * lag(revenue, 12) counts rows, not months: the comparison needs one row for each month, and the
 * first twelve have no change. Stock is summed for each product before the join, as several stock
 * rows would otherwise repeat the product. The recursion starts with customers whom nobody
 * referred, at 0 steps; if A brought B and B brought C, then C has 2 steps and the way A → B → C.
 */
export const moreQueries = `-- How does each month compare with the same month a year before?
SELECT month, revenue, revenue - lag(revenue, 12) OVER (ORDER BY month) AS change
FROM revenue_by_month
ORDER BY month DESC;

-- What will be sold out within a month if people go on buying as they did in the last one?
SELECT p.name, sold.quantity AS sold_last_month, stock.quantity AS left_in_stock
FROM (
    SELECT l.product_id, sum(l.quantity) AS quantity
    FROM invoice_line AS l
    JOIN invoice AS i USING (invoice_id)
    WHERE i.issued_on >= date('now', '-30 days')
    GROUP BY l.product_id
) AS sold
JOIN (SELECT product_id, sum(quantity) AS quantity FROM stock GROUP BY product_id) AS stock USING (product_id)
JOIN product AS p USING (product_id)
WHERE p.ended_on IS NULL AND stock.quantity < sold.quantity
ORDER BY left_in_stock, p.name;

-- Who brought whom to the shop, over how many steps?
WITH RECURSIVE brought (customer_id, name, steps, way) AS (
    SELECT customer_id, name, 0, name FROM customer WHERE referred_by IS NULL
    UNION ALL
    SELECT c.customer_id, c.name, b.steps + 1, b.way || ' → ' || c.name
    FROM customer AS c
    JOIN brought AS b ON c.referred_by = b.customer_id
)
SELECT steps, way FROM brought ORDER BY steps DESC, way LIMIT 50;

-- What do the details say that have no columns of their own?
SELECT details ->> 'colour' AS colour, count(*) AS products, avg(price) AS average_price
FROM product
GROUP BY colour;`;
