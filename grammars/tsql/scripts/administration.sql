-- The weekly maintenance of a server: settings, backups, checks, indexes, logins.
USE master;
GO

EXEC sp_configure 'show advanced options', 1;
RECONFIGURE;
EXEC sp_configure 'max server memory (MB)', 16384;
EXEC sp_configure 'cost threshold for parallelism', 50;
RECONFIGURE WITH OVERRIDE;
GO

-- Full backup of every user database.
DECLARE @Name sysname, @File nvarchar(260), @Check nvarchar(max), @Stamp char(8) = CONVERT(char(8), GETDATE(), 112);

DECLARE Databases CURSOR LOCAL FAST_FORWARD FOR
    SELECT name FROM sys.databases WHERE database_id > 4 AND state_desc = N'ONLINE' AND is_read_only = 0;
OPEN Databases;
FETCH NEXT FROM Databases INTO @Name;
WHILE @@FETCH_STATUS = 0
BEGIN
    SET @File = N'\\backup01\sql\' + @Name + N'_' + @Stamp + N'.bak';
    BEGIN TRY
        BACKUP DATABASE @Name TO DISK = @File WITH INIT, COMPRESSION, CHECKSUM, STATS = 10;
        BACKUP LOG @Name TO DISK = N'\\backup01\sql\log.trn' WITH NOINIT, COMPRESSION;
        SET @Check = N'DBCC CHECKDB (' + QUOTENAME(@Name) + N') WITH NO_INFOMSGS, ALL_ERRORMSGS;';
        EXEC (@Check);
    END TRY
    BEGIN CATCH
        PRINT @Name + N': ' + ERROR_MESSAGE();
    END CATCH
    FETCH NEXT FROM Databases INTO @Name;
END
CLOSE Databases;
DEALLOCATE Databases;
GO

USE Sales;
GO

-- Indexes that should be rebuilt or reorganized.
DECLARE @Sql nvarchar(max) = N'';
SELECT @Sql = @Sql + N'ALTER INDEX ' + QUOTENAME(i.name) + N' ON '
       + QUOTENAME(OBJECT_SCHEMA_NAME(i.object_id)) + N'.' + QUOTENAME(OBJECT_NAME(i.object_id))
       + CASE WHEN s.avg_fragmentation_in_percent > 30 THEN N' REBUILD' ELSE N' REORGANIZE' END + N';' + CHAR(13)
FROM sys.dm_db_index_physical_stats(DB_ID(), NULL, NULL, NULL, 'LIMITED') AS s
JOIN sys.indexes AS i ON i.object_id = s.object_id AND i.index_id = s.index_id
WHERE s.avg_fragmentation_in_percent > 10 AND s.page_count > 1000 AND i.name IS NOT NULL;
EXEC (@Sql);

ALTER INDEX ALL ON dbo.Orders REBUILD WITH (ONLINE = ON, MAXDOP = 4);
ALTER INDEX IX_Orders_Customer ON dbo.Orders REORGANIZE;
UPDATE STATISTICS dbo.Orders WITH FULLSCAN;
EXEC sp_updatestats;
DBCC CHECKTABLE ('dbo.Orders') WITH NO_INFOMSGS;
DBCC DROPCLEANBUFFERS;
GO

-- Logins and their permissions.
IF NOT EXISTS (SELECT * FROM sys.server_principals WHERE name = N'reporting')
    CREATE LOGIN reporting WITH PASSWORD = N'change-me-1', DEFAULT_DATABASE = Sales, CHECK_POLICY = ON;
CREATE LOGIN [CORP\dba] FROM WINDOWS;
ALTER SERVER ROLE sysadmin ADD MEMBER [CORP\dba];
ALTER LOGIN sa DISABLE;
CREATE USER reporting FOR LOGIN reporting WITH DEFAULT_SCHEMA = dbo;
CREATE ROLE readers;
ALTER ROLE readers ADD MEMBER reporting;
GRANT SELECT ON SCHEMA::dbo TO readers;
GRANT EXECUTE ON dbo.ArchiveOrders TO reporting WITH GRANT OPTION;
ALTER ROLE db_datawriter DROP MEMBER reporting;
GO

-- Blocked sessions, and the server's waits.
SELECT r.session_id, r.blocking_session_id, r.wait_type, r.wait_time / 1000.0 AS wait_seconds, s.login_name, t.text
FROM sys.dm_exec_requests r
INNER JOIN sys.dm_exec_sessions s ON s.session_id = r.session_id
CROSS APPLY sys.dm_exec_sql_text(r.sql_handle) t
WHERE r.session_id <> @@SPID AND s.is_user_process = 1
ORDER BY r.wait_time DESC;

SELECT TOP 10 wait_type, wait_time_ms, 100. * wait_time_ms / SUM(wait_time_ms) OVER () AS share
FROM sys.dm_os_wait_stats
WHERE wait_type NOT LIKE '%SLEEP%'
ORDER BY wait_time_ms DESC;
KILL 57;
GO

-- Replaces the old test database with a new one.
IF DB_ID(N'SalesTest') IS NOT NULL
BEGIN
    ALTER DATABASE SalesTest SET SINGLE_USER WITH ROLLBACK IMMEDIATE;
    DROP DATABASE SalesTest;
END
CREATE DATABASE SalesTest
    ON PRIMARY (NAME = N'SalesTest', FILENAME = N'D:\Data\SalesTest.mdf', SIZE = 1GB, FILEGROWTH = 256MB)
    LOG ON (NAME = N'SalesTest_log', FILENAME = N'L:\Log\SalesTest.ldf');
ALTER DATABASE SalesTest SET RECOVERY SIMPLE;
GO
