/*
 * Follows a first start from the tab that opens by itself to the result of its query. The 20 rows
 * come from the query's LIMIT, so the sample needs at least that many customers who owe something.
 */
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest(() => {});

test("the first window runs its first query with one key combination", async () => {
    const { page } = window;
    await expect.poll(() => page.locator(".tab-words").textContent()).toBe("First lookSLSample shop");
    await page.getByText("to run this query on the sample shop").waitFor();
    await page.keyboard.press("Control+Enter");
    await page.getByText("20 rows").waitFor();
    await page.getByRole("treeitem", { name: "Sample shop" }).waitFor();
});
