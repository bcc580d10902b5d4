USE Sales;
GO

SET ANSI_NULLS ON;
SET QUOTED_IDENTIFIER ON;
GO

-- =============================================
-- Moves closed orders to the archive, one customer region at a time, and updates the daily totals.
--
--   EXEC dbo.ArchiveOrders @Before = '2023-01-01', @BatchSize = 5000, @Debug = 1;
-- =============================================
CREATE OR ALTER PROCEDURE dbo.ArchiveOrders
    @Before date = NULL,
    @BatchSize int = 5000,
    @Regions nvarchar(max) = N'',
    @DryRun bit = 0,
    @Debug bit = 0,
    @Moved int = 0 OUTPUT
WITH EXECUTE AS OWNER
AS
BEGIN
    SET NOCOUNT ON;
    SET XACT_ABORT ON;
    SET TRANSACTION ISOLATION LEVEL READ COMMITTED;

    DECLARE @Started datetime2(3) = SYSUTCDATETIME(),
            @RegionId int,
            @RegionName nvarchar(100),
            @Table sysname,
            @Sql nvarchar(max),
            @Rows int,
            @Retries tinyint = 0,
            @Message nvarchar(2048);

    DECLARE @Batch TABLE
    (
        OrderId bigint NOT NULL PRIMARY KEY,
        CustomerId int NOT NULL,
        OrderDate date NOT NULL,
        Total decimal(19, 4) NOT NULL DEFAULT (0)
    );

    SET @Moved = 0;

    IF @Before IS NULL
        SET @Before = DATEADD(year, -2, CAST(GETDATE() AS date));

    IF @Before > DATEADD(month, -3, GETDATE())
    BEGIN
        SET @Message = CONCAT(N'Orders of the last three months stay where they are; asked for ', CONVERT(nchar(10), @Before, 120), N'.');
        THROW 50001, @Message, 1;
    END;

    IF @BatchSize NOT BETWEEN 1 AND 100000
    BEGIN
        RAISERROR (N'The batch size must lie between 1 and 100000, not %d.', 16, 1, @BatchSize) WITH NOWAIT;
        RETURN 1;
    END

    IF OBJECT_ID(N'tempdb..#Regions') IS NOT NULL
        DROP TABLE #Regions;

    CREATE TABLE #Regions
    (
        RegionId int NOT NULL,
        Name nvarchar(100) COLLATE DATABASE_DEFAULT NOT NULL,
        ArchiveTable sysname NOT NULL,
        Orders int NULL,
        CONSTRAINT PK_Regions PRIMARY KEY CLUSTERED (RegionId)
    );

    INSERT INTO #Regions (RegionId, Name, ArchiveTable)
    SELECT r.RegionId, r.Name, N'Orders_' + REPLACE(REPLACE(r.Code, N' ', N'_'), N'-', N'')
    FROM dbo.Regions AS r
    WHERE r.IsActive = 1
      AND (@Regions = N'' OR r.Code IN (SELECT LTRIM(RTRIM(s.value)) FROM STRING_SPLIT(@Regions, N',') AS s));

    IF @@ROWCOUNT = 0
    BEGIN
        PRINT N'No region fits ' + QUOTENAME(@Regions, '''') + N'.';
        RETURN 0;
    END;

    UPDATE r
    SET r.Orders = x.Orders
    FROM #Regions AS r
    INNER JOIN
    (
        SELECT c.RegionId, COUNT(*) AS Orders
        FROM dbo.Orders AS o
        INNER JOIN dbo.Customers AS c ON c.CustomerId = o.CustomerId
        WHERE o.OrderDate < @Before
          AND o.Status IN (N'closed', N'cancelled')
        GROUP BY c.RegionId
    ) AS x ON x.RegionId = r.RegionId;

    DECLARE RegionCursor CURSOR LOCAL FAST_FORWARD FOR
        SELECT RegionId, Name, ArchiveTable
        FROM #Regions
        WHERE Orders > 0
        ORDER BY Orders DESC;

    OPEN RegionCursor;
    FETCH NEXT FROM RegionCursor INTO @RegionId, @RegionName, @Table;

    WHILE @@FETCH_STATUS = 0
    BEGIN
        IF @Debug = 1
            RAISERROR (N'Region %s goes to archive.%s', 0, 1, @RegionName, @Table) WITH NOWAIT;

        IF NOT EXISTS (SELECT 1 FROM sys.tables AS t WHERE t.name = @Table AND t.schema_id = SCHEMA_ID(N'archive'))
        BEGIN
            SET @Sql = N'
CREATE TABLE archive.' + QUOTENAME(@Table) + N'
(
    OrderId bigint NOT NULL PRIMARY KEY,
    CustomerId int NOT NULL,
    OrderDate date NOT NULL,
    Total decimal(19, 4) NOT NULL,
    ArchivedAt datetime2(3) NOT NULL DEFAULT SYSUTCDATETIME()
);';
            IF @DryRun = 1
                PRINT @Sql;
            ELSE
                EXEC sys.sp_executesql @Sql;
        END;

        SET @Rows = @BatchSize;

        WHILE @Rows = @BatchSize AND @DryRun = 0
        BEGIN
            BEGIN TRY
                BEGIN TRANSACTION;

                DELETE FROM @Batch;

                INSERT INTO @Batch (OrderId, CustomerId, OrderDate, Total)
                SELECT TOP (@BatchSize) o.OrderId, o.CustomerId, o.OrderDate, ISNULL(o.Total, 0)
                FROM dbo.Orders AS o WITH (UPDLOCK, READPAST, ROWLOCK)
                INNER JOIN dbo.Customers AS c ON c.CustomerId = o.CustomerId
                WHERE c.RegionId = @RegionId
                  AND o.OrderDate < @Before
                  AND o.Status IN (N'closed', N'cancelled')
                ORDER BY o.OrderDate, o.OrderId;

                SET @Rows = @@ROWCOUNT;

                SET @Sql = N'INSERT INTO archive.' + QUOTENAME(@Table) + N' (OrderId, CustomerId, OrderDate, Total)
                             SELECT o.OrderId, o.CustomerId, o.OrderDate, o.Total
                             FROM dbo.Orders AS o
                             WHERE o.OrderId BETWEEN @First AND @Last AND o.Status <> N''open'';';

                DECLARE @First bigint, @Last bigint;
                SELECT @First = MIN(OrderId), @Last = MAX(OrderId) FROM @Batch;

                EXEC sys.sp_executesql
                    @Sql,
                    N'@First bigint, @Last bigint',
                    @First = @First,
                    @Last = @Last;

                DELETE l
                FROM dbo.OrderLines AS l
                WHERE EXISTS (SELECT * FROM @Batch AS b WHERE b.OrderId = l.OrderId);

                DELETE o
                OUTPUT deleted.OrderId, deleted.CustomerId, N'archived', SYSUTCDATETIME()
                INTO dbo.OrderHistory (OrderId, CustomerId, Event, HappenedAt)
                FROM dbo.Orders AS o
                INNER JOIN @Batch AS b ON b.OrderId = o.OrderId;

                MERGE INTO dbo.DailyTotals WITH (HOLDLOCK) AS target
                USING
                (
                    SELECT b.OrderDate,
                           COUNT(*) AS Orders,
                           SUM(b.Total) AS Total,
                           SUM(CASE WHEN b.Total >= 1000 THEN 1 ELSE 0 END) AS LargeOrders
                    FROM @Batch AS b
                    GROUP BY b.OrderDate
                ) AS source
                ON target.RegionId = @RegionId AND target.OrderDate = source.OrderDate
                WHEN MATCHED AND source.Total <> 0 THEN
                    UPDATE SET target.Orders += source.Orders,
                               target.Total = target.Total + source.Total,
                               target.LargeOrders = target.LargeOrders + source.LargeOrders,
                               target.ChangedAt = SYSUTCDATETIME()
                WHEN NOT MATCHED BY TARGET THEN
                    INSERT (RegionId, OrderDate, Orders, Total, LargeOrders, ChangedAt)
                    VALUES (@RegionId, source.OrderDate, source.Orders, source.Total, source.LargeOrders, SYSUTCDATETIME());

                COMMIT TRANSACTION;

                SET @Moved += @Rows;
                SET @Retries = 0;
            END TRY
            BEGIN CATCH
                IF XACT_STATE() <> 0
                    ROLLBACK TRANSACTION;

                -- Retry after a deadlock or a lock timeout.
                IF ERROR_NUMBER() IN (1205, 1222) AND @Retries < 5
                BEGIN
                    SET @Retries = @Retries + 1;
                    SET @Rows = @BatchSize;
                    WAITFOR DELAY '00:00:05';
                    CONTINUE;
                END;

                INSERT INTO dbo.ErrorLog (Source, Number, Severity, State, Line, Message, LoggedAt)
                VALUES (
                    ISNULL(ERROR_PROCEDURE(), OBJECT_NAME(@@PROCID)),
                    ERROR_NUMBER(),
                    ERROR_SEVERITY(),
                    ERROR_STATE(),
                    ERROR_LINE(),
                    ERROR_MESSAGE(),
                    SYSUTCDATETIME()
                );

                CLOSE RegionCursor;
                DEALLOCATE RegionCursor;
                THROW;
            END CATCH;
        END;

        FETCH NEXT FROM RegionCursor INTO @RegionId, @RegionName, @Table;
    END;

    CLOSE RegionCursor;
    DEALLOCATE RegionCursor;

    -- The remaining orders of each region, with its share and rank.
    ;WITH Remaining AS
    (
        SELECT c.RegionId, COUNT(*) AS Orders, SUM(o.Total) AS Total
        FROM dbo.Orders AS o
        INNER JOIN dbo.Customers AS c ON c.CustomerId = o.CustomerId
        GROUP BY c.RegionId
    ),
    Ranked (RegionId, Orders, Total, Place, Share) AS
    (
        SELECT RegionId,
               Orders,
               Total,
               DENSE_RANK() OVER (ORDER BY Total DESC),
               100.0 * Total / NULLIF(SUM(Total) OVER (), 0)
        FROM Remaining
    )
    SELECT r.Name,
           k.Orders,
           FORMAT(k.Total, 'N2', 'en-US') AS Total,
           k.Place,
           CAST(k.Share AS decimal(5, 2)) AS [Share in %],
           CASE
               WHEN k.Share IS NULL THEN N'none'
               WHEN k.Share >= 25 AND k.Place <= 3 THEN N'large'
               ELSE N'small'
           END AS Size
    FROM Ranked AS k
    LEFT OUTER JOIN dbo.Regions AS r ON r.RegionId = k.RegionId
    WHERE k.Orders > 0 OR @Debug = 1
    ORDER BY k.Place, r.Name
    OPTION (RECOMPILE);

    -- The totals of recent years, with a column for each year that has orders.
    DECLARE @Years nvarchar(max), @FirstYear int = YEAR(@Before) - 5;

    SELECT @Years = STUFF((
        SELECT DISTINCT N',' + QUOTENAME(CAST(YEAR(d.OrderDate) AS nchar(4)))
        FROM dbo.DailyTotals AS d
        WHERE d.OrderDate >= DATEFROMPARTS(@FirstYear, 1, 1)
        FOR XML PATH(''), TYPE
    ).value('.', 'nvarchar(max)'), 1, 1, N'');

    IF LEN(@Years) > 0
    BEGIN
        SET @Sql = N'
SELECT p.Name, ' + @Years + N'
FROM
(
    SELECT r.Name, YEAR(d.OrderDate) AS OrderYear, d.Total
    FROM dbo.DailyTotals AS d
    INNER JOIN dbo.Regions AS r ON r.RegionId = d.RegionId
) AS s
PIVOT (SUM(s.Total) FOR s.OrderYear IN (' + @Years + N')) AS p
ORDER BY p.Name;';

        IF @Debug = 1
            PRINT SUBSTRING(@Sql, 1, 4000);

        EXECUTE sys.sp_executesql @stmt = @Sql;
    END
    ELSE IF @Debug = 1
        PRINT N'There are no totals since ' + STR(@FirstYear, 4) + N'.';

    -- Sends a message to all subscribers.
    INSERT INTO dbo.Messages (Recipient, Subject, Body, SendAfter)
    SELECT s.Email,
           N'Archive of ' + CONVERT(nvarchar(10), @Before, 104),
           (SELECT @Moved AS moved, r.Name AS region FROM #Regions AS r FOR JSON PATH, ROOT('archive')),
           DATEADD(minute, 5 * ROW_NUMBER() OVER (ORDER BY s.Email), GETDATE())
    FROM dbo.Subscribers AS s
    WHERE s.Topic = N'archive'
      AND (s.Until IS NULL OR s.Until >= CAST(GETDATE() AS date))
      AND @DryRun = 0;

    SET @Message = CONCAT(@Moved, N' orders moved in ', DATEDIFF(second, @Started, SYSUTCDATETIME()), N' s.');
    PRINT @Message;

    IF @Debug = 1 SELECT * FROM #Regions ORDER BY Name;

    RETURN 0;
END
GO

GRANT EXECUTE ON OBJECT::dbo.ArchiveOrders TO OrderKeeper;
GO

DECLARE @Moved int, @Result int;
EXEC @Result = dbo.ArchiveOrders @Regions = N'north,south', @DryRun = 1, @Debug = 1, @Moved = @Moved OUTPUT;
SELECT @Result AS Result, @Moved AS Moved;
GO
