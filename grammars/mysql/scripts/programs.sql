-- [version=50700] [version=80017] [version=80031] [version=80200]
-- Procedures, triggers and events of the shop.
DROP TRIGGER IF EXISTS orders_bi;
CREATE TRIGGER orders_bi BEFORE INSERT ON orders FOR EACH ROW SET NEW.total = IFNULL(NEW.total, 0), NEW.created_at = NOW();

CREATE DEFINER = `root`@`localhost` TRIGGER orders_au AFTER UPDATE ON orders FOR EACH ROW
BEGIN
    IF NEW.total <> OLD.total THEN
        INSERT INTO logs (id, at, message) VALUES (NEW.id, NOW(), CONCAT('total ', OLD.total, ' -> ', NEW.total));
    ELSEIF NEW.total < 0 THEN
        SIGNAL SQLSTATE '45000' SET MESSAGE_TEXT = 'An order cannot cost less than nothing.', MYSQL_ERRNO = 1644;
    END IF;
END;

CREATE FUNCTION vat (amount DECIMAL(10, 2)) RETURNS DECIMAL(10, 2) DETERMINISTIC RETURN amount * 0.19;

CREATE FUNCTION initials (full_name VARCHAR(200)) RETURNS VARCHAR(20) CHARSET utf8mb4
    DETERMINISTIC
    NO SQL
BEGIN
    DECLARE result VARCHAR(20) DEFAULT '';
    DECLARE rest VARCHAR(200) DEFAULT TRIM(full_name);
    WHILE rest <> '' DO
        SET result = CONCAT(result, UPPER(LEFT(rest, 1)));
        SET rest = IF(LOCATE(' ', rest) = 0, '', LTRIM(SUBSTRING(rest, LOCATE(' ', rest))));
    END WHILE;
    RETURN result;
END;

-- Moves paid orders to the archive, in batches, and returns their number.
DROP PROCEDURE IF EXISTS archive_orders;
CREATE PROCEDURE archive_orders (IN p_before DATE, IN p_batch INT, OUT p_moved INT)
    MODIFIES SQL DATA
    SQL SECURITY INVOKER
    COMMENT 'nightly'
archiving: BEGIN
    DECLARE v_id BIGINT UNSIGNED;
    DECLARE v_total, v_sum DECIMAL(14, 4) DEFAULT 0;
    DECLARE done BOOL DEFAULT FALSE;
    DECLARE lock_timeout CONDITION FOR 1205;
    DECLARE no_table CONDITION FOR SQLSTATE '42S02';
    DECLARE paid CURSOR FOR SELECT id, total FROM orders WHERE paid = 1 AND created_at < p_before LIMIT 1000;
    DECLARE CONTINUE HANDLER FOR NOT FOUND SET done = TRUE;
    DECLARE EXIT HANDLER FOR lock_timeout, no_table SET p_moved = 0;
    DECLARE EXIT HANDLER FOR SQLEXCEPTION
    BEGIN
        GET DIAGNOSTICS CONDITION 1 @state = RETURNED_SQLSTATE, @message = MESSAGE_TEXT;
        ROLLBACK;
        INSERT INTO logs (at, message) VALUES (NOW(), CONCAT_WS(': ', @state, @message));
        RESIGNAL;
    END;

    SET p_moved = 0;
    IF p_before IS NULL OR p_before > CURDATE() - INTERVAL 3 MONTH THEN
        SELECT 'Orders of the last three months stay.' AS warning;
        LEAVE archiving;
    END IF;

    START TRANSACTION;
    OPEN paid;
    next_order: LOOP
        FETCH paid INTO v_id, v_total;
        IF done THEN
            LEAVE next_order;
        END IF;
        IF v_total = 0 THEN
            ITERATE next_order;
        END IF;
        INSERT INTO archive SELECT * FROM orders WHERE id = v_id;
        DELETE FROM orders WHERE id = v_id LIMIT 1;
        SET p_moved = p_moved + 1, v_sum = v_sum + v_total;
        IF p_moved MOD p_batch = 0 THEN
            COMMIT;
            DO SLEEP(0.1);
            START TRANSACTION;
        END IF;
    END LOOP next_order;
    CLOSE paid;
    COMMIT;

    CASE
        WHEN p_moved = 0 THEN SET @result = 'nothing to do';
        WHEN p_moved < 100 THEN SET @result = 'a quiet night';
        ELSE BEGIN END;
    END CASE;
END archiving;

-- Counts the rows of every table whose name matches.
CREATE PROCEDURE count_rows (pattern VARCHAR(64))
BEGIN
    DECLARE v_table VARCHAR(64);
    DECLARE done INT DEFAULT 0;
    DECLARE names CURSOR FOR
        SELECT table_name FROM information_schema.tables WHERE table_schema = DATABASE() AND table_name LIKE pattern;
    DECLARE CONTINUE HANDLER FOR NOT FOUND SET done = 1;

    DROP TEMPORARY TABLE IF EXISTS counts;
    CREATE TEMPORARY TABLE counts (name VARCHAR(64), number BIGINT) ENGINE=MEMORY;
    OPEN names;
    REPEAT
        FETCH names INTO v_table;
        IF NOT done THEN
            SET @query = CONCAT('INSERT INTO counts SELECT ?, COUNT(*) FROM `', v_table, '`'), @name = v_table;
            PREPARE counting FROM @query;
            EXECUTE counting USING @name;
            DEALLOCATE PREPARE counting;
        END IF;
    UNTIL done END REPEAT;
    CLOSE names;
    SELECT name, number FROM counts ORDER BY number DESC;
END;

SET GLOBAL event_scheduler = ON;
CREATE EVENT IF NOT EXISTS purge_logs
    ON SCHEDULE EVERY 1 DAY STARTS '2024-01-01 03:00:00'
    ON COMPLETION PRESERVE ENABLE COMMENT 'nightly'
    DO DELETE FROM logs WHERE at < NOW() - INTERVAL 90 DAY;
CREATE EVENT archive_once ON SCHEDULE AT CURRENT_TIMESTAMP + INTERVAL 1 HOUR
    DO BEGIN
        CALL archive_orders('2023-01-01', 500, @moved);
        CALL shop.count_rows('orders%');
    END;
ALTER EVENT purge_logs DISABLE;
DROP EVENT IF EXISTS archive_once;

CALL archive_orders('2023-01-01', 500, @moved);
SELECT @moved, initials('Ann Mary O''Hara'), shop.vat(100);
