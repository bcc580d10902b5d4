/*
 * Checks that saved connections, their marks for secrets and the keyring's contents stay
 * consistent, using real files in a temporary folder that is new for each test. Some tests put the
 * whole store on top of `askKeyring`, with either a keyring of their own or an address where none
 * listens. Others pass a function that plays the keyring, so that it can be locked, slow or picky
 * at a chosen moment. Building another store on the same folder acts as a restart: what was only
 * in memory is gone, so the files and the keyring must be enough.
 */
import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { hasKeyring, startKeyring } from "../../tools/keyring.ts";
import { createNetworkSettingsStore } from "../network/networkSettingsStore.ts";
import { createConnectionStore, type ConnectionStore } from "./connectionStore.ts";
import { askKeyring } from "./keyringTask.ts";
import { createSecretStore, type SecretStore } from "./secretStore.ts";
import type { SavedConnection } from "./savedConnection.ts";

let folder: string;
const ends: (() => void)[] = [];
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "pelquin-"));
});
afterEach(() => {
    // `splice(0)` also empties the list, so that a keyring ended here isn't ended again after the
    // next test.
    ends.splice(0).forEach((end) => end());
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
});

/** Creates a store as after a restart of the program. */
function start(): ConnectionStore {
    const secrets = createSecretStore(askKeyring);
    return createConnectionStore(folder, secrets, createNetworkSettingsStore(folder, secrets).proxy);
}

const shop: SavedConnection = {
    id: "a",
    engine: "pgsql",
    name: "Shop",
    host: "db",
    user: "anna",
    tunnel: { sign: "password", host: "inner", user: "b", through: { sign: "key", host: "outer", user: "a" } },
};
/**
 * The keys under `tunnel` are the user and host of each SSH server in `shop`, including the one it
 * goes `through`.
 */
const secrets = { password: "pä🔑ss", tunnel: { "a@outer": "open sesame", "b@inner": "second word" } };

test.skipIf(!hasKeyring)("secrets are only stored in the system's keyring", async () => {
    const keyring = await startKeyring();
    // Registered right after the start, so that the keyring's process ends even if an expectation
    // below fails.
    ends.push(keyring.end);
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", keyring.address);
    await start().save(shop, secrets);
    expect(await start().target("a")).toMatchObject({ connection: { ...shop, hasPassword: true }, secrets });

    // Omitted secrets stay. Empty ones are removed, and so are those of SSH servers that are no longer used.
    const shorter: SavedConnection = {
        ...shop,
        hasPassword: true,
        tunnel: { sign: "password", host: "inner", user: "b", hasSecret: true },
    };
    // `b@inner` is still marked, so its secret is carried over from the keyring. `a@outer` isn't
    // part of this tunnel any more, so `joinSecrets` leaves it out of the new text.
    await start().save(shorter, { password: "" });
    expect((await start().target("a")).secrets).toEqual({ tunnel: { "b@inner": "second word" } });

    const settings = createNetworkSettingsStore(folder, createSecretStore(askKeyring));
    await settings.save({ proxy: { kind: "http", host: "proxy", port: 3128, user: "p" } }, "proxy's word");
    expect((await start().target("a")).proxy).toMatchObject({ host: "proxy", password: "proxy's word" });

    // The pattern matches a part of each secret used above: the key symbol, "sesame", and " word"
    // for both the second server and the proxy.
    for (const file of readdirSync(folder)) {
        expect(readFileSync(join(folder, file), "utf8")).not.toMatch(/ word|sesame|🔑/);
    }
    expect((await start().state()).whyNoKeyring).toBeUndefined();
    await start().remove("a");
    // With the old entry gone, there are no marks that `save` could carry over, so the same id
    // starts without secrets.
    await start().save(shop, {});
    expect((await start().target("a")).secrets).toEqual({});
});

test("without a keyring, the user is asked once and told why", async ({ skip }) => {
    skip(process.platform !== "linux", "every other system has a keyring");
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${folder}/none`);
    // The secrets can't be stored, but the marks are written to `connections.json`. From them, the
    // next store knows what to ask for.
    await start().save(shop, secrets);
    const store = start();
    // Both calls wait on the same question, so one answer must settle both. They aren't awaited
    // yet because they only finish after `answer`.
    const both = Promise.all([store.target("a"), store.target("a")]);
    await expect.poll(async () => (await store.state()).questions).toHaveLength(1);
    expect((await store.state()).questions).toEqual([
        {
            connection: "a",
            why: expect.stringContaining("asks once after each start") as string,
            password: true,
            tunnel: ["a@outer", "b@inner"],
        },
    ]);
    await store.answer("a", secrets);
    expect((await both).map((target) => target.secrets)).toEqual([secrets, secrets]);
    expect((await store.target("a")).secrets).toEqual(secrets);

    const used = await store.target("a");
    // This refusal isn't about the password, so the id isn't noted as refused and the next
    // `target` returns without a question.
    await store.refused("a", { code: "57P03", message: "the database system is starting up" }, used);
    expect((await store.target("a")).secrets).toEqual(secrets);
    // This refusal is for a password that the user has already replaced.
    const wrongPassword = { code: "28P01", message: 'password authentication failed for user "anna"' };
    // Returns true because another try with the newer password may succeed. Since "old" differs
    // from the present password, no question is due.
    expect(await store.refused("a", wrongPassword, { ...used, secrets: { password: "old" } })).toBe(true);
    expect((await store.target("a")).secrets).toEqual(secrets);
    // Now the refused password is the present one, so the next `target` asks although a password
    // is known.
    await store.refused("a", wrongPassword, used);
    const refused = store.target("a");
    await expect.poll(async () => (await store.state()).questions).toMatchObject([{ why: expect.stringContaining("refused") as string }]);
    await store.answer("a", null);
    await expect(refused).rejects.toMatchObject({
        message: expect.stringContaining("no password was given for Shop") as string,
        category: "sign-in",
    });

    // After an unrelated change, the connection is still known to have a password.
    const later = start();
    const [saved] = (await later.state()).connections;
    // `saved` carries the mark `hasPassword`, and no new secrets are given, so the mark must
    // survive the renaming.
    await later.save({ ...saved!, name: "Shop live" }, {});
    void later.target("a").catch(() => {});
    await expect.poll(async () => (await later.state()).questions).toHaveLength(1);
});

test("changing a connection doesn't lose its secrets in the keyring, even if they can't be read at that moment", async () => {
    // Outlives the stores made by `startLocked`, as a real keyring outlives the program.
    const keyring = new Map<string, string>();
    let isLocked = false;
    const startLocked = (): ConnectionStore => {
        const kept = createSecretStore(async (question) => {
            if (question.do === "read") {
                if (isLocked) {
                    // The next prompt succeeds.
                    isLocked = false;
                    throw new Error("The prompt was dismissed.");
                }
                return question.names.map((name) => keyring.get(name));
            }
            for (const [name, secret] of question.do === "write" ? question.secrets : []) {
                if (secret === undefined) {
                    keyring.delete(name);
                } else {
                    keyring.set(name, secret);
                }
            }
            return [];
        });
        return createConnectionStore(folder, kept, async () => undefined);
    };
    // The connection is saved without a password. The one that the user types when the server requires it is stored.
    const first = startLocked();
    // No password is marked or sent. The refusal below still leads to a question, because the
    // present and the used password are both undefined and therefore equal.
    await first.save({ ...shop, tunnel: undefined }, {});
    // In the words of PgBouncer.
    await first.refused("a", { code: "08P01", message: "SASL authentication failed" }, await first.target("a"));
    const target = first.target("a");
    await expect.poll(async () => (await first.state()).questions).toHaveLength(1);
    await first.answer("a", { password: "typed" });
    expect((await target).secrets).toEqual({ password: "typed" });
    expect((await startLocked().target("a")).secrets).toEqual({ password: "typed" });

    for (const [changes, given] of [
        [{ name: "Renamed" }, {}],
        [{ tunnel: shop.tunnel }, { tunnel: { "a@outer": "open sesame" } }],
    ] as const) {
        // Renaming changes no secret, so the keyring isn't needed. Adding a secret for `a@outer`
        // needs the old text to merge with, and as reading it fails, the entry must stay as it was
        // instead of losing "typed".
        isLocked = true;
        // This form was opened before the password was typed.
        await startLocked().save({ ...shop, tunnel: undefined, ...changes }, given);
        isLocked = false;
        expect(JSON.parse(keyring.get("a")!)).toEqual({ password: "typed" });
    }
    // A secret for another server is removed.
    isLocked = true;
    // The host differs, so `secretChange` reports the change as foreign: the old text is replaced
    // even though it can't be read, and "typed" isn't kept for the other server.
    await startLocked().save({ ...shop, host: "other" }, { password: "new" });
    expect(JSON.parse(keyring.get("a")!)).toEqual({ password: "new" });
    await startLocked().save({ ...shop, tunnel: undefined }, { password: "" });
    expect(keyring.size).toBe(0);
});

test("a slow answer from the keyring doesn't restore an old secret", async () => {
    let answer!: (secrets: string[]) => void;
    const kept = createSecretStore((question) =>
        question.do === "read" ? new Promise((resolve) => (answer = resolve)) : Promise.resolve([]),
    );
    // This read begins before the write and is answered after it, so the late "old" must neither
    // be returned nor replace "new" for later reads.
    const reading = kept.read("a");
    await kept.write("a", "new");
    answer(["old"]);
    expect([await reading, await kept.read("a")]).toEqual(["new", "new"]);
});

test("a secret that couldn't be deleted from a locked keyring is never used again, and is deleted once the keyring opens", async () => {
    const keyring = new Map([["a", "old"]]);
    const outdated = join(folder, "outdated.json");
    const tooLong = "a token that is used as a password";
    let isLocked = true;
    const startAgain = (): SecretStore =>
        createSecretStore(async (question) => {
            if (isLocked) {
                throw new Error("The prompt was dismissed.");
            }
            for (const [name, secret = ""] of question.do === "write" ? question.secrets : []) {
                if (secret === tooLong) {
                    throw new Error("The text is too long.");
                }
                keyring.set(name, secret);
            }
            return question.do === "read" ? question.names.map((name) => keyring.get(name) || undefined) : [];
        }, outdated);
    // The deletion fails, yet the call doesn't throw. `outdated` is what tells the next store not
    // to use "old".
    await startAgain().write("a", undefined);
    isLocked = false;
    expect(await startAgain().read("a")).toBeUndefined();
    // Polled because the deletion may finish after `read` has returned. An empty list means that
    // nothing is left to delete.
    await expect.poll(() => readFileSync(outdated, "utf8")).toBe("[]");
    expect(keyring.get("a")).toBe("");
    // A secret that the keyring never accepts doesn't prevent others from being stored.
    const start = startAgain();
    await start.write("b", tooLong);
    await start.write("c", "new");
    await start.write("a", "new");
    expect(await startAgain().readAll(["a", "b", "c"])).toEqual(["new", undefined, "new"]);
    await expect.poll(() => readFileSync(outdated, "utf8")).toBe("[]");
});

test("entries that the program doesn't understand stay in the file", async () => {
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${folder}/none`);
    const path = join(folder, "connections.json");
    writeFileSync(path, '[{"id": "x", "engine": "newer", "name": "X"}, null, {"id": "b", "engine": "sqlite", "name": "B", "more": 1}]');
    const store = start();
    expect((await store.state()).connections).toEqual([{ id: "b", engine: "sqlite", name: "B", more: 1 }]);
    // The changes run at the same time, but `change` takes turns, so each one reads the file that
    // the previous one wrote and none is lost.
    await Promise.all([store.save(shop, {}), store.save({ ...shop, id: "c" }, {}), store.remove("b")]);
    expect((JSON.parse(readFileSync(path, "utf8")) as ({ id: string } | null)[]).map((entry) => entry?.id)).toEqual([
        "x",
        undefined,
        "a",
        "c",
    ]);
    writeFileSync(path, "[");
    expect(await store.state()).toMatchObject({ connections: [], problem: expect.stringContaining("can't be read") as string });
    await store.save(shop, {});
    expect(await store.state()).toMatchObject({ connections: [{ id: "a" }], problem: undefined });
    // The name with `.unreadable` is already taken by the first broken file, so this one gets a
    // name with the time in it and both are kept.
    writeFileSync(path, "{");
    await store.save(shop, {});
    expect(readFileSync(`${path}.unreadable`, "utf8")).toBe("[");
    expect(readdirSync(folder).filter((name) => name.endsWith(".unreadable"))).toHaveLength(2);
    await expect(store.target("b")).rejects.toThrow("no longer saved");
});
