/*
 * Checks that the undo history of a script outlives the page, its tab and the app. Each step makes
 * one edit, interrupts the editor in another way and then expects a single Ctrl+Z to bring the
 * whole script back.
 */
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest();

test("undo survives a reload, a closed tab and a restart", async () => {
    const { keyboard } = window.page;
    await keyboard.insertText("SELECT * FROM dbo.Invoice\nWHERE Total > 100;");
    await keyboard.press("Control+A");
    await keyboard.type("r");
    await window.page.reload();
    // Waits for the element to be attached, as a hidden one would never count as visible.
    await window.page.locator("#splash-screen.hidden").waitFor({ state: "attached" });
    await expect.poll(window.scriptText).toBe("r");
    await keyboard.press("Control+Z");
    await expect.poll(window.scriptText).toBe("SELECT * FROM dbo.Invoice\nWHERE Total > 100;");

    await keyboard.press("Control+A");
    await keyboard.press("Delete");
    await keyboard.press("Control+W");
    await window.page.locator(".no-tabs").waitFor();
    await keyboard.press("Control+Shift+T");
    await window.page.locator(".view-lines").waitFor();
    await keyboard.press("Control+Z");
    await expect.poll(window.scriptText).toBe("SELECT * FROM dbo.Invoice\nWHERE Total > 100;");
    // Redo empties the script again, so the restart below begins with the deletion as the last
    // edit to undo.
    await keyboard.press("Control+Y");
    await expect.poll(window.scriptText).toBe("");

    await window.page.close();
    await window.app.end();
    await window.start();
    await window.open();
    await window.page.keyboard.press("Control+Z");
    await expect.poll(window.scriptText).toBe("SELECT * FROM dbo.Invoice\nWHERE Total > 100;");
});
