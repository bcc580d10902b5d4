/*
 * Drives the SQL editor by keyboard and mouse and reads the results from the page: error counts,
 * marks, suggestions and hover texts. The tests share one `window` object, through which they also
 * choose languages and read the script. The page reacts some time after a key was pressed, so
 * results are waited for or polled instead of being read once.
 */
import { expect, test } from "vitest";
import { windowForAllTests } from "../../../tools/windowTest.ts";

const window = windowForAllTests();

/** Returns the rows of the suggestion list, each with its texts in order. */
const suggestions = (): Promise<string[]> =>
    window.page.locator(".suggest-widget.visible .monaco-list-row").evaluateAll((rows) =>
        rows.map((row) =>
            [".label-name", ".details-label"]
                .map((part) => row.querySelector(part)?.textContent ?? "")
                .join(" ")
                .trim(),
        ),
    );

test("an error is counted, marked and explained", async () => {
    const { keyboard } = window.page;
    await keyboard.type("SELECT '🐘';\nSELECT a, FROM b;\n");
    const errors = window.page.getByRole("button", { name: /^\d+ errors?$/ });
    await errors.waitFor();
    await window.page.locator(".squiggly-error").first().waitFor();

    await keyboard.press("F8");
    await window.page.getByText(/^Line 2, column/).waitFor();
    const message = window.page.locator(".monaco-hover:visible .monaco-hover-content");
    await message.getByText("expected").waitFor();
    // A difference of 0 means that the whole message fits into the hover, with nothing left to
    // scroll to.
    await expect.poll(() => message.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)).toBe(0);

    await keyboard.press("Control+A");
    await keyboard.type("SELECT 1;");
    await window.page.getByText("No syntax errors").waitFor();
});

test("a script is checked in its current language", async () => {
    await window.chooseLanguage("SQLite");
    await window.page.locator(".code-editor").click();
    // `TOP 1` is T-SQL syntax, so the unchanged text has one error in MySQL, none in T-SQL and one
    // again in PostgreSQL.
    await window.page.keyboard.type("SELECT TOP 1 a FROM b;");
    await window.chooseLanguage("MySQL");
    await window.page.getByRole("button", { name: "1 error" }).waitFor();
    await window.chooseLanguage("T-SQL");
    await window.page.getByText("No syntax errors").waitFor();
    await window.chooseLanguage("PostgreSQL");
    await window.page.getByRole("button", { name: "1 error" }).waitFor();
    await window.page.locator(".squiggly-error").first().waitFor();
    await window.chooseLanguage("SQLite");
    // The marks from PostgreSQL must disappear with the change of language, not stay until the
    // next edit.
    await expect.poll(() => window.page.locator(".squiggly-error").count()).toBe(0);
    // The chosen language has to survive a reload, too.
    await window.page.reload();
    await window.page.getByRole("button", { name: "Language: SQLite" }).waitFor();
});

test("the columns of the query's tables are offered first, and after an alias nothing else", async () => {
    const { keyboard } = window.page;
    await keyboard.type("CREATE TABLE dbo.Invoice (InvoiceId int, Total decimal(9, 2));\nGO\nSELECT i. FROM dbo.Invoice i");
    // Goes back over the `FROM` clause, so that the cursor stands right after `i.` while the alias
    // is declared behind it.
    for (let key = 0; key < " FROM dbo.Invoice i".length; key++) {
        await keyboard.press("ArrowLeft");
    }
    await keyboard.press("Control+Space");
    await expect.poll(suggestions).toEqual(["InvoiceId int", "Total decimal(9, 2)"]);
    // The letters are matched anywhere in a name and in either case: `to` is in `Total` but not in
    // `InvoiceId`.
    await keyboard.type("to");
    await expect.poll(suggestions).toEqual(["Total decimal(9, 2)"]);
    await keyboard.press("Tab");
    await keyboard.press("End");
    await keyboard.type(" whe");
    await expect.poll(async () => (await suggestions())[0]).toBe("where");
    await keyboard.press("Tab");
    // A lower-case letter doesn't put all functions above the column.
    await keyboard.type(" t");
    await expect.poll(async () => (await suggestions())[0]).toBe("Total decimal(9, 2)");
});

test("variables are offered with their types, in the batch that declares them", async () => {
    const { keyboard } = window.page;
    await keyboard.type("CREATE PROC p @tax int AS DECLARE @total DECIMAL(9, 2) = 1;\nSELECT '🐘', @t");
    await expect.poll(suggestions).toEqual(["@total DECIMAL(9, 2)", "@tax int", "@@trancount"]);
    await keyboard.type("o");
    await expect.poll(suggestions).toEqual(["@total DECIMAL(9, 2)"]);
    await keyboard.press("Tab");
    await keyboard.type(";\nGO\nDECLARE @other INT;\nSELECT @ot");
    await expect.poll(suggestions).toEqual(["@other INT"]);
    await expect.poll(window.scriptText).toContain("SELECT '🐘', @total;");
});

test("a long value in the line doesn't slow down typing", async () => {
    const { keyboard } = window.page;
    await window.context.grantPermissions(["clipboard-read", "clipboard-write"]);
    const script = `INSERT INTO files VALUES (0x${"AB".repeat(200_000)}`;
    await window.page.evaluate((text) => navigator.clipboard.writeText(text), script);
    await keyboard.press("Control+V");
    // Reading such a line completely would take minutes.
    await keyboard.type(", @total");
    // Columns count from 1, so the cursor is one past the text: 400,028 characters were pasted and
    // 8 typed, which gives column 400,037.
    await window.page.getByText(`column ${script.length + ", @total".length + 1}`).waitFor();
});

test("Enter ends a line unless a suggestion was chosen", async () => {
    const { keyboard } = window.page;
    await keyboard.type("DECLARE @total INT;\nSELECT @to");
    await expect.poll(suggestions).toEqual(["@total INT"]);
    await keyboard.press("Enter");
    await expect.poll(suggestions).toEqual([]);
    await keyboard.type("+ @to");
    await expect.poll(suggestions).toEqual(["@total INT"]);
    // Now a row is chosen, and the next Enter inserts it instead of a line break.
    await keyboard.press("ArrowDown");
    await keyboard.press("Enter");
    await expect.poll(window.scriptText).toBe("DECLARE @total INT;\nSELECT @to\n+ @total");
});

test("pointing at a name shows its type", async () => {
    await window.page.keyboard.type("DECLARE @open TABLE (order_id INT PRIMARY KEY, total MONEY);\nSELECT o.total FROM @open o");
    await window.page.getByText("total", { exact: false }).last().hover();
    await window.page.locator(".monaco-hover:visible").getByText("MONEY").waitFor();
});
