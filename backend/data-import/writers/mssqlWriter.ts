import { nameInSql } from "../../../language/sqlNames.ts";
import { textInSql } from "../../../language/sqlTexts.ts";
import { askCatalog } from "../../catalogQuery.ts";
import { continueNumbers, sequenceOf } from "../../ddl/continueNumbers.ts";
import { inMemoryHint } from "../../mssqlQueries.ts";
import { openMssqlSession } from "../../query-engine-adapters/mssqlSession.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { columnFacts, conversionOf } from "./mssqlColumns.ts";
import { refusalOf, rowsFaults } from "./mssqlRefusals.ts";
import { openWriter } from "./openWriter.ts";
import { gatherRows, type OpenRowWriter } from "./rowWriter.ts";

/** After some errors the server ends the transaction, and every further statement would be permanent. */
const whileInTransaction = "IF @@TRANCOUNT = 0 BEGIN; THROW 50000, N'The server has ended the transaction.', 1; END;";

const defaults = `SELECT c.name, d.definition FROM sys.default_constraints AS d JOIN sys.columns AS c ON c.default_object_id = d.object_id
    WHERE d.parent_object_id = OBJECT_ID(@p1)`;

/** The number of a row in the temporary table that only says how many others an index has ignored. */
const ignoredRow = "-1";

/**
 * Rows are bulk loaded into a temporary table of texts, and inserted from there into the real table. Its triggers, checks and identity
 * column work as for any insert, and rows next to a refused one needn't be sent again.
 */
export const openMssqlWriter: OpenRowWriter = (target, columns, signal) =>
    openWriter(target, signal, openMssqlSession, async ({ session, hear, ask, transaction }) => {
        const { path } = transaction;
        await ask({ text: "SET XACT_ABORT OFF" });
        await transaction.begin(target.isNew ? columns : undefined);
        const known = new Map((await askCatalog(ask, columnFacts, [path])).map((facts) => [facts.name, facts]));
        const staged = columns.map((_, at) => `c${at}`);
        const given = columns.flatMap(({ name }, at) => {
            const facts = known.get(name);
            if (!facts) {
                throw new Error(`${path} has no column ${name}.`);
            }
            return facts.isGiven === "1" ? { name, facts, ...conversionOf(staged[at]!, facts) } : [];
        });
        const counting = given.find(({ facts }) => facts.isIdentity === "1");
        if (counting) {
            await ask({ text: `SET IDENTITY_INSERT ${path} ON` }).catch((error: unknown) => {
                // This requires the right to alter the table.
                throw error instanceof StatementError
                    ? new Error(
                          `Your login may not choose the numbers in ${counting.name}. Set this column to "not imported", and the server numbers the rows itself.`,
                          { cause: error },
                      )
                    : error;
            });
        }
        const problems = given.flatMap((column) => column.problems.map((problem) => ({ ...problem, column: column.name })));
        const texts = staged.map((name) => `${name} nvarchar(max) COLLATE DATABASE_DEFAULT NULL`).join(", ");
        await ask({
            text: `CREATE TABLE #rows (row int NOT NULL PRIMARY KEY, problem int NULL, code int NULL, message nvarchar(4000) NULL, ${texts})`,
        });
        const cases = problems.map(({ condition }, at) => `WHEN ${condition} THEN ${at}`).join(" ");
        const findProblems =
            problems.length > 0
                ? `WITH r AS (SELECT problem, CASE ${cases} END AS found FROM #rows) UPDATE r SET problem = found WHERE found IS NOT NULL;`
                : "";
        const isInMemory = given.some(({ facts }) => facts.isInMemory === "1");
        const names = given.map(({ name }) => nameInSql("mssql", name)).join(", ");
        // The server searches for refused rows itself, since each would cost a round trip: after a refusal it tries half as many rows, and
        // after a success twice as many. Errors that end the transaction, such as those in triggers, end the import.
        const insert = `${whileInTransaction} ${findProblems}
            DECLARE @count int = (SELECT COUNT(*) FROM #rows), @from int = 0, @written int = 0;
            DECLARE @size int = @count;
            WHILE @from < @count
            BEGIN
                BEGIN TRY
                    INSERT INTO ${path}${isInMemory ? inMemoryHint : ""} (${names}) SELECT ${given.map(({ value }) => value).join(", ")} FROM #rows
                        WHERE problem IS NULL AND row >= @from AND row < @from + @size ORDER BY row;
                    SET @written = @written + @@ROWCOUNT;
                    SET @from = @from + @size;
                    SET @size = 2 * @size;
                END TRY
                BEGIN CATCH
                    IF XACT_STATE() <> 1 OR ERROR_NUMBER() NOT IN (${rowsFaults.join(", ")})
                    BEGIN;
                        THROW;
                    END;
                    IF @size = 1
                    BEGIN
                        UPDATE #rows SET code = ERROR_NUMBER(), message = ERROR_MESSAGE() WHERE row = @from;
                        SET @from = @from + 1;
                    END
                    ELSE
                        SET @size = @size / 2;
                END CATCH;
            END;
            IF EXISTS (SELECT 1 FROM sys.indexes WHERE object_id = OBJECT_ID(${textInSql("mssql", path)}) AND ignore_dup_key = 1)
                INSERT INTO #rows (row, code) SELECT ${ignoredRow}, COUNT(*) - @written FROM #rows
                    WHERE problem IS NULL AND code IS NULL HAVING COUNT(*) > @written;`;
        const findRefused = "SELECT row, problem, code, message FROM #rows WHERE problem IS NOT NULL OR code IS NOT NULL ORDER BY row";

        const ownKey = "SELECT 1 FROM sys.foreign_keys WHERE parent_object_id = OBJECT_ID(@p1) AND referenced_object_id = parent_object_id";
        const refersToItself = (await ask({ text: ownKey, parameters: [path] })).length > 0;
        let passedOver = 0;
        const writing = gatherRows(columns, async (rows) => {
            await ask({ text: "TRUNCATE TABLE #rows" });
            await hear(() => session.loadTexts("#rows", ["row", ...staged], rows));
            await ask({ text: insert });
            const found = await ask({ text: findRefused });
            const ignored = found[0]?.[0] === ignoredRow ? found.shift() : undefined;
            passedOver += Number(ignored?.[2] ?? 0);
            return found.map(([row, problem, code, message]) => ({
                row: Number(row),
                ...(problem === null ? refusalOf({ message: String(message), code: String(code) }) : problems[Number(problem)]!),
            }));
        });
        /** Otherwise the next row that takes its number from a sequence would collide with an imported one. */
        async function finish(): Promise<string[]> {
            const notes: string[] = [];
            for (const [name, expression] of (await ask({ text: defaults, parameters: [path] })) as [string, string][]) {
                const column = given.find((other) => other.name === name);
                const value = { from: "default", expression } as const;
                const sequence = column && sequenceOf("mssql", path, { name, type: column.facts.type, value });
                for (const text of sequence ? continueNumbers("mssql", sequence, path, nameInSql("mssql", name)) : []) {
                    await ask({ text }).catch((error: Error) =>
                        notes.push(`${name} doesn't continue from the imported rows: ${error.message}.`),
                    );
                }
            }
            return notes;
        }
        return { refersToItself, passedOver: () => passedOver, finish, ...writing };
    });
