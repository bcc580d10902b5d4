/*
 * Generates MySQL text for timing a parser: a mix of ordinary statements, one broken query and a
 * set of demanding shapes. A statement is a template whose gaps are filled by small functions,
 * from condition to value to column and table, which all draw from one seeded sequence of choices.
 * The same number therefore gives the same text in each run. The shapes don't use that sequence
 * and depend on their size alone.
 */
import { choices, repeat, type DialectScripts } from "./dialectScripts.ts";

const tables = ["orders", "customers", "order_items", "products", "invoices", "payments", "regions", "log", "settings", "user"];
/**
 * Stands in queries without backquotes, so a reserved word can't be added. The keywords status,
 * type, value and date are accepted as names by MySQL.
 */
const columns = ["id", "name", "status", "total", "created_at", "price", "quantity", "type", "region", "parent_id", "value", "date"];
const types = ["int", "bigint unsigned", "varchar(100)", "datetime(6)", "decimal(12,2)", "tinyint(1)", "json", "date"];
const constants = ["0", "42", "'open'", '"closed"', "'2024-01-31'", "NULL", "@id", "1.5", "NOW()"];
const comparisons = ["=", "<>", ">=", "<", "LIKE"];

function statement(number: number): string {
    // One sequence for the whole statement: each pick moves it on, so an added or reordered gap
    // changes what the gaps after it receive.
    const pick = choices(number);
    // The suffix depends on the number alone: in statement 9 these names all end in 2, such as
    // orders2, and a table can be joined with itself.
    const table = () => `\`shop\`.${pick(tables)}${number % 7}`;
    const column = () => pick(columns);
    // The list holds functions, and only the picked one is called, so the other entries use up no
    // choices.
    const value = () =>
        pick([
            () => `t.${column()}`,
            () => pick(constants),
            () => `IFNULL(t.${column()}, 0) * ${number % 100}`,
            () => `CONCAT(DATE_FORMAT(t.${column()}, '%Y-%m'), ' - ', t.${column()})`,
            () => `CASE WHEN t.${column()} > ${pick(constants)} THEN ${pick(constants)} ELSE t.${column()} END`,
            () => `REPLACE(TRIM(t.${column()}), '${number}', '')`,
            () => `(SELECT MAX(x.${column()}) FROM ${table()} AS x WHERE x.id = t.id)`,
        ])();
    // Number 13 gives the IN list 1 + 13 % 5 = 4 entries, from 0 to 3. The 1 keeps the list from
    // being empty, which would be a syntax error.
    const condition = () =>
        pick([
            () => `t.${column()} ${pick(comparisons)} ${value()}`,
            () => `t.${column()} IS NOT NULL`,
            () => `t.${column()} IN (${repeat(1 + (number % 5), (index) => `${index}`, ", ")})`,
            () => `(t.${column()} = ${number} OR t.${column()} BETWEEN ${value()} AND ${value()})`,
            () => `t.created_at > NOW() - INTERVAL ${number % 30} DAY`,
            () => `NOT EXISTS (SELECT 1 FROM ${table()} AS y WHERE y.id = t.${column()})`,
        ])();
    // An entry can hold more than one statement, as the one with CREATE TABLE and ALTER TABLE
    // does. There the suffixes 1 and 2 keep the two columns apart when both picks return the same
    // name.
    return pick([
        () => `SELECT t.${column()}, ${value()} AS ${column()}, ${value()}
FROM ${table()} AS t
INNER JOIN ${table()} u ON u.id = t.parent_id
LEFT JOIN ${table()} AS v ON v.id = u.id AND v.status = ${number % 3}
WHERE ${condition()} AND ${condition()}
ORDER BY t.${column()} DESC
LIMIT ${number};`,
        () => `SELECT t.${column()}, COUNT(*) AS number, SUM(t.total) OVER (PARTITION BY t.${column()} ORDER BY t.id) AS running
FROM ${table()} t FORCE INDEX (PRIMARY)
WHERE ${condition()}
GROUP BY t.${column()} HAVING COUNT(*) > 1;`,
        () => `INSERT INTO ${table()} (${column()}, ${column()}, created_at)
VALUES (${pick(constants)}, ${number}, CURRENT_TIMESTAMP), (${pick(constants)}, NULL, DEFAULT)
ON DUPLICATE KEY UPDATE ${column()} = VALUES(${column()});`,
        () => `UPDATE ${table()} AS t JOIN ${table()} u USING (id) SET t.${column()} = ${value()}, t.date = NOW() WHERE ${condition()};`,
        () => `DELETE FROM ${table()} WHERE ${column()} = ${pick(constants)} LIMIT ${number};`,
        () => `WITH ranked AS (SELECT t.*, ROW_NUMBER() OVER (ORDER BY t.${column()}) AS place FROM ${table()} AS t)
SELECT * FROM ranked AS t WHERE t.place <= ${number} AND ${condition()};`,
        () => `SET @v${number} = ${pick(constants)}, SESSION sql_mode = '';`,
        () => `CALL shop.notify(${number}, '${column()}', @result);`,
        () => `/*!40000 ALTER TABLE ${table()} DISABLE KEYS */;`,
        () => `CREATE TABLE \`t${number}\` (
  \`id\` int(10) unsigned NOT NULL AUTO_INCREMENT,
  \`${column()}1\` ${pick(types)} NOT NULL COMMENT 'it''s new',
  \`${column()}2\` ${pick(types)} DEFAULT NULL,
  PRIMARY KEY (\`id\`),
  CONSTRAINT \`fk_${number}\` FOREIGN KEY (\`${column()}2\`) REFERENCES ${table()} (\`id\`) ON DELETE CASCADE
) ENGINE=InnoDB AUTO_INCREMENT=${number} DEFAULT CHARSET=utf8mb4;
ALTER TABLE t${number} ADD COLUMN ${column()}3 ${pick(types)} AFTER id, ADD INDEX (${column()}2);`,
        () => `CREATE PROCEDURE get_${number} (IN p_id INT, OUT p_name VARCHAR(50))
BEGIN
    DECLARE done BOOL DEFAULT FALSE;
    DECLARE c CURSOR FOR SELECT t.${column()} FROM ${table()} AS t WHERE ${condition()};
    DECLARE CONTINUE HANDLER FOR NOT FOUND SET done = TRUE;
    OPEN c;
    each_row: LOOP
        FETCH c INTO p_name;
        IF done THEN LEAVE each_row; END IF;
        UPDATE ${table()} SET ${column()} = p_name WHERE id = p_id;
    END LOOP;
    CLOSE c;
END;`,
    ])();
}

/**
 * The doubled backslash leaves one in the text, where it keeps the quote behind it inside the
 * MySQL string.
 */
const row = (index: number): string => `(${index},'customer ${index}','it\\'s a note',${index * 1.5},NULL,'2024-02-29 12:00:00',0x1F)`;

export const mysql: DialectScripts = {
    statement,
    unfinished: "SELECT t.name, FROM shop.orders AS t WHERE t.",
    shapes: {
        "rows of a dump": {
            size: 10_000,
            // Row numbers continue across statements: part 2 and index 5 give row 205. The size
            // has to be a multiple of 100, as a remainder would be dropped.
            text: (size) =>
                repeat(size / 100, (part) => `INSERT INTO \`t\` VALUES ${repeat(100, (index) => row(part * 100 + index), ",")};\n`),
        },
        "IN list": { size: 5_000, text: (size) => `SELECT a FROM t WHERE a IN (${repeat(size, (index) => `${index}`, ", ")});` },
        "conditions with AND and OR": {
            size: 500,
            // Each part brings the operator that follows it, so b = 1 is needed to complete the
            // last one. Three parts give a = 0 OR a = 1 AND a = 2 AND b = 1.
            text: (size) => `SELECT a FROM t WHERE ${repeat(size, (index) => `a = ${index} ${index % 3 === 0 ? "OR" : "AND"} `)} b = 1;`,
        },
        "queries in a UNION": {
            size: 500,
            text: (size) => `${repeat(size, (index) => `SELECT ${index} AS a FROM t`, " UNION ALL ")} ORDER BY 1;`,
        },
        joins: { size: 60, text: (size) => `SELECT a FROM t ${repeat(size, (index) => `JOIN t${index} ON t.a = t${index}.a `)};` },
        "joins without a condition": { size: 60, text: (size) => `SELECT a FROM t ${repeat(size, (index) => `CROSS JOIN t${index} `)};` },
        "nested parentheses": { size: 200, text: (size) => `SELECT ${"(".repeat(size)}1${")".repeat(size)};` },
        "nested function calls": { size: 50, text: (size) => `SELECT ${"IF(a, CONCAT(b, ".repeat(size)}a${"), c)".repeat(size)} FROM t;` },
        "branches of a CASE": {
            size: 300,
            text: (size) => `SELECT CASE ${repeat(size, (index) => `WHEN a = ${index} THEN 'x${index}'`, " ")} ELSE '' END FROM t;`,
        },
        "nested derived tables": { size: 25, text: (size) => `${"SELECT a FROM (".repeat(size)}SELECT a FROM t${") AS x".repeat(size)};` },
        "nested blocks": { size: 100, text: (size) => `CREATE PROCEDURE p() ${"BEGIN ".repeat(size)}SELECT 1; ${"END; ".repeat(size)}` },
        "branches of an IF": {
            size: 200,
            // The size counts the ELSEIF branches, which come on top of the first IF: 200 of them
            // give 201 conditions.
            text: (size) =>
                `CREATE PROCEDURE p() IF a THEN DO 0; ${repeat(size, (index) => `ELSEIF a = ${index} THEN SET b = ${index}; `)}END IF;`,
        },
    },
};
