/*
 * Tests the table tab from end to end, with a real window and a storage emulator. Each test fills
 * a table directly through a port, works in the window with keys and clicks, and then reads the
 * table through the port again, so that the result doesn't depend on what the window shows. All
 * tests share one emulator, which is why each uses a table name of its own. The order of steps
 * within a test matters, since many waits only make sure that the previous step has taken effect.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import type { EntityValue } from "../../../backend/azure-storage/tables/entityValues.ts";
import { createSdkTablePort } from "../../../backend/azure-storage/tables/sdkTablePort.ts";
import type { Entity } from "../../../backend/azure-storage/tables/tablePort.ts";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients, leadAccountTo } from "../../../tools/storageEmulator.ts";
import { openWithAccount } from "../../../tools/storageWindow.ts";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const emulator = (await databaseServer("storage", "windows"))!;
/**
 * Reaches the service without the window, so it can also play the part of another user.
 */
const tables = createSdkTablePort(emulatorClients(emulator), "shopfiles");
/**
 * The port's methods want a signal, but nothing here aborts it.
 */
const { signal } = new AbortController();
const window = windowForEachTest();

/**
 * Row and column count from 0. ARIA counts from 1 and the heading takes the first row, so `cell(0,
 * 2)` looks for row index 2 and column index 3. Hidden lines are skipped, as they could carry the
 * same index.
 */
const cell = (row: number, column: number): Locator =>
    window.page.locator(`.grid-line:not([hidden])[aria-rowindex="${row + 2}"] [aria-colindex="${column + 1}"]`);
const press = async (...keys: string[]): Promise<void> => {
    for (const key of keys) {
        await window.page.keyboard.press(key);
    }
};
const text = (value: string): EntityValue => ({ type: "String", text: value });
/**
 * Numbers are kept as text, so "2.0" has to come back as "2.0" and not as "2".
 */
const double = (value: string): EntityValue => ({ type: "Double", text: value });

/**
 * The object's keys become row keys, all within the same partition.
 */
async function fill(table: string, entities: Record<string, Entity["values"]>): Promise<void> {
    await tables.create(table);
    await tables.write(
        table,
        Object.entries(entities).map(([row, values]) => ({ does: "add", partition: "DE-24103", row, values })),
        signal,
    );
}

/**
 * Waits for the first cell, so the table needs at least one entity.
 */
async function openTable(name: string): Promise<void> {
    await openWithAccount(window, emulatorAccess(emulator));
    const { page } = window;
    await page.getByRole("treeitem", { name: "shopfiles" }).click();
    await press("ArrowRight");
    await page.getByRole("treeitem", { name }).dblclick();
    await cell(0, 0).waitFor();
}

test("entities keep their types when they are changed, and changes by others are never overwritten", async () => {
    // This is 2^53 + 1, which a JavaScript number can't hold: it would turn into 9007199254740992.
    // The time below has seven decimals, while a Date only keeps three. Either value would come
    // back changed if it were converted on the way.
    const track = { type: "Int64", text: "9007199254740993" } as const;
    const sentAt = { type: "DateTime", text: "2026-12-30T08:14:02.1234567Z" } as const;
    await fill("parcels", {
        "000381": { weight: double("2.0"), track, sentAt, note: text("") },
        "000382": { weight: double("0.5"), track, sentAt, note: text("") },
        "000383": { weight: double("1.25"), track, sentAt, note: text("Left at the side door") },
        "000384": { weight: { type: "Int32", text: "3" }, track, sentAt, note: text("") },
        "000385": { weight: double("12.0"), track: text("9007199254741010"), sentAt, note: text("") },
        "000386": { weight: double("0.0"), track, note: text("Test") },
    });
    await openTable("parcels");
    const { page } = window;
    // Columns 0 and 1 are the keys, so column 2 is the weight. Row 3 is 000384, whose weight is an
    // Int32 among Doubles and therefore shows its type.
    await cell(3, 2).getByText("Int32").waitFor();
    // Enter moves down a row, so "5" goes to 000382 and "one" to 000383, where it isn't a valid
    // Double.
    await cell(1, 2).click();
    await page.keyboard.type("5");
    await press("Enter");
    await page.keyboard.type("one");
    await press("Enter");
    await page.getByText('weight: "one" isn\'t a valid Double.').waitFor();
    await cell(2, 2).click();
    // A type after the value changes the type of this one value, which also replaces the invalid
    // input.
    await page.keyboard.type("7 Int32");
    await press("Enter");
    // Row 5 is 000386, which is marked as deleted but stays in the service until the changes are
    // saved.
    await cell(5, 0).click();
    await press("Control+Delete");
    await page.locator(".statements").getByText("DE-24103 / 000383: weight 7 (Int32)").waitFor();
    // The stored changes include the latest one.
    const texts = join(window.userData, "workspace/texts");
    // The deletion was the last change. Once it is found in the stored texts, the reload can't
    // come too early and lose it.
    const kept = (): boolean => readdirSync(texts).some((name) => readFileSync(join(texts, name), "utf8").includes('"isDeleted":true'));
    await expect.poll(kept).toBe(true);
    await page.reload();
    await page.locator(".statements").getByText("DE-24103 / 000382: weight 5.0 (Double)").waitFor();
    await cell(0, 0).waitFor();

    // Plays another user who changes the note of 000382 while its new weight is still unsaved
    // here.
    const before = (await tables.look("parcels", { partition: "DE-24103", row: "000382" }, signal))!;
    await tables.write("parcels", [{ ...before, does: "change", values: { note: text("theirs") } }], signal);
    // Refreshing doesn't apply the change to the newer version of the entity.
    await press("F5");
    // Column 5 is the note, after weight, track and sentAt.
    await cell(1, 5).getByText("theirs").waitFor();
    await press("Control+S");
    await page.getByText("Somebody else has changed this entity: ").waitFor();
    // The others are 000383 and 000386. The conflict of 000382 keeps them from being saved as
    // well.
    await page.getByText("2 other entities weren't saved").waitFor();
    await page.getByRole("button", { name: "Keep mine" }).click();
    await press("Control+S");
    // Two changed entities and the deleted one.
    await page.getByText("3 entities saved.").waitFor();
    const { entities } = await tables.page("parcels", "", undefined, 10, signal);
    // Five of six are left, and 000384 and 000385 still have their own types although nobody
    // touched them.
    expect(entities.map(({ row, values }) => [row, values["weight"]])).toEqual([
        ["000381", double("2.0")],
        ["000382", double("5.0")],
        ["000383", { type: "Int32", text: "7" }],
        ["000384", { type: "Int32", text: "3" }],
        ["000385", double("12.0")],
    ]);
    // Only the weight was written, so the other user's note survives, and the long number and the
    // time still have all their digits.
    expect(entities[1]!.values).toEqual({ weight: double("5.0"), track, sentAt, note: text("theirs") });

    // What is typed during a save applies to the saved entity, and the next save includes it.
    await cell(0, 2).click();
    // There is no Enter after the "8", so saving has to include a cell that is still being edited.
    // The "9" follows without any wait, to arrive while that save is running.
    await page.keyboard.type("8");
    await press("Control+S");
    await page.keyboard.type("9");
    await press("Enter", "Control+S");
    await expect
        .poll(async () => (await tables.look("parcels", { partition: "DE-24103", row: "000381" }, signal))!.values["weight"])
        .toEqual(double("9.0"));
}, 60_000);

test("changes stay with their account when the saved one leads to another", async () => {
    const backup = createSdkTablePort(emulatorClients(emulator), "shopbackup");
    const noted = { type: "String", text: "before" } as const;
    await fill("moving", { "1": { note: noted } });
    await backup.create("moving");
    // The keys differ from those in the first account, so the two entities can't be mistaken for
    // each other.
    await backup.write("moving", [{ does: "add", partition: "other", row: "1", values: { note: noted } }], signal);
    // Points the saved account to the other storage account, then returns to the table's tab.
    const leadTo = async (name: "shopfiles" | "shopbackup"): Promise<void> => {
        await leadAccountTo(window.page, emulator, name);
        await window.page.getByRole("tab", { name: "moving" }).click();
    };
    // Column 2 is the note, the only value in this table. Waiting for the listed change makes sure
    // that it is in the model before the account changes.
    const change = async (typed: string): Promise<void> => {
        await cell(0, 2).click();
        await window.page.keyboard.type(typed);
        await press("Enter");
        await window.page.locator(".statements").getByText(`note "${typed}"`).waitFor();
    };
    await openTable("moving");
    const { page } = window;
    await change("here");

    await leadTo("shopbackup");
    // Saving now would write to the wrong account, so it has to be refused with a message.
    await press("Control+S");
    await page.getByText("now leads elsewhere").first().waitFor();

    // Back at the first account, the unsaved change has to be there again without being typed
    // anew.
    await leadTo("shopfiles");
    await page.locator(".statements").getByText('note "here"').waitFor();
    await press("Control+S");
    // Joins the notes of all entities, so an additional entity would show up in the result too.
    const noteIn = async (port: typeof tables): Promise<string> =>
        (await port.page("moving", "", undefined, 10, signal)).entities.map(({ values }) => values["note"]!.text).join();
    // Polls because the save is still under way after the key press. Once it has arrived, the
    // other account can be read just once.
    await expect.poll(() => noteIn(tables)).toBe("here");
    expect(await noteIn(backup)).toBe("before");
}, 60_000);

test("entities can be exported to a file and imported from one, and existing ones can be kept", async () => {
    // Weight is a Double in two entities and a String in one, and the note is empty in the first
    // and missing in the others. The export has to keep all these apart.
    await fill("letters", {
        "1": { weight: double("2.0"), note: text("") },
        "2": { weight: text("heavy") },
        "3": { weight: double("0.5") },
    });
    await openTable("letters");
    const { page } = window;
    // Only entity 3 with 0.5 is below 1.
    await page.getByLabel("Filter weight").fill("< 1");
    await press("Enter");
    await page.getByText("1 entity", { exact: true }).waitFor();
    await press("Control+Shift+F");
    await page.keyboard.type("note eq (");
    await press("Enter");
    await page.getByText("The service doesn't accept this. It says: The query condition").waitFor();
    // The column's filter still applies. Entity 1 weighs 2.0 and the weight of entity 2 is a text,
    // so nothing is left until both filters are removed.
    await page.getByRole("textbox", { name: "Filter in the service's own syntax" }).fill("RowKey eq '1' or RowKey eq '2'");
    await press("Enter");
    await page.getByText("0 entities", { exact: true }).waitFor();
    await page.getByRole("button", { name: "Show all entities" }).click();
    await page.getByText("3 entities").waitFor();
    await page.getByRole("button", { name: "Export…" }).click();
    const file = join(window.userData, "letters.csv");
    await page.getByLabel("Name of the file").fill(file);
    await press("Enter");
    await page.getByText("3 entities in").waitFor();
    // The heading names a type for each column, and a value of another type carries its own after
    // a no-break space. An empty text is written as two quotes, a missing value as nothing.
    expect(readFileSync(file, "utf8")).toBe(
        'PartitionKey,RowKey,weight (Double),note (String)\r\nDE-24103,1,2.0,""\r\nDE-24103,2,heavy\u00a0String,\r\nDE-24103,3,0.5,\r\n',
    );
    // Of these three lines, the last has a weight that isn't a Double, so only two can be
    // imported. Entity 3 exists already, and entity 4 is new.
    writeFileSync(file, "PartitionKey,RowKey,weight (Double),from\nDE-24103,3,1,x\nDE-24103,4,5,y\nDE-24103,5,much,z\n");
    await page.getByRole("button", { name: "Import…" }).click();
    await page.getByLabel("Find in this folder, or type a path").fill(file);
    await press("Enter");
    await page.getByText("Import 2 entities into letters?").waitFor();
    await page.getByRole("button", { name: "Import and keep existing ones" }).click();
    await page.getByText("1 entity imported into letters. 1 entity was already there and stays.").waitFor();
    // The three from the start and entity 4. The tab shows it without being refreshed by hand.
    await page.getByText("4 entities").waitFor();
}, 60_000);

test("a table is created, gets its first entity and column, and is deleted", async () => {
    await openWithAccount(window, emulatorAccess(emulator));
    const { page } = window;
    const menuOf = (name: string): Promise<void> => page.getByRole("treeitem", { name }).click({ button: "right" });
    await menuOf("shopfiles");
    await page.getByRole("menuitem", { name: "New table…" }).click();
    await page.getByLabel("Name").fill("stamps");
    await press("Enter");
    await page.getByText("0 entities").waitFor();
    await page.getByRole("button", { name: "Columns" }).click();
    await page.getByRole("menuitem", { name: "Add a column…" }).click();
    await page.getByLabel("Name").fill("price");
    // Typed in lower case on purpose, as the type is found regardless of case.
    await page.getByLabel("Type").fill("double");
    await press("Enter");
    await page.getByRole("button", { name: "Add an entity" }).click();
    // The index is the column: "DE" is the partition key, "1" the row key and "0.95" the price.
    for (const [column, typed] of ["DE", "1", "0.95"].entries()) {
        await cell(0, column).click();
        await page.keyboard.type(typed);
        await press("Enter");
    }
    // Changes the type of this value only. The column remains a Double, but the price has to be
    // saved as a text.
    await cell(0, 2).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Type of this value" }).click();
    await page.getByRole("menuitemradio", { name: "String" }).click();
    await page.locator(".statements").getByText('DE / 1: price "0.95" (String)').waitFor();
    await press("Control+S");
    await page.getByText("1 entity saved.").waitFor();
    expect((await tables.look("stamps", { partition: "DE", row: "1" }, signal))!.values).toEqual({ price: text("0.95") });

    await page.getByRole("treeitem", { name: "shopfiles" }).click();
    await press("ArrowRight");
    await menuOf("stamps");
    await page.getByRole("menuitem", { name: "Delete…" }).click();
    await page.getByRole("button", { name: "Delete stamps" }).click();
    await page.getByText("stamps is deleted.").waitFor();
    // The entry leaves the tree only after the account has been read again, so this has to poll.
    await expect.poll(() => page.getByRole("treeitem", { name: "stamps" }).count()).toBe(0);
}, 60_000);

test("a stopped import can be resumed after a restart", async () => {
    await tables.create("stopped");
    await openWithAccount(window, emulatorAccess(emulator));
    const file = join(window.userData, "many.csv");
    // Gives "p,0,0" up to "p,9999,9999", enough lines that the import is still running when the
    // program is ended.
    const lines = Array.from({ length: 10_000 }, (_, at) => `p,${at},${at}`);
    writeFileSync(file, ["PartitionKey,RowKey,number (Int64)", ...lines].join("\n"));
    await window.page.getByRole("treeitem", { name: "shopfiles" }).click();
    await press("ArrowRight");
    await window.page.getByRole("treeitem", { name: "stopped" }).dblclick();
    await window.page.getByRole("button", { name: "Import…" }).click();
    await window.page.getByLabel("Find in this folder, or type a path").fill(file);
    await press("Enter");
    await window.page.getByRole("button", { name: "Import and replace existing ones" }).click();
    // Waits until a part has been imported, so that there is something to resume from.
    await window.page.getByText("Importing many.csv: 2,000").waitFor();
    await window.page.close();
    await window.app.end();
    await window.start();
    // Without a keyring, the account key is lost when the program ends.
    await openWithAccount(window, emulatorAccess(emulator));
    // The table isn't opened again here: its tab and the stopped import both have to come back by
    // themselves.
    await window.page.getByText("The import of many.csv has stopped at").waitFor();
    await window.page.getByRole("button", { name: "Continue" }).click();
    await window.page.getByText("10,000 entities imported into stopped.").waitFor();
    // The last line of the file, which is only there if the resumed import ran to the end.
    expect((await tables.look("stopped", { partition: "p", row: "9999" }, signal))!.values).toEqual({
        number: { type: "Int64", text: "9999" },
    });
}, 90_000);
