/*
 * Tests the account store against a real folder and a secret store without a keyring. In that
 * setup secrets live only as long as the store that `start` returns, while the accounts stay in
 * the JSON file. Calling `start` twice in the same folder thus acts as a restart that loses the
 * keys but still knows that there were some.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSecretStore } from "../../connections/secretStore.ts";
import { createStorageAccountStore } from "./accountStore.ts";
import { ACCOUNT_MOVED, type StorageAccount } from "./storageAccount.ts";

const account: StorageAccount = { id: "shop", name: "Shop", environment: "public", account: "shopfiles", access: "key" };
let folder: string;
// A new folder for each test keeps the accounts of one test out of the next.
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "pelquin-accounts-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Starts the store on a computer without a keyring. */
const start = () =>
    createStorageAccountStore(
        folder,
        createSecretStore(async () => []),
        async () => undefined,
    );

test("a key is kept through all changes of its account except the kind of access", async () => {
    const store = start();
    await store.save(account, { key: "secret" });
    // No secrets are given and the kind of access is the same, so the stored key is left as it is.
    await store.save({ ...account, name: "Shop files" }, {});
    expect((await store.access("shop")).secrets).toEqual({ key: "secret" });
    // Testing the current state of the form uses the saved key, too.
    expect((await store.accessOf({ ...account, environment: "china" }, {})).secrets).toEqual({ key: "secret" });
    expect(readFileSync(join(folder, "storageAccounts.json"), "utf8")).not.toContain("secret");

    // Another kind of access makes the saved key useless, so it is deleted. Going back to "key"
    // below doesn't revive it, and `access` then returns no secrets instead of asking.
    await store.save({ ...account, access: "address" }, {});
    expect((await store.access("shop")).secrets).toEqual({});
    await store.save(account, {});
    expect((await store.access("shop")).secrets).toEqual({});
});

test("an account that leads elsewhere has another id, so nothing that was begun for the earlier place happens there", async () => {
    const store = start();
    const ids = async (): Promise<string[]> => (await store.state()).accounts.map(({ id }) => id);
    await store.save(account, { key: "secret" });
    expect(await store.save({ ...account, name: "Shop files" }, {})).toMatchObject({ id: "shop" });
    // The id becomes "shop@" and 16 hex digits of a hash of the new places. The key is stored
    // under the id without that ending, so it moves along.
    const moved = await store.save({ ...account, account: "backup" }, {});
    expect(moved.id).not.toBe("shop");
    expect(await ids()).toEqual([moved.id]);
    await expect(store.access("shop")).rejects.toMatchObject({ code: ACCOUNT_MOVED, message: expect.stringContaining("leads elsewhere") });
    expect(await store.access(moved.id)).toMatchObject({ account: moved, secrets: { key: "secret" } });

    // A form that was opened before still edits the same account.
    await store.save(account, {});
    expect(await ids()).toEqual(["shop"]);
    await expect(store.access(moved.id)).rejects.toMatchObject({ code: ACCOUNT_MOVED });
    // The same places give the same hash, so the account has `moved.id` again.
    await store.save({ ...account, account: "backup" }, {});
    await store.remove(moved.id);
    expect(await ids()).toEqual([]);
});

test("a key that couldn't be stored is asked for once for all waiting requests", async () => {
    await start().save(account, { key: "secret" });
    // The file still says that the account has a secret, but this second store can't read it, so
    // `access` has to ask.
    const store = start();
    // The question appears only after several asynchronous steps, hence the polling. The array
    // must match in length, so this also proves that there is just one question.
    const asked = async () => expect.poll(async () => (await store.state()).questions).toMatchObject([{ account: "shop" }]);
    const refused = store.access("shop");
    // The promise rejects while `answer` is awaited, before the check below is attached. Without
    // this handler, Node would report an unhandled rejection.
    refused.catch(() => {});
    await asked();
    await store.answer("shop", null);
    await expect(refused).rejects.toThrow("Shop can't be reached without its key.");
    // Other requests of the same page don't ask again.
    await expect(store.access("shop")).rejects.toThrow("Shop can't be reached without its key.");

    // Ten seconds later the recent refusal no longer counts. Only `Date` is faked, because
    // `expect.poll` needs real timers.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 10_000 });
    onTestFinished(() => void vi.useRealTimers());
    // With `asksOnce`, an earlier refusal counts however long ago it was.
    await expect(store.access("shop", true)).rejects.toThrow("Open the account to enter it.");
    const waiting = [store.access("shop"), store.access("shop")];
    await asked();
    // An unrelated change of the account leaves the question open.
    await store.save({ ...(await store.state()).accounts[0]!, name: "Shop files" }, {});
    await asked();
    // Saving the key settles the question, and both waiting calls then read the account again and
    // find it.
    await store.answer("shop", { key: "secret" });
    expect((await Promise.all(waiting)).map(({ secrets }) => secrets)).toEqual([{ key: "secret" }, { key: "secret" }]);
    expect((await store.state()).questions).toEqual([]);
});
