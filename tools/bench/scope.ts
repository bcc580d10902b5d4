/*
 * Measures how fast the declarations in scope are found while a long T-SQL script is being edited.
 * Complete parses of the unchanged text give the yardstick. Then a statement grows by one
 * character at a time, and each new script is handed the one before it. The median answer is also
 * given as a share of the complete parse.
 */
import { parseTSql } from "../../grammars/tsql/tsqlDialect.ts";
import { TSqlScript } from "../../language/tsql/script.ts";
import type { Measure } from "../bench.ts";

const batchCount = 200;
const typed = " SELECT o.Total, @Rows + 1 FROM dbo.Orders AS o WHERE o.Region = @Region;";

const batch = (number: number): string => `
CREATE OR ALTER PROCEDURE sales.CloseRegion${number} @Region int, @Before date = NULL
AS
BEGIN
    SET NOCOUNT ON;
    DECLARE @Rows int = 0, @Message nvarchar(200);
    DECLARE @Closed TABLE (OrderId bigint PRIMARY KEY, Total decimal(19, 4) NULL);
    -- Orders of region ${number} that nobody has touched for a year.
    UPDATE o SET o.Status = N'closed' OUTPUT inserted.OrderId, inserted.Total INTO @Closed
    FROM sales.Orders AS o INNER JOIN sales.Customers AS c ON c.CustomerId = o.CustomerId
    WHERE c.RegionId = @Region AND o.OrderDate < COALESCE(@Before, DATEADD(year, -1, GETDATE()));
    SET @Rows = @@ROWCOUNT;
    IF @Rows > ${number}
    BEGIN
        SELECT @Message = CONCAT(N'Closed ', COUNT(*), N' orders worth ', SUM(Total)) FROM @Closed;
        PRINT @Message;
    END;
END;
GO
`;

const median = (times: number[]): number => times.toSorted((one, other) => one - other)[Math.floor(times.length / 2)]!;

function time(work: () => void): number {
    const start = performance.now();
    work();
    return performance.now() - start;
}

/** Types a statement into a batch in the middle of a long script, and asks for the declarations in scope after each key. */
export async function bench(): Promise<Measure[]> {
    const text = Array.from({ length: batchCount }, (_, number) => batch(number)).join("");
    const cursor = text.indexOf("    SET @Rows", text.length / 2);
    // Not timed, so that the five parses after it don't pay for what the first one sets up.
    parseTSql(text);
    const whole = median(Array.from({ length: 5 }, () => time(() => parseTSql(text))));

    let script = new TSqlScript(text);
    // The steps have to run in this order, since each one builds on the script that the step
    // before it has left.
    const answers = Array.from({ length: typed.length }, (_, keys) =>
        time(() => {
            // With keys = 0 the text gains one space, and the position asked for is cursor + 1,
            // directly behind it.
            script = new TSqlScript(text.slice(0, cursor) + typed.slice(0, keys + 1) + text.slice(cursor), script);
            script.declarationsAt(cursor + keys + 1);
        }),
    );
    return [
        { name: `warm parse of ${batchCount} batches`, value: whole, unit: "ms" },
        { name: "scope answer after a key press (median)", value: median(answers), unit: "ms" },
        {
            name: "scope answer after a key press, share of the complete parse (at most 5)",
            value: (median(answers) / whole) * 100,
            unit: "%",
        },
        { name: "slowest scope answer while typing a statement", value: Math.max(...answers), unit: "ms" },
    ];
}
