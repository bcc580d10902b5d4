/*
 * Tests the storage tools from end to end against a storage emulator, with the requests carried
 * out by a storage process. The setup at the top runs when the module loads; the accounts are
 * saved before the first test. All tests share the accounts, the registered tools and the lists of
 * questions asked and calls recorded, so they look at the latest question or compare lengths.
 * Containers and queues are partly made with the emulator's own clients, where a test needs
 * something that the tools don't offer.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createIpc } from "../../desktop/ipc.ts";
import { databaseServer } from "../../tools/databaseServers.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { emulatorAccess, emulatorClients } from "../../tools/storageEmulator.ts";
import { startStorageLake, type StorageLake } from "../../tools/storageLake.ts";
import { startToolTest } from "../../tools/toolTest.ts";
import { createAzureSettingsStore } from "../azure-environments/settingsStore.ts";
import { createStorageAccountStore } from "../azure-storage/accounts/accountStore.ts";
import { passToStorageProcess } from "../azure-storage/storageProcess.ts";
import { createSecretStore } from "../connections/secretStore.ts";
import { createProcesses } from "../processes/processes.ts";
import { registerHnsAclTools } from "./hns/hnsAclTool.ts";
import { registerS5StorageTools } from "./queues/storageQueueTools.ts";
import { registerS2StorageTools } from "./s2/tools.ts";
import { registerStorageTools } from "./storageTools.ts";
import { createToolTransfers } from "./toolTransfers.ts";

/**
 * The setup can't go on without the emulator, hence the assertion that there is one.
 */
const emulator = (await databaseServer("storage"))!;
/**
 * Holds the stores' files and the file to upload, in a new folder for each run, so no settings are
 * left over from an earlier one.
 */
const folder = mkdtempSync(join(tmpdir(), "pelquin-storage-tools-"));
const processes = createProcesses(processProgram);
const proxy = async () => undefined;
const secrets = createSecretStore(async () => []);
const accounts = createStorageAccountStore(folder, secrets, proxy);
/**
 * Connects both sides: the storage process is attached to it in the next lines, and the tools'
 * clients send their requests through it.
 */
const areas = createIpc();
const storage = passToStorageProcess(areas, processes, { accounts, azure: createAzureSettingsStore(folder, secrets), proxy }, folder);
const { tools, gate, asked, recorded, answers, call } = startToolTest();
/**
 * The tools get the same accounts and areas as the storage process, so an account saved in a test
 * is known to both.
 */
const surroundings = { accounts, gate, areas, transfers: createToolTransfers(areas) };
// All tools go into one table, so `call` can reach each by its name, whichever function has added
// it.
registerStorageTools(tools, surroundings);
registerS2StorageTools(tools, surroundings);
registerS5StorageTools(tools, surroundings);
registerHnsAclTools(tools, surroundings);

/**
 * The credentials are renamed to `key`, because `secrets` is already the store.
 */
const { account, secrets: key } = emulatorAccess(emulator);
/**
 * Doubles as a holder for copying and as the common part of the inputs, which is why it has
 * exactly these three fields.
 */
const files = { account: account.id, kind: "container", name: "assistant-files" };
/**
 * Set in `beforeAll`, so it can be used inside tests but not while the module loads.
 */
let lake: StorageLake;

// Two accounts are needed: one opened to the assistant with "ask", and one saved without that
// setting, which the test for closed accounts relies on.
beforeAll(async () => {
    lake = await startStorageLake(emulator);
    await accounts.save({ ...account, assistant: "ask" }, key);
    const closed = emulatorAccess(emulator, "shopbackup");
    await accounts.save(closed.account, closed.secrets);
}, 30_000);

// The folder goes last, once the storage connection and the processes that work with it have
// ended.
afterAll(async () => {
    storage.end();
    await processes.end();
    rmSync(folder, { recursive: true });
});

// The steps build on each other: the container made first receives the upload, the copy reads what
// was uploaded, and the last check needs both folders to have been emptied.
test("files are uploaded, listed, read and deleted, each change once the user allows it", async () => {
    expect((await call("list_storage_accounts")).data).toMatchObject({ accounts: [{ id: account.id, mayAskForChanges: true }] });
    await call("create_storage_container", { account: account.id, container: files.name });
    // The content is 21 bytes long: 14 for the first line and 7 for the second, line breaks
    // included. The sizes expected below are this number.
    const local = join(folder, "prices.csv");
    writeFileSync(local, "article;price\npear;3\n");
    expect((await call("upload_storage_files", { ...files, files: [local], folder: "lists/" })).text).toBe("1 item done.");
    // The question has to show the full local path, so that the user can see which file would
    // leave the computer.
    expect(asked.at(-1)).toMatchObject({
        title: "Let the assistant upload 1 item into assistant-files/lists/?",
        statements: [expect.stringContaining(local)],
    });
    expect((await call("list_storage_files", { ...files, folder: "lists/" })).data).toMatchObject({
        files: [{ path: "lists/prices.csv", size: 21 }],
    });
    expect((await call("read_storage_file", { ...files, path: "lists/prices.csv" })).text).toBe("article;price\npear;3\n");

    const copy = (path: string, to: string) => call("copy_storage_files", { from: files, to: files, items: [{ path, to }] });
    expect((await copy("lists/", "copies/")).text).toBe("1 item done.");
    expect((await call("list_storage_files", { ...files, folder: "copies/" })).data).toMatchObject({
        files: [{ path: "copies/prices.csv", size: 21 }],
    });
    // Source and target must be of the same sort. The first pair would turn a folder into a file
    // name, the second a file into a folder name, and both are refused.
    for (const [path, to] of [
        ["lists/", "archive"],
        ["lists/prices.csv", "archive/"],
    ] as const) {
        await expect(copy(path, to)).rejects.toThrow(`${path} can't be copied as ${to}`);
    }
    expect((await call("delete_storage_files", { ...files, paths: ["copies/"] })).text).toBe("1 item done.");

    // Stays in force until `answers(true)`, so the calls in between must not need permission,
    // unless a refusal is what they expect.
    answers(false);
    await expect(call("delete_storage_files", { ...files, paths: ["lists/"] })).rejects.toThrow("refused");
    expect(asked.at(-1)).toMatchObject({ title: "Let the assistant delete 1 file from assistant-files?", destroys: true });
    // A refusal must leave the file where it is. `toMatchObject` compares the length of arrays, so
    // `[{}]` stands for exactly one file, whatever its fields.
    expect((await call("list_storage_files", { ...files, folder: "lists/" })).data).toMatchObject({ files: [{}] });
    answers(true);
    // For a path that doesn't exist, the error has to name the tool that shows the right ones.
    await expect(call("delete_storage_files", { ...files, paths: ["lists/other.csv"] })).rejects.toThrow("list_storage_files");
    expect((await call("delete_storage_files", { ...files, paths: ["lists/prices.csv"] })).text).toBe("1 item done.");
    // Lists the whole container: the copies were deleted above and the original just now, so
    // nothing may be left.
    expect((await call("list_storage_files", files)).text).toBe("None.");
}, 60_000);

test("an account that isn't open reveals nothing and can't be changed", async () => {
    // Other tests add to `asked`, so only the difference counts: the calls below must fail without
    // a single question.
    const before = asked.length;
    const given = { account: "shopbackup", content: "containers" };
    // Takes the first account that isn't the open one. This works while the closed account is the
    // only other one; the test of access lists saves a further account, but later.
    const closed = (await accounts.state()).accounts.find(({ id }) => id !== account.id)!.id;
    await expect(call("list_storage_contents", { ...given, account: closed })).rejects.toThrow("hasn't opened");
    await expect(call("clear_queue", { account: closed, queue: "orders" })).rejects.toThrow("hasn't opened");
    expect(asked).toHaveLength(before);
});

test("a long list is returned in pages", async () => {
    // The files are made with the emulator's client directly, which needs no question for each of
    // them.
    const container = (await emulatorClients(emulator).blob(account.id)).getContainerClient("assistant-many");
    await container.createIfNotExists();
    // Seven rounds of 29 uploads make 203 files, numbered 0 to 202; the last round starts at 174.
    // The numbers are padded to three digits so that the order of the names is that of the
    // numbers. Otherwise "file 10" would come before "file 2", and the second page would hold
    // other files than expected.
    for (let from = 0; from < 203; from += 29) {
        await Promise.all(
            Array.from({ length: 29 }, (_, at) => container.getBlockBlobClient(`file ${String(from + at).padStart(3, "0")}`).upload("", 0)),
        );
    }
    // 203 files are three more than a page of 200, so the first answer must point to skip 200 and
    // the second must hold just the last three.
    const first = await call("list_storage_files", { ...files, name: "assistant-many" });
    expect(first.text).toContain("ask again with skip 200");
    const rest = await call("list_storage_files", { ...files, name: "assistant-many", skip: 200 });
    expect(rest.data).toMatchObject({ files: [{ path: "file 200" }, {}, { path: "file 202" }], hasMore: false });
}, 60_000);

test("messages are shown, added and removed, and the record doesn't contain their texts", async () => {
    const queue = { account: account.id, queue: "assistant-orders" };
    // Created with the emulator's client, since none of the registered queue tools creates a
    // queue.
    await (await emulatorClients(emulator).queue(account.id)).createQueue(queue.queue);
    await call("add_queue_message", { ...queue, text: "secret order" });
    const { data } = await call("look_at_queue", queue);
    expect(data).toMatchObject({ messages: [{ text: "secret order" }], count: 1 });
    // The cast to a tuple tells the compiler that there is a first message, so `id` needs no check
    // for undefined.
    const [{ id }] = data["messages"] as [{ id: string }];
    // An id that isn't the first message's is refused before the user is asked, and the message
    // stays for the next call.
    await expect(call("take_queue_message", { ...queue, id: "other" })).rejects.toThrow("look_at_queue");
    await call("take_queue_message", { ...queue, id });
    expect((await call("look_at_queue", queue)).data).toMatchObject({ messages: [] });
    // The latest question is the one for the removal. It has to quote the message for the user,
    // while the record of all calls so far must not contain it, neither from adding nor from
    // looking or removing.
    expect(asked.at(-1)?.statements[0]).toContain("secret order");
    expect(JSON.stringify(recorded)).not.toContain("secret order");
});

test("an access list is read, and one entry changes while the others stay", async () => {
    // An account that leads elsewhere has another id.
    const { id: lakeAccount } = await accounts.save({ ...emulatorAccess(lake).account, assistant: "ask" }, key);
    // Container and file are made through the emulator's blob account, while the tools below use
    // the lake's account. The test relies on both leading to the same storage.
    const container = (await emulatorClients(emulator).blob(account.id)).getContainerClient("assistant-lake");
    await container.createIfNotExists();
    await container.getBlockBlobClient("report.txt").upload("x", 1);
    const item = { account: lakeAccount, container: "assistant-lake", path: "report.txt" };
    const { entries } = (await call("read_access_list", item)).data as { entries: { subject: string; rights: string }[] };
    const id = "11111111-2222-3333-4444-555555555555";
    // The id isn't in the list yet, so this adds an entry and replaces none.
    await call("change_access_list", { ...item, set: [{ subject: "user", id, rights: "r--" }] });
    expect(asked.at(-1)?.statements[0]).toContain(`set user ${id}: r--`);
    const after = (await call("read_access_list", item)).data as { entries: object[] };
    expect(after.entries).toEqual(expect.arrayContaining([expect.objectContaining({ id, rights: "r--" })]));
    // Asks only for more entries than before, not for exactly one more, so the service may add
    // others along with the new one. A list that had been replaced by the new entry alone would
    // fail here.
    expect(after.entries.length).toBeGreaterThan(entries.length);
}, 30_000);
