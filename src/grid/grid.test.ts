/*
 * Drives the grid in a real browser with keys, pointer and clipboard, and reads the results from
 * the page, the clipboard or `window.trial.model`. One server and one browser serve all tests,
 * while each test gets a fresh context and page. A test starts with `open`, which loads the page
 * and puts the focus on the first cell. The grid loads, draws and copies asynchronously, so
 * results that may arrive late are polled. After each test, an error that the page threw or logged
 * makes it fail.
 */
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { launchBrowser } from "../../tools/browserTest.ts";
import { serveGridPage, type ServedPage } from "../../tools/gridPage.ts";

let served: ServedPage;
let browser: Browser;
let page: Page;
/**
 * The listeners of the current page fill this list. A test can therefore fail in `afterEach`
 * although all its own expectations were met.
 */
let complaints: string[];

beforeAll(async () => {
    // Neither needs the other, so they start together. The limit of 120 seconds replaces the much
    // shorter default for hooks.
    [served, browser] = await Promise.all([serveGridPage(), launchBrowser()]);
}, 120_000);
afterAll(async () => {
    await browser.close();
    await served.end();
});
beforeEach(async () => {
    complaints = [];
    // The fixed size matters to tests that use pointer coordinates, such as (500, 300), and to the
    // number of rows that PageUp skips.
    const context = await browser.newContext({ viewport: { width: 1000, height: 600 } });
    // Without this, `clipboard` couldn't read what the grid has copied.
    await context.grantPermissions(["clipboard-read", "clipboard-write"]);
    page = await context.newPage();
    page.on("pageerror", (error) => complaints.push(String(error)));
    page.on("console", (message) => message.type() === "error" && complaints.push(message.text()));
});
afterEach(async () => {
    // The context is closed before the expectation, which may throw and would otherwise leave the
    // page open for the following tests.
    await page.context().close();
    expect(complaints).toEqual([]);
});

/**
 * Both numbers count from 0, and `column` is the current position, not the original one. ARIA
 * counts from 1 and the titles are its first row, so cell(0, 0) has row index 2 and column index
 * 1. Hidden lines are left out.
 */
const cell = (row: number, column: number) =>
    page.locator(`.grid-line:not([hidden])[aria-rowindex="${row + 2}"] [aria-colindex="${column + 1}"]`);
/**
 * Waits until the browser has taken each key, but not for what the grid does because of it.
 */
const press = async (...keys: string[]): Promise<void> => {
    for (const key of keys) {
        await page.keyboard.press(key);
    }
};
/** The text that a screen reader reads. */
const activeText = (): Promise<string | null> =>
    page.evaluate(() => {
        // The focus stays on the grid itself, which names its active cell by id in this attribute.
        const id = document.activeElement?.getAttribute("aria-activedescendant") ?? "";
        return id === "" ? null : document.getElementById(id)!.textContent;
    });
const clipboard = (): Promise<string> => page.evaluate(() => navigator.clipboard.readText());

async function open(address: string): Promise<void> {
    await page.goto(served.address + address);
    // The first column contains the row number, so "1" means that the first row has arrived. The
    // click then gives the grid the focus and makes this cell the starting point for the keys that
    // follow.
    await expect.poll(() => cell(0, 0).textContent()).toBe("1");
    await cell(0, 0).click();
}

test("keys reach every cell of ten million rows and a thousand columns, and the position survives hiding the grid", async () => {
    await open("?rows=10000000&columns=1000");
    await press("Control+End");
    await expect.poll(activeText).toBe("São Paulo");
    expect(await cell(9_999_999, 999).isVisible()).toBe(true);
    // Without Ctrl, Home stays in the row and only goes to its first column, where the number can
    // be read.
    await press("Home", "PageUp", "ArrowUp");
    // The first column contains the row number. The window draws it a moment later.
    const place = await page.evaluate(() => String(window.trial.model.selection.active.row + 1));
    // PageUp moves by the rows in sight, and that number depends on the layout. With n rows the
    // place is 10,000,000 - n - 1, so the two limits allow an n from 10 to 98.
    expect(Number(place)).toBeGreaterThan(9_999_900);
    expect(Number(place)).toBeLessThan(9_999_990);
    await expect.poll(activeText).toBe(place);

    // The wheel scrolls as far in the middle of many rows as anywhere else.
    await page.evaluate(() => {
        const scroller = document.querySelector(".grid-scroller")!;
        // At 24 pixels a row, ten million rows would be 240 million pixels high, more than a
        // browser can lay out. The scroll position therefore can't simply be the row times its
        // height, and the middle is where a wrong conversion would show.
        scroller.scrollTop = scroller.scrollHeight / 2;
    });
    const firstRow = (): Promise<number> =>
        page.locator(".grid-scroller").evaluate((scroller) => {
            const { top } = scroller.getBoundingClientRect();
            // Asks what is really drawn 40 pixels below the upper edge, under the titles. The
            // result is an ARIA index, two more than the row, which doesn't matter for the
            // differences compared below.
            const line = document.elementFromPoint(30, top + 40)!.closest(".grid-line")!;
            return Number(line.getAttribute("aria-rowindex"));
        });
    await expect.poll(firstRow).toBeGreaterThan(4_000_000);
    const before = await firstRow();
    await page.mouse.move(500, 300);
    await page.mouse.wheel(0, 240);
    // 240 pixels of the wheel are exactly ten rows of 24 pixels.
    await expect.poll(firstRow).toBe(before + 10);

    // Only the view is removed. The scroll position and the active cell must both be there when a
    // new view is drawn.
    await page.evaluate(() => window.trial.show(false));
    await page.locator(".grid").waitFor({ state: "detached" });
    await page.evaluate(() => window.trial.show(true));
    await expect.poll(firstRow).toBe(before + 10);
    await page.locator(".grid").focus();
    // The view is still in the middle and the active cell near the end. One step up and one down
    // return to the same cell and bring it into sight, so that its text can be read.
    await press("ArrowUp", "ArrowDown");
    await expect.poll(activeText).toBe(place);
});

test("arriving rows don't move the view, and a selected column includes them", async () => {
    await open("?rows=120&columns=10");
    // Ends in the last row of the first column and selects this column as a whole.
    await press("Control+End", "Control+ArrowLeft", "Control+Space");
    await page.evaluate(() => window.trial.grow(5000, true));
    // 5000 rows and the row of titles.
    await expect.poll(() => page.locator(".grid").getAttribute("aria-rowcount")).toBe("5001");
    await expect.poll(activeText).toBe("120");
    await press("Control+C");
    // The column was selected when there were 120 rows. The selection must mean the whole column,
    // not the rows it had then.
    await expect.poll(async () => (await clipboard()).split("\n").length).toBe(5000);

    // New rows must not take the focus from a field, either.
    await press("Alt+ArrowDown");
    await page.getByRole("menuitem", { name: "Filter…" }).click();
    await page.locator(".grid-filter :focus").waitFor();
    await page.keyboard.type("> 4");
    // The filter is only half typed here. The 9 must still go into the same field after the grid
    // has drawn the new rows.
    await page.evaluate(() => window.trial.grow(2_000_000, false));
    await expect.poll(() => page.locator(".grid").getAttribute("aria-rowcount")).toBe("2000001");
    await page.keyboard.type("9");
    expect(await page.locator(".grid-filter :focus").inputValue()).toBe("> 49");
});

test("copied text includes rows that aren't loaded, and each value unchanged", async () => {
    await open("?rows=100000&columns=10");
    // Selects the second and third column from the first row to the last, then copies them with
    // their names. That makes 100,000 rows and one line of names.
    await press("ArrowRight", "Shift+ArrowRight", "Control+Shift+ArrowDown", "Control+Shift+C");
    const lines = async (): Promise<string[]> => (await clipboard()).split("\n");
    await expect.poll(async () => (await lines()).length).toBe(100_001);
    // A NULL is copied as nothing and an empty text as two quotation marks, so the fourth and
    // fifth row remain distinguishable.
    expect((await lines()).slice(0, 6)).toEqual([
        "name\ttotal",
        "Customer 0\t0.00",
        "Customer 7919\t104729.01",
        "Customer 15838\t209458.02",
        "\t314187.03",
        '""\t418916.04',
    ]);
    await press(
        "Control+Home",
        "ArrowRight",
        "ArrowRight",
        "ArrowRight",
        "ArrowRight",
        "ArrowDown",
        "ArrowDown",
        "ArrowDown",
        "ArrowDown",
        "ArrowDown",
    );
    await press("Control+C");
    // A single value is copied as it is, without quotation marks around its line break.
    await expect.poll(clipboard).toBe("Two\nlines");
    // A text that is still selected elsewhere isn't copied instead.
    await page.evaluate(() => {
        const text = document.body.appendChild(document.createElement("p"));
        text.className = "selectable";
        text.textContent = "An error message";
        (document.activeElement as HTMLElement).blur();
        getSelection()!.selectAllChildren(text);
    });
    await cell(1, 1).click();
    await press("Control+C");
    await expect.poll(clipboard).toBe("Customer 7919");
    // Two diagonal cells don't form a table.
    await cell(1, 1).click();
    await cell(2, 2).click({ modifiers: ["Control"] });
    await press("Control+C");
    await expect.poll(() => page.getByRole("alert").textContent()).toContain("don't form a table");
    // The message must go away with the next movement.
    await press("ArrowLeft");
    await page.getByRole("alert").waitFor({ state: "detached" });
});

test("sorting, filtering and finding work with the keyboard alone", async () => {
    await open("?rows=2000&columns=10");
    await press("ArrowRight", "ArrowRight", "Alt+ArrowDown");
    // Pressing Enter on the entry keeps the pointer out of this test.
    await page.getByRole("menuitem", { name: "Sort descending" }).press("Enter");
    await expect.poll(() => page.getByRole("columnheader", { name: "total" }).getAttribute("aria-sort")).toBe("descending");
    await expect.poll(() => cell(0, 2).textContent()).toMatch(/^99/);
    await press("Alt+ArrowDown");
    await page.getByRole("menuitem", { name: "Filter…" }).press("Enter");
    await page.locator('[aria-label="Filter total"]:focus').waitFor();
    await page.keyboard.type(">= 500000");
    // Enter applies the filter and leaves the focus in the field. What is typed after it is given
    // up with Escape, which also returns the focus to the grid for the next keys.
    await press("Enter");
    await page.keyboard.type(" given up");
    await press("Escape");
    // 998 rows and the row of titles.
    await expect.poll(() => page.locator(".grid").getAttribute("aria-rowcount")).toBe("999");
    // The rows are still in descending order, so the last one has the smallest total that is at
    // least 500000.
    await press("Control+ArrowDown");
    await expect.poll(activeText).toBe("502051.19");

    await press("Control+Home", "Control+F");
    // The search ignores case: the cell begins with a capital C.
    await page.keyboard.type("customer 55433");
    await press("Enter");
    await expect.poll(() => page.locator(".grid-cell.active").textContent()).toBe("Customer 55433");
    // The focus is still in the search field after a match, so this extends the search text to one
    // that no cell contains.
    await page.keyboard.type(" and more");
    await press("Enter");
    await expect.poll(() => page.locator(".grid-find [role=status]").textContent()).toBe("Not found");
});

test("columns are resized, moved and frozen with the pointer", async () => {
    await open("?rows=100&columns=60");
    const title = (name: string) => page.getByRole("columnheader", { name, exact: true });
    // Moves in several steps between pressing and releasing, as a hand would, and covers the last
    // 10 pixels separately to end exactly at `to`.
    const drag = async (from: [number, number], to: [number, number]): Promise<void> => {
        await page.mouse.move(...from);
        await page.mouse.down();
        await page.mouse.move(to[0] - 10, to[1], { steps: 3 });
        await page.mouse.move(...to);
        await page.mouse.up();
    };
    const before = (await title("name").boundingBox())!;
    // Takes the edge from 1 pixel inside the title to 79 pixels beyond it, which makes the column
    // 80 pixels wider.
    await drag([before.x + before.width - 1, 14], [before.x + before.width + 79, 14]);
    await expect.poll(async () => (await title("name").boundingBox())!.width).toBe(before.width + 80);
    const total = (await title("total").boundingBox())!;
    // 20 pixels from the edge, the pointer holds the title itself and not the edge for resizing.
    // It is dropped at the left end of "name", so "total" takes the second place.
    await drag([total.x + total.width - 20, 14], [before.x + 5, 14]);
    await expect.poll(() => cell(1, 1).textContent()).toBe("104729.01");

    await title("total").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Freeze columns up to here" }).click();
    await page.mouse.move(500, 300);
    await page.mouse.wheel(3000, 0);
    // A column scrolled out of sight is no longer in the page at all, which shows that the wheel
    // has taken effect.
    await expect.poll(() => cell(1, 3).count()).toBe(0);
    const kept = (await cell(1, 1).boundingBox())!;
    // A bounding box alone would also be found for a covered cell. This checks that the frozen one
    // is on top.
    expect(await page.evaluate(({ x, y }) => document.elementFromPoint(x + 5, y + 5)!.textContent, kept)).toBe("104729.01");
});

test("unsaved changes stay with their row when the order changes", async () => {
    await open("?rows=300&columns=10&key");
    // Turns the maps of each change into plain objects, which can be returned from the page and
    // compared.
    const waiting = () =>
        page.evaluate(() =>
            [...window.trial.model.changes.rows.values()].map(({ key, isNew, isDeleted, values, before }) => ({
                key,
                isNew,
                isDeleted,
                values: Object.fromEntries(values),
                before: Object.fromEntries(before),
            })),
        );
    await press("ArrowRight");
    await page.keyboard.type("Bo");
    // This also happens when the user goes to another window. The field stays the active element then.
    await page.evaluate(() => document.activeElement!.dispatchEvent(new FocusEvent("blur")));
    await page.keyboard.type("nn");
    // Enter keeps "Bonn" and goes down to the second row. There F2 opens the existing text, where
    // typing alone would replace it.
    await press("Enter", "F2", "End");
    await page.keyboard.type("!");
    // While cells are being filled in, Tab also passes over the others.
    await press("Tab", "Tab", "Shift+Tab", "Delete");
    // Opening and closing the editor leaves a NULL as it is.
    await press("Control+Home", "ArrowRight", "ArrowDown", "ArrowDown", "ArrowDown", "F2", "Enter");
    await page.keyboard.type("given up");
    await press("Escape", "Control+Delete");
    // Changes are recorded under the row's key, with the earlier values in `before`. The fourth
    // row has no entry because its editor was opened and closed without a change. The text given
    // up in the fifth row left nothing either, only the deletion.
    await expect.poll(waiting).toEqual([
        { key: ["1"], isNew: false, isDeleted: false, values: { 1: "Bonn" }, before: { 1: "Customer 0" } },
        {
            key: ["2"],
            isNew: false,
            isDeleted: false,
            values: { 1: "Customer 7919!", 2: null },
            before: { 1: "Customer 7919", 2: "104729.01" },
        },
        { key: ["5"], isNew: false, isDeleted: true, values: {}, before: {} },
    ]);
    // The first double click sorts ascending, the second descending.
    await page.getByRole("columnheader", { name: "id", exact: true }).dblclick();
    await page.getByRole("columnheader", { name: "id", exact: true }).dblclick();
    await expect.poll(() => page.getByRole("columnheader", { name: "id", exact: true }).getAttribute("aria-sort")).toBe("descending");
    await page.locator(".grid").focus();
    await press("Control+End");
    // Key 1 is now last. The cell shows the old and the new value next to each other, and its text
    // content joins them.
    await expect.poll(() => cell(299, 1).textContent()).toBe("Customer 0Bonn");
    // In descending order, key 5 of 300 is at row 295 counted from 0, which is ARIA index 297.
    expect(await page.locator('.grid-line[data-change="deleted"]').getAttribute("aria-rowindex")).toBe("297");

    // Pasting continues beyond the last row.
    await press("Control+ArrowLeft", "ArrowRight");
    await page.evaluate(() => navigator.clipboard.writeText('x\t1\n""\t\nz\t3'));
    await press("ContextMenu");
    await page.getByRole("menuitem", { name: "Paste" }).click();
    // The first pasted line goes into the last existing row, which already has an entry, so new
    // entries start at index 3. Quotation marks with nothing between them give an empty text, and
    // an empty field gives NULL.
    await expect
        .poll(async () => (await waiting()).slice(3))
        .toEqual([
            { key: [], isNew: true, isDeleted: false, values: { 1: "", 2: null }, before: {} },
            { key: [], isNew: true, isDeleted: false, values: { 1: "z", 2: "3" }, before: {} },
        ]);
    // One step takes back the whole paste, including the two rows it added.
    await press("Control+Z");
    await expect.poll(async () => (await waiting()).length).toBe(3);

    // The copied value can be pasted before the clipboard contains it.
    await press("Control+C", "ArrowUp", "Control+V");
    // In descending order, the row above key 1 is key 2, whose entry is the second one.
    await expect.poll(async () => (await waiting())[1]!.values[1]).toBe("Bonn");
    await press("Control+X", "ArrowDown", "Control+V");
    // Cutting sets the value in key 2 to NULL, and the paste puts it into key 1 below.
    await expect.poll(async () => (await waiting()).slice(0, 2).map(({ values }) => values[1])).toEqual(["Bonn", null]);

    // An accent and its letter arrive without a key of their own.
    const keyboard = await page.context().newCDPSession(page);
    // `page.keyboard` can't compose text, so the browser's own protocol takes the part of the
    // input method.
    await keyboard.send("Input.imeSetComposition", { text: "´", selectionStart: 1, selectionEnd: 1 });
    await keyboard.send("Input.insertText", { text: "Á" });
    await page.keyboard.type("vila");
    await press("Enter");
    await expect.poll(async () => (await waiting())[0]!.values[1]).toBe("Ávila");
});

test("keys pressed before the rows have arrived change the intended cells", async () => {
    await open("?rows=99998&columns=10&key&delay=300");
    // Goes to the name in the last row but one, key 99997, without waiting for any row to be
    // drawn.
    await press("Control+End", "ArrowUp", "Home", "ArrowRight");
    await page.keyboard.type("Bonn");
    await press("Enter", "F2", "End");
    await page.keyboard.type("!");
    await press("Enter");
    const values = () =>
        page.evaluate(() => [...window.trial.model.changes.rows.values()].map(({ key, values }) => [key[0], values.get(1)]));
    // The second value proves that the editor waited for the existing text: the exclamation mark
    // was typed right after F2 and still comes after "Customer 52489".
    await expect.poll(values).toEqual([
        ["99997", "Bonn"],
        ["99998", "Customer 52489!"],
    ]);
});

test("complete values are shown in the form that suits them", async () => {
    await open("?rows=100&columns=10");
    const viewer = page.locator(".value-viewer");
    await cell(2, 6).dblclick();
    await expect.poll(async () => (await viewer.locator(".view-line").allTextContents()).length).toBe(8);
    // The value is shown as it was written. Read as a JavaScript number and written again, 12.10
    // would become 12.1.
    await expect.poll(() => viewer.textContent()).toContain("12.10");
    // The focus has stayed in the grid, and the viewer follows the active cell to the next column.
    await press("ArrowRight");
    await viewer.getByText("Bytes", { exact: true }).click();
    await expect.poll(() => viewer.locator(".grid-cell").nth(1).textContent()).toBe("89 50 4e 47 00 00 00 02");
    // The viewer draws bytes in grid cells too, so the first grid of the page is chosen.
    await page.locator(".grid").first().focus();
    await press("Alt+Enter");
    await viewer.waitFor({ state: "detached" });
});
