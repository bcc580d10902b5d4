/*
 * Drives the real editor in one shared window and checks what it shows for SQL scripts: folds,
 * colours, error messages and the state of the check. Parsing happens in workers, so an answer can
 * come at any time after a key press, and the expectations poll or wait for it. The window is
 * never reset, so a test may find text and running parsers that an earlier one left.
 */
import { expect, test } from "vitest";
import { windowForAllTests } from "../../../tools/windowTest.ts";

const window = windowForAllTests();

test("a statement folds into its first line in every SQL dialect", async () => {
    const { keyboard } = window.page;
    for (const language of ["T-SQL", "PL/SQL", "PostgreSQL", "MySQL", "SQLite"]) {
        await window.chooseLanguage(language);
        await keyboard.press("Control+A");
        await keyboard.insertText("SELECT 1\nFROM a;\nSELECT 2\nFROM b;");
        await expect
            .poll(
                async () => {
                    // Pressed again at each poll, because there is nothing to fold until the folds
                    // have arrived. The cursor is behind the inserted text, so only the second
                    // statement folds.
                    await keyboard.press("Control+Shift+BracketLeft");
                    return window.scriptText();
                },
                { message: language },
            )
            .toBe("SELECT 1\nFROM a;\nSELECT 2");
        // Together with the next key, this folds everything, so the first statement closes as
        // well.
        await keyboard.press("Control+K");
        await keyboard.press("Control+0");
        await expect.poll(window.scriptText, { message: language }).toBe("SELECT 1\nSELECT 2");
    }
});

test("the syntax tree corrects guessed colours", async () => {
    await window.chooseLanguage("PostgreSQL");
    await window.page.keyboard.insertText("SELECT $$it's$$ FROM t");
    /** Returns the words with each colour. */
    const colours = (): Promise<string[]> =>
        window.page.locator(".view-line").evaluate((line) => {
            const words = new Map<string, string>();
            for (const { textContent, className } of line.querySelectorAll("span span")) {
                // Joins the pieces of one colour in the order in which colours first appear. The
                // blank behind SELECT already has the colour of `t`, which is why `t` comes before
                // the quoted text in the expected result.
                words.set(className, `${words.get(className) ?? ""}${textContent}`);
            }
            return [...words.values()].map((text) => text.replaceAll("\u00a0", ""));
        });
    await expect.poll(colours).toEqual(["SELECTFROM", "t", "$$it's$$"]);
});

test("each dialect's parser marks the errors of its scripts", async () => {
    // Each script begins with a correct statement in its dialect's own syntax. The single mistake
    // comes after it, so the count of 1 also shows that the beginning was accepted.
    const scripts: [language: string, text: string, mistake: string][] = [
        ["PL/SQL", "BEGIN\n  NULL;\nEND;\n/\nSELECT FROM dual;", "Unexpected 'FROM'; expected an expression, 'UNIQUE' or '*'."],
        ["PostgreSQL", "DO $$ BEGIN END $$;\nSELECT FROM WHERE;", "Unexpected 'WHERE'; expected a table."],
        ["MySQL", "SELECT `a`;\nSELECT FROM;", "Unexpected 'FROM'."],
    ];
    for (const [language, text, mistake] of scripts) {
        // A language without checks doesn't show the counts of an earlier text.
        await window.chooseLanguage("SQLite");
        await window.page.keyboard.press("Control+A");
        await window.page.keyboard.insertText(text);
        await window.chooseLanguage(language);
        await window.page.getByRole("button", { name: "1 error" }).click();
        await window.page.locator(".monaco-hover:visible").getByText(mistake, { exact: true }).waitFor();
    }
});

test("a long check ends when the script's language is changed", async () => {
    const { page } = window;
    await window.chooseLanguage("MySQL");
    await page.keyboard.type("SELECT 1");
    await page.getByText("No syntax errors").waitFor();
    const parsers = page.workers().filter((worker) => worker.url().includes("parseWorker"));
    // Not awaited here, since the test must go on while the workers are blocked. All parsers are
    // blocked, so it doesn't matter which one belongs to MySQL.
    const busy = Promise.all(
        parsers.map((worker) =>
            worker.evaluate(() => {
                // Waits without yielding. With a timer, the worker could still answer messages in
                // between.
                for (const end = Date.now() + 3000; Date.now() < end;);
            }),
        ),
    );
    // Set up before the next key is typed, so that the flag can't come from an earlier request.
    // The message is still passed on to the worker.
    await page.evaluate(() => {
        const post = Worker.prototype.postMessage as (...message: unknown[]) => void;
        Object.assign(Worker.prototype, {
            postMessage(this: Worker, ...message: unknown[]) {
                Object.assign(globalThis, { hasAsked: true });
                post.apply(this, message);
            },
        });
    });
    await page.keyboard.type("0");
    // The check is running, but doesn't count as long yet.
    await page.waitForFunction(() => "hasAsked" in globalThis);
    await window.chooseLanguage("SQLite");
    // Once the workers are free, late answers can arrive. Even then, the script must not be left
    // in the checking state.
    await busy;
    await page.getByText("Checking…").waitFor({ state: "detached" });
});
