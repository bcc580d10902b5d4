import { expect, test } from "vitest";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const window = windowForEachTest();

/** The rows of the suggestion list, each as its texts in order. */
const suggestions = (): Promise<string[]> =>
    window.page.locator(".suggest-widget.visible .monaco-list-row").evaluateAll((rows) =>
        rows.map((row) =>
            [".label-name", ".details-label"]
                .map((part) => row.querySelector(part)?.textContent ?? "")
                .join(" ")
                .trim(),
        ),
    );

test("an error is counted, marked and told", async () => {
    const { keyboard } = window.page;
    await keyboard.type("SELECT '🐘';\nSELECT a, FROM b;\n");
    const errors = window.page.getByRole("button", { name: /^\d+ errors?$/ });
    await errors.waitFor();
    expect(await window.page.locator(".squiggly-error").count()).toBeGreaterThan(0);

    await keyboard.press("F8");
    await window.page.getByText(/^Line 2, column/).waitFor();
    const message = window.page.locator(".monaco-hover:visible .monaco-hover-content");
    await message.getByText("expected").waitFor();
    expect(await message.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)).toBe(0);

    await keyboard.press("Control+A");
    await keyboard.type("SELECT 1;");
    await window.page.getByText("No errors").waitFor();
});

test("a script is checked in the language that it is in", async () => {
    await window.chooseLanguage("SQLite");
    await window.page.locator(".code-editor").click();
    await window.page.keyboard.type("SELECT TOP 1 a FROM b;");
    await window.chooseLanguage("MySQL");
    await window.page.getByRole("button", { name: "1 error" }).waitFor();
    await window.chooseLanguage("T-SQL");
    await window.page.getByText("No errors").waitFor();
    await window.chooseLanguage("PostgreSQL");
    await window.page.getByRole("button", { name: "1 error" }).waitFor();
    await window.chooseLanguage("SQLite");
    await expect.poll(() => window.page.locator(".squiggly-error").count()).toBe(0);
    await window.page.reload();
    await window.page.getByRole("button", { name: "Language: SQLite" }).waitFor();
});

test("what is in scope is offered, in the batch that declares it", async () => {
    const { keyboard } = window.page;
    await keyboard.type("DECLARE @total DECIMAL(9, 2) = 1, @tax INT;\nSELECT '🐘', @");
    await expect.poll(suggestions).toEqual(["@tax INT", "@total DECIMAL(9, 2)"]);
    await keyboard.type("to");
    await expect.poll(suggestions).toEqual(["@total DECIMAL(9, 2)"]);
    await keyboard.press("Tab");
    await keyboard.type(";\nGO\nDECLARE @other INT;\nSELECT @");
    await expect.poll(suggestions).toEqual(["@other INT"]);
    expect(await window.scriptText()).toContain("SELECT '🐘', @total;");
});

test("Enter ends a line unless a suggestion was chosen", async () => {
    const { keyboard } = window.page;
    await keyboard.type("DECLARE @total INT;\nSELECT @t");
    await expect.poll(suggestions).toEqual(["@total INT"]);
    await keyboard.press("Enter");
    await keyboard.type("+ @t");
    await expect.poll(suggestions).toEqual(["@total INT"]);
    await keyboard.press("ArrowDown");
    await keyboard.press("Enter");
    await expect.poll(window.scriptText).toBe("DECLARE @total INT;\nSELECT @t\n+ @total");
});

test("a table variable brings its columns", async () => {
    await window.page.keyboard.type("DECLARE @open TABLE (order_id INT PRIMARY KEY, total MONEY);\nSELECT ord");
    await expect.poll(suggestions).toEqual(["order_id INT @open"]);
});
