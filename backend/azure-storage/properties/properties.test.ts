/*
 * Tests summaries, change runs, tiers and access lists, mostly against a storage emulator. The
 * tests share the change runs, which open a port for each container through two switches: one
 * makes the service unreachable, the other routes requests through a proxy that causes faults.
 * Both switches must be set back after use, or later tests would run with them. Each test with the
 * emulator creates a container of its own, so files of one can't affect the counts of another.
 */
import { createHash } from "node:crypto";
import type { ContainerClient } from "@azure/storage-blob";
import { beforeAll, expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import { startStorageFaults } from "../../../tools/storageFaults.ts";
import type { StorageError } from "../storageErrors.ts";
import { saveAcl } from "./aclSaving.ts";
import { createChangeRuns, type ChangeRuns } from "./changeRuns.ts";
import { chosenFiles } from "./chosenFiles.ts";
import type { ChangeRun, WantedChange } from "./requests.ts";
import type { FileProperties, PropertiesPort } from "./propertiesPort.ts";
import { accessPolicies, createSdkPropertiesPort } from "./sdkPropertiesPort.ts";
import { createTierOps, type TierChange } from "./tierOps.ts";
import { addToSummary, emptySummary, type Summary } from "./summary.ts";

const emulator = (await databaseServer("storage"))!;
const clients = emulatorClients(emulator);
const account = "shopfiles";
/**
 * A signal that is never aborted, for calls that need one.
 */
const never = new AbortController().signal;
let runs: ChangeRuns;
let isAway = false;
/**
 * Only the change runs use these clients. Containers are created and summaries read through the
 * direct ones, so faults can't disturb the preparation or the checks.
 */
let through = clients;

beforeAll(() => {
    // The switches are read whenever a port is opened, so a test can flip them between two
    // attempts of the same run.
    runs = createChangeRuns(async (id, name) => {
        if (isAway) {
            throw new Error("The service can't be reached.");
        }
        return createSdkPropertiesPort((await through.blob(id)).getContainerClient(name));
    });
});

async function newContainer(name: string): Promise<ContainerClient> {
    const container = (await clients.blob(account)).getContainerClient(name);
    await container.create();
    return container;
}

async function summaryOf(container: ContainerClient, paths: string[]): Promise<Summary> {
    const summary = emptySummary();
    for await (const { files, gone } of chosenFiles(createSdkPropertiesPort(container), paths, never)) {
        addToSummary(summary, files);
        summary.gone += gone.length;
    }
    return summary;
}

/**
 * Resolves with the run once it is no longer running. It needs a notification after it has
 * subscribed, so it must be called right after a start or a retry.
 */
const ended = (id: string): Promise<ChangeRun> =>
    new Promise((resolve) => {
        const stop = runs.onChange(async () => {
            // The notification is used only as a signal, and the state is read from the list.
            // Waiting for the list also ensures that the function to unsubscribe is assigned
            // before it is called.
            const run = (await runs.list()).find((one) => one.id === id)!;
            if (run.state !== "running") {
                stop();
                resolve(run);
            }
        });
    });

const change = (container: ContainerClient, paths: string[], wanted: WantedChange, seen?: Record<string, string>): Promise<ChangeRun> =>
    ended(runs.start({ account, container: container.containerName, paths }, wanted, undefined, seen));

test("a change only affects the given properties, whatever the file's name", async () => {
    const container = await newContainer("properties-one");
    // The names contain characters that have a meaning in addresses, and a "%41" that would turn
    // into "A" if it were decoded once too often. The third name begins with the whole second one,
    // so a lookup by prefix alone could return the wrong file.
    const names = ["plain.txt", "a b/ü%41?#+&.txt", "a b/ü%41?#+&.txt.2", "漢字/ /x"];
    // Writing headers replaces the checksum too, so the test expects it back unchanged after the
    // content type was set.
    const contentHash = createHash("md5").update("hello").digest();
    for (const name of names) {
        await container.getBlockBlobClient(name).upload("hello", 5, {
            metadata: { CustomerId: "12", old: "1" },
            tags: { Region: "north" },
            blobHTTPHeaders: { blobContentType: "text/plain", blobCacheControl: "no-cache", blobContentMD5: contentHash },
        });
    }
    for (const name of names) {
        // "customerid" has to find the existing "CustomerId" and keep its spelling, while null
        // removes "old" and the cache control.
        const run = await change(container, [name], {
            properties: {
                headers: { contentType: "text/csv", cacheControl: null },
                metadata: { customerid: "13", old: null, New_1: "a, b; c=d" },
                tags: { Region: "south", kind: "a/b:c" },
            },
        });
        expect(run).toMatchObject({ state: "done", changed: 1, failed: 0 });
        expect((await summaryOf(container, [name])).only).toMatchObject({
            path: name,
            headers: { contentType: "text/csv" },
            contentHash,
            metadata: { CustomerId: "13", New_1: "a, b; c=d" },
            tags: { Region: "south", kind: "a/b:c" },
        });
    }
    // These values are already there from the first round, so all four files must count as the
    // same.
    const again = { properties: { headers: { contentType: "text/csv" }, tags: { Region: "south" } } };
    expect(await change(container, names, again)).toMatchObject({ changed: 0, same: 4 });
});

test("files whose answers got lost count as changed", async () => {
    const container = await newContainer("properties-lost");
    await Promise.all(Array.from({ length: 30 }, (_, at) => container.getBlockBlobClient(String(at)).upload("x", 1)));
    // When an answer is lost, the write has happened but the client repeats it. The repeated
    // request carries an outdated etag and is refused, and the run must still recognise its own
    // change.
    const faults = await startStorageFaults(emulator, 1);
    Object.assign(faults, { share: 0.1, kinds: ["lost"] });
    through = emulatorClients(faults);
    const run = await change(container, [""], { properties: { headers: { contentType: "text/csv" }, metadata: { new: "1" } } });
    through = clients;
    // Without this, the test would also pass if hardly any fault had struck.
    expect(faults.struck.lost).toBeGreaterThan(3);
    await faults.end();
    expect(run).toMatchObject({ state: "done", changed: 30, failed: 0 });
});

test("folders and files are counted once, with their common and different properties", async () => {
    const container = await newContainer("properties-many");
    // Files 0 to 9 are in "in/deep/" and 10 to 29 directly in "in/". Every third one is cool,
    // which makes 10 cool and 20 hot, and only file 3 has the metadata "one".
    await Promise.all(
        Array.from({ length: 30 }, (_, at) =>
            container.getBlockBlobClient(`in/${at < 10 ? "deep/" : ""}${at}`).upload("x", 1, {
                metadata: { all: "same", each: String(at), ...(at === 3 && { one: "1" }) },
                tier: at % 3 === 0 ? "Cool" : "Hot",
            }),
        ),
    );
    // This blob only represents a folder, so the total of the first case must stay at 30.
    await container.getBlockBlobClient("in/mark").upload("", 0, { metadata: { hdi_isfolder: "true" } });
    // These are "in/10" to "in/34", of which the last five don't exist. The other 20 and
    // "in/deep/3" make 21 files. Cool are 12, 15, 18, 21, 24, 27 and 3, so 7, and the remaining 14
    // are hot.
    const files = Array.from({ length: 25 }, (_, at) => `in/${at + 10}`);
    for (const { paths, expected } of [
        { paths: ["in/", "in/deep/", "in/12"], expected: { files: 30, gone: 0, tiers: { Hot: 20, Cool: 10 } } },
        // This many files of one folder are read from its list.
        { paths: [...files, "in/deep/3"], expected: { files: 21, gone: 5, tiers: { Hot: 14, Cool: 7 } } },
    ]) {
        const summary = await summaryOf(container, paths);
        expect(summary).toMatchObject({
            ...expected,
            metadata: { all: { value: "same", files: expected.files }, each: { files: expected.files }, one: { value: "1", files: 1 } },
        });
        // A value is given only if the files that have the name agree on it, and here each file
        // has a different one.
        expect(summary.metadata.each).not.toHaveProperty("value");
    }
});

test("the tier of complete folders can be changed, and files that can't have one are reported and can be retried", async () => {
    const container = await newContainer("properties-tiers");
    for (const name of ["t/a", "t/b/c", "u/d"]) {
        await container.getBlockBlobClient(name).upload("x", 1);
    }
    // An append blob can't have a tier, so it is the one failure among four files, and it must not
    // stop the other three.
    await container.getAppendBlobClient("t/log").create();
    const run = await change(container, ["t/", "u/"], { tier: { tier: "Archive" } });
    expect(run).toMatchObject({
        state: "done",
        changed: 3,
        failed: 1,
        failures: [{ path: "t/log", message: "It is an append blob, and only block blobs have tiers." }],
    });
    expect((await summaryOf(container, ["t/", "u/"])).tiers.Archive).toBe(3);

    // An attempt that ended early doesn't forget what it was for.
    isAway = true;
    runs.retry(run.id);
    expect(await ended(run.id)).toMatchObject({ state: "failed", why: "The service can't be reached." });
    isAway = false;
    // With the blob deleted, the second retry can report "t/log" only if the failed attempt kept
    // it in its list of files to do.
    await container.getAppendBlobClient("t/log").delete();
    runs.retry(run.id);
    expect(await ended(run.id)).toMatchObject({ changed: 0, failures: [{ path: "t/log", message: "It no longer exists." }] });
});

test("files leave the archive with the chosen priority, and this is never requested twice", async () => {
    const file = { path: "x", kind: "block", tier: "Archive" } as FileProperties;
    const coming = { ...file, comingTier: "Hot", priority: "Standard" } as const;
    // The third entry is what must be sent to the service, false if nothing needs to be sent, or
    // the category of the error. A file that is already leaving the archive can get a higher
    // priority, but not another target. Outside the archive, the priority is left out.
    const cases: [FileProperties, TierChange, unknown][] = [
        [file, { tier: "Hot", priority: "High" }, ["Hot", "High"]],
        [coming, { tier: "Hot", priority: "High" }, ["Hot", "High"]],
        [coming, { tier: "Hot", priority: "Standard" }, false],
        [coming, { tier: "Cool", priority: "High" }, "conflict"],
        [{ ...file, tier: "Cool" }, { tier: "Hot", priority: "High" }, ["Hot", undefined]],
        [{ ...file, tier: "Hot" }, { tier: "Hot" }, false],
    ];
    for (const [given, wanted, expected] of cases) {
        let sent: unknown;
        const setTier = async (_: string, ...terms: unknown[]): Promise<void> => {
            sent = terms;
        };
        // The port has nothing but this method, so a call of any other one would fail the test.
        const ops = createTierOps({ setTier } as unknown as PropertiesPort);
        const outcome = await ops.change(given, wanted).catch(({ category }: StorageError) => category);
        // Only a true outcome is compared by what was sent. False and error categories are
        // compared themselves.
        expect(outcome === true ? sent : outcome).toEqual(expected);
    }
});

test("a file that someone else has changed since it was read isn't changed", async () => {
    const container = await newContainer("properties-etag");
    const blob = container.getBlockBlobClient("x");
    await blob.upload("1", 1);
    // This etag is outdated as soon as the other metadata is written below, which stands for
    // someone else's change.
    const { etag } = (await summaryOf(container, ["x"])).only!;
    const wanted = { properties: { metadata: { by: "me" } } };
    await blob.setMetadata({ by: "another" });
    expect(await change(container, ["x"], wanted, { x: etag })).toMatchObject({ changed: 0, failed: 1 });
    expect((await summaryOf(container, ["x"])).metadata.by!.value).toBe("another");
    // Reading again gives the current etag, and with it the same change succeeds.
    const now = (await summaryOf(container, ["x"])).only!;
    expect(await change(container, ["x"], wanted, { x: now.etag })).toMatchObject({ changed: 1 });
});

test("a sign-in that may not see tags still sees all other properties", async () => {
    const container = await newContainer("properties-tagless");
    await container.getBlockBlobClient("x").upload("1", 1, { metadata: { a: "1" }, tags: { b: "2" } });
    // The original method is kept for lists without tags, and bound because it is called apart
    // from its container.
    const list = container.listBlobsFlat.bind(container);
    // The emulator shows tags to everyone.
    const refused = { next: () => Promise.reject(Object.assign(new Error("Not authorized."), { statusCode: 403 })) };
    // Only lists that ask for tags are refused, so the properties can be read only if the port
    // tries again without them.
    container.listBlobsFlat = (options) => (options?.includeTags ? { ...list(options), byPage: () => refused as never } : list(options));
    const { only } = await summaryOf(container, ["x"]);
    expect(only).toMatchObject({ metadata: { a: "1" } });
    expect(only!.tags).toBeUndefined();
});

test("stored policies keep every digit, and an access list that has changed in the meantime isn't overwritten", async () => {
    const container = await newContainer("properties-acl");
    const port = accessPolicies(container);
    const empty = await port.read();
    expect(empty).toMatchObject({ publicAccess: "none", policies: [] });
    // The times have seven decimals, no time of day or are missing, and the last policy has only a
    // name. They must come back as the same texts, which a conversion to a date with milliseconds
    // couldn't do.
    const policies = [
        { id: "exact", startsOn: "2026-01-01T00:00:00.1234567Z", expiresOn: "2027-12-31", permissions: "wr" },
        { id: "endless", permissions: "rl" },
        { id: "only a name" },
    ];
    const first = await saveAcl(port, empty, { publicAccess: "blob", policies });
    expect(first).toMatchObject({ publicAccess: "blob", policies });

    const { etag } = await container.getProperties();
    // Saving an equal list must not write, which the unchanged etag proves. The copy ensures that
    // the policies are compared by content and not by identity.
    await saveAcl(port, first, { publicAccess: "blob", policies: structuredClone(policies) });
    expect((await container.getProperties()).etag).toBe(etag);

    const fewer = await saveAcl(port, first, { publicAccess: "blob", policies: policies.slice(0, 2) });
    expect(fewer.policies).toEqual(policies.slice(0, 2));
    // The list read first is outdated since a policy was removed, so saving on its basis is
    // refused, and the last line checks that nothing was written.
    await expect(saveAcl(port, first, { publicAccess: "none", policies: [] })).rejects.toMatchObject({ category: "conflict" });
    expect(await port.read()).toEqual(fewer);
});
