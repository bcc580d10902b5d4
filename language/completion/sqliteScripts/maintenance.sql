-- Looking after the file.
PRAGMA journal_mode = WAL;
PRAGMA busy_timeout = 5000;
PRAGMA table_info(book);
PRAGMA foreign_key_check;
PRAGMA integrity_check;
SELECT name, type, sql FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name;
SELECT name FROM pragma_table_info('book') WHERE pk = 0;
EXPLAIN QUERY PLAN SELECT * FROM book WHERE author_id = 1;
EXPLAIN QUERY PLAN SELECT b.title FROM book b JOIN author a ON a.id = b.author_id WHERE a.name = 'Ada Brook';

ATTACH DATABASE ':memory:' AS archive;
CREATE TABLE archive.loan AS SELECT * FROM main.loan WHERE returned_on IS NOT NULL;
DELETE FROM main.loan WHERE returned_on IS NOT NULL;
DETACH DATABASE archive;

BEGIN IMMEDIATE;
SAVEPOINT prices;
UPDATE book SET price = 0 WHERE price IS NULL;
ROLLBACK TO prices;
RELEASE prices;
COMMIT;

BEGIN;
DELETE FROM author WHERE id NOT IN (SELECT author_id FROM book);
ROLLBACK;

ANALYZE;
REINDEX book_author;
VACUUM;
