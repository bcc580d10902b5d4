/*
 * Checks what a script reader says about single cursor positions: which statement belongs to a
 * cursor, and whether the cursor is in quiet text such as a comment or string. Both tests write
 * the cursors into the script as marks, split the script at these marks and join the parts into
 * the text that the reader gets. The lengths of the parts then add up to the offsets to ask about.
 * One reader answers for all cursors of a script.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../engines.ts";
import { ScriptReader } from "./index.ts";

/** Each bar is a cursor. The expected statements are in the same order. */
test.each<[EngineId, string, string[]]>([
    [
        "pgsql",
        "|select 1|;|select 2|; | -- |two\n|\n-- th|ree\nselect 3;\n-- |end",
        ["select 1", "select 1", "select 2", "select 2", "select 2", "select 2", "select 2", "select 3", "select 3"],
    ],
    [
        "oracle",
        "\n|\n-- a\nbegin null;|\n\nend;\n|/\n|",
        ["begin null;\n\nend;", "begin null;\n\nend;", "begin null;\n\nend;", "begin null;\n\nend;"],
    ],
    [
        "mssql",
        `DECLARE @x int = 1, @y int|
SET @x| = 2
SELECT * FROM t WITH (NOLOCK)
UNION ALL SELECT| 2
INSERT INTO t (a) SELECT| 1
INSERT t EXEC| p
UPDATE t SET a = CASE WHEN 1=1 THEN 2 END| ;WITH c AS (SELECT 1 a) DELETE| FROM c
IF @x = 1 BEGIN SELECT| 1 SELECT 2 END ELSE IF @x=2 PRINT 'a' ELSE PRINT| 'b'
BEGIN TRY BEGIN TRAN COMMIT END TRY BEGIN CATCH| THROW END CATCH
GO
DECLARE c CURSOR FOR SELECT| 1 FROM t FOR UPDATE
|OPEN c WHILE 1=1 BEGIN FETCH| NEXT FROM c END
ALTER TABLE t DROP| COLUMN a ALTER| TABLE t SET (LOCK_ESCALATION = AUTO) SET| NOCOUNT ON
MERGE t USING s ON a=b WHEN MATCHED THEN UPDATE SET| a=1; SELECT 2 ORDER BY 1 OFFSET 1 ROWS FETCH| NEXT 2 ROWS ONLY
GRANT SELECT, INSERT| ON t TO u
GO
ALTER TABLE t ENABLE TRIGGER| ALL
SELECT| 1
ALTER DATABASE d SET READ_COMMITTED_SNAPSHOT| ON
UPDATE| t SET a = 1 SET| @x = 1;
WITH c AS (SELECT 1 a) UPDATE c SET| a = 1
REVERT|
ALTER TABLE t ADD a datetime2 GENERATED| ALWAYS AS ROW END, b int| CREATE PARTITION FUNCTION| f (int) AS RANGE FOR VALUES (1)
DROP| TABLE t
GO
CREATE PROC p AS SELECT 1 SELECT| 2
GO 5`,
        [
            "DECLARE @x int = 1, @y int",
            "SET @x = 2",
            "SELECT * FROM t WITH (NOLOCK)\nUNION ALL SELECT 2",
            "INSERT INTO t (a) SELECT 1",
            "INSERT t EXEC p",
            "UPDATE t SET a = CASE WHEN 1=1 THEN 2 END ;",
            "WITH c AS (SELECT 1 a) DELETE FROM c",
            "IF @x = 1 BEGIN SELECT 1 SELECT 2 END ELSE IF @x=2 PRINT 'a' ELSE PRINT 'b'",
            "IF @x = 1 BEGIN SELECT 1 SELECT 2 END ELSE IF @x=2 PRINT 'a' ELSE PRINT 'b'",
            "BEGIN TRY BEGIN TRAN COMMIT END TRY BEGIN CATCH THROW END CATCH",
            "DECLARE c CURSOR FOR SELECT 1 FROM t FOR UPDATE",
            "OPEN c",
            "WHILE 1=1 BEGIN FETCH NEXT FROM c END",
            "ALTER TABLE t DROP COLUMN a",
            "ALTER TABLE t SET (LOCK_ESCALATION = AUTO)",
            "SET NOCOUNT ON",
            "MERGE t USING s ON a=b WHEN MATCHED THEN UPDATE SET a=1;",
            "SELECT 2 ORDER BY 1 OFFSET 1 ROWS FETCH NEXT 2 ROWS ONLY",
            "GRANT SELECT, INSERT ON t TO u",
            "ALTER TABLE t ENABLE TRIGGER ALL",
            "SELECT 1",
            "ALTER DATABASE d SET READ_COMMITTED_SNAPSHOT ON",
            "UPDATE t SET a = 1",
            "SET @x = 1;",
            "WITH c AS (SELECT 1 a) UPDATE c SET a = 1",
            "REVERT",
            "ALTER TABLE t ADD a datetime2 GENERATED ALWAYS AS ROW END, b int",
            "ALTER TABLE t ADD a datetime2 GENERATED ALWAYS AS ROW END, b int",
            "CREATE PARTITION FUNCTION f (int) AS RANGE FOR VALUES (1)",
            "DROP TABLE t",
            "CREATE PROC p AS SELECT 1 SELECT 2",
        ],
    ],
])("in %s a cursor means the statement around it or beside it: %j", (engine, marked, expected) => {
    // A bar is always a cursor here, so these scripts can't contain a bar as an operator.
    const parts = marked.split("|");
    const text = parts.join("");
    const reader = new ScriptReader(text, engine);
    let offset = 0;
    // The last part has no cursor behind it. A script that ends with a bar has an empty last part.
    const found = parts.slice(0, -1).map((part) => {
        // Counts without the bars: the first script has parts of 0, 8 and 1 characters, so its
        // first cursors are at 0, 8 and 9. The last of these is directly before "select 2" and
        // means that statement.
        offset += part.length;
        // A cursor without any statement makes this line throw, so each script needs a statement
        // for every bar.
        const { start, end } = reader.statementAt(offset)!;
        return text.slice(start, end);
    });
    expect(found).toEqual(expected);
});

test.each<[EngineId, string]>([
    ["mssql", "a○ '●b''●c'○ [●d]○ --● e●\n○ /*●f /* */ ●*/○"],
    ["oracle", "q'[●it's;●]'○ \"●x\"○"],
    ["pgsql", "$a$● ; $$● $a$○ E'\\'●'○; copy t from stdin;\n●1\n\\.\nselect○"],
    ["mysql", "'\\'●'○ `●a`○ #●\n○ /*!40101 ○set*/"],
])("in %s comments, strings and quoted names are quiet: %s", (engine, marked) => {
    // The split drops which circle stood where, so the reader's answers alone decide the circles
    // below.
    const parts = marked.split(/[○●]/);
    const reader = new ScriptReader(parts.join(""), engine);
    let offset = 0;
    const seen = parts.slice(0, -1).map((part) => {
        // In the MySQL script, the first part has three characters. Offset 3 is still inside the
        // string, because the backslash escapes the second quote.
        offset += part.length;
        return part + (reader.isQuiet(offset) ? "●" : "○");
    });
    // Rebuilds the marked script, so that a failure shows the wrong circle at its place in the
    // code.
    expect([...seen, parts.at(-1)].join("")).toBe(marked);
});
