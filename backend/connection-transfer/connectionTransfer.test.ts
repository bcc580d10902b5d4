/*
 * Tests the way of a connection from one store through an exported file into another, and the
 * checks on what such a file contains. The first two tests run the real import and export handlers
 * over a client, with a separate store and an in-memory keyring for each machine. They read and
 * rewrite the exported files on disk to see what is in them and how changes are met. The table at
 * the end calls the validation directly.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { Client } from "../../desktop/requests.ts";
import { createConnection } from "../../src/backend/connection.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { registerConnectionImportIpcHandlers } from "../connection-import/ipcHandlers.ts";
import { CONNECTION_IMPORT_CHANNELS, type ConnectionImportRequests, type Offer } from "../connection-import/requests.ts";
import { createConnectionStore, type ConnectionStore } from "../connections/connectionStore.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { createSecretStore } from "../connections/secretStore.ts";
import { createFileProcess } from "../files/fileProcess.ts";
import { createProcesses } from "../processes/processes.ts";
import { registerConnectionTransferIpcHandlers } from "./ipcHandlers.ts";
import { CONNECTION_TRANSFER_CHANNELS, type ConnectionTransferRequests } from "./requests.ts";
import { validateExportedConnection } from "./validateExportedConnection.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const processes = createProcesses(processProgram);
const ends: (() => Promise<void>)[] = [];
// The order matters: the backends end before the processes they use, and the folder goes last,
// when nothing should be working in it.
afterAll(async () => {
    await Promise.all(ends.map((end) => end()));
    await processes.end();
    rmSync(folder, { recursive: true });
});

interface Machine {
    store: ConnectionStore;
    imports: Client<ConnectionImportRequests>;
    exports: Client<ConnectionTransferRequests>;
}

/**
 * Each call has its own store folder and secrets, so two machines share only the exported file and
 * the processes that serve them.
 */
async function startMachine(): Promise<Machine> {
    const kept = new Map<string, string>();
    // Answers the secret store from a map. Writing undefined deletes a secret, and a read returns
    // one value for each name in the order asked, undefined where nothing is kept.
    const secrets = createSecretStore(async (question) => {
        if (question.do === "write") {
            question.secrets.forEach(([name, secret]) => (secret === undefined ? kept.delete(name) : kept.set(name, secret)));
        }
        return question.do === "read" ? question.names.map((name) => kept.get(name)) : [];
    });
    const store = createConnectionStore(mkdtempSync(join(folder, "machine-")), secrets, async () => undefined);
    const window = createConnection();
    const files = createFileProcess(processes);
    ends.push(
        await openBackend(window, (ipc) => {
            registerConnectionImportIpcHandlers(ipc, store, files);
            registerConnectionTransferIpcHandlers(ipc, store, files);
        }),
    );
    return {
        store,
        imports: window.client<ConnectionImportRequests>(CONNECTION_IMPORT_CHANNELS),
        exports: window.client<ConnectionTransferRequests>(CONNECTION_TRANSFER_CHANNELS),
    };
}

const shop: SavedConnection = {
    id: "5b0e7bf5-5d54-4d4b-a0f4-8a3c5b1f2d11",
    engine: "pgsql",
    name: "Shop live",
    host: "db.example",
    user: "anna",
    tls: "verify",
    production: true,
    tunnel: { sign: "key", host: "gate.example", user: "a", keyFile: "~/.ssh/id" },
};
/**
 * The letters outside ASCII show that a secret survives encoding, encryption and import unchanged.
 * The tunnel's secret is filed under the user and host of its server.
 */
const secrets = { password: "pä🔑ss", tunnel: { "a@gate.example": "open sesame" } };
/**
 * Accepts everything in an offer, unchanged. A connection is identified by its position in the
 * offer.
 */
const all = ({ connections }: Offer): { at: number; connection: SavedConnection }[] =>
    connections.map(({ connection }, at) => ({ at, connection: connection as SavedConnection }));

test("connections can be moved to another machine with their secrets, which are encrypted with the passphrase", async () => {
    const [here, there] = [await startMachine(), await startMachine()];
    await here.store.save(shop, secrets);
    // This one claims to have a password, but none is saved with it, so the export has to name it
    // in withoutSecret.
    await here.store.save({ id: "b", engine: "mysql", name: "Lost", hasPassword: true }, {});
    const path = join(folder, "sealed.json");
    // With null for known, the export expects no file at the path. The first export creates one,
    // so repeating the order must report it as found.
    const order = { connections: [shop.id, "b"], path, known: null };
    expect(await here.exports.exportTo({ ...order, passphrase: "drei Käse" })).toMatchObject({
        outcome: { state: {} },
        withoutSecret: ["Lost"],
    });
    const written = readFileSync(path, "utf8");
    expect(written).not.toMatch(/db\.example|anna/);
    // If another program has written a file there in the meantime, it isn't replaced.
    expect(await here.exports.exportTo(order)).toMatchObject({ outcome: { found: {} } });

    expect(await there.imports.readFile(path)).toEqual({ passphrase: "missing" });
    expect(await there.imports.readFile(path, "drei Kase")).toEqual({ passphrase: "wrong" });
    // Some keyboards type this letter as two characters.
    const offer = (await there.imports.readFile(path, "drei Ka\u0308se")) as Offer;
    // The offer shows the connections without their secrets. Taking it by its id still stores
    // them, as the next check proves, so the backend has to hold them in between.
    expect(JSON.stringify(offer)).not.toContain("sesame");
    await there.imports.take(offer.id, all(offer));
    expect(await there.store.target(shop.id)).toMatchObject({ connection: shop, secrets });

    const { sealed } = JSON.parse(written) as { sealed: Record<string, unknown> };
    const altered = join(folder, "altered.json");
    // Replaces single fields of the sealed text and reads it with the right passphrase, so a
    // failure can only come from the change.
    const readWith = (changes: object): Promise<unknown> => {
        writeFileSync(altered, JSON.stringify({ kind: "Pelquin connections", version: 1, sealed: { ...sealed, ...changes } }));
        return there.imports.readFile(altered, "drei Käse");
    };
    const content = sealed.content as string;
    // Swaps one base64 character for another. The content keeps its length and still decodes, so
    // only the authentication can notice.
    await expect(readWith({ content: `${content.slice(0, 8)}${content[8] === "A" ? "B" : "A"}${content.slice(9)}` })).rejects.toThrow(
        "altered",
    );
    // "AAAA" decodes to 3 bytes where a tag has 16, so the length check refuses it before any key
    // is derived.
    await expect(readWith({ tag: "AAAA" })).rejects.toThrow("altered");
    // 2 ** 30 is 1073741824, above the accepted 1 << 18 = 262144. It has to be refused before
    // scrypt starts with it.
    await expect(readWith({ scrypt: { cost: 2 ** 30, blockSize: 8, parallelization: 1 } })).rejects.toThrow(
        "its cost is 1073741824; the limit is 262144",
    );
});

test("a file without a passphrase contains no secrets, and can't redirect a stored password to another server", async () => {
    const { store, imports, exports } = await startMachine();
    await store.save(shop, secrets);
    const path = join(folder, "plain.json");
    await exports.exportTo({ connections: [shop.id], path, known: null });
    // Both secrets are recognized by their endings: "sesame", and "ss" before the closing quote.
    expect(readFileSync(path, "utf8")).not.toMatch(/sesame|ss"/);

    // Importing the same connection again without secrets must not erase those already stored for
    // it.
    const same = (await imports.readFile(path)) as Offer;
    await imports.take(same.id, all(same));
    expect(await store.target(shop.id)).toMatchObject({ secrets });

    // Only the host changes; the id stays, so the import meets the stored connection and its
    // password.
    writeFileSync(path, readFileSync(path, "utf8").replace("db.example", "evil.example"));
    const other = (await imports.readFile(path)) as Offer;
    await imports.take(other.id, all(other));
    const [saved] = (await store.state()).connections;
    expect(saved).toMatchObject({ host: "evil.example", hasPassword: true });
    // The connection still says that it has a password, but the one saved for the former host
    // isn't handed out for the new one.
    expect((await store.targetOf(saved!, {})).secrets).toEqual({});
    // An offer can be taken once. Its id is no longer valid afterwards.
    await expect(imports.take(other.id, all(other))).rejects.toThrow("Read this one again");
});

// Each row gives changes to the valid connection, the field that must be reported, and whether the
// connection stands. An unknown field is dropped and the rest equals the original, while an
// invalid value in a known field refuses everything.
test.each<[string, object, refused: string | undefined, stands: boolean]>([
    ["as exported", {}, undefined, true],
    ["an unknown field", { startupSql: "drop table x" }, "startupSql", true],
    ["an unknown field further in", { tunnel: { ...shop.tunnel, proxyCommand: "sh" } }, "tunnel.proxyCommand", true],
    ["an own prototype", JSON.parse('{"__proto__": {"readOnly": true}}') as object, "__proto__", true],
    ["an id that is a path", { id: "../../x" }, "id", false],
    ["a wrong type", { readOnly: "yes" }, "readOnly", false],
    ["a port out of range", { port: 70_000 }, "port", false],
    ["a host that is an option", { tunnel: { sign: "system", host: "-oProxyCommand=sh" } }, "tunnel.host", false],
    ["a key on another computer", { tunnel: { ...shop.tunnel, keyFile: "\\\\evil\\key" } }, "tunnel.keyFile", false],
    ["a time zone that is SQL", { timeZone: "x'; drop table y; --" }, "timeZone", false],
    ["a name with hidden signs", { name: "Shop\u0000" }, "name", false],
    ["no engine", { engine: "constructor" }, "engine", false],
])("%s", (_, changes, field, stands) => {
    // Defining the properties makes "__proto__" an own field of the record, as JSON.parse does.
    // Assigning it would change the prototype instead, and the validation would never see the
    // field.
    const record = Object.defineProperties({ ...shop }, Object.getOwnPropertyDescriptors(changes));
    const { connection, refused } = validateExportedConnection(record);
    expect(connection).toEqual(stands ? shop : undefined);
    expect(refused.map((one) => one.field)).toEqual(field ? [field] : []);
});
