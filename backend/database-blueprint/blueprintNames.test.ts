/*
 * Checks that quoting doubles a quote character inside a name, and that an empty or undefined
 * schema leaves only the table's name.
 */
import { expect, test } from "vitest";
import { quoteBacktickIdentifier } from "../data-compare/scriptGenerator.ts";
import { qualifiedBlueprintName } from "./dataUpsert.ts";

test("a quote inside a name doesn't end the name", () => {
    expect(quoteBacktickIdentifier('a`b"`')).toBe('`a``b"```');
    expect(qualifiedBlueprintName('s"', "t`")).toBe('"s"""."t`"');
    expect([qualifiedBlueprintName("", "t"), qualifiedBlueprintName(undefined, "t")]).toEqual(['"t"', '"t"']);
});
