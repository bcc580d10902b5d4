/*
 * Drives the real window through completion, checking and hovering, in that order, because each
 * step builds on the script typed before it.
 */
import { test } from "vitest";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const window = windowForEachTest();

test("the language service completes, explains and checks a Kusto script", async () => {
    const { page } = window;
    await window.chooseLanguage("Kusto");
    await page.keyboard.type("StormEvents\n| summ");
    await page.locator(".suggest-widget.visible .monaco-list-row").getByText("summarize").waitFor();
    // Tab takes the first suggestion although none is focused, through the editor's own keybinding
    // rule.
    await page.keyboard.press("Tab");
    await page.keyboard.type(" count() by State");
    await page.getByText("No syntax errors").waitFor();

    await page.locator(".view-line").getByText("count", { exact: true }).hover();
    await page.locator(".monaco-hover:visible").getByText("count(): long").waitFor();

    // `top` needs a number of rows before `by`, so this line causes the error.
    await page.keyboard.type("\n| top by State");
    await page.getByRole("button", { name: /^\d errors?$/ }).waitFor();
    await page.locator(".squiggly-error").first().waitFor();
});
