import { runInNewContext, Script } from "node:vm";
import { expect, test } from "vitest";
import { APP_PURE_HELPERS_SCRIPT } from "./appPureHelpersScript.ts";
import { generateQueryResultsHtml, generateTableDataHtml, generateTableSchemaHtml } from "./resultPages.ts";

test("each page has its title and one script that runs", () => {
    const pages = [generateQueryResultsHtml(), generateTableDataHtml(), generateTableSchemaHtml()];
    expect(pages.map((page) => /<title>(.*)<\/title>/.exec(page)?.[1])).toEqual(["Query results", "Table data", "Table schema"]);
    for (const page of pages) {
        const scripts = [...page.matchAll(/<script>([^]*?)<\/script>/g)].map(([, script]) => script!);
        expect(scripts).toHaveLength(1);
        expect(() => new Script(scripts[0]!)).not.toThrow();
    }
});

test("texts of cells and counts", () => {
    const said = runInNewContext(
        `${APP_PURE_HELPERS_SCRIPT}; [null, 0, "", { a: 1 }].map(cellText).concat(countNote(1, "row"), countNote(1200, "row", true))`,
    ) as string[];
    expect([...said]).toEqual(["NULL", "0", "", '{"a":1}', "1 row.", "The first 1,200 rows; there are more."]);
});
