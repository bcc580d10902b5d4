-- Everyday queries of a shop.
SELECT TOP (100) * FROM sales.Orders ORDER BY OrderDate DESC;
SELECT o.OrderId, o.OrderDate, c.Name
FROM sales.Orders AS o
INNER JOIN sales.Customers AS c ON c.CustomerId = o.CustomerId
WHERE o.Status = N'open' AND o.OrderDate >= '2024-01-01'
ORDER BY o.OrderDate DESC, o.OrderId;
SELECT c.Country, COUNT(*) AS Orders, SUM(o.Total) AS Total
FROM sales.Orders o
JOIN sales.Customers c ON c.CustomerId = o.CustomerId
WHERE o.Total > 0
GROUP BY c.Country
HAVING COUNT(*) > 10
ORDER BY Total DESC;
SELECT Name FROM sales.Customers WHERE Email IS NULL OR Email LIKE '%@example.org' ORDER BY Name;
SELECT DISTINCT Country FROM sales.Customers WHERE Country IS NOT NULL ORDER BY Country ASC;
SELECT p.Title, p.Price FROM sales.Products AS p WHERE p.Price BETWEEN 10 AND 20 AND p.Category IN ('book', 'map');
SELECT c.Name FROM sales.Customers AS c LEFT JOIN sales.Orders AS o ON o.CustomerId = c.CustomerId WHERE o.OrderId IS NULL;
SELECT c.Name FROM sales.Customers AS c WHERE NOT EXISTS (SELECT 1 FROM sales.Orders AS o WHERE o.CustomerId = c.CustomerId);
SELECT Name FROM sales.Customers WHERE CustomerId IN (SELECT CustomerId FROM sales.Orders WHERE Total > 1000);
SELECT OrderId, CASE WHEN Total > 1000 THEN 'large' WHEN Total > 100 THEN 'usual' ELSE 'small' END AS Size FROM sales.Orders;
SELECT YEAR(OrderDate) AS OrderYear, MONTH(OrderDate) AS OrderMonth, SUM(Total) AS Total
FROM sales.Orders
GROUP BY YEAR(OrderDate), MONTH(OrderDate)
ORDER BY OrderYear, OrderMonth;
SELECT OrderId, ROW_NUMBER() OVER (PARTITION BY CustomerId ORDER BY OrderDate DESC) AS Place FROM sales.Orders WITH (NOLOCK);
SELECT OrderId, SUM(Total) OVER (ORDER BY OrderDate ROWS UNBOUNDED PRECEDING) AS Running FROM sales.Orders;
SELECT ISNULL(c.Phone, '') AS Phone, COALESCE(c.Email, 'none') AS Email FROM sales.Customers AS c WITH (NOLOCK) WHERE c.IsActive = 1;
SELECT OrderId FROM sales.Orders ORDER BY OrderId OFFSET 20 ROWS FETCH NEXT 10 ROWS ONLY;
SELECT Name FROM sales.Customers UNION ALL SELECT Name FROM sales.Suppliers ORDER BY Name;
SELECT o.OrderId, l.Title FROM sales.Orders AS o CROSS APPLY (SELECT TOP (1) Title FROM sales.Lines WHERE OrderId = o.OrderId) AS l;

WITH Late AS (
    SELECT CustomerId, COUNT(*) AS Orders FROM sales.Orders WHERE DueDate < GETDATE() AND PaidOn IS NULL GROUP BY CustomerId
)
SELECT c.Name, l.Orders FROM Late AS l JOIN sales.Customers AS c ON c.CustomerId = l.CustomerId WHERE l.Orders > 2 ORDER BY l.Orders DESC;

INSERT INTO sales.Customers (Name, Country, Email) VALUES (N'Mia', 'DK', 'mia@example.org');
INSERT INTO sales.Customers (Name, Country) VALUES (N'Tom', 'SE'), (N'Kim', NULL);
INSERT INTO sales.Archive (OrderId, Total) SELECT OrderId, Total FROM sales.Orders WHERE OrderDate < '2020-01-01';
SELECT OrderId, Total INTO #Large FROM sales.Orders WHERE Total > 1000;
UPDATE sales.Customers SET Email = NULL WHERE CustomerId = 1;
UPDATE sales.Orders SET Status = N'closed', ClosedOn = GETDATE() WHERE OrderId = 5 AND Status = N'open';
UPDATE o SET o.Total = l.Total FROM sales.Orders AS o INNER JOIN #Large AS l ON l.OrderId = o.OrderId WHERE o.Total IS NULL;
DELETE FROM sales.Orders WHERE Status = N'draft' AND OrderDate < DATEADD(DAY, -30, GETDATE());
DELETE o FROM sales.Orders AS o INNER JOIN #Large AS l ON l.OrderId = o.OrderId;
DROP TABLE IF EXISTS #Large;
TRUNCATE TABLE sales.Import;

DECLARE @Country nvarchar(50) = N'DK', @Count int;
SELECT @Count = COUNT(*) FROM sales.Customers WHERE Country = @Country;
IF @Count = 0
    PRINT 'nobody';
ELSE
BEGIN
    SET @Count = @Count + 1;
    PRINT CONCAT('found ', @Count);
END;
EXEC sales.CloseOrders @Before = '2024-01-01', @Dry = 1;
EXEC sp_help 'sales.Orders';

BEGIN TRANSACTION;
UPDATE sales.Orders SET Total = 0 WHERE Total IS NULL;
COMMIT TRANSACTION;
