/*
 * Checks that a change succeeds even if the service made it but its answer never arrived. A front
 * before each emulator service carries out a change, drops its first answer and lets the repeated
 * request through, which the service then often refuses because the work is done. Each kind of
 * change runs once this way and must succeed. Several are then made again, when the answer does
 * arrive, to show that a real conflict is still an error.
 */
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { emulatorClients, emulatorTools } from "../../tools/storageEmulator.ts";
import { passOn, startFront } from "../../tools/storageFront.ts";
import { createStorageFolderHandlers } from "./folders/ipcHandlers.ts";
import { createApHistoryHandlers } from "./history/ipcHandlers.ts";
import { saveAcl } from "./properties/aclSaving.ts";
import { accessPolicies } from "./properties/sdkPropertiesPort.ts";
import { createS5Handlers } from "./queues/ipcHandlers.ts";
import { createSdkTablePort } from "./tables/sdkTablePort.ts";

const emulator = (await databaseServer("storage"))!;

/** Forwards requests to the port, and loses the first answer to each change. */
function startLosing(port: number): ReturnType<typeof startFront> {
    // Changes are told apart by method and address, so "PUT /a" and "DELETE /a" each lose one
    // answer. A later change with the same method and address is answered normally.
    const seen = new Set<string>();
    return startFront(async (request, response) => {
        const { method = "", url } = request;
        const change = `${method} ${url}`;
        const isLost = method !== "GET" && method !== "HEAD" && !seen.has(change);
        seen.add(change);
        passOn(port, request, response, (answer) => {
            if (isLost) {
                // The answer is read to its end before the connection is closed, so the service
                // has finished the change by then. The client gets no status at all and has to
                // send the request again.
                answer.resume().on("end", () => request.socket.destroy());
            } else {
                response.writeHead(answer.statusCode!, answer.headers);
                answer.pipe(response);
            }
        });
    });
}

test("a lost answer doesn't turn a successful change into a failure, and real conflicts are still reported", async () => {
    const [blob, table, queue] = await Promise.all([emulator.blob, emulator.table, emulator.queue].map(startLosing));
    const clients = emulatorClients({ ...emulator, blob: blob!.port, table: table!.port, queue: queue!.port });
    const { createContainer, makeFolder, removeContainer } = createStorageFolderHandlers(emulatorTools(clients, ""));
    const holder = { account: "shopfiles", kind: "container", name: "lost-answers" } as const;
    await createContainer("shopfiles", holder.name);
    await makeFolder(holder, "new/");
    // The first creation has used up the lost answer for this address, so this refusal reaches the
    // client and must not pass for a success.
    await expect(createContainer("shopfiles", holder.name)).rejects.toMatchObject({ code: "ContainerAlreadyExists" });
    await expect(makeFolder(holder, "new/")).rejects.toThrow("already exists");

    // These clients go straight to the emulator, so preparing the file loses no answers.
    const file = (await emulatorClients(emulator).blob("shopfiles")).getContainerClient(holder.name).getBlockBlobClient("prices.csv");
    await file.upload("one", 3);
    const { snapshot } = await file.createSnapshot();
    // This etag belongs to the content "four", which is the version that the promotion below is
    // allowed to replace.
    const { etag: known } = await file.upload("four", 4);
    const { promote } = createApHistoryHandlers({ clients });
    const { signal } = new AbortController();
    const request = { holder, path: "prices.csv", content: { snapshot }, known };
    // The first attempt already replaces the file and thereby its etag. The repeated one no longer
    // matches the known etag, but this must not be reported as a conflict.
    await promote.lasting({ signal, send: async () => {} }, request);
    expect((await file.downloadToBuffer()).toString()).toBe("one");
    // The same request is now truly outdated, because the file has had a new etag since the
    // promotion.
    await expect(promote.lasting({ signal, send: async () => {} }, request)).rejects.toThrow("has changed since");

    const access = accessPolicies((await clients.blob("shopfiles")).getContainerClient(holder.name));
    const before = await access.read();
    // The service compares whole seconds.
    await expect.poll(() => Date.now(), { timeout: 10_000 }).toBeGreaterThan(before.changed + 1000);
    const policies = [{ id: "readers", expiresOn: "2030-01-01T00:00:00Z", permissions: "r" }];
    // The lost write has already changed the list, so the repeated one is refused. The result
    // comes from reading the list again.
    expect(await saveAcl(access, before, { publicAccess: "blob", policies })).toMatchObject({ publicAccess: "blob" });

    await removeContainer("shopfiles", holder.name);
    await expect(removeContainer("shopfiles", holder.name)).rejects.toMatchObject({ code: "ContainerNotFound" });

    const tables = createSdkTablePort(clients, "shopfiles");
    // Tables and queues have no check of their own: a creation or removal that took its own
    // earlier attempt for a conflict would reject and fail the test.
    await tables.create("lostAnswers");
    await tables.remove("lostAnswers");

    const queues = createS5Handlers({ clients });
    await queues.create("shopfiles", "lost-answers");
    await queues.remove("shopfiles", "lost-answers");
    await Promise.all([blob, table, queue].map((front) => front!.end()));
});
