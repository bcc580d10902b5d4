/*
    The schema of a small shop: run it in an empty database.
*/
IF DB_ID(N'Shop') IS NULL
    CREATE DATABASE Shop
    ON PRIMARY (NAME = N'Shop', FILENAME = N'D:\Data\Shop.mdf', SIZE = 512MB, FILEGROWTH = 128MB)
    LOG ON (NAME = N'Shop_log', FILENAME = N'L:\Log\Shop.ldf', SIZE = 256MB, MAXSIZE = UNLIMITED, FILEGROWTH = 10%)
    COLLATE Latin1_General_100_CI_AS;
GO

ALTER DATABASE Shop SET RECOVERY FULL;
ALTER DATABASE Shop SET READ_COMMITTED_SNAPSHOT ON WITH ROLLBACK IMMEDIATE;
ALTER DATABASE Shop SET QUERY_STORE = ON;
GO

USE [Shop]
GO

CREATE SCHEMA sales AUTHORIZATION dbo;
GO
CREATE SCHEMA stock;
GO

CREATE TYPE dbo.Money4 FROM decimal(19, 4) NOT NULL;
CREATE TYPE sales.OrderIds AS TABLE (OrderId bigint NOT NULL PRIMARY KEY);
CREATE SEQUENCE sales.OrderNumbers AS bigint START WITH 1000 INCREMENT BY 1 MINVALUE 1000 NO CYCLE CACHE 50;
GO

CREATE TABLE sales.Customers
(
    CustomerId int IDENTITY(1, 1) NOT NULL,
    Name nvarchar(200) NOT NULL,
    Email varchar(254) NULL,
    Country char(2) NOT NULL CONSTRAINT DF_Customers_Country DEFAULT ('DE'),
    Discount decimal(5, 2) NOT NULL DEFAULT 0,
    Notes nvarchar(max) NULL,
    Attributes xml NULL,
    CreatedAt datetime2(0) NOT NULL CONSTRAINT DF_Customers_CreatedAt DEFAULT (SYSUTCDATETIME()),
    RowGuid uniqueidentifier ROWGUIDCOL NOT NULL DEFAULT NEWSEQUENTIALID(),
    Version rowversion,
    NameLength AS (LEN(Name)) PERSISTED,
    CONSTRAINT PK_Customers PRIMARY KEY CLUSTERED (CustomerId ASC)
        WITH (FILLFACTOR = 90, PAD_INDEX = ON) ON [PRIMARY],
    CONSTRAINT UQ_Customers_Email UNIQUE NONCLUSTERED (Email),
    CONSTRAINT CK_Customers_Discount CHECK (Discount >= 0 AND Discount < 100)
) ON [PRIMARY];
GO

CREATE TABLE stock.Products (
    ProductId int NOT NULL PRIMARY KEY,
    Sku varchar(40) NOT NULL UNIQUE,
    Name nvarchar(200) NOT NULL,
    Price decimal(19, 4) NOT NULL CONSTRAINT DF_Products_Price DEFAULT (0),
    Weight float NULL CHECK (Weight > 0),
    ParentId int NULL REFERENCES stock.Products (ProductId),
    IsActive bit NOT NULL DEFAULT (1),
    INDEX IX_Products_Name NONCLUSTERED (Name)
);

CREATE TABLE sales.Orders (
    OrderId bigint NOT NULL DEFAULT (NEXT VALUE FOR sales.OrderNumbers),
    CustomerId int NOT NULL,
    OrderDate date NOT NULL,
    Status varchar(20) NOT NULL DEFAULT 'open',
    Total decimal(19, 4) NULL,
    CONSTRAINT PK_Orders PRIMARY KEY (OrderId),
    CONSTRAINT FK_Orders_Customers FOREIGN KEY (CustomerId)
        REFERENCES sales.Customers (CustomerId) ON DELETE NO ACTION ON UPDATE CASCADE,
    CONSTRAINT CK_Orders_Status CHECK (Status IN ('open', 'paid', 'closed', 'cancelled'))
);

CREATE TABLE sales.OrderLines (
    OrderId bigint NOT NULL,
    LineNumber smallint NOT NULL,
    ProductId int NOT NULL,
    Quantity int NOT NULL,
    Price decimal(19, 4) NOT NULL,
    PRIMARY KEY (OrderId, LineNumber),
    FOREIGN KEY (OrderId) REFERENCES sales.Orders (OrderId) ON DELETE CASCADE,
    FOREIGN KEY (ProductId) REFERENCES stock.Products (ProductId)
);
GO

CREATE INDEX IX_Orders_Customer ON sales.Orders (CustomerId, OrderDate DESC) INCLUDE (Total, Status);
CREATE UNIQUE NONCLUSTERED INDEX UX_Products_Name ON stock.Products (Name) WHERE IsActive = 1;
CREATE NONCLUSTERED INDEX IX_Orders_Open ON sales.Orders (OrderDate)
    WHERE Status = 'open'
    WITH (ONLINE = ON, DATA_COMPRESSION = PAGE, SORT_IN_TEMPDB = ON);
CREATE NONCLUSTERED COLUMNSTORE INDEX CX_OrderLines ON sales.OrderLines (OrderId, ProductId, Quantity, Price);
CREATE STATISTICS ST_Customers_Country ON sales.Customers (Country) WITH FULLSCAN;
GO

ALTER TABLE sales.Orders ADD ShippedAt datetime2(0) NULL, Carrier varchar(40) NULL;
ALTER TABLE sales.Orders ADD CONSTRAINT CK_Orders_Shipped CHECK (ShippedAt IS NULL OR ShippedAt >= OrderDate);
ALTER TABLE sales.Orders ALTER COLUMN Carrier varchar(80) NULL;
ALTER TABLE sales.OrderLines WITH CHECK ADD CONSTRAINT CK_OrderLines_Quantity CHECK (Quantity > 0);
ALTER TABLE sales.OrderLines CHECK CONSTRAINT CK_OrderLines_Quantity;
ALTER TABLE sales.Customers DROP COLUMN Notes;
GO

CREATE OR ALTER VIEW sales.OpenOrders
WITH SCHEMABINDING
AS
SELECT o.OrderId, o.OrderDate, c.Name, SUM(l.Quantity * l.Price) AS Total
FROM sales.Orders AS o
JOIN sales.Customers AS c ON c.CustomerId = o.CustomerId
LEFT JOIN sales.OrderLines AS l ON l.OrderId = o.OrderId
WHERE o.Status = 'open'
GROUP BY o.OrderId, o.OrderDate, c.Name;
GO

CREATE FUNCTION sales.GrossOf (@Net decimal(19, 4), @Country char(2))
RETURNS decimal(19, 4)
WITH SCHEMABINDING
AS
BEGIN
    DECLARE @Rate decimal(5, 4);
    SET @Rate = CASE @Country WHEN 'DE' THEN 0.19 WHEN 'AT' THEN 0.20 ELSE 0 END;
    RETURN ROUND(@Net * (1 + @Rate), 2);
END;
GO

CREATE FUNCTION sales.OrdersOf (@CustomerId int)
RETURNS TABLE
AS
RETURN
(
    SELECT o.OrderId, o.OrderDate, sales.GrossOf(o.Total, c.Country) AS Gross
    FROM sales.Orders o
    INNER JOIN sales.Customers c ON c.CustomerId = o.CustomerId
    WHERE o.CustomerId = @CustomerId
);
GO

CREATE TRIGGER sales.OrderLines_Total ON sales.OrderLines
AFTER INSERT, UPDATE, DELETE
AS
BEGIN
    SET NOCOUNT ON;
    IF NOT EXISTS (SELECT * FROM inserted) AND NOT EXISTS (SELECT * FROM deleted) RETURN;

    UPDATE o
    SET Total = (SELECT SUM(l.Quantity * l.Price) FROM sales.OrderLines l WHERE l.OrderId = o.OrderId)
    FROM sales.Orders o
    WHERE o.OrderId IN (SELECT OrderId FROM inserted UNION SELECT OrderId FROM deleted);
END
GO

CREATE SYNONYM dbo.Orders FOR sales.Orders;
EXEC sys.sp_addextendedproperty @name = N'MS_Description', @value = N'Who buys', @level0type = N'SCHEMA',
    @level0name = N'sales', @level1type = N'TABLE', @level1name = N'Customers';
GO

SET IDENTITY_INSERT sales.Customers ON;
INSERT INTO sales.Customers (CustomerId, Name, Email, Country)
VALUES (1, N'Ada', 'ada@example.com', 'GB'),
       (2, N'Käthe', NULL, DEFAULT);
SET IDENTITY_INSERT sales.Customers OFF;
INSERT stock.Products (ProductId, Sku, Name, Price) VALUES (1, 'P-1', N'Pencil', 0.8);
GO
