-- A small library: its tables, the views on them and what keeps them right.
PRAGMA foreign_keys = ON;

BEGIN TRANSACTION;

CREATE TABLE IF NOT EXISTS author (
    id INTEGER PRIMARY KEY,
    name TEXT NOT NULL,
    born INTEGER,
    UNIQUE (name, born)
);

CREATE TABLE IF NOT EXISTS book (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    title TEXT NOT NULL COLLATE NOCASE,
    author_id INTEGER NOT NULL REFERENCES author (id) ON DELETE CASCADE,
    isbn TEXT UNIQUE,
    price NUMERIC NOT NULL DEFAULT 0 CHECK (price >= 0),
    added_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    words TEXT GENERATED ALWAYS AS (lower(title)) VIRTUAL
);

CREATE TABLE reader (
    id INTEGER PRIMARY KEY,
    name TEXT NOT NULL,
    email TEXT,
    is_active INTEGER NOT NULL DEFAULT 1
) STRICT;

CREATE TABLE loan (
    book_id INTEGER NOT NULL,
    reader_id INTEGER NOT NULL,
    lent_on TEXT NOT NULL DEFAULT (date('now')),
    due_on TEXT NOT NULL,
    returned_on TEXT,
    PRIMARY KEY (book_id, reader_id, lent_on),
    FOREIGN KEY (book_id) REFERENCES book (id) ON UPDATE CASCADE ON DELETE RESTRICT,
    FOREIGN KEY (reader_id) REFERENCES reader (id)
) WITHOUT ROWID;

CREATE TABLE import (line TEXT);
CREATE TEMP TABLE chosen (id INTEGER);

CREATE TABLE IF NOT EXISTS setting (
    name TEXT PRIMARY KEY,
    value TEXT DEFAULT '',
    changes INTEGER DEFAULT 0,
    rank REAL DEFAULT 0.5,
    note TEXT DEFAULT NULL
);

CREATE INDEX book_author ON book (author_id);
CREATE UNIQUE INDEX reader_email ON reader (email) WHERE email IS NOT NULL;
CREATE INDEX IF NOT EXISTS loan_due ON loan (due_on DESC) WHERE returned_on IS NULL;

CREATE VIEW open_loan AS
SELECT b.title, r.name AS reader, l.due_on
FROM loan l
JOIN book b ON b.id = l.book_id
JOIN reader r ON r.id = l.reader_id
WHERE l.returned_on IS NULL;

CREATE TRIGGER loan_active BEFORE INSERT ON loan
WHEN (SELECT is_active FROM reader WHERE id = NEW.reader_id) = 0
BEGIN
    SELECT RAISE(ABORT, 'This reader may not borrow.');
END;

CREATE TRIGGER IF NOT EXISTS book_price AFTER UPDATE OF price ON book
FOR EACH ROW WHEN OLD.price <> NEW.price
BEGIN
    INSERT INTO import (line) VALUES (OLD.title || ' was ' || OLD.price);
    UPDATE book SET added_at = CURRENT_TIMESTAMP WHERE id = NEW.id;
END;

CREATE VIRTUAL TABLE book_text USING fts5 (title, content = 'book', content_rowid = 'id');

COMMIT;

ALTER TABLE book ADD COLUMN shelf TEXT;
ALTER TABLE book ADD COLUMN pages INTEGER NOT NULL DEFAULT 0;
ALTER TABLE book RENAME COLUMN shelf TO place;
ALTER TABLE chosen RENAME TO picked;
ALTER TABLE reader ADD COLUMN phone TEXT;
ALTER TABLE reader DROP COLUMN phone;
DROP TABLE IF EXISTS chosen;
DROP TRIGGER IF EXISTS book_price;
DROP VIEW IF EXISTS lost_book;
DROP INDEX IF EXISTS book_shelf;
