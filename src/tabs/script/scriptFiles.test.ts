/*
 * Drives one script in the real window through opening, saving, a foreign change on disk, a reload
 * and closing, and compares the file's text on the way. Each step starts from the text and file
 * that the previous one left, so their order can't change.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const window = windowForEachTest();

test("a script stays linked to its file, the file keeps its encoding, and other people's changes are never overwritten without asking", async () => {
    const { page, scriptText } = window;
    const { keyboard } = page;
    const folder = join(window.userData, "scripts");
    const path = join(folder, "Orders.sql");
    const onDisk = (): string => readFileSync(path, "utf16le");
    mkdirSync(folder);
    writeFileSync(path, "\ufeffSELECT 1;\r\n", "utf16le");

    await keyboard.press("Control+O");
    await page.getByLabel("Find in this folder, or type a path").fill(folder);
    await keyboard.press("Enter");
    await page.getByRole("option", { name: /^Orders\.sql/ }).waitFor();
    await keyboard.type("ord");
    await keyboard.press("Enter");
    await expect.poll(scriptText).toBe("SELECT 1;\n");
    await expect.poll(() => page.locator(".tab-words > span").allTextContents()).toEqual(["Orders.sql"]);

    await keyboard.type("-- é");
    await page.getByLabel("Not saved").waitFor();
    // The second save doesn't mistake the first one for a change by another program.
    await keyboard.press("Control+S");
    await keyboard.type("\n");
    // The keys of the window also work in the editor's search.
    await keyboard.press("Control+F");
    await page.locator(".find-widget :focus").waitFor();
    await keyboard.press("Control+S");
    await expect.poll(onDisk).toBe("\ufeff-- é\r\nSELECT 1;\r\n");
    await page.getByLabel("Not saved").waitFor({ state: "detached" });
    await keyboard.press("Escape");

    writeFileSync(path, "\ufefftheirs", "utf16le");
    // Unsaved typing keeps the script from simply being updated from the file. The number of keys
    // depends on when the change is noticed, so they are recorded for the last check.
    let typed = "";
    while (!(await page.getByText("Changed on disk").isVisible())) {
        await keyboard.type("9");
        typed += "9";
    }
    // The link to the file and the unsaved text must survive the reload, or the next save wouldn't
    // ask.
    await page.reload();
    await page.locator("#splash-screen.hidden").waitFor({ state: "attached" });
    await keyboard.press("Control+S");
    await page.getByRole("button", { name: "Leave both as they are" }).click();
    expect(onDisk()).toBe("\ufefftheirs");

    await keyboard.press("Control+W");
    // Two questions follow: one about closing with changes, then one because the file still isn't
    // the one last saved.
    await page.getByRole("button", { name: "Save Orders.sql" }).click();
    await page.getByRole("button", { name: "Overwrite Orders.sql" }).click();
    await expect.poll(onDisk).toBe(`\ufeff-- é\r\n${typed}SELECT 1;\r\n`);
    await page.locator(".no-tabs").waitFor();
});
