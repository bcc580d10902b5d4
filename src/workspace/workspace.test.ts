/*
 * Drives the program through its window with key presses and clicks, and checks that focus, tabs,
 * typed text and theme end up where the user expects. The tests share one handle, whose page is
 * replaced whenever a window is opened. Typing and saving finish some time after the key press, so
 * the results are mostly polled for instead of read once. The tests for lost text end the page or
 * the back end, sometimes change the files in between, and then call start before open.
 */
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { onWindows } from "../../tools/systems.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest();
const { scriptText } = window;
/**
 * Looks up window.page on each call, so it still works after open has put another page there.
 */
const tabs = (): Promise<string[]> => window.page.locator(".tab-words > span").allTextContents();
const textFiles = (): string[] => readdirSync(join(window.userData, "workspace/texts")).filter((name) => name.endsWith(".txt"));
const activeTab = (): Promise<string | null> => window.page.locator('.tab[data-active="true"] .tab-words > span').textContent();

async function crash(): Promise<void> {
    // Listening starts before the command is sent, so the event can't be missed. The command
    // itself isn't awaited, since a crashed page may never answer it. The page is closed at the
    // end, so callers have to open a window before they go on.
    const crashed = window.page.waitForEvent("crash");
    const devTools = await window.context.newCDPSession(window.page);
    void devTools.send("Page.crash").catch(() => {});
    await crashed;
    await window.page.close();
}

test("the very first key works on a first start", async () => {
    expect(await tabs()).toEqual(["Script 1"]);
    await window.page.keyboard.type("x");
    await expect.poll(scriptText).toBe("x");
});

test("tabs can be opened, switched, closed and reopened with the keyboard alone", async () => {
    await window.page.keyboard.type("one");
    await window.page.keyboard.press("Control+T");
    await window.page.keyboard.type("two");
    await window.page.keyboard.press("Control+T");
    await expect.poll(tabs).toEqual(["Script 1", "Script 2", "Script 3"]);

    // From Script 3, one step forward wraps round to Script 1. Two steps back then lead over
    // Script 3 to Script 2, which gets the exclamation mark.
    await window.page.keyboard.press("Control+Tab");
    await expect.poll(scriptText).toBe("one");
    await window.page.keyboard.press("Control+Shift+Tab");
    await window.page.keyboard.press("Control+Shift+Tab");
    await window.page.keyboard.type("!");
    await expect.poll(scriptText).toBe("two!");

    await window.page.keyboard.press("Control+W");
    await expect.poll(activeTab).toBe("Script 3");
    // The reopened tab has to return to its old place between the other two, not to the end.
    await window.page.keyboard.press("Control+Shift+T");
    await expect.poll(scriptText).toBe("two!");
    await expect.poll(tabs).toEqual(["Script 1", "Script 2", "Script 3"]);
});

test("a middle click closes a tab, and pastes nothing into the script in front", async () => {
    await window.page.keyboard.press("Control+T");
    await window.page.keyboard.type("two");
    await expect.poll(scriptText).toBe("two");
    // On Linux, selected text can be pasted with a middle click. This selects "two" and then puts
    // the cursor behind it, so an unwanted paste would show up as "twotwo".
    await window.page.keyboard.press("Control+A");
    await window.page.keyboard.press("End");
    await window.page.getByRole("tab", { name: "Script 1" }).click({ button: "middle" });
    await expect.poll(tabs).toEqual(["Script 2"]);
    expect(await scriptText()).toBe("two");
});

test("a click on the tab in front moves the keyboard back to its content", async () => {
    // Takes the focus away from the script first. Script 1 is already in front, so the later click
    // switches nothing and can only move the focus.
    await window.page.getByPlaceholder("Find an object").click();
    await window.page.getByRole("tab", { name: "Script 1" }).click();
    await window.page.keyboard.type("one");
    await expect.poll(scriptText).toBe("one");
});

test("switching tabs takes no longer after sixty switches than at first", async () => {
    const { page, context } = window;
    await page.keyboard.type("one");
    for (const kind of ["Dashboard", "PostgreSQL script"]) {
        await page.getByRole("button", { name: "New tab" }).click();
        await page.getByRole("menuitem", { name: kind }).click();
        await page.getByRole("menu").waitFor({ state: "detached" });
    }
    const devTools = await context.newCDPSession(page);
    // Measures the processor time of the window alone, whatever else the machine does.
    await devTools.send("Performance.enable", { timeDomain: "threadTicks" });
    // The metric is a running total, so the work of some switches is the difference between two
    // readings.
    const worked = async (): Promise<number> =>
        (await devTools.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration")!.value;
    const workOf = async (changes: number): Promise<number> => {
        const before = await worked();
        for (let change = 0; change < changes; change++) {
            // Remembers the tab in front and waits until it is no longer selected. Without this,
            // key presses could pile up and the reading would come before their work was done.
            const front = await page.getByRole("tab", { selected: true }).getAttribute("id");
            await page.keyboard.press("Control+Tab");
            await page.locator(`[id="${front}"][aria-selected="false"]`).waitFor({ state: "attached" });
        }
        return (await worked()) - before;
    };
    // The first 6 switches only warm up and aren't compared. With 12 measured, 30 in between and
    // 12 measured again, that makes 60. The factor of two leaves room for noise.
    await workOf(6);
    const first = await workOf(12);
    await workOf(30);
    expect(await workOf(12)).toBeLessThan(2 * first);
});

test("after a reload in the middle of typing, the cursor is where it was", async () => {
    await window.page.keyboard.type("SELECT a;");
    // Puts the cursor between "a" and the semicolon. If the reload moved it to the start or the
    // end, the "b" would land outside "ab;".
    await window.page.keyboard.press("ArrowLeft");
    await window.page.reload();
    await window.page.locator("#splash-screen.hidden").waitFor({ state: "attached" });
    await window.page.keyboard.type("b");
    await expect.poll(scriptText).toBe("SELECT ab;");
});

test("what is typed while a script is still opening isn't lost", async ({ skip }) => {
    skip(onWindows, "Windows stops no process in its tracks");
    const { page, app } = window;
    await page.keyboard.type("old");
    await page.keyboard.press("Control+T");
    await page.reload();
    await page.locator("#splash-screen.hidden").waitFor({ state: "attached" });
    // Freezes the back end while the page runs on, so the text of Script 1 can't arrive after the
    // reload. The keys are therefore pressed before "old" is there, and they must end up behind it
    // once the process continues.
    process.kill(app.pid, "SIGSTOP");
    await page.keyboard.press("Control+Tab");
    await page.keyboard.type("new(f)");
    process.kill(app.pid, "SIGCONT");
    await expect.poll(scriptText).toBe("oldnew(f)");
});

test("the focus follows what the user opens", async () => {
    const { keyboard } = window.page;
    await keyboard.press("Control+T");
    await window.page.getByLabel("Close Script 1").click();
    await keyboard.type("a");
    await window.chooseLanguage("MySQL");
    await keyboard.type("b");
    const regions: (string | null | undefined)[] = [];
    // Four presses go round all regions once and end in the content, which is why the "c" typed
    // next follows "ab" in the script.
    for (let pressed = 0; pressed < 4; pressed++) {
        await keyboard.press("F6");
        regions.push(await window.page.evaluate(() => document.activeElement?.closest("[data-region]")?.getAttribute("data-region")));
    }
    expect(regions).toEqual(["side", "tabs", "bar", "content"]);
    await keyboard.type("c");
    await expect.poll(scriptText).toBe("abc");

    await window.page.getByRole("button", { name: "New tab" }).click();
    await window.page.getByRole("menuitem", { name: "PostgreSQL script" }).click();
    // The language button shows that the new script is in front. Typing earlier could still reach
    // the old one.
    await window.page.getByRole("button", { name: "Language: PostgreSQL" }).waitFor();
    await keyboard.type("d");
    await window.page.getByRole("button", { name: "Theme" }).click();
    await window.page.getByLabel("Moss").check();
    await keyboard.press("Escape");
    await expect.poll(() => window.page.evaluate(() => document.activeElement?.closest("main") !== null)).toBe(true);
    await keyboard.type("e");
    await expect.poll(scriptText).toBe("de");
});

test("with no tab left, the window offers the next step", async () => {
    await window.page.keyboard.press("Control+W");
    // Works only if closing the last tab leaves the focus on something that Enter activates, and
    // if the script that opens takes the keys at once.
    await window.page.keyboard.press("Enter");
    await window.page.keyboard.type("SELECT 1");
    await expect.poll(scriptText).toBe("SELECT 1");
});

test("typed text survives a crash of the window and of the back end", async () => {
    await window.page.keyboard.type("SELECT 'Grüße 🐘'");
    await window.page.keyboard.press("Control+T");
    await window.page.keyboard.type("second");
    await crash();
    await window.open();
    expect(await activeTab()).toBe("Script 2");
    await expect.poll(scriptText).toBe("second");

    await window.page.keyboard.press("Control+Tab");
    await expect.poll(scriptText).toBe("SELECT 'Grüße 🐘'");
    await window.page.keyboard.press("Control+End");
    await window.page.keyboard.type(";");
    await expect.poll(scriptText).toBe("SELECT 'Grüße 🐘';");
    // A process can't catch this signal, so the back end gets no chance to save anything on its
    // way out.
    await window.app.end("SIGKILL");
    await window.page.getByText("Pelquin has stopped.").waitFor();
    await window.page.close();
    await window.start();
    await window.open();
    await expect.poll(scriptText).toBe("SELECT 'Grüße 🐘';");
});

test("a window that closes or crashes right after the last key press keeps it, even in a large script", async () => {
    await window.chooseLanguage("SQLite");
    await window.page.keyboard.type("x");
    const texts = join(window.userData, "workspace/texts");
    // Waits for the first save, because the file's name is needed below to replace its content.
    await expect.poll(textFiles).toHaveLength(1);
    // After this, nothing is waiting to be saved.
    await window.page.reload();
    await expect.poll(scriptText).toBe("x");
    await window.page.close();
    // The program may still be writing what was typed.
    await window.app.end();
    // Writes 300,000 lines of ten characters, about 3 MB. The back end has to be stopped by now,
    // or it could overwrite the file or go on with the old text.
    writeFileSync(join(texts, textFiles()[0]!), "SELECT 1;\n".repeat(300_000));
    await window.start();
    await window.open();
    await window.page.keyboard.type("last");
    // Nothing may wait between the typing and this line, as a pause would give an ordinary save
    // the time to finish.
    await window.page.close();
    await window.open();
    await expect.poll(scriptText).toMatch(/^lastSELECT 1;/);

    await window.page.keyboard.type("shown");
    // Makes sure that the editor has taken the keys before the crash, after which the page runs no
    // more code.
    await window.page.locator(".view-line", { hasText: /^shownlast/ }).waitFor();
    await crash();
    await window.open();
    await expect.poll(scriptText).toMatch(/^shownlastSELECT 1;/);
});

test("a workspace that can't be read loses no text", async () => {
    await window.page.keyboard.type("kept");
    await expect.poll(textFiles).toHaveLength(1);
    await window.page.close();
    await window.app.end();
    // The JSON breaks off in the middle and can't be parsed, while the text file beside it stays
    // intact. The list of tabs is lost with it, so the tab comes back under a new name.
    writeFileSync(join(window.userData, "workspace/workspace.json"), '{"tabs":[{');
    await window.start();
    await window.open();
    expect(await tabs()).toEqual(["Recovered 1"]);
    await expect.poll(scriptText).toBe("kept");
});

test("a second window takes over, and the first one shows that", async () => {
    // Keeps the first page, since open replaces window.page with the second one.
    const first = window.page;
    await first.keyboard.type("shared");
    await window.open();
    await expect.poll(scriptText).toBe("shared");
    await first.getByRole("button", { name: "Use it here" }).click();
    await window.page.getByText("Pelquin is open in another window.").waitFor();
});

test("the theme follows the system until one is chosen, and the choice stays", async () => {
    const isDark = (): Promise<boolean> => window.page.evaluate(() => document.documentElement.classList.contains("dark"));
    await window.page.emulateMedia({ colorScheme: "dark" });
    await expect.poll(isDark).toBe(true);

    await window.page.getByRole("button", { name: "Theme" }).click();
    await window.page.getByLabel("Light").check();
    await expect.poll(isDark).toBe(false);
    // The system is already dark here, so only going to light and back makes it change again. The
    // chosen light theme must ignore both changes.
    await window.page.emulateMedia({ colorScheme: "light" });
    await window.page.emulateMedia({ colorScheme: "dark" });
    expect(await isDark()).toBe(false);

    await window.page.getByLabel("Moss").check();
    await window.page.reload();
    expect(await isDark()).toBe(false);
    await window.page.getByRole("button", { name: "Theme" }).click();
    expect(await window.page.getByLabel("Moss").isChecked()).toBe(true);
});
