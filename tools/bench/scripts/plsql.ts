/*
 * Provides Oracle SQL and PL/SQL for timing a parser, as varied statements and as constructs
 * repeated many times. What varies in a statement comes from its number, directly or through a
 * generator seeded with it, which the template, condition and value share. Separators are part of
 * the templates: a semicolon ends plain SQL, while a slash on its own line ends a PL/SQL unit. The
 * texts are there to be parsed, so the objects they name needn't exist.
 */
import { choices, repeat, type DialectScripts } from "./dialectScripts.ts";

const tables = ["orders", "customers", "order_lines", "products", "invoices", "payments", "regions", "employees", "audit_log", "settings"];
/**
 * Stands unquoted in the statements, so words that Oracle reserves, such as DATE, can't be added.
 */
const columns = ["id", "name", "status", "total", "created_at", "price", "quantity", "type", "region", "parent_id", "value", "position"];
const types = ["NUMBER", "NUMBER(10, 2)", "VARCHAR2(100 CHAR)", "DATE", "TIMESTAMP(3) WITH TIME ZONE", "CLOB", "CHAR(2)", "RAW(16)"];
/**
 * Each entry has to be a complete expression, since value can return one as it is. The bind
 * variable :id counts as one too.
 */
const constants = ["0", "42", "'open'", "DATE '2024-01-31'", "NULL", ":id", "1.5", "SYSDATE"];
const comparisons = ["=", "<>", ">=", "<", "LIKE"];

function statement(number: number): string {
    const pick = choices(number);
    // The remainder is the same for the whole statement, so number 16 uses names such as
    // shop.orders2 and shop.regions2.
    const table = () => `shop.${pick(tables)}${number % 7}`;
    const column = () => pick(columns);
    // The brackets at the end call the picked function. Without them its source code would land in
    // the SQL.
    const value = () =>
        pick([
            () => `t.${column()}`,
            () => pick(constants),
            () => `NVL(t.${column()}, 0) * ${number % 100}`,
            () => `TO_CHAR(t.${column()}, 'YYYY-MM-DD') || ' - ' || t.${column()}`,
            () => `CASE WHEN t.${column()} > ${pick(constants)} THEN ${pick(constants)} ELSE t.${column()} END`,
            () => `REPLACE(LTRIM(RTRIM(t.${column()})), '${number}', '')`,
            () => `(SELECT MAX(x.${column()}) FROM ${table()} x WHERE x.id = t.id)`,
        ])();
    // These entries reach value, but value never comes back here, so the nesting stays finite.
    // Number 8 gives the IN list 1 + 8 % 5 = 4 entries, from 0 to 3.
    const condition = () =>
        pick([
            () => `t.${column()} ${pick(comparisons)} ${value()}`,
            () => `t.${column()} IS NOT NULL`,
            () => `t.${column()} IN (${repeat(1 + (number % 5), (index) => `${index}`, ", ")})`,
            () => `(t.${column()} = ${number} OR t.${column()} BETWEEN ${value()} AND ${value()})`,
            () => `NOT EXISTS (SELECT 1 FROM ${table()} y WHERE y.id = t.${column()})`,
        ])();
    // The block and the procedure contain semicolons of their own, so the slash marks their end
    // and has to stay alone on its line. SHOW ERRORS has no separator at all and relies on the
    // blank line that textsOf puts between statements.
    return pick([
        () => `SELECT t.${column()}, ${value()} AS ${column()}, ${value()}
FROM ${table()} t
INNER JOIN ${table()} u ON u.id = t.parent_id
LEFT JOIN ${table()} v ON v.id = u.id AND v.status = ${number % 3}
WHERE ${condition()} AND ${condition()}
ORDER BY t.${column()} DESC;`,
        () => `SELECT t.${column()}, COUNT(*) AS amount, SUM(t.total) OVER (PARTITION BY t.${column()} ORDER BY t.id) AS so_far
FROM ${table()} t
WHERE ${condition()}
GROUP BY t.${column()} HAVING COUNT(*) > 1
FETCH FIRST ${number} ROWS ONLY;`,
        () => `INSERT INTO ${table()} (${column()}, ${column()}, created_at)
VALUES (${pick(constants)}, ${number}, SYSTIMESTAMP);`,
        () => `UPDATE ${table()} t SET t.${column()} = ${value()}, t.changed_at = SYSDATE WHERE ${condition()};`,
        () => `DELETE FROM ${table()} t WHERE ${condition()};`,
        () => `WITH ranked AS (SELECT t.*, ROW_NUMBER() OVER (ORDER BY t.${column()}) AS place FROM ${table()} t)
SELECT * FROM ranked t WHERE t.place <= ${number} AND ${condition()};`,
        () => `MERGE INTO ${table()} t USING (SELECT id, total FROM ${table()}) s ON (t.id = s.id)
WHEN MATCHED THEN UPDATE SET t.total = s.total WHERE ${condition()}
WHEN NOT MATCHED THEN INSERT (id, total) VALUES (s.id, ${number});`,
        () => "COMMIT;",
        () => `GRANT SELECT, UPDATE (${column()}) ON ${table()} TO reporting;`,
        () => `CREATE TABLE t${number}
(
    id NUMBER GENERATED ALWAYS AS IDENTITY PRIMARY KEY,
    ${column()}1 ${pick(types)} DEFAULT ${number} NOT NULL,
    ${column()}2 ${pick(types)},
    CONSTRAINT t${number}_fk FOREIGN KEY (${column()}2) REFERENCES ${table()} (id)
) TABLESPACE users;
CREATE INDEX t${number}_ix ON t${number} (${column()}1) NOLOGGING;`,
        () => `DECLARE
    l_id NUMBER := ${number};
    l_name ${table()}.name%TYPE;
BEGIN
    FOR r IN (SELECT t.id, t.name FROM ${table()} t WHERE ${condition()}) LOOP
        IF r.id > l_id THEN
            notify(p_id => r.id, p_name => 'Step ' || l_name);
        ELSE
            l_id := l_id + 1;
        END IF;
    END LOOP;
EXCEPTION
    WHEN NO_DATA_FOUND THEN NULL;
END;
/`,
        () => `CREATE OR REPLACE PROCEDURE get_${number} (p_id IN NUMBER, p_name OUT VARCHAR2) IS
    l_count PLS_INTEGER := 0;
BEGIN
    SELECT COUNT(*), MAX(${value()}) INTO l_count, p_name FROM ${table()} t WHERE t.id = p_id AND ${condition()};
    UPDATE ${table()} t SET t.${column()} = l_count WHERE t.id = p_id;
END get_${number};
/
SHOW ERRORS`,
    ])();
}

/**
 * Since textsOf also uses twice each size, the nested derived tables, for example, are parsed with
 * 10 and with 20 levels.
 */
export const plsql: DialectScripts = {
    statement,
    unfinished: "SELECT t.name, FROM shop.orders t WHERE t.",
    shapes: {
        "IN list": { size: 5_000, text: (size) => `SELECT a FROM t WHERE a IN (${repeat(size, (index) => `${index}`, ", ")});` },
        "conditions with AND and OR": {
            size: 500,
            // AND binds tighter than OR, so the chain falls into groups: a = 0, then a = 1 to a =
            // 3 joined by AND, then a = 4 to a = 6, with an OR between the groups.
            text: (size) => `SELECT a FROM t WHERE ${repeat(size, (index) => `a = ${index} ${index % 3 === 0 ? "OR" : "AND"} `)} b = 1;`,
        },
        "concatenated strings": { size: 1_000, text: (size) => `SELECT ${repeat(size, (index) => `'part ${index}'`, " || ")} FROM dual;` },
        "nested parentheses": { size: 200, text: (size) => `SELECT ${"(".repeat(size)}1${")".repeat(size)} FROM dual;` },
        "branches of a CASE": {
            size: 300,
            text: (size) => `SELECT CASE ${repeat(size, (index) => `WHEN a = ${index} THEN 'x${index}'`, " ")} ELSE '' END FROM t;`,
        },
        "nested CASE expressions": {
            size: 50,
            // Both repeats need the same count, so that each CASE has its END: size 2 gives CASE
            // WHEN a THEN CASE WHEN a THEN b END END.
            text: (size) => `SELECT ${"CASE WHEN a THEN ".repeat(size)}b${" END".repeat(size)} FROM t;`,
        },
        "nested NVL calls": { size: 50, text: (size) => `SELECT ${"NVL(".repeat(size)}a${", 0)".repeat(size)} FROM t;` },
        "nested derived tables": { size: 10, text: (size) => `${"SELECT a FROM (".repeat(size)}SELECT a FROM t${") x".repeat(size)};` },
        "nested blocks": { size: 200, text: (size) => `${"BEGIN ".repeat(size)}NULL;${" END;".repeat(size)}` },
        "branches of ELSIF": {
            size: 200,
            // The ELSIF branches follow one IF and share its END IF, so the chain gets longer but
            // not deeper.
            text: (size) => `BEGIN IF a THEN NULL; ${repeat(size, (index) => `ELSIF a = ${index} THEN b := ${index};`, " ")} END IF; END;`,
        },
        "assignments in a procedure": {
            size: 1_000,
            // All assignments belong to one CREATE PROCEDURE, so the semicolons between them don't
            // end the statement.
            text: (size) => `CREATE PROCEDURE p IS BEGIN ${repeat(size, (index) => `x := x + ${index};`, "\n")} END;`,
        },
        "procedures in a package": {
            size: 200,
            // Each procedure has three semicolons, for the declaration, the assignment and the
            // END, so 200 of them put 600 before the one that ends the package.
            text: (size) =>
                `CREATE PACKAGE BODY p IS ${repeat(size, (index) => `PROCEDURE p${index} IS a NUMBER; BEGIN a := f(a); END;`, "\n")} END;`,
        },
        "rows of INSERT ALL": {
            size: 500,
            // INSERT ALL needs a query at its end, which follows the last INTO here without any
            // separator.
            text: (size) => `INSERT ALL ${repeat(size, (index) => `INTO t (a, b) VALUES (${index}, 'x')`, "\n")} SELECT * FROM dual;`,
        },
        "queries with UNION ALL": {
            size: 500,
            // The separator goes only between the parts, so 500 queries are joined by 499 UNION
            // ALL.
            text: (size) => `${repeat(size, (index) => `SELECT ${index} a FROM dual`, " UNION ALL ")};`,
        },
        "tables separated only by slashes": {
            size: 500,
            // Without semicolons, the slash is all that ends a statement. It has to stand alone on
            // its line, so each part brings the line breaks around it, and repeat adds nothing
            // between the parts.
            text: (size) => repeat(size, (index) => `CREATE TABLE t${index} (a NUMBER)\n/\n`),
        },
    },
};
