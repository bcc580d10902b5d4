/*
 * Takes one queue through its whole life in a real window against the storage emulator: reading,
 * taking, clearing, adding, and a change of account. The steps build on each other, as each
 * expects the number of messages that the previous one left. The queue is filled and checked
 * through the storage SDK, apart from the window.
 */
import { expect, test } from "vitest";
import { STORAGE_ACCOUNT_CHANNELS, type StorageAccountRequests } from "../../../backend/azure-storage/accounts/requests.ts";
import { connectToApp } from "../../../tools/backendTest.ts";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients, leadAccountTo } from "../../../tools/storageEmulator.ts";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const emulator = (await databaseServer("storage", "windows"))!;
const window = windowForEachTest();

test("messages are read, added, taken and cleared, as text and as Base64", async () => {
    const { page, app } = window;
    const { account, secrets } = emulatorAccess(emulator);
    const service = await emulatorClients(emulator).queue(account.id);
    const queue = service.getQueueClient("window-orders");
    await queue.create();
    // Forty messages are more than the service shows at once, so the page has to say that its list
    // is incomplete.
    for (let order = 1; order <= 40; order++) {
        await queue.sendMessage(btoa(`{"order":${order},"note":"ü\\u00e4"}`.replace("ü", "")));
    }
    // Saves the account through the app's own backend; the page is then reloaded and has it in the
    // tree.
    const backend = await connectToApp(await app.newAddress());
    await backend.client<StorageAccountRequests>(STORAGE_ACCOUNT_CHANNELS).save(account, secrets);
    await page.reload();
    await page.getByRole("treeitem").filter({ hasText: "shopfiles" }).locator(".twist").click();
    await page.getByRole("treeitem").filter({ hasText: "window-orders" }).dblclick();

    // All messages look like Base64, so they are decoded.
    await page.getByText("These are the first 32 of about 40.").waitFor();
    expect(await page.getByRole("radio", { name: "Base64" }).isChecked()).toBe(true);
    // The message was sent without a space after the colon, so this text exists only once it has
    // been decoded and laid out. Nothing was clicked, so it is the first message that is chosen.
    await page.getByLabel("The chosen message").getByText('"order": 1,').waitFor();

    await page.getByRole("button", { name: "Take the first…" }).click();
    await page.getByRole("button", { name: "Copy it and take it out" }).click();
    // One message fewer in total, while the list is filled up to 32 again.
    await page.getByText("These are the first 32 of about 39.").waitFor();

    await page.getByRole("button", { name: "Clear…" }).click();
    // Escape must leave the queue alone. The button in the second attempt still speaks of 39
    // messages.
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Clear…" }).click();
    await page.getByRole("button", { name: "Delete about 39 messages" }).click();
    await page.getByText("The queue is empty.").waitFor();

    // With Text selected, the new message is stored as typed instead of in Base64, which the peek
    // below relies on.
    await page.getByText("Text", { exact: true }).click();
    await page.getByRole("button", { name: "Add…" }).click();
    const typed = page.getByRole("textbox", { name: "Message" });
    // Queue messages travel in XML, so the line break and the & show whether the text is escaped
    // properly on its way.
    await typed.fill("two\nlines & more");
    // Not a number, so nothing is sent. The form stays open and keeps the typed message, and an
    // empty field is accepted afterwards.
    await page.getByLabel("Visible after").fill("soon");
    await page.getByRole("button", { name: "Add the message" }).click();
    await page.getByText("Give the times as numbers").waitFor();
    expect(await typed.inputValue()).toBe("two\nlines & more");
    await page.getByLabel("Visible after").fill("");
    await page.getByRole("button", { name: "Add the message" }).click();
    await page.getByText("About 1 message.").waitFor();
    // Peeking neither removes the message nor hides it from others.
    expect((await queue.peekMessages()).peekedMessageItems[0]!.messageText).toBe("two\nlines & more");

    // The other account has no such queue, so the messages of this one mustn't be shown there.
    await leadAccountTo(page, emulator, "shopbackup");
    await page.getByRole("tab", { name: "window-orders" }).click();
    // This button is only drawn if reading failed and there are no messages to show, so its
    // presence proves that those of the first account are gone from the tab.
    await page.getByRole("button", { name: "Try again" }).waitFor();
    await queue.delete();
}, 60_000);
