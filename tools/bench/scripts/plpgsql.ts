/*
 * Supplies the PostgreSQL texts that the parser is timed with, both plain SQL and a PL/pgSQL
 * function. For a number, statement picks one template and fills it through nested helpers:
 * condition may call value, which may pick a subquery, and there the nesting ends. The choices
 * follow from the number, so repeated rounds read identical text. The named shapes repeat a
 * construct as often as the size says, which shows how the time grows with it.
 */
import { choices, repeat, type DialectScripts } from "./dialectScripts.ts";

const tables = ["orders", "customers", "order_lines", "products", "invoices", "payments", "regions", "staff", "log", "source"];
/**
 * Used without quotes, so each entry has to be allowed as a plain column name. PostgreSQL has
 * name, type and value as keywords but doesn't reserve them.
 */
const columns = ["id", "name", "status", "total", "created_at", "price", "quantity", "type", "region", "parent_id", "value", "date"];
const types = ["integer", "bigint", "character varying(100)", "timestamp with time zone", "numeric(12, 2)", "boolean", "uuid", "text[]"];
/**
 * These stand behind operators, after THEN and in VALUES lists, so each entry has to be a complete
 * expression.
 */
const constants = ["0", "42", "'open'", "'2024-01-31'::date", "NULL", "$1", "1.5", "now()", "'{}'::jsonb"];
/**
 * The entry goes between two expressions with spaces around it, so an operator of several words
 * fits too.
 */
const comparisons = ["=", "<>", ">=", "<", "LIKE", "IS DISTINCT FROM"];

function statement(number: number): string {
    // Created anew for each call, so a statement depends on its number and not on which ones were
    // built before it.
    const pick = choices(number);
    // Ten names with seven suffixes make 70 tables: number 10 turns orders into sales.orders_3.
    const table = () => `sales.${pick(tables)}_${number % 7}`;
    const column = () => pick(columns);
    // For number 142 the coalesce entry multiplies by 42, while the JSON entry asks for the key
    // x142.
    const value = () =>
        pick([
            () => `t.${column()}`,
            () => pick(constants),
            () => `coalesce(t.${column()}, 0) * ${number % 100}`,
            () => `t.${column()}::text || ' - ' || t.${column()}`,
            () => `CASE WHEN t.${column()} > ${pick(constants)} THEN ${pick(constants)} ELSE t.${column()} END`,
            () => `date_trunc('day', t.${column()} AT TIME ZONE 'UTC')`,
            () => `t.data -> '${column()}' ->> 'x${number}'`,
            () => `(SELECT max(x.${column()}) FROM ${table()} AS x WHERE x.id = t.id)`,
        ])();
    const condition = () =>
        pick([
            () => `t.${column()} ${pick(comparisons)} ${value()}`,
            () => `t.${column()} IS NOT NULL`,
            () => `t.${column()} IN (${repeat(1 + (number % 5), (index) => `${index}`, ", ")})`,
            () => `(t.${column()} = ${number} OR t.${column()} BETWEEN ${value()} AND ${value()})`,
            () => `t.${column()} = ANY ($2)`,
            () => `NOT EXISTS (SELECT 1 FROM ${table()} AS y WHERE y.id = t.${column()})`,
        ])();
    // In the function template, $$ is plain text to TypeScript because no brace follows it.
    // PostgreSQL reads what lies between the two as one string, so the semicolons in the body
    // don't end the statement.
    return pick([
        () => `SELECT t.${column()}, ${value()} AS ${column()}, ${value()}
FROM ${table()} AS t
JOIN ${table()} u ON u.id = t.parent_id
LEFT JOIN ${table()} AS v ON v.id = u.id AND v.status = ${number % 3}
WHERE ${condition()} AND ${condition()}
ORDER BY t.${column()} DESC NULLS LAST LIMIT ${number};`,
        () => `SELECT t.${column()}, count(*) AS number, sum(t.total) OVER (PARTITION BY t.${column()} ORDER BY t.id) AS running
FROM ${table()} t
WHERE ${condition()}
GROUP BY t.${column()} HAVING count(*) > 1;`,
        () => `INSERT INTO ${table()} (${column()}, ${column()}, created_at)
VALUES (${pick(constants)}, ${number}, now()), (${pick(constants)}, NULL, DEFAULT)
ON CONFLICT (id) DO UPDATE SET ${column()} = excluded.${column()} RETURNING id;`,
        () =>
            `UPDATE ${table()} t SET ${column()} = ${value()}, changed_at = now() FROM ${table()} u WHERE u.id = t.id AND ${condition()};`,
        () => `DELETE FROM ${table()} AS t USING ${table()} u WHERE u.id = t.id AND ${condition()};`,
        () => `WITH ranked AS (SELECT t.*, row_number() OVER (ORDER BY t.${column()}) AS place FROM ${table()} AS t)
SELECT * FROM ranked AS t WHERE t.place <= ${number} AND ${condition()};`,
        () => `SET search_path = sales, public; COMMENT ON COLUMN ${table()}.${column()} IS 'No. ${number}';`,
        () => `GRANT SELECT, INSERT ON ${table()}, ${table()} TO reader_${number % 5};`,
        () => `CREATE TABLE sales.t${number} (
    id bigint GENERATED ALWAYS AS IDENTITY PRIMARY KEY,
    ${column()}1 ${pick(types)} DEFAULT ${number} NOT NULL,
    ${column()}2 ${pick(types)},
    CONSTRAINT t${number}_fk FOREIGN KEY (${column()}2) REFERENCES ${table()} (id) ON DELETE CASCADE
);
ALTER TABLE ONLY sales.t${number} ADD COLUMN ${column()}3 ${pick(types)};
CREATE INDEX t${number}_idx ON sales.t${number} USING btree (${column()}1, lower(${column()}2)) WHERE ${column()}2 IS NOT NULL;`,
        () => `CREATE OR REPLACE FUNCTION sales.get_${number}(p_id integer, p_name text DEFAULT NULL) RETURNS SETOF ${table()}
    LANGUAGE plpgsql STABLE
    AS $$
BEGIN
    RETURN QUERY SELECT t.* FROM ${table()} AS t WHERE t.id = p_id AND ${condition()};
END;
$$;`,
    ])();
}

/**
 * The unfinished query has a comma before FROM and no name after the last dot, yet it ends with a
 * semicolon, so the next statement starts behind a separator.
 */
export const plpgsql: DialectScripts = {
    statement,
    unfinished: "SELECT t.name, FROM sales.orders AS t WHERE t.;",
    shapes: {
        "IN list": { size: 5_000, text: (size) => `SELECT a FROM t WHERE a IN (${repeat(size, (index) => `${index}`, ", ")});` },
        "conditions with AND and OR": {
            size: 500,
            // Of the 500 operators, 167 are OR, at the indexes 0, 3 and so on to 498, and 333 are
            // AND.
            text: (size) => `SELECT a FROM t WHERE ${repeat(size, (index) => `a = ${index} ${index % 3 === 0 ? "OR" : "AND"} `)} b = 1;`,
        },
        "conditions with time zones": {
            size: 100,
            text: (size) => `SELECT a FROM t WHERE ${repeat(size, (index) => `a${index} AT TIME ZONE 'UTC' > b`, " AND ")};`,
        },
        "conditions with time zones in brackets": {
            size: 100,
            // Differs from the shape before it only by the brackets, so the two times show what
            // those cost. A change to one belongs in the other too.
            text: (size) => `SELECT a FROM t WHERE (${repeat(size, (index) => `a${index} AT TIME ZONE 'UTC' > b`, " AND ")});`,
        },
        "time zones in BETWEEN": {
            size: 100,
            // Each part has the AND of its BETWEEN, and another one joins the parts: size 2 gives
            // three, of which only the middle one is logical.
            text: (size) =>
                `SELECT a FROM t WHERE ${repeat(size, () => "a BETWEEN b AT TIME ZONE 'UTC' AND c AT TIME ZONE 'UTC'", " AND ")};`,
        },
        "concatenated strings": { size: 1_000, text: (size) => `SELECT ${repeat(size, (index) => `'part ${index}'`, " || ")};` },
        "nested parentheses": { size: 200, text: (size) => `SELECT ${"(".repeat(size)}1${")".repeat(size)};` },
        "nested function calls": { size: 100, text: (size) => `SELECT ${"coalesce(f(a), ".repeat(size)}0${")".repeat(size)} FROM t;` },
        "branches of a CASE": {
            size: 300,
            text: (size) => `SELECT CASE ${repeat(size, (index) => `WHEN a = ${index} THEN 'x${index}'`, " ")} ELSE '' END FROM t;`,
        },
        "nested derived tables": { size: 50, text: (size) => `${"SELECT a FROM (".repeat(size)}SELECT a FROM t${") AS x".repeat(size)};` },
        joins: { size: 100, text: (size) => `SELECT a FROM t ${repeat(size, (index) => `JOIN t${index} ON t.a = t${index}.a `)};` },
        "joins without a condition": { size: 100, text: (size) => `SELECT a FROM t ${repeat(size, (index) => `CROSS JOIN t${index} `)};` },
        "queries in a UNION": {
            size: 500,
            // ORDER BY 1 applies to the result of the whole union, though it is written behind the
            // last query.
            text: (size) => `${repeat(size, (index) => `SELECT ${index} AS a FROM t`, " UNION ALL ")} ORDER BY 1;`,
        },
        "rows of VALUES": {
            size: 1_000,
            // A single statement whose rows run from (0, 'x') to (999, 'x') at this size.
            text: (size) => `INSERT INTO t (a, b) VALUES ${repeat(size, (index) => `(${index}, 'x')`, ", ")};`,
        },
    },
};
