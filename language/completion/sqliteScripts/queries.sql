-- What people ask the library every day.
INSERT INTO author (id, name, born) VALUES (1, 'Ada Brook', 1931), (2, 'Ole Lund', NULL);
INSERT INTO reader (id, name, email) VALUES (1, 'Mia', 'mia@example.org'), (2, 'Tom', NULL);
INSERT INTO book (title, author_id, isbn, price) VALUES ('The Long Field', 1, '978-1', 12.5);
INSERT INTO book (title, author_id, price) SELECT 'Collected ' || name, id, 20 FROM author WHERE born IS NOT NULL;
INSERT OR IGNORE INTO author (id, name) VALUES (2, 'Ole Lund');
INSERT OR REPLACE INTO author (id, name, born) VALUES (2, 'Ole Lund', 1950);
INSERT INTO book (id, title, author_id, price) VALUES (1, 'The Long Field', 1, 14)
ON CONFLICT (id) DO UPDATE SET price = excluded.price WHERE book.price < excluded.price;
INSERT INTO reader (id, name) VALUES (3, 'Kim') ON CONFLICT DO NOTHING;
INSERT INTO loan (book_id, reader_id, due_on) VALUES (1, 1, date('now', '+14 days')) RETURNING due_on;

SELECT * FROM book;
SELECT title, price FROM book WHERE price > 10 ORDER BY price DESC LIMIT 10;
SELECT title FROM book WHERE title LIKE '%field%' OR isbn IS NULL ORDER BY title;
SELECT DISTINCT a.name FROM author a JOIN book b ON b.author_id = a.id WHERE b.price BETWEEN 5 AND 15;
SELECT count(*) FROM loan WHERE returned_on IS NULL AND due_on < date('now');
SELECT a.name, count(b.id) AS books, sum(b.price) AS total
FROM author a
LEFT JOIN book b ON b.author_id = a.id
GROUP BY a.id, a.name
HAVING count(b.id) > 1
ORDER BY total DESC, a.name;
SELECT name FROM reader WHERE id IN (SELECT reader_id FROM loan WHERE returned_on IS NULL);
SELECT name FROM reader r WHERE NOT EXISTS (SELECT 1 FROM loan l WHERE l.reader_id = r.id);
SELECT b.title, CASE WHEN l.book_id IS NULL THEN 'here' WHEN l.due_on < date('now') THEN 'late' ELSE 'lent' END AS state
FROM book b
LEFT JOIN loan l ON l.book_id = b.id AND l.returned_on IS NULL;
SELECT strftime('%Y-%m', lent_on) AS month, count(*) AS loans FROM loan GROUP BY month ORDER BY month;
SELECT title, price, rank() OVER (PARTITION BY author_id ORDER BY price DESC) AS place FROM book;
SELECT lent_on, sum(1) OVER (ORDER BY lent_on ROWS BETWEEN UNBOUNDED PRECEDING AND CURRENT ROW) AS loans FROM loan;
SELECT coalesce(email, 'none') AS email, ifnull(name, '') FROM reader WHERE is_active = 1 ORDER BY name COLLATE NOCASE ASC;
SELECT json_object('title', title, 'price', round(price, 2)) FROM book LIMIT 5 OFFSET 10;
SELECT name FROM author UNION SELECT name FROM reader ORDER BY name;
SELECT title FROM book UNION ALL SELECT name FROM author EXCEPT SELECT name FROM reader;

WITH late AS (
    SELECT reader_id, count(*) AS books FROM loan WHERE returned_on IS NULL AND due_on < date('now') GROUP BY reader_id
)
SELECT r.name, late.books FROM late JOIN reader r ON r.id = late.reader_id WHERE late.books > 2;

WITH RECURSIVE day (value) AS (
    SELECT date('now', '-6 days') UNION ALL SELECT date(value, '+1 day') FROM day WHERE value < date('now')
)
SELECT day.value, count(l.book_id) AS loans FROM day LEFT JOIN loan l ON l.lent_on = day.value GROUP BY day.value;

UPDATE book SET price = price * 1.1 WHERE author_id = 1;
UPDATE loan SET returned_on = date('now') WHERE book_id = 1 AND reader_id = 1 AND returned_on IS NULL;
UPDATE book SET price = a.born / 100, pages = 300 FROM author a WHERE a.id = book.author_id AND a.born IS NOT NULL;
DELETE FROM loan WHERE returned_on IS NOT NULL AND returned_on < date('now', '-1 year');
DELETE FROM reader WHERE is_active = 0 AND id NOT IN (SELECT reader_id FROM loan);

SELECT CASE WHEN price > 20 THEN 'dear' WHEN price > 10 THEN 'usual' ELSE 'cheap' END AS level, count(*) FROM book GROUP BY level;
SELECT CASE WHEN price = 0 AND pages = 0 THEN 1 WHEN price = 1 THEN 2 ELSE 3 END FROM book;
SELECT sum(CASE WHEN returned_on IS NULL THEN 1 ELSE 0 END) AS lent FROM loan;
SELECT sum(CASE WHEN pages = 1 THEN 1 ELSE 0 END), max(CASE pages WHEN 1 THEN 2 WHEN 3 THEN 4 END) FROM book;
SELECT CASE author_id WHEN 1 THEN 'Ada' WHEN 2 THEN 'Ole' ELSE 'other' END AS author FROM book ORDER BY author;
SELECT title FROM book WHERE price = 5 OR price = 6 GROUP BY title HAVING count(*) = 1;
SELECT title FROM book WHERE author_id = 1 GROUP BY title ORDER BY title;
SELECT title FROM book WHERE author_id = 2 OR author_id = 3 ORDER BY price ASC, title DESC LIMIT 3;
SELECT a.name FROM author a INNER JOIN book b ON b.author_id = a.id INNER JOIN loan l ON l.book_id = b.id;
SELECT a.name FROM author a LEFT OUTER JOIN book b ON b.author_id = a.id WHERE b.id IS NULL;
SELECT name FROM reader INNER JOIN loan ON reader_id = id WHERE EXISTS (SELECT 1 FROM book WHERE id = book_id);
SELECT name FROM reader WHERE NOT is_active OR NOT email LIKE '%.org' AND NOT name GLOB 'A*';
SELECT name FROM reader WHERE EXISTS (SELECT 1 FROM loan WHERE reader_id = reader.id) AND email IS NOT NULL;
