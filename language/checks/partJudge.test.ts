/*
 * Compares the errors found by judging a text in parts with those of the parser on the whole, or
 * with those of a second judge. A judge remembers parts between calls, so several tests first let
 * it read a text, then change that text and judge it again. Where cost matters, the characters
 * that reach the parser are counted, and the count is set back to zero after the first reading.
 */
import { expect, test } from "vitest";
import type { Dialect } from "../../grammars/dialects.ts";
import { dialects } from "../../grammars/dialects.ts";
import { keywordsOf } from "../completion/keywords.ts";
import { randomNumbers } from "../testSupport.ts";
import { partLanguages } from "./partLanguages.ts";
import { PartJudge } from "./partJudge.ts";
import { StatementJudge, type StatementFacts } from "./statementErrors.ts";

/**
 * Each entry has the name of the grammar and a text without mistakes. The texts put the same words
 * to different uses, such as Oracle's CASE as a statement and as an expression, because the parts
 * are found by words before anything is parsed.
 */
const texts = {
    mssql: [
        "tsql",
        `CREATE PROCEDURE dbo.p @a int = 1 WITH EXECUTE AS OWNER AS
BEGIN
  SET NOCOUNT ON
  DECLARE @b int = CASE WHEN @a = 1 THEN 2 ELSE 3 END
  IF EXISTS (SELECT 1 FROM t) UPDATE t SET a = 1 ELSE BEGIN INSERT INTO t SELECT a FROM u; RETURN 1 END
  BEGIN TRY EXEC p 'SELECT'; THROW END TRY BEGIN CATCH WHILE 1 = 1 BREAK; PRINT ERROR_MESSAGE() END CATCH
  SELECT a, b FROM t WHERE a IN (SELECT b FROM u) ORDER BY a
  RETURN @b
END`,
    ],
    oracle: [
        "plsql",
        `CREATE PACKAGE BODY p IS
  total NUMBER := CASE WHEN 1 = 1 THEN 2 END;
  PROCEDURE a(x NUMBER) IS
    CURSOR c IS SELECT a FROM t;
    FUNCTION f RETURN NUMBER IS BEGIN RETURN 2; END;
  BEGIN
    <<l>> FOR r IN c LOOP UPDATE t SET a = f(r.a); EXIT l WHEN r.a = 1; END LOOP;
    IF x = 1 THEN NULL; ELSIF x = 2 THEN total := CASE x WHEN 1 THEN 2 ELSE 3 END; ELSE a(1); END IF;
    CASE x WHEN 1 THEN NULL; ELSE RAISE; END CASE;
  EXCEPTION WHEN OTHERS THEN DECLARE y NUMBER; BEGIN y := 1; END;
  END a;
BEGIN
  total := 1;
END p;`,
    ],
    mysql: [
        "mysql",
        `CREATE PROCEDURE p(a int)
BEGIN
  DECLARE x int DEFAULT 0; DECLARE EXIT HANDLER FOR SQLEXCEPTION BEGIN ROLLBACK; END;
  l: WHILE x < 5 DO SET x = x + 1; IF x = 3 THEN ITERATE l; ELSEIF x = 4 THEN LEAVE l; ELSE SELECT IF(a, 1, 2); END IF; END WHILE l;
  REPEAT SET x = x - 1; UNTIL x = 0 END REPEAT;
  CASE x WHEN 1 THEN SELECT CASE a WHEN 1 THEN 2 END; ELSE DO 1; END CASE;
END;`,
    ],
    pgsql: [
        "plpgsql",
        `WITH a AS (SELECT 1 AS x), b AS (DELETE FROM t WHERE y = 2 RETURNING y) INSERT INTO u SELECT x, y FROM a, b;
UPDATE t SET a = CASE WHEN b = 1 THEN 'x;y' ELSE $q$it's$q$ END, c = $1 WHERE d IN (SELECT d FROM u);
CREATE RULE r AS ON INSERT TO v DO INSTEAD (DELETE FROM t; NOTIFY x);
SELECT count(*) FILTER (WHERE a > 1) FROM t GROUP BY b`,
    ],
} as const;

async function judgeOf(engine: keyof typeof texts, parsed: (text: string) => void = () => {}): Promise<[Dialect["parse"], PartJudge]> {
    const [dialect] = texts[engine];
    const [{ parse }, { keywords }] = await Promise.all([dialects[dialect](), keywordsOf(engine)]);
    // Both judges get this parser, so the count includes what the StatementJudge parses. The plain
    // one is returned for comparisons, which must not add to the count.
    const watched = (text: string): ReturnType<typeof parse> => {
        parsed(text);
        return parse(text);
    };
    return [parse, new PartJudge(partLanguages[engine], watched, new StatementJudge(dialect, engine, keywords, watched))];
}

const judged = (judge: PartJudge, text: string): StatementFacts => judge.judge({ text, closing: "", variables: [] });

test.each(["mssql", "oracle", "mysql", "pgsql"] as const)("in %s, the parts have a mistake where the whole has one", async (engine) => {
    const [parse, judge] = await judgeOf(engine);
    const [, text] = texts[engine];
    expect(judged(judge, text)).toEqual({ errors: [], unchecked: 0 });
    // The split comes after each separator and keeps it with its word, so joining all words but
    // one gives the text without exactly that word.
    const words = text.split(/(?<=[\s;(),])/);
    let broken = 0;
    for (const index of words.keys()) {
        const changed = words.toSpliced(index, 1).join("");
        const { errors, unchecked } = judged(judge, changed);
        // Where the parser accepts the whole, the parts may not invent a mistake. A missing
        // semicolon is the exception, since it is told although the grammar accepts it.
        if (parse(changed).errors.length === 0) {
            expect(
                errors.filter(({ message }) => !message.includes("needs a ';'")),
                changed,
            ).toEqual([]);
        } else if (errors.length + unchecked > 0) {
            broken += 1;
        }
    }
    // A judge that finds nothing would pass the loop, so more than half of the removals must be
    // noticed. A part given up as unchecked counts as noticed.
    expect(broken).toBeGreaterThan(words.length / 2);
});

test.each(["mssql", "oracle", "mysql", "pgsql"] as const)("in %s, an edited text has the same errors as a new one", async (engine) => {
    const [, judge] = await judgeOf(engine);
    const random = randomNumbers(5);
    let [, text]: readonly [string, string] = texts[engine];
    for (let edit = 0; edit < 150; edit++) {
        const at = random(text.length);
        // Quotes and comment signs can leave everything after them unclosed, while brackets, END
        // and BEGIN shift the blocks around the statements.
        const pieces = ["", "x", " ", ";", "(", ")", "'", "END", "SELECT 1", "/*", "*/", "BEGIN "];
        const changed = text.slice(0, at) + pieces[random(pieces.length)]! + text.slice(at + random(3));
        // This judge has no memory of earlier edits, so a difference means that the other one kept
        // a result that no longer holds.
        const [, fresh] = await judgeOf(engine);
        expect(judged(judge, changed), changed).toEqual(judged(fresh, changed));
        // Up to five edits pile up: 0 to 4 build on each other, and edit 5 starts from the valid
        // text again. Otherwise the text would soon be too broken to tell much.
        text = edit % 5 === 4 ? texts[engine][1] : changed;
    }
});

test("a change only parses its statement again", async () => {
    let length = 0;
    const [, judge] = await judgeOf("mssql", (text) => (length += text.length));
    // The repeated statements add 500 times 32, or 16,000 characters, so the limit of 200 below
    // can't be met if they are parsed again.
    const text = texts.mssql[1].replace("SELECT a, b", `${"UPDATE t SET a = 1 WHERE b = 2;\n".repeat(500)}SELECT a, b`);
    judged(judge, text);
    length = 0;
    expect(judged(judge, text.replace("SELECT a, b", "SELECT a, b, c")).errors).toEqual([]);
    expect(length).toBeLessThan(200);
});

test("in a long text, mistakes that the grammar accepts are marked from the start", async () => {
    const [, judge] = await judgeOf("mssql");
    // The UPDATEs have no semicolons, which the grammar accepts even before a WITH. The mistake
    // therefore has to come from the search for such laxities, and on the very first reading.
    const text = texts.mssql[1].replace(
        "SELECT a, b",
        `${"UPDATE t SET a = 1 WHERE b = 2\n".repeat(1000)}WITH c AS (SELECT 1 AS d) SELECT a, b`,
    );
    // The mark covers just the four letters of WITH, not the statement before it that lacks the
    // semicolon.
    const missing = {
        message: "The statement before this WITH needs a ';' at its end.",
        start: text.indexOf("WITH c"),
        end: text.indexOf(" c AS"),
    };
    expect(judged(judge, text).errors).toEqual([missing]);
});

/**
 * In order: the head of the routine, a block to repeat, its end, and a block to be typed in the
 * middle. The last one ends with a space so that its complete form is tried too.
 */
const blocks = {
    mssql: [
        "CREATE PROCEDURE p AS\nBEGIN\n",
        "IF @a = 1\nBEGIN\n  UPDATE t SET a = 'x' WHERE b = 2\n  SET @a = 2\nEND\nBEGIN TRY EXEC q END TRY\nBEGIN CATCH THROW END CATCH\n",
        "END",
        "IF @b = 1 BEGIN PRINT 'a' END ",
    ],
    oracle: [
        "CREATE PACKAGE BODY p IS\n",
        "PROCEDURE q IS\n  v NUMBER;\nBEGIN\n  IF v = 1 THEN UPDATE t SET a = 'x'; ELSE q; END IF;\nEND q;\n",
        "END p;",
        "PROCEDURE r IS BEGIN IF 1 = 1 THEN NULL; END IF; END; ",
    ],
    mysql: [
        "CREATE PROCEDURE p()\nBEGIN\n",
        "IF a = 1 THEN\n  UPDATE t SET a = 'x';\nELSE\n  DO 1;\nEND IF;\n",
        "END;",
        "IF b = 1 THEN WHILE 1 DO SET @a = 2; END WHILE; END IF; ",
    ],
} as const;

test.each(["mssql", "oracle", "mysql"] as const)(
    "in a long routine in %s, a new block costs little and has the same errors",
    async (engine) => {
        let length = 0;
        const [, judge] = await judgeOf(engine, (text) => (length += text.length));
        const [, whole] = await judgeOf(engine);
        const [head, block, end, typed] = blocks[engine];
        const half = block.repeat(1000);
        judged(judge, head + half + half + end);
        // The second judge reads the unchanged text as well, so the edited text is not the first
        // for either of them.
        judged(whole, head + half + half + end);
        for (const { index } of typed.matchAll(/ /g)) {
            const changed = head + half + typed.slice(0, index) + "\n" + half + end;
            // Set back at each stage, so the limit holds for every single change and not just on
            // average.
            length = 0;
            const found = judged(judge, changed);
            expect(length, typed.slice(0, index)).toBeLessThan(changed.length / 2);
            // Variables make it read everything.
            expect(found).toEqual(whole.judge({ text: changed, closing: "", variables: [{ start: 0, end: 0 }] }));
        }
    },
);
