/*
 * Produces T-SQL text for the benchmarks in two ways. `statement` turns a number into one varied
 * statement by filling templates with picked tables, columns, values and conditions. The shapes
 * instead repeat or nest a single construct as often as their size says, so that its cost can be
 * seen apart from the rest. Both return plain text and touch no database.
 */
import { choices, repeat, type DialectScripts } from "./dialectScripts.ts";

const tables = ["Orders", "Customers", "OrderLines", "Products", "Invoices", "Payments", "Regions", "Employees", "Log", "Source"];
const columns = ["Id", "Name", "Status", "Total", "CreatedAt", "Price", "Quantity", "Type", "Region", "ParentId", "Value", "Date"];
const types = ["int", "bigint", "nvarchar(100)", "datetime2(3)", "decimal(19, 4)", "bit", "uniqueidentifier", "date"];
const constants = ["0", "42", "N'open'", "'2024-01-31'", "NULL", "@id", "1.5", "GETDATE()"];
const comparisons = ["=", "<>", ">=", "<", "LIKE"];

/**
 * Builds one of the statement forms for the given number. The number reaches the text in two ways:
 * through `pick`, and directly as a literal, a name suffix or a remainder.
 */
function statement(number: number): string {
    // The helpers below share this one `pick`, so adding or removing a call to it anywhere can
    // change what the later calls are asked for.
    const pick = choices(number);
    // The suffix is 0 to 6, so number 9 can give `dbo.Orders2`. Together with the ten names this
    // allows 70 different tables.
    const table = () => `dbo.${pick(tables)}${number % 7}`;
    const column = () => pick(columns);
    // The options are functions, and the call at the end runs just the picked one. Finished
    // strings in the list would build all of them and call `pick` for text that is then thrown
    // away.
    const value = () =>
        pick([
            () => `t.${column()}`,
            () => pick(constants),
            () => `ISNULL(t.${column()}, 0) * ${number % 100}`,
            () => `CONVERT(varchar(30), t.${column()}, 120) + N' - ' + t.${column()}`,
            () => `CASE WHEN t.${column()} > ${pick(constants)} THEN ${pick(constants)} ELSE t.${column()} END`,
            () => `REPLACE(LTRIM(RTRIM(t.${column()})), N'${number}', N'')`,
            () => `(SELECT MAX(x.${column()}) FROM ${table()} AS x WHERE x.Id = t.Id)`,
        ])();
    // Conditions may contain values, but values never contain conditions, so the nesting stays
    // bounded. The IN list has 1 to 5 entries (number 9 gives 5), because T-SQL doesn't allow an
    // empty one.
    const condition = () =>
        pick([
            () => `t.${column()} ${pick(comparisons)} ${value()}`,
            () => `t.${column()} IS NOT NULL`,
            () => `t.${column()} IN (${repeat(1 + (number % 5), (index) => `${index}`, ", ")})`,
            () => `(t.${column()} = ${number} OR t.${column()} BETWEEN ${value()} AND ${value()})`,
            () => `NOT EXISTS (SELECT 1 FROM ${table()} AS y WHERE y.Id = t.${column()})`,
        ])();
    // Variables, tables, indexes and procedures carry the number in their names, which keeps those
    // of different statements apart. The procedure stands between GO lines, because CREATE
    // PROCEDURE has to be the first statement of its batch.
    return pick([
        () => `SELECT t.${column()}, ${value()} AS ${column()}, ${value()}
FROM ${table()} AS t
INNER JOIN ${table()} u ON u.Id = t.ParentId
LEFT JOIN ${table()} AS v ON v.Id = u.Id AND v.Status = ${number % 3}
WHERE ${condition()} AND ${condition()}
ORDER BY t.${column()} DESC;`,
        () => `SELECT TOP (${number}) t.${column()}, COUNT(*) AS Number, SUM(t.Total) OVER (PARTITION BY t.${column()} ORDER BY t.Id) AS Running
FROM ${table()} t WITH (NOLOCK)
WHERE ${condition()}
GROUP BY t.${column()} HAVING COUNT(*) > 1;`,
        () => `INSERT INTO ${table()} (${column()}, ${column()}, CreatedAt)
VALUES (${pick(constants)}, ${number}, SYSUTCDATETIME()), (${pick(constants)}, NULL, DEFAULT);`,
        () => `UPDATE t SET t.${column()} = ${value()}, t.ChangedAt = GETDATE() FROM ${table()} AS t WHERE ${condition()};`,
        () => `DELETE FROM t FROM ${table()} AS t WHERE ${condition()};`,
        () => `WITH Ranked AS (SELECT t.*, ROW_NUMBER() OVER (ORDER BY t.${column()}) AS Place FROM ${table()} AS t)
SELECT * FROM Ranked AS t WHERE t.Place <= ${number} AND ${condition()};`,
        () => `DECLARE @v${number} ${pick(types)} = ${pick(constants)}, @w${number} ${pick(types)};`,
        () => `SET @v${number} = ${pick(constants)};`,
        () => `EXEC dbo.Notify @Id = ${number}, @Name = N'${column()}', @Result = @result OUTPUT;`,
        () => `IF @id > ${number}
BEGIN
    PRINT N'Step ' + CAST(@id AS nvarchar(10));
    UPDATE t SET t.${column()} = ${number} FROM ${table()} AS t WHERE ${condition()};
END
ELSE
    RAISERROR (N'No %d', 16, 1, ${number});`,
        () => `BEGIN TRY
    BEGIN TRANSACTION;
    INSERT INTO ${table()} (${column()}) SELECT t.${column()} FROM ${table()} AS t WHERE ${condition()};
    COMMIT TRANSACTION;
END TRY
BEGIN CATCH
    IF @@TRANCOUNT > 0 ROLLBACK TRANSACTION;
    THROW;
END CATCH;`,
        () => `CREATE TABLE dbo.T${number}
(
    Id int IDENTITY(1, 1) NOT NULL PRIMARY KEY,
    ${column()}1 ${pick(types)} NOT NULL DEFAULT (${number}),
    ${column()}2 ${pick(types)} NULL,
    CONSTRAINT FK_T${number} FOREIGN KEY (${column()}2) REFERENCES ${table()} (Id)
);
CREATE INDEX IX_T${number} ON dbo.T${number} (${column()}1) INCLUDE (${column()}2);`,
        () => `GO
CREATE PROCEDURE dbo.Get${number} @id int, @name nvarchar(50) = NULL
AS
BEGIN
    SET NOCOUNT ON;
    SELECT t.${column()}, ${value()} AS Result FROM ${table()} AS t WHERE t.Id = @id AND ${condition()};
    RETURN 0;
END
GO`,
    ])();
}

/**
 * The `unfinished` text breaks off in two places: a column is lacking after the comma, and another
 * after the last `t.`. In the shapes, `size` is the number of repetitions or levels that goes into
 * `text`.
 */
export const tsql: DialectScripts = {
    statement,
    unfinished: "SELECT t.Name, FROM dbo.Orders AS t WHERE t.",
    shapes: {
        "IN list": { size: 5_000, text: (size) => `SELECT a FROM t WHERE a IN (${repeat(size, (index) => `${index}`, ", ")});` },
        "conditions with AND and OR": {
            size: 500,
            // Each piece ends with its own operator, so the closing `b = 1` is needed to complete
            // the last one. Index 3 is followed by OR, 4 and 5 by AND, which mixes the two
            // precedences throughout the chain.
            text: (size) => `SELECT a FROM t WHERE ${repeat(size, (index) => `a = ${index} ${index % 3 === 0 ? "OR" : "AND"} `)} b = 1;`,
        },
        "concatenated strings": { size: 1_000, text: (size) => `SET @a = ${repeat(size, (index) => `N'part ${index}'`, " + ")};` },
        "nested parentheses": { size: 200, text: (size) => `SELECT ${"(".repeat(size)}1${")".repeat(size)};` },
        "branches of a CASE": {
            size: 300,
            // Both the compared number and the resulting string contain the index, so no two
            // branches are the same.
            text: (size) => `SELECT CASE ${repeat(size, (index) => `WHEN a = ${index} THEN 'x${index}'`, " ")} ELSE '' END FROM t;`,
        },
        "nested REPLACE calls": {
            size: 12,
            // All calls open first and their remaining arguments follow, so the first pair belongs
            // to the innermost call. Size 2 has the form `REPLACE(REPLACE(a, …), …)`.
            text: (size) => `SELECT ${"REPLACE(".repeat(size)}a${repeat(size, (index) => `, '${index}', '')`)} FROM t;`,
        },
        "nested derived tables": { size: 10, text: (size) => `${"SELECT a FROM (".repeat(size)}SELECT a FROM t${") AS x".repeat(size)};` },
        "nested blocks": { size: 200, text: (size) => `${"BEGIN ".repeat(size)}PRINT 1; ${"END ".repeat(size)}` },
        "branches of ELSE IF": {
            size: 200,
            // Every piece ends in ELSE, which makes the next IF its branch. The statements
            // therefore nest as deep as the size, and `PRINT 0` gives the last ELSE its statement.
            text: (size) => `${repeat(size, (index) => `IF @a = ${index} PRINT ${index}; ELSE `)}PRINT 0;`,
        },
        "rows of VALUES": {
            size: 1_000,
            // A single statement grows here, whereas in the two shapes after it the number of
            // statements does.
            text: (size) => `INSERT INTO t (a, b) VALUES ${repeat(size, (index) => `(${index}, N'x')`, ", ")};`,
        },
        "queries without semicolons": {
            size: 1_000,
            // Just a line break separates the queries, so the parser has to recognize the end of
            // one by the SELECT that starts the next.
            text: (size) => repeat(size, (index) => `SELECT a FROM t${index} x WHERE a = ${index}\n`),
        },
        "queries with GO between them": { size: 1_000, text: (size) => repeat(size, (index) => `SELECT a FROM t${index}\nGO\n`) },
    },
};
