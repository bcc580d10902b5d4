/*
 * Checks which CHECK conditions the SQL Server extractor accepts: the first one made up entirely
 * of comparisons of this column with constants gives the values, otherwise the result is
 * undefined.
 */
import { expect, test } from "vitest";
import { mssqlEnumExtractor } from "./mssqlEnumValues.ts";

test.each([
    [["([Status]='open' OR [Status]=N'it''s done')"], ["open", "it's done"]],
    [["([status]=(2) OR [status]=(-1.5))"], ["2", "-1.5"]],
    [["(len([Status])>(0))", "([Status]='a')"], ["a"]],
    [["([Status]='a' OR [Other]='b')"], undefined],
    [["([Status]='a' AND [Other]='b')"], undefined],
    [["([Status]='a' OR [Status] IS NULL)"], undefined],
    [[], undefined],
])("%j lists %j", (checks, values) => {
    expect(mssqlEnumExtractor.enumValues({ name: "Status", checks })).toEqual(values);
});
