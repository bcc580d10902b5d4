-- [version=50700] [version=80017] [version=80031] [version=80200]
-- The tables of a web shop, and how they changed over the years.
CREATE DATABASE IF NOT EXISTS shop DEFAULT CHARACTER SET utf8mb4 COLLATE utf8mb4_unicode_ci;
USE shop;

DROP TABLE IF EXISTS order_items, orders, customers;

CREATE TABLE customers (
    id INT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY,
    email VARCHAR(255) NOT NULL,
    name VARCHAR(100) CHARACTER SET utf8mb4 COLLATE utf8mb4_bin DEFAULT NULL,
    url VARCHAR(2000),
    status ENUM('active', 'blocked', "gone") NOT NULL DEFAULT 'active',
    wants SET('mail', 'letters') DEFAULT '',
    balance DECIMAL(12, 2) UNSIGNED DEFAULT '0.00',
    rating DOUBLE DEFAULT 1.5e3,
    born DATE DEFAULT '1970-01-01',
    notes TEXT,
    data JSON,
    is_admin TINYINT(1) NOT NULL DEFAULT 0,
    enabled BOOLEAN DEFAULT TRUE,
    mask BIT(8) DEFAULT b'0',
    `key` CHAR(36) CHARACTER SET ascii COLLATE ascii_bin NOT NULL /*!80013 DEFAULT (UUID()) */ COMMENT 'the customer''s own key',
    location POINT NOT NULL /*!80003 SRID 4326 */,
    created_at TIMESTAMP NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME(6) DEFAULT CURRENT_TIMESTAMP(6) ON UPDATE CURRENT_TIMESTAMP(6),
    full_name VARCHAR(200) GENERATED ALWAYS AS (CONCAT(name, ' ', email)) VIRTUAL,
    city VARCHAR(50) AS (data->>'$.address.city') STORED,
    UNIQUE KEY uq_email (email),
    KEY idx_name (name(20), status DESC) USING BTREE,
    /*!80013 KEY idx_lower ((LOWER(email))), */
    FULLTEXT KEY ft_notes (notes),
    SPATIAL INDEX sp_location (location)
) ENGINE=InnoDB AUTO_INCREMENT=1001 DEFAULT CHARSET=utf8mb4 ROW_FORMAT=DYNAMIC COMMENT='People who buy';

CREATE TABLE IF NOT EXISTS `shop`.`orders` (
    `id` bigint(20) unsigned NOT NULL AUTO_INCREMENT,
    `customer_id` int(10) unsigned NOT NULL,
    `total` decimal(10,2) NOT NULL DEFAULT 0,
    `state` varchar(20) NOT NULL DEFAULT 'new',
    `date` date NOT NULL,
    PRIMARY KEY (`id`),
    KEY `fk_customer_idx` (`customer_id`),
    CONSTRAINT `fk_customer` FOREIGN KEY (`customer_id`) REFERENCES `customers` (`id`) ON DELETE CASCADE ON UPDATE NO ACTION,
    CONSTRAINT chk_total CHECK (total >= 0)
) ENGINE=InnoDB;

CREATE TABLE order_items (
    order_id BIGINT UNSIGNED NOT NULL,
    line SMALLINT NOT NULL,
    sku VARCHAR(40) NOT NULL REFERENCES products (sku),
    price DECIMAL(10, 2),
    quantity INT DEFAULT 1,
    total DECIMAL(12, 2) AS (price * quantity),
    PRIMARY KEY (order_id, line),
    FOREIGN KEY (order_id) REFERENCES orders (id)
);

-- One partition for each year, and a last one for later dates.
CREATE TABLE log (
    id INT NOT NULL,
    at DATETIME NOT NULL,
    message TEXT,
    PRIMARY KEY (id, at)
) PARTITION BY RANGE (YEAR(at)) (
    PARTITION p2022 VALUES LESS THAN (2023) ENGINE = InnoDB,
    PARTITION p2023 VALUES LESS THAN (2024),
    PARTITION pmax VALUES LESS THAN MAXVALUE
);
CREATE TABLE depots (id INT, region INT) PARTITION BY LIST (region) (
    PARTITION north VALUES IN (1, 2, 3),
    PARTITION south VALUES IN (4, NULL)
);
CREATE TABLE visits (id INT) PARTITION BY HASH (id MOD 7) PARTITIONS 4;

CREATE TEMPORARY TABLE best AS
    SELECT customer_id, SUM(total) AS total FROM orders GROUP BY customer_id ORDER BY total DESC LIMIT 10;
CREATE TABLE orders_copy LIKE orders;
CREATE TABLE archive (PRIMARY KEY (id)) ENGINE=MyISAM SELECT * FROM orders WHERE 1 = 0;

CREATE INDEX idx_state ON orders (state, total DESC);
CREATE UNIQUE INDEX uq_state ON orders (state(5)) COMMENT 'short' ALGORITHM = INPLACE LOCK = NONE;

CREATE OR REPLACE VIEW active_customers AS
    SELECT id, email FROM customers WHERE status = 'active' WITH CHECK OPTION;
CREATE ALGORITHM = MERGE DEFINER = CURRENT_USER SQL SECURITY INVOKER VIEW totals (customer, total) AS
    SELECT c.name, SUM(o.total) FROM customers c LEFT JOIN orders o ON o.customer_id = c.id GROUP BY c.name;

-- Release 2
ALTER TABLE orders
    ADD COLUMN note VARCHAR(100) NULL AFTER state,
    ADD paid BOOL NOT NULL DEFAULT FALSE FIRST,
    DROP COLUMN `date`,
    ADD INDEX (note),
    ADD CONSTRAINT uq_note UNIQUE (note, state);
ALTER TABLE orders
    MODIFY COLUMN total DECIMAL(14, 4) NOT NULL,
    CHANGE state status VARCHAR(30) NOT NULL DEFAULT 'new' COMMENT 'what happens to it',
    ALTER COLUMN note SET DEFAULT '-';
ALTER TABLE orders
    DROP FOREIGN KEY fk_customer,
    DROP INDEX fk_customer_idx,
    ADD CONSTRAINT fk_buyer FOREIGN KEY (customer_id) REFERENCES customers (id);
ALTER TABLE orders ENGINE = InnoDB, AUTO_INCREMENT = 100, CONVERT TO CHARACTER SET utf8mb4 COLLATE utf8mb4_unicode_ci;
ALTER TABLE customers ADD COLUMN phone VARCHAR(30), ALGORITHM = INPLACE, LOCK = NONE;
ALTER TABLE customers CHANGE name full_name VARCHAR(200) NOT NULL;
ALTER TABLE customers CHANGE COLUMN full_name name VARCHAR(100) NOT NULL AFTER id;
ALTER TABLE customers CONVERT TO CHARACTER SET utf8mb4;
/*!80000 ALTER TABLE customers RENAME COLUMN phone TO telephone, ALTER INDEX idx_name INVISIBLE */;
/*!80019 ALTER TABLE orders DROP CONSTRAINT chk_total */;
ALTER TABLE log DROP PARTITION p2022;
ALTER TABLE log REORGANIZE PARTITION pmax INTO (
    PARTITION p2024 VALUES LESS THAN (2025),
    PARTITION pmax VALUES LESS THAN MAXVALUE
);
RENAME TABLE orders_copy TO orders_old, log TO shop.logs;
TRUNCATE TABLE logs;

DROP INDEX idx_state ON orders;
DROP VIEW IF EXISTS totals;
DROP TEMPORARY TABLE best;
ALTER DATABASE shop CHARACTER SET utf8mb4;
