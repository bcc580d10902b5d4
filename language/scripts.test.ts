import { expect, test } from "vitest";
import { scriptMakers } from "./scripts.ts";

/** What each error says of which text. */
async function mysqlErrors(text: string): Promise<[string, string][]> {
    const reading = (await scriptMakers.mysql())(text).errors();
    for (;;) {
        const { done, value } = reading.next();
        if (done) {
            return value.map(({ message, start, end }) => [text.slice(start, end), message]);
        }
    }
}

test.each<[string, string, string[]]>([
    ["the last semicolon may be missing", "SELECT 1;\nSELECT 2 -- the last\n", []],
    ["but nothing else", "SELECT 1;\nSELECT (", [""]],
    [
        "routines may have another mark",
        "delimiter //\nCREATE PROCEDURE p()\nBEGIN\n  SELECT 'a//b', 1; -- c//d\nEND//\nDELIMITER ;\nSELECT 1; SELECT FROM;",
        ["FROM"],
    ],
    [
        "and as in dumps",
        "DELIMITER ;;\n/*!50003 CREATE TRIGGER a BEFORE INSERT ON t FOR EACH ROW BEGIN\nSET @a = 1;\nEND */;;\nDELIMITER ;\nSELECT );",
        [")"],
    ],
    ["a column may be called delimiter", "SELECT\ndelimiter\nFROM t; SELECT 'it''s\ndelimiter //\n';", []],
])("in MySQL %s", async (_, text, expected) => {
    expect((await mysqlErrors(text)).map(([culprit]) => culprit)).toEqual(expected);
});
