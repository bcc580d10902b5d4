/** Amounts are in euros. SQLite has no decimal numbers, and a NUMERIC column would mix integers with floating-point numbers. */
export const schema = `
CREATE TABLE supplier (
    supplier_id INTEGER PRIMARY KEY,
    name        TEXT NOT NULL UNIQUE,
    country     TEXT NOT NULL,
    email       TEXT,
    lead_days   INTEGER NOT NULL
);

CREATE TABLE product (
    product_id  INTEGER PRIMARY KEY,
    name        TEXT NOT NULL UNIQUE,
    category    TEXT NOT NULL,
    supplier_id INTEGER NOT NULL REFERENCES supplier,
    price       REAL NOT NULL CHECK (price > 0),
    cost        REAL NOT NULL,
    weight_g    INTEGER,
    details     JSON,
    ended_on    DATE
);
CREATE INDEX product_category ON product (category);

CREATE TABLE stock (
    product_id INTEGER NOT NULL REFERENCES product,
    warehouse  TEXT NOT NULL,
    quantity   INTEGER NOT NULL CHECK (quantity >= 0),
    counted_at DATETIME,
    PRIMARY KEY (product_id, warehouse)
) WITHOUT ROWID;

CREATE TABLE customer (
    customer_id INTEGER PRIMARY KEY,
    name        TEXT NOT NULL,
    email       TEXT UNIQUE,
    city        TEXT NOT NULL,
    country     TEXT NOT NULL,
    joined_on   DATE NOT NULL,
    referred_by INTEGER REFERENCES customer,
    note        TEXT
);
CREATE INDEX customer_country ON customer (country, city);

CREATE TABLE sale (
    sale_id     INTEGER PRIMARY KEY,
    customer_id INTEGER NOT NULL REFERENCES customer,
    sold_at     DATETIME NOT NULL,
    channel     TEXT NOT NULL CHECK (channel IN ('web', 'shop', 'phone')),
    status      TEXT NOT NULL CHECK (status IN ('open', 'shipped', 'returned', 'cancelled')),
    shipped_at  DATETIME
);
CREATE INDEX sale_customer ON sale (customer_id);
CREATE INDEX sale_sold_at ON sale (sold_at);

CREATE TABLE invoice (
    invoice_id  INTEGER PRIMARY KEY,
    sale_id     INTEGER NOT NULL UNIQUE REFERENCES sale,
    customer_id INTEGER NOT NULL REFERENCES customer,
    issued_on   DATE NOT NULL,
    due_on      DATE NOT NULL,
    total       REAL NOT NULL,
    paid        REAL NOT NULL DEFAULT 0
);
CREATE INDEX invoice_customer ON invoice (customer_id);

CREATE TABLE invoice_line (
    invoice_id INTEGER NOT NULL REFERENCES invoice,
    line       INTEGER NOT NULL,
    product_id INTEGER NOT NULL REFERENCES product,
    quantity   INTEGER NOT NULL CHECK (quantity > 0),
    price      REAL NOT NULL,
    discount   REAL,
    PRIMARY KEY (invoice_id, line)
) WITHOUT ROWID;
CREATE INDEX invoice_line_product ON invoice_line (product_id);

CREATE TABLE payment (
    payment_id INTEGER PRIMARY KEY,
    invoice_id INTEGER NOT NULL REFERENCES invoice,
    paid_on    DATE NOT NULL,
    amount     REAL NOT NULL,
    method     TEXT NOT NULL
);
CREATE INDEX payment_invoice ON payment (invoice_id);

CREATE VIEW revenue_by_month AS
SELECT strftime('%Y-%m', issued_on) AS month, count(*) AS invoices, sum(total) AS revenue, sum(total - paid) AS unpaid
FROM invoice
GROUP BY month;

CREATE VIEW overdue_invoice AS
SELECT i.invoice_id, c.name AS customer, i.due_on, i.total - i.paid AS owed
FROM invoice AS i
JOIN customer AS c USING (customer_id)
WHERE i.paid < i.total AND i.due_on < date('now');
`;
