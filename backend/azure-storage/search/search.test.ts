/*
 * Runs the storage search against the local emulator and checks what it matches, how it continues
 * and when it starts over. The search gets clients whose lists come in pages of two, so it sends
 * several steps and can be stopped between them, while `real` prepares and changes the files
 * directly. The runs share one `search`, since continuing depends on the run that was stopped
 * before, so their order matters.
 */
import type { ContainerClient } from "@azure/storage-blob";
import { expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import type { StorageClients } from "../storageClients.ts";
import { createSearchHandlers } from "./ipcHandlers.ts";
import type { SearchStep, StorageSearch } from "./requests.ts";

const emulator = emulatorClients((await databaseServer("storage"))!);
const real = await emulator.blob("shopfiles");

/** Returns the container's lists in pages of two. */
function inSmallPages(container: string): Pick<ContainerClient, "listBlobsFlat" | "getAccountInfo"> {
    const client = real.getContainerClient(container);
    return {
        getAccountInfo: () => client.getAccountInfo(),
        listBlobsFlat(options) {
            const list = client.listBlobsFlat(options);
            // Page settings from the caller become a second argument after the bound one, so they
            // can't change the page size.
            return Object.assign(list, { byPage: list.byPage.bind(list, { maxPageSize: 2 }) });
        },
    };
}

const clients = { ...emulator, blob: async () => ({ getContainerClient: inSmallPages }) } as unknown as StorageClients;
const name = "storage-search";
const { search } = createSearchHandlers({ clients });
const wanted: StorageSearch = { holder: { account: "shopfiles", kind: "container", name }, folder: "shop/", part: "CAFÉ" };

const run = async (from: number, stopAfter = Infinity): Promise<SearchStep[]> => {
    const steps: SearchStep[] = [];
    const stop = new AbortController();
    const send = async (step: SearchStep): Promise<void> => {
        // push returns the new length, so with a stopAfter of 2 the abort comes once the second
        // step is stored. Infinity is never reached.
        if (steps.push(step) === stopAfter) {
            stop.abort(new Error("Stopped."));
        }
    };
    const ending = search.lasting({ signal: stop.signal, send }, wanted, from);
    // A search that ends before it is stopped doesn't reject, which fails the test.
    await (stopAfter === Infinity ? ending : expect(ending).rejects.toThrow("Stopped."));
    return steps;
};

const pathsIn = (steps: SearchStep[]): string[] => steps.flatMap(({ found }) => found.map(({ path }) => path));

test("a search finds any part of a name, and continues where it was stopped", async () => {
    const container = real.getContainerClient(name);
    await container.createIfNotExists();
    for (const path of ["café.txt", "shop/a/Café Morgenrot.pdf", "shop/a/b.txt", "shop/cafe\u0301s/list.txt", "shop/tea.txt"]) {
        await container.getBlockBlobClient(path).upload("", 0);
    }
    const first = await run(0, 2);
    expect(pathsIn(first)).toEqual(["shop/a/Café Morgenrot.pdf"]);
    const rest = await run(first.at(-1)!.looked);
    expect(rest[0]).toEqual({ found: [], looked: first.at(-1)!.looked });
    expect(pathsIn(rest)).toEqual(["shop/cafe\u0301s/"]);
    // Four files and two folders.
    expect(rest.at(-1)!.looked).toBe(6);

    // Files may have come and gone since, so a search only continues for the list that stopped it.
    await run(0, 2);
    await container.getBlockBlobClient("shop/a/Café Morgenrot.pdf").delete();
    const again = await run(1);
    // The 0 shows that the search started over instead of continuing at 1.
    expect([again[0]!.looked, pathsIn(again)]).toEqual([0, ["shop/cafe\u0301s/"]]);
});
